import { randomUUID } from 'node:crypto'
import { beforeAll, expect, test } from 'vitest'
import { addDays, shopDay } from '../../contract/days.ts'
import type { PaymentResult } from '../../contract/money/payments.ts'
import type { Purchase } from '../../contract/trade/purchases.ts'
import { checkBooks } from '../testing/books.ts'
import { addParty, aSale, buy, enterItem, expectOk, itemLine, sell } from '../testing/goods.ts'
import { newPhoneNumber, startShop, type TestShop } from '../testing/shop.ts'

const today = () => shopDay(new Date())
let shop: TestShop
beforeAll(async () => {
  shop = await startShop()
})

/** Adds a customer with old balances that he owes the shop. */
async function addDebtor(debts = [6_000, 7_000]) {
  const { owner } = shop
  const { id } = (await owner.post('/parties', { name: 'Ali', phone: newPhoneNumber(), kinds: ['customer'] }))
    .body
  const documents: string[] = []
  for (const [at, amount] of debts.entries()) {
    const as_of = addDays(today(), at - 10)
    documents.push(
      (await owner.post(`/ledger/parties/${id}/opening-balance`, { party_owes: true, amount, as_of })).body
        .group_id,
    )
  }
  return { id, documents }
}
const receive = (party_id: string, amount: number, more = {}, headers = {}) =>
  shop.owner.post('/payments', { party_id, direction: 'in', amount, ...more }, headers)

test.each([
  { rule: 'pays the oldest debt first', amount: 10_000, paid: [6_000, 4_000], advance: 0 },
  { rule: 'above all debts leaves an advance', amount: 15_000, paid: [6_000, 7_000], advance: 2_000 },
  { rule: 'isn’t rounded to whole rupees', amount: 678.24, paid: [678.24, 0], advance: 0 },
  {
    rule: 'pays the chosen debt, not the oldest',
    amount: 5_000,
    meantFor: [[1, 5_000]],
    paid: [0, 5_000],
    advance: 0,
  },
  {
    rule: 'above a chosen debt leaves an advance',
    amount: 8_000,
    meantFor: [[0, 8_000]],
    paid: [6_000, 0],
    advance: 2_000,
  },
  { rule: 'meant for no debt stays an advance', amount: 500, meantFor: [], paid: [0, 0], advance: 500 },
])('a payment $rule', async ({ amount, meantFor, paid, advance }) => {
  const { id, documents } = await addDebtor()
  const allocations = meantFor?.map(([at, share]) => ({
    document_type: 'opening_balance',
    document_id: documents[at!],
    amount: share,
  }))
  const body: PaymentResult = (await receive(id, amount, { allocations })).body
  const paidOf = (debt: string) => body.allocations.find((share) => share.document_id === debt)?.amount ?? 0
  expect(documents.map(paidOf)).toEqual(paid)
  expect(body).toMatchObject({ unallocated: advance, party_balance_after: 13_000 - amount })
})

test.each([
  { bill: 'edited once', edits: ['ali'], paid: 1_500 },
  { bill: 'edited twice', edits: ['ali', 'ali'], paid: 1_500 },
  { bill: 'moved to another customer', edits: ['bilal'], paid: 0 },
  { bill: 'deleted', edits: ['ali'], isDeleted: true, paid: 0 },
])('an offline payment for a bill that was $bill in the meantime pays $paid of the bill', async (row) => {
  const { edits, isDeleted, paid } = row
  const { owner } = shop
  const people = { ali: await addParty(owner, 'Ali'), bilal: await addParty(owner, 'Bilal') }
  const goods = { misc: [{ description: 'Cover', qty: 1, unit_price: 2_000 }], paid: 0 }
  // The payment must not pay this older bill instead.
  const other = await sell(owner, { ...goods, party_id: people.ali.id })
  const bill = await sell(owner, { ...goods, party_id: people.ali.id })
  const madeAt = new Date().toISOString()
  let last: { id: string; no: string } = bill
  for (const customer of edits as (keyof typeof people)[]) {
    const edit = { ...aSale({ ...goods, party_id: people[customer].id }), reason: 'Typed wrong' }
    last = await expectOk(owner.post(`/sales/${last.id}/replace`, edit))
  }
  if (isDeleted) await expectOk(owner.post(`/sales/${last.id}/void`, { reason: 'Never sold' }))

  const allocations = [{ document_type: 'invoice', document_id: bill.id, amount: 1_500 }]
  const { body } = await receive(people.ali.id, 1_500, { allocations }, { 'x-made-at': madeAt })
  expect(body).toMatchObject({
    allocations: paid ? [{ document_id: last.id, document_no: last.no, amount: paid }] : [],
    unallocated: 1_500 - paid,
  })
  expect((await owner.get(`/sales/${other.id}`)).body.balance_due).toBe(2_000)
  await checkBooks(shop.id)
})

