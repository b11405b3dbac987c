import { randomUUID } from 'node:crypto'
import { expect, test } from 'vitest'
import { addDays, shopDay } from '../../../contract/days.ts'
import type { CashAccount } from '../../../contract/money/accounts.ts'
import type { SavedSale } from '../../../contract/trade/sales.ts'
import { checkBooks } from '../../testing/books.ts'
import {
  addParty,
  buy,
  enterPhone,
  expectOk,
  phoneLine,
  sell,
  unchangedEdit,
  unitLine,
} from '../../testing/goods.ts'
import { startShop, testApp } from '../../testing/shop.ts'
import { calculatePlanStatus } from './dues.ts'
import { countDueInstallments } from './plans.ts'

test.each([
  {
    rule: 'is late if nothing was paid when due',
    settled: 0,
    left: 280,
    dues: 'late today due',
    next: 100,
    late: 1,
  },
  {
    rule: 'stays late after a partial payment',
    settled: 40,
    left: 240,
    dues: 'partial today due',
    next: 60,
    late: 1,
  },
  {
    rule: 'is paid in the order of its due dates',
    settled: 230,
    left: 50,
    dues: 'paid paid partial',
    next: 50,
    late: 0,
  },
  {
    rule: 'gets shorter if goods are returned',
    settled: 100,
    left: 30,
    dues: 'paid today',
    next: 30,
    late: 0,
  },
  {
    rule: 'is no longer late once cancelled',
    status: 'cancelled' as const,
    settled: 0,
    left: 280,
    dues: 'due due due',
    next: null,
    late: 0,
  },
])('an installment plan $rule', ({ status = 'active' as const, settled, left, dues, next, late }) => {
  const terms = { financed_paisa: 280, months: 3, monthly_paisa: 100, due_day: 10, first_due: '2026-01-10' }
  const debt = { settled_paisa: settled, remaining_paisa: left }
  const plan = calculatePlanStatus({ ...terms, ...debt, status }, '2026-02-10')
  expect([plan.dues.map((due) => due.status).join(' '), plan.next_paisa, plan.overdue_count]).toEqual([
    dues,
    next,
    late,
  ])
})

async function sellOnPlan(first_due = shopDay(new Date())) {
  const shop = await startShop()
  const { owner } = shop
  const ali = await addParty(owner, 'Ali', { phone: '03001234567' })
  // An older debt on the same khata. Installments must not pay it.
  await sell(owner, { party_id: ali.id, misc: [{ description: 'Cover', qty: 1, unit_price: 500 }], paid: 0 })
  const sale = await sell(owner, {
    party_id: ali.id,
    devices: [unitLine(await enterPhone(owner), 60_000)],
    paid: 10_000,
    installments: { months: 6, first_due, guarantor_name: 'Kashif' },
  })
  const path = `/installments/${sale.installment_plan_id}`
  const count = async (query: string) =>
    (await expectOk<unknown[]>(owner.get(`/installments?${query}`))).length
  return { shop, owner, sale, path, count, plan: async () => (await owner.get(path)).body }
}

