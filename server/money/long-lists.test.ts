import { beforeAll, expect, test } from 'vitest'
import { pageSize } from '../../contract/pagination.ts'
import { sql } from '../core/database/database.ts'
import { queueMessages } from '../core/messages.ts'
import { startShop, type TestShop, testApp } from '../testing/shop.ts'

const count = pageSize + 3
let shop: TestShop
let drawer: string

beforeAll(async () => {
  shop = await startShop()
  const { owner } = shop
  const party_id = (await owner.post('/parties', { name: 'Ali', kinds: ['customer'] })).body.id
  const [category] = (await owner.get('/expenses/categories')).body
  drawer = (await owner.get('/ledger/accounts')).body[0].id
  for (let at = 0; at < count; at++) {
    const late = { 'x-made-at': new Date(Date.now() - (at % 3) * 86_400_000).toISOString() }
    await owner.post('/payments', { party_id, direction: 'in', amount: 100 + at }, late)
    await owner.post('/expenses', { category_id: category.id, amount: 7 }, late)
  }
  // All messages have the same timestamp, as when the owner reminds all customers with one tap.
  const message = { topic: 'khata_reminder', recipient: '03001234567', body: 'Salam' }
  const messages = Array.from({ length: count }, () => ({ ...message, about: crypto.randomUUID() }))
  const { database } = await testApp()
  await database.transaction(async (tx) => {
    await queueMessages(tx, shop.id, messages)
    await tx.run(sql`update expense set created_at = now() where shop_id = ${shop.id}`)
  })
}, 120_000)

async function readAll(path: string) {
  const all = []
  for (let before = ''; ; ) {
    const { body } = await shop.owner.get(path + before)
    const rows = body.rows ?? body
    expect(rows.length).toBeLessThanOrEqual(pageSize)
    all.push(...rows)
    if (rows.length < pageSize) return all
    before = `?before=${rows.at(-1).id ?? rows.at(-1).entry_id}`
  }
}

test.each(['/payments', '/expenses', '/notifications'])(
  '%s is paginated, and each row appears once',
  async (path) => {
    const rows = await readAll(path)
    expect([rows.length, new Set(rows.map(({ id }) => id)).size]).toEqual([count, count])
    const days = rows.map((row) => row.date ?? row.created_at)
    expect(days).toEqual(days.toSorted().reverse())
    const { owner: neighbour } = await startShop()
    expect((await neighbour.get(`${path}?before=${rows[0].id}`)).code).toBe('not_found')
  },
)

test('the running balance of an account continues from page to page', async () => {
  const rows = await readAll(`/ledger/accounts/${drawer}/book`)
  expect(rows).toHaveLength(2 * count)
  let balance = 0
  for (const row of rows.reverse()) {
    balance += row.in - row.out
    expect(row.balance).toBe(balance)
  }
})

test('the entries of an account are translated into Urdu, except text that users typed', async () => {
  const { owner } = await startShop()
  const [{ id }] = (await owner.get('/ledger/accounts')).body
  const [rent] = (await owner.get('/expenses/categories')).body
  const party_id = (await owner.post('/parties', { name: 'Ali', name_ur: 'علی', kinds: ['customer'] })).body
    .id
  await owner.patch(`/ledger/accounts/${id}`, { opening_balance: 900 })
  await owner.post('/expenses', { category_id: rent.id, amount: 7, description: 'May' })
  const paid = (await owner.post('/payments', { party_id, direction: 'in', amount: 5, notes: 'Shop rent' }))
    .body
  await owner.put(`/payments/${paid.id}`, { amount: 6, reason: 'a slip' })
  const { rows } = (await owner.get(`/ledger/accounts/${id}/book`)).body
  expect(rows.map((row: { memo_ur: string }) => row.memo_ur).reverse()).toEqual([
    'ابتدائی بیلنس',
    'EXP-000001 · دکان کا کرایہ · May',
    'PAY-000001 · علی · Shop rent',
    'PAY-000001 · علی · درست کیا گیا، نیا اندراج PAY-000002',
    'PAY-000002 · علی',
  ])
})