test('a payment for a purchase that was edited in the meantime pays the edited purchase', async () => {
  const { owner } = shop
  const dealer = await addParty(owner, 'Bilal')
  const goods = { party_id: dealer.id, misc: [itemLine(await enterItem(owner), 4, 500)] }
  const { id } = await buy(owner, { ...goods, paid: 0 })
  const edit = { kind: 'supplier', ...goods, paid: 0, reference: 'Lot 7', reason: 'Typed wrong' }
  const edited = await expectOk<Purchase>(owner.post(`/purchases/${id}/replace`, edit))
  const allocations = [{ document_type: 'purchase', document_id: id, amount: 700 }]
  const paid = owner.post('/payments', { party_id: dealer.id, direction: 'out', amount: 700, allocations })
  expect((await paid).body).toMatchObject({ allocations: [{ document_id: edited.id, amount: 700 }] })
})

test('a salesman who pays a dealer does not see the cost of each purchase', async () => {
  const { id } = await addParty(shop.owner, 'Hamza')
  await buy(shop.owner, { party_id: id, misc: [itemLine(await enterItem(shop.owner), 1, 4_123)], paid: 0 })
  const payment = { party_id: id, direction: 'out', amount: 5_000 }
  expect((await (await shop.hire('salesman')).post('/payments', payment)).body.allocations).toEqual([])
})

test('two payments at the same time never pay the same debt twice', async () => {
  const salesman = await shop.hire('salesman')
  // On a PostgreSQL server, two payments may happen not to overlap, so the test repeats them. The embedded database runs one
  // transaction at a time.
  const pairs = process.env.TEST_DATABASE_URL ? 20 : 1
  for (let pair = 0; pair < pairs; pair++) {
    const { id } = await addDebtor([6_000])
    const answers = await Promise.all([
      receive(id, 5_000),
      salesman.post('/payments', { party_id: id, direction: 'in', amount: 5_000 }),
    ])
    const paid = answers.flatMap(({ body }) =>
      body.allocations.map((share: { amount: number }) => share.amount),
    )
    expect(paid.sort()).toEqual([1_000, 5_000])
    expect((await shop.owner.get(`/parties/${id}`)).body.balance).toBe(-4_000)
  }
})

test('a retried payment is booked once, and a rejected payment does not use up its idempotency key', async () => {
  const { id } = await addDebtor()
  const key = { 'idempotency-key': randomUUID() }
  expect((await receive(id, 0, {}, key)).code).toBe('validation')
  const first = await receive(id, 1_000, {}, key)
  expect((await receive(id, 1_000, {}, key)).body).toEqual(first.body)
  expect((await receive(id, 2_000, {}, key)).code).toBe('key_reused')
  expect((await shop.owner.get(`/parties/${id}`)).body.balance).toBe(12_000)
})

test('a payment that was made offline yesterday is booked on that day', async () => {
  const { id } = await addDebtor()
  const yesterday = new Date(Date.now() - 86_400_000)
  const { body } = await receive(id, 1_000, {}, { 'x-made-at': yesterday.toISOString() })
  const { rows } = (await shop.owner.get(`/ledger/parties/${id}/statement`)).body
  expect(rows.at(-1)).toMatchObject({
    document_id: body.id,
    at: yesterday.toISOString(),
    credit: 1_000,
    balance: 12_000,
  })
  expect(
    (await shop.owner.get('/payments')).body.find((row: { id: string }) => row.id === body.id).date,
  ).toBe(shopDay(yesterday))
})