test('a retried installment is collected once, and deleting its payment makes the installment due again', async () => {
  const { shop, owner, path, plan, count } = await sellOnPlan(addDays(shopDay(new Date()), -1))
  expect([await count('view=today'), await count('view=overdue')]).toEqual([1, 1])
  expect((await plan()).schedule.map((due: { amount: number }) => due.amount)).toEqual([
    8334, 8334, 8334, 8334, 8334, 8330,
  ])
  await expectOk(owner.post(`${path}/remind`))
  const key = { 'idempotency-key': randomUUID() }
  const payment = { method: 'online', bank: 'JazzCash' }
  for (const _ of [1, 2]) await expectOk(owner.post(`${path}/collect`, { amount: 10_000, payment }, key))
  const accounts = (await owner.get('/ledger/accounts')).body as CashAccount[]
  expect(accounts.find(({ kind }) => kind === 'jazzcash')).toMatchObject({ balance: 10_000 })
  expect(
    (await owner.get('/notifications')).body,
    'a waiting reminder is withdrawn after the payment',
  ).toEqual([])
  expect(await plan()).toMatchObject({
    total: 60_000,
    paid: 20_000,
    remaining: 40_000,
    paid_count: 1,
    next_amount: 6668,
  })
  expect((await owner.post(`${path}/collect`, { amount: 40_001 })).code).toBe('above_plan')

  const [collected] = (await owner.get('/payments')).body
  await expectOk(owner.post(`/payments/${collected.id}/void`, { reason: 'wrong' }))
  expect(await plan()).toMatchObject({ remaining: 50_000, paid_count: 0 })
  await expectOk(owner.post(`${path}/collect`, { amount: 50_000 }))
  expect([(await plan()).status, await count(''), await count('view=closed')]).toEqual(['closed', 0, 1])
  await checkBooks(shop.id)
})

test('an installment plan with a balance in paisa is closed by a payment rounded up to the next rupee', async () => {
  const { owner } = await startShop()
  const sale = await sell(owner, {
    party_id: (await addParty(owner)).id,
    devices: [unitLine(await enterPhone(owner), 45_001)],
    tax_rate: 1,
    paid: 451,
    installments: { months: 3 },
  })
  expect(sale.balance_due).toBe(45_000.01)
  const path = `/installments/${sale.installment_plan_id}`
  expect((await owner.post(`${path}/collect`, { amount: 45_002 })).code).toBe('above_plan')
  await expectOk(owner.post(`${path}/collect`, { amount: 45_001 }))
  expect((await owner.get(path)).body).toMatchObject({ status: 'closed', remaining: 0 })
})

test('an advance pays a customer’s installment plan, and the plan closes once nothing is left to pay', async () => {
  const { owner } = await startShop()
  const { id: party_id } = await addParty(owner, 'Ali', { phone: '03001234567' })
  const pay = (amount: number, more = {}) =>
    expectOk(owner.post('/payments', { party_id, direction: 'in', amount, ...more }))
  await pay(10_000)
  const sale = await sell(owner, {
    party_id,
    devices: [unitLine(await enterPhone(owner), 60_000)],
    paid: 12_000,
    installments: { months: 3, first_due: '2027-01-31' },
  })
  const path = `/installments/${sale.installment_plan_id}`
  expect((await owner.get(path)).body).toMatchObject({
    remaining: 38_000,
    schedule: [
      { due_date: '2027-01-31', paid: 10_000 },
      { due_date: '2027-02-28' },
      { due_date: '2027-03-31' },
    ],
  })
  expect((await owner.post(`${path}/remind`)).body.body).toContain('In all Rs. 38,000 is left.')
  await pay(38_000, { allocations: [] })
  expect((await owner.get(path)).body).toMatchObject({ status: 'closed', remaining: 0 })
  expect((await owner.get('/installments')).body).toEqual([])
  expect((await owner.get('/installments?view=closed')).body).toHaveLength(1)
  expect((await owner.get('/shop-audit/udhaar')).body.installments).toMatchObject({ open: 0, rows: [] })
})

test('a payment without a chosen bill pays a due installment before newer bills, but later installments after them', async () => {
  const { shop, owner, sale, plan } = await sellOnPlan(addDays(shopDay(new Date()), -1))
  const { party_id } = sale
  const cover = await sell(owner, {
    party_id,
    misc: [{ description: 'Cover', qty: 1, unit_price: 2_000 }],
    paid: 0,
  })
  const pay = (amount: number) => expectOk(owner.post('/payments', { party_id, direction: 'in', amount }))
  const left = async () => [
    (await plan()).remaining,
    (await owner.get(`/sales/${cover.id}`)).body.balance_due,
  ]
  await pay(500 + 8_334 + 1_500)
  expect(await left()).toEqual([41_666, 500])
  await pay(1_500)
  expect(await left()).toEqual([40_666, 0])
  await checkBooks(shop.id)
})

