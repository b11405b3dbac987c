import { expect, test } from 'vitest'
import type { Loan } from '../../../contract/stock/loans.ts'
import { sql } from '../../core/database/database.ts'
import { checkBooks } from '../../testing/books.ts'
import { addParty, aSale, enterPhone, expectOk, readLedger, unitLine } from '../../testing/goods.ts'
import { startShop, testApp } from '../../testing/shop.ts'

async function lend() {
  const shop = await startShop()
  const salesman = await shop.hire('salesman')
  const [phone, ali] = [await enterPhone(shop.owner), await addParty(shop.owner)]
  const give = () =>
    salesman.post('/loans', { device_id: phone.id, party_id: ali.id, expected_back_at: '2020-01-01' })
  const loan = await expectOk<Loan>(give())
  const status = async () => (await salesman.get(`/devices/${phone.id}`)).body.status
  const view = async (name: string) =>
    (await salesman.get(`/loans?status=${name}`)).body.map((row: Loan) => row.status)
  return { shop, salesman, phone, ali, loan, give, status, view, at: `/loans/${loan.id}` }
}

test('a phone on amanat stays in the stock value, can’t be sold or lent again, and is returned only once', async () => {
  const { shop, salesman, phone, ali, loan, give, status, view, at } = await lend()
  const bilal = await addParty(shop.owner, 'Bilal')
  const other = await enterPhone(shop.owner, { cost_price: 30_000 })
  await expectOk(salesman.post('/loans', { device_id: other.id, party_id: bilal.id }))
  const remove = () => shop.owner.delete(`/parties/${ali.id}`)
  const papers = () =>
    Promise.all(
      ['statement', 'ledger'].map((paper) =>
        expectOk<string>(shop.owner.get(`/exports/parties/${ali.id}/${paper}?format=pdf`)),
      ),
    )
  expect(
    (await remove()).code,
    'a party that holds a phone on amanat can’t be deleted, even if the khata is clear',
  ).toBe('party_holds_phone')
  for (const paper of await papers()) expect(paper).toContain('Phones on amanat now: 1')
  expect(loan).toMatchObject({ status: 'out', overdue: true, party_name: 'Ali' })
  expect((await readLedger(shop.id)).inventory).toBe(70_000)
  expect((await give()).code).toBe('unit_not_free')
  expect((await salesman.post('/sales', aSale({ devices: [unitLine(phone, 45_000)] }))).code).toBe(
    'not_sellable',
  )

  const answers = await Promise.all([salesman.post(`${at}/return`, {}), salesman.post(`${at}/return`, {})])
  expect(answers.map(({ code }) => code).sort()).toEqual(['loan_over', undefined])
  expect([await status(), await view('out'), await view('returned')]).toEqual([
    'in_stock',
    ['out'],
    ['returned'],
  ])
  for (const paper of await papers()) expect(paper).not.toContain('on amanat now')
  expect((await remove()).status).toBe(204)
  await checkBooks(shop.id)
})

test('a phone on amanat is sold to its holder under the price rules, and is on amanat again if the bill is deleted', async () => {
  const { shop, salesman, ali, status, view, at } = await lend()
  expect((await salesman.post(`${at}/sell`, { price: 42_000, paid: 0 })).code).toBe('approval_required')
  expect((await salesman.post(`${at}/sell`, { price: 45_000, paid: 50_000 })).status).toBe(422)
  const { invoice_id } = await expectOk<Loan>(salesman.post(`${at}/sell`, { price: 45_000, paid: 20_000 }))
  expect(await readLedger(shop.id)).toEqual({
    cash: 20_000,
    people: 25_000,
    sales: -45_000,
    cogs: 40_000,
    equity: -40_000,
  })
  expect((await salesman.get(`/sales/${invoice_id}`)).body).toMatchObject({
    party_id: ali.id,
    balance_due: 25_000,
  })

  await expectOk(shop.owner.post(`/sales/${invoice_id}/void`, { reason: 'He gave it back' }))
  expect([await status(), await view('out'), await view('sold')]).toEqual(['on_loan', ['out'], []])
  expect((await salesman.post(`${at}/cancel`, { reason: 'A mistake' })).status).toBe(403)
  await expectOk(shop.owner.post(`${at}/cancel`, { reason: 'A mistake' }))
  expect([await status(), await view('returned')]).toEqual(['in_stock', ['cancelled']])
  await checkBooks(shop.id)
})

test.each([
  { check: 'pending', who: 'salesman', refused: 'not_sellable' },
  { check: 'flagged', who: 'owner', refused: 'device_flagged' },
] as const)(
  'a phone on amanat whose ID check is $check can only be sold to its holder with a reason',
  async (rule) => {
    const { shop, salesman, phone, at } = await lend()
    const { database } = await testApp()
    await database.transaction((tx) =>
      tx.run(sql`update device set verification_status = ${rule.check} where id = ${phone.id}`),
    )
    const seller = { salesman, owner: shop.owner }[rule.who]
    const sell = (more = {}) => seller.post(`${at}/sell`, { price: 45_000, paid: 45_000, ...more })
    expect((await seller.get('/loans')).body).toMatchObject([{ verification_status: rule.check }])
    expect((await sell()).code).toBe(rule.refused)
    await expectOk(sell({ override_reason: 'My neighbour' }))
    expect((await shop.owner.get('/shop-audit/security?kind=bypass')).body.rows).toMatchObject([
      { reason: 'My neighbour' },
    ])
  },
)