test('an edited payment replaces the old one, and deleting a payment reopens the debts it had paid', async () => {
  const { id } = await addDebtor()
  const { owner } = shop
  const first = (await receive(id, 10_000)).body
  const change = { amount: 12_000, date: addDays(today(), -1), notes: 'counted again', reason: 'miscounted' }
  const corrected = (await owner.put(`/payments/${first.id}`, change)).body
  expect(corrected).toMatchObject({
    status: 'posted',
    amount: 12_000,
    date: change.date,
    notes: 'counted again',
  })
  expect((await owner.put(`/payments/${first.id}`, change)).body.error).toMatchObject({
    code: 'already_replaced',
    message_en: expect.stringContaining(corrected.no),
  })
  expect((await owner.get(`/payments?id=${first.id}`)).body).toMatchObject([
    { status: 'voided', replaced_by: { id: corrected.id, no: corrected.no } },
  ])
  expect((await owner.get(`/parties/${id}`)).body.balance).toBe(1_000)

  const salesman = await shop.hire('salesman')
  expect((await salesman.post(`/payments/${corrected.id}/void`, { reason: 'a mistake' })).code).toBe(
    'forbidden',
  )
  expect((await owner.post(`/payments/${corrected.id}/void`, { reason: 'a mistake' })).status).toBe(204)
  const { rows } = (await owner.get(`/ledger/parties/${id}/statement`)).body
  expect(rows.filter((row: { reversed: boolean }) => row.reversed)).toHaveLength(4)
  expect(rows.map((row: { memo: string }) => row.memo)).toContain(
    `Payment ${first.no} · Edited, replaced by ${corrected.no}`,
  )
  expect(rows.at(-1).balance).toBe(13_000)
  // The debts are open again, so a new payment can pay them.
  expect((await receive(id, 13_000)).body.unallocated).toBe(0)
})

test('len-den stays separate from other debts until the two are settled against each other', async () => {
  const { id, documents } = await addDebtor([8_000])
  const { owner } = shop
  const due_date = addDays(today(), -3)
  await receive(id, 5_000, { purpose: 'lending', due_date })
  expect((await owner.get(`/payments/lending/${id}`)).body).toMatchObject({
    lending: -5_000,
    borrowed: 5_000,
    bills: 8_000,
    settle: { in: { amount: 5_000 }, out: { amount: 0 } },
    due: { status: 'late', days_late: 3, side: 'we_owe', reminded_at: null },
  })
  expect((await owner.post(`/payments/settle/${id}`, {})).body.total).toBe(5_000)
  expect((await owner.post(`/payments/settle/${id}`, {})).body.total).toBe(0)
  expect((await owner.get(`/payments/lending/${id}`)).body).toMatchObject({
    lending: 0,
    bills: 3_000,
    due: null,
  })

  // After the old balance is undone, the len-den that had paid it is open again.
  await owner.post(`/ledger/opening-balances/${documents[0]}/undo`, { reason: 'never was' })
  expect((await owner.get(`/payments/lending/${id}`)).body).toMatchObject({ lending: -5_000, bills: 0 })
  expect((await owner.get(`/ledger/parties/${id}/opening-balances`)).body).toMatchObject([
    { group_id: documents[0], party_owes: true, amount: 8_000, deleted: true },
  ])
})