test('change kept on the khata pays the older installment plan, not the plan of the new bill', async () => {
  const { shop, owner, sale, plan } = await sellOnPlan(addDays(shopDay(new Date()), 30))
  const { party_id } = sale
  await expectOk(owner.post('/payments', { party_id, direction: 'in', amount: 500 }))
  await sell(owner, {
    party_id,
    devices: [unitLine(await enterPhone(owner), 60_000)],
    paid: 10_000,
    cash_tendered: 12_000,
    khata_adjust: 2_000,
    installments: { months: 6, first_due: shopDay(new Date()) },
  })
  expect(await plan()).toMatchObject({ paid: 12_000, remaining: 48_000 })
  await checkBooks(shop.id)
})

test.each([
  ['refund', 0],
  ['credit', 0],
  ['income', 60_000],
])(
  'after its phone is returned, a plan is void, not closed: with the settlement %s, %i stays paid',
  async (settlement, paid) => {
    const { owner, sale, path, plan } = await sellOnPlan()
    await expectOk(owner.post(`${path}/collect`, { amount: 50_000 }))
    const line_ids = [sale.lines[0]!.id]
    await expectOk(owner.post('/returns/sale', { invoice_id: sale.id, line_ids, settlement }))
    expect(await plan()).toMatchObject({ status: 'void', total: 60_000, paid, remaining: 0 })
  },
)

test('after a partial return, a plan stays paid although the return’s credit has paid an older bill', async () => {
  const { shop, owner, sale, plan } = await sellOnPlan()
  const { party_id } = sale
  const [kept, returned] = [await enterPhone(owner), await enterPhone(owner)]
  const saleOfBothPhones = await sell(owner, {
    party_id,
    devices: [unitLine(kept, 41_000), unitLine(returned, 60_000)],
    paid: 60_000,
    installments: { months: 6 },
  })
  const readSecondPlan = async () =>
    (await owner.get(`/installments/${saleOfBothPhones.installment_plan_id}`)).body
  await expectOk(
    owner.post(`/installments/${saleOfBothPhones.installment_plan_id}/collect`, { amount: 7_000 }),
  )
  const line_ids = [saleOfBothPhones.lines.find((line) => line.device_id === returned.id)!.id]
  await expectOk(
    owner.post('/returns/sale', {
      invoice_id: saleOfBothPhones.id,
      line_ids,
      settlement: 'credit',
      refund_amount: 0,
    }),
  )
  expect((await plan()).remaining, 'the return’s credit has paid a part of the older plan').toBe(24_500)
  expect(await readSecondPlan()).toMatchObject({
    status: 'closed',
    item: 'Samsung Galaxy A15',
    total: 41_000,
    paid: 41_000,
    remaining: 0,
    schedule: [
      { amount: 6_834, paid: 6_834, status: 'paid' },
      { amount: 166, paid: 166, status: 'paid' },
    ],
  })
  await checkBooks(shop.id)
})

test('a plan paid with the customer’s old phone stays closed after a new bill, and only the new bill is due', async () => {
  const { owner, sale, plan } = await sellOnPlan(addDays(shopDay(new Date()), 30))
  const { party_id } = sale
  await buy(owner, { party_id: party_id!, devices: [await phoneLine(50_500)] })
  const cable = { party_id, misc: [{ description: 'Cable', qty: 1, unit_price: 2_000 }], paid: 0 }
  expect(await sell(owner, cable)).toMatchObject({ balance_due: 2_000, held: 0 })
  expect(await plan()).toMatchObject({ status: 'closed', remaining: 0 })
  expect((await owner.get('/notifications/reminders')).body).toMatchObject([{ balance: 2_000, due: 2_000 }])
})