test('an ordinary payment from the borrower pays back his len-den', async () => {
  const { id } = await addDebtor([])
  const { owner } = shop
  // The shop owes the customer 2,000 for goods, and has also lent him 3,000.
  await owner.post(`/ledger/parties/${id}/opening-balance`, { party_owes: false, amount: 2_000 })
  const lent = {
    party_id: id,
    direction: 'out',
    amount: 3_000,
    purpose: 'lending',
    due_date: addDays(today(), -3),
  }
  await owner.post('/payments', lent)
  const late = (await owner.get('/reports/dashboard')).body.lending_late

  const back = (await receive(id, 3_500)).body
  expect(back).toMatchObject({ allocations: [], unallocated: 500, party_balance_after: -2_500 })
  expect((await owner.get(`/payments/lending/${id}`)).body).toMatchObject({
    lending: 0,
    bills: -2_500,
    due: null,
  })
  expect((await owner.get('/reports/dashboard')).body.lending_late).toBe(late - 1)

  await owner.post(`/payments/${back.id}/void`, { reason: 'somebody else paid' })
  expect((await owner.get(`/payments/lending/${id}`)).body).toMatchObject({
    lending: 3_000,
    due: { days_late: 3 },
  })
  // If the shop owes the customer as much as it lent him, his len-den isn't late.
  await owner.post(`/ledger/parties/${id}/opening-balance`, { party_owes: false, amount: 1_000 })
  expect((await owner.get(`/payments/lending/${id}`)).body.due).toMatchObject({
    status: 'later',
    days_late: 0,
  })
  expect((await owner.get('/reports/dashboard')).body.lending_late).toBe(late - 1)
  await checkBooks(shop.id)
})

test('the part of an advance that was paid back does not pay a later debt', async () => {
  const { id } = await addDebtor([])
  const { owner } = shop
  await receive(id, 5_000)
  const back = await owner.post('/payments', { party_id: id, direction: 'out', amount: 4_000 })
  expect(back.body.party_balance_after).toBe(-1_000)
  await owner.post(`/ledger/parties/${id}/opening-balance`, { party_owes: true, amount: 8_000 })
  expect((await owner.get(`/payments/lending/${id}`)).body.settle).toEqual({
    in: { amount: 1_000 },
    out: { amount: 0 },
    both: { amount: 0 },
  })
  expect((await owner.post(`/payments/settle/${id}`, {})).body.total).toBe(1_000)
  expect((await owner.post(`/payments/settle/${id}`, {})).body.total).toBe(0)
  await checkBooks(shop.id)
})

test('a len-den reminder asks for the next amount due, but for no more than the khata’s balance', async () => {
  const { id } = await addDebtor([])
  const { owner } = shop
  const lend = async (amount: number, more = {}) =>
    (await owner.post('/payments', { party_id: id, direction: 'out', amount, purpose: 'lending', ...more }))
      .body
  await lend(300, { due_date: addDays(today(), 9) })
  const entry = await lend(600)
  const due_date = addDays(today(), 2)
  const [{ payment_token }] = (await owner.get(`/payments?id=${entry.id}`)).body
  expect((await owner.patch(`/payments/${entry.id}/due-date`, { due_date })).status).toBe(204)
  const correction = { amount: 700, reason: 'miscounted', payment_token }
  expect((await owner.put(`/payments/${entry.id}`, correction)).code).toBe('preview_stale')
  const { body: message } = await owner.post(`/payments/lending/${id}/remind`, {})
  expect(message).toMatchObject({ status: 'queued', link: expect.stringContaining('https://wa.me/92') })
  expect(message.body, 'without the 300 that are due later').toContain('Rs. 600 ')
  await owner.post(`/notifications/${message.id}/mark-sent`)
  expect((await owner.get(`/payments/lending/${id}`)).body.due).toMatchObject({
    status: 'later',
    due_date,
    side: 'they_owe',
    reminded_at: expect.any(String),
  })

  await owner.post(`/ledger/parties/${id}/opening-balance`, { party_owes: false, amount: 400 })
  expect(
    (await owner.post(`/payments/lending/${id}/remind`, {})).body.body,
    'the khata’s balance is only 500',
  ).toContain('Rs. 500 ')
  await receive(id, 900, { purpose: 'lending' })
  expect((await owner.post(`/payments/lending/${id}/remind`, {})).code).toBe('owes_nothing')
  expect((await owner.patch(`/payments/${entry.id}/due-date`, { due_date: null })).code).toBe(
    'lending_closed',
  )
  expect((await owner.get(`/delete-check/lending/${entry.id}`)).body).toEqual({ ok: true, blockers: [] })
})