test('a bill can be edited and deleted after the customer’s old phone has paid its installment plan', async () => {
  const { shop, owner, sale, path, plan } = await sellOnPlan()
  await buy(owner, { party_id: sale.party_id!, devices: [await phoneLine(50_500)] })
  expect((await plan()).status).toBe('closed')
  expect((await owner.post(`${path}/cancel`, { reason: 'mistake' })).code).toBe('plan_not_running')
  const edit = unchangedEdit((await owner.get(`/sales/${sale.id}`)).body)
  const { id } = await expectOk<SavedSale>(owner.post(`/sales/${sale.id}/replace`, edit))
  await expectOk(owner.post(`/sales/${id}/void`, { reason: 'mistake' }))
  await checkBooks(shop.id)
})

test('deleting the purchase that paid an installment plan reopens the plan, also if its bill was edited meanwhile', async () => {
  const { shop, owner, sale } = await sellOnPlan(addDays(shopDay(new Date()), 30))
  const purchase = await buy(owner, { party_id: sale.party_id!, devices: [await phoneLine(50_500)] })
  const edit = unchangedEdit((await owner.get(`/sales/${sale.id}`)).body)
  const devices = edit.devices.map((line) => ({ ...line, price: 61_000 }))
  const edited = await expectOk<SavedSale>(
    owner.post(`/sales/${sale.id}/replace`, { ...edit, devices, total: 61_000 }),
  )
  await expectOk(owner.post(`/purchases/${purchase.id}/void`, { reason: 'mistake' }))
  // Only the cover for 500 is due today: the first installment is due in 30 days.
  expect((await owner.get('/notifications/reminders')).body).toMatchObject([{ balance: 51_500, due: 500 }])
  const { schedule, ...plan } = (await owner.get(`/installments/${edited.installment_plan_id}`)).body
  expect([plan.status, plan.remaining, schedule.at(-1).amount]).toEqual(['active', 51_000, 9_330])
  await checkBooks(shop.id)
})

test('a due installment plan appears in lists, counts and receipts, and cancelling the plan withdraws its reminders', async () => {
  const { shop, owner, sale, path, plan, count } = await sellOnPlan()
  const queries = ['view=today', 'view=overdue', 'q=kashif', 'q=0300', `q=${sale.no}`, 'q=nobody']
  expect(await Promise.all(queries.map(count))).toEqual([1, 0, 1, 1, 1, 0])
  const { database } = await testApp()
  const counted = (days: number) =>
    database.snapshot((tx) => countDueInstallments(tx, shop.id, addDays(sale.date, days)))
  expect(await counted(0)).toMatchObject({ installments_due_today: 1, installments_overdue: 0 })
  expect(await counted(1)).toMatchObject({ installments_due_today: 0, installments_overdue: 1 })
  expect((await owner.get(`/sales/${sale.id}/receipt`)).body).toMatch(/8,330.*Kashif/s)
  const { body: settings } = await owner.get('/notifications/settings')
  for (const language of ['en', 'ur']) {
    await expectOk(owner.put('/notifications/settings', { ...settings, language }))
    const { link } = (await owner.post(`${path}/remind`)).body
    expect(decodeURIComponent(link)).toMatch(/^https:\/\/wa.me\/923001234567.*8,334.*50,000/s)
  }

  expect((await (await shop.hire('salesman')).post(`${path}/cancel`, { reason: 'mistake' })).status).toBe(403)
  await expectOk(owner.post(`${path}/cancel`, { reason: 'mistake' }))
  expect(await plan()).toMatchObject({ status: 'cancelled', remaining: 50_000, next_due: null })
  expect((await owner.get('/notifications')).body).toEqual([])
  expect((await owner.post(`${path}/collect`, { amount: 1 })).code).toBe('plan_not_running')
  await expectOk(owner.post(`/sales/${sale.id}/void`, { reason: 'mistake' }))
  expect((await plan()).status).toBe('void')
})