test('a customer gets a message with his new balance after a payment if the shop has enabled it', async () => {
  const { owner } = shop
  const { body: settings } = await owner.get('/notifications/settings')
  await owner.put('/notifications/settings', {
    ...settings,
    customer_on_payment_whatsapp: true,
    language: 'en',
  })
  const { id } = await addDebtor()
  const payment = (await receive(id, 1_000)).body
  const [message] = (await owner.get('/notifications')).body
  expect(message.body).toContain('Rs. 12,000')
  expect(decodeURIComponent(message.link)).toContain(message.body)

  // A message that isn't sent yet is updated or deleted with its payment, so that it can't confirm money that never came.
  const change = { amount: 500, notes: '', reason: 'miscounted' }
  const corrected = (await owner.put(`/payments/${payment.id}`, change)).body
  const listReceipts = async () =>
    (await owner.get('/notifications')).body
      .map((known: { body: string }) => known.body)
      .filter((body: string) => body.includes('has received'))
  expect(await listReceipts()).toEqual([expect.stringContaining('Rs. 12,500')])
  await owner.post(`/payments/${corrected.id}/void`, { reason: 'never paid' })
  expect(await listReceipts()).toEqual([])
  await owner.post('/payments', { party_id: id, direction: 'out', amount: 700 })
  expect(await listReceipts()).toEqual([])
  await owner.put('/notifications/settings', { customer_on_payment_whatsapp: true, language: 'ur' })
  await receive(id, 14_000)
  expect((await owner.get('/notifications')).body[0].body).toContain('نے آپ کو Rs. 300 دینے ہیں')
})

test('invalid payments and old balances are rejected with a message in English and Urdu, and change nothing', async () => {
  const { owner } = shop
  const { id } = await addDebtor()
  const stranger = (await (await startShop()).owner.post('/parties', { name: 'Zain', kinds: ['customer'] }))
    .body.id
  const tomorrow = addDays(today(), 1)
  const paid = (await receive(id, 100)).body.id
  const hugeBalance = {
    party_owes: true,
    items: [{ description: 'Gold', qty: 1_000_000, rate: 9_000_000_000 }],
  }
  const refusals = [
    [await receive(id, -5), 'validation'],
    [await receive(id, 1.005), 'validation'],
    [await receive(id, 1e12), 'validation'],
    [await receive(stranger, 5), 'not_found'],
    [await receive(id, 5, { notes: 'x'.repeat(200_000) }), 'validation'],
    [await owner.put(`/payments/${paid}`, { amount: 5, date: tomorrow, reason: 'a slip' }), 'validation'],
    [await owner.post(`/payments/${paid}/void`, { reason: ' no ' }), 'validation'],
    [
      await owner.post(`/ledger/parties/${id}/opening-balance`, {
        party_owes: true,
        amount: 5,
        as_of: tomorrow,
      }),
      'validation',
    ],
    [
      await owner.post(`/ledger/parties/${id}/opening-balance`, {
        party_owes: true,
        amount: 5,
        as_of: '0026-03-01',
      }),
      'validation',
    ],
    [await owner.post(`/ledger/parties/${id}/opening-balance`, { party_owes: true }), 'validation'],
    [await owner.post(`/ledger/parties/${id}/opening-balance`, hugeBalance), 'validation'],
    [
      await owner.post(`/ledger/parties/${stranger}/opening-balance`, { party_owes: true, amount: 5 }),
      'not_found',
    ],
  ] as const
  for (const [answer, code] of refusals) {
    expect(answer.code).toBe(code)
    expect(answer.body.error).toMatchObject({
      message_en: expect.stringMatching(/\w/),
      message_ur: expect.stringMatching(/[\u0600-\u06ff]/),
    })
  }
  expect((await owner.get(`/parties/${id}`)).body.balance).toBe(12_900)
  await checkBooks(shop.id)
})
