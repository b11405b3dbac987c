import { expect, test } from 'vitest'
import type { CashAccount } from '../../contract/money/accounts.ts'
import type { DayClosePreview, Expense, ExpenseCategory } from '../../contract/money/expenses.ts'
import type { Payment, PaymentResult } from '../../contract/money/payments.ts'
import type { AuditSecurity } from '../../contract/reports/audit-staff.ts'
import type { DayReport } from '../../contract/reports/day.ts'
import type { ReminderRow } from '../../contract/settings/messages.ts'
import { checkBooks } from '../testing/books.ts'
import { addParty, aSale, buy, enterItem, expectOk, itemLine, sell } from '../testing/goods.ts'
import { checkClosedDays } from '../testing/history/branch-checks.ts'
import { startShop, type TestUser } from '../testing/shop.ts'
import { exampleDays, travelTo } from '../testing/worked-example.ts'

const reason = 'Typed wrong'

/** Enters an expense, a payment, a sale and a purchase on a day that is then closed, and sets the clock to the next day. */
async function startAfterClosing() {
  await travelTo(exampleDays[0])
  const { id, owner, hire } = await startShop()
  const manager = await hire('manager')
  const [drawer] = await expectOk<[CashAccount]>(owner.get('/ledger/accounts'))
  await expectOk(owner.patch(`/ledger/accounts/${drawer.id}`, { opening_balance: 100_000 }))
  const [ali, cable] = [await addParty(owner), await enterItem(owner)]
  const [category] = (await owner.get('/expenses/categories')).body
  const tea = await expectOk<Expense>(manager.post('/expenses', { category_id: category.id, amount: 520 }))
  await expectOk(manager.post('/payments', { party_id: ali.id, direction: 'in', amount: 4000 }))
  const [payment] = await expectOk<[Payment]>(owner.get('/payments'))
  const goods = { misc: [itemLine(cable, 2, 300)] }
  const sale = await sell(manager, { ...goods, party_id: ali.id })
  const purchase = await buy(manager, { ...goods, party_id: ali.id, paid: 600 })
  await expectOk(owner.post('/expenses/day-close', { counted: 0 }))
  await travelTo(exampleDays[1])
  return { id, owner, manager, drawer, ali, cable, goods, tea, payment, sale, purchase }
}
type Morning = Awaited<ReturnType<typeof startAfterClosing>>

const editExpense = ({ manager, tea }: Morning, change: object) =>
  manager.put(`/expenses/${tea.id}`, { category_id: tea.category_id, amount: 520, ...change })
const replaceSale = ({ manager, sale, ali }: Morning, change: object) =>
  manager.post(`/sales/${sale.id}/replace`, { ...aSale({ party_id: ali.id }), ...change, reason })
const replacePurchase = ({ manager, purchase, ali }: Morning, change: object) =>
  manager.post(`/purchases/${purchase.id}/replace`, { kind: 'supplier', party_id: ali.id, reason, ...change })

interface Outcome {
  in?: number
  out?: number
  /** The old and the new amount or date in the owner's security list. `null`: the edit changed neither. */
  logged: [number, number] | [string, string] | [null, null]
}

test.each<[string, (morning: Morning) => ReturnType<TestUser['post']>, Outcome]>([
  [
    'an expense is raised',
    (at) => editExpense(at, { amount: 50_520 }),
    { out: 50_000, logged: [520, 50_520] },
  ],
  ['an expense is lowered', (at) => editExpense(at, { amount: 500 }), { in: 20, logged: [520, 500] }],
  [
    'an expense is moved to another day',
    (at) => editExpense(at, { date: '2024-12-01' }),
    { logged: ['03-03-2025', '01-12-2024'] },
  ],
  [
    'a payment is raised',
    ({ manager, payment }) => manager.put(`/payments/${payment.id}`, { amount: 4500, reason }),
    { in: 500, logged: [4000, 4500] },
  ],
  [
    'a sale’s price is raised',
    (at) => replaceSale(at, { misc: [itemLine(at.cable, 2, 350)], paid: 700 }),
    { in: 100, logged: [600, 700] },
  ],
  [
    'a paid sale is changed to udhaar',
    (at) => replaceSale(at, { ...at.goods, paid: 0 }),
    { out: 600, logged: [600, 0] },
  ],
  [
    'a reference is added to a purchase',
    (at) => replacePurchase(at, { ...at.goods, paid: 600, reference: 'Lot 7' }),
    { logged: [null, null] },
  ],
  [
    'the paid amount of a purchase is corrected',
    ({ manager, purchase }) => manager.post(`/purchases/${purchase.id}/paid`, { paid_now: 200, reason }),
    { in: 400, logged: [600, 200] },
  ],
  [
    'a fully paid purchase is changed to partly paid',
    (at) => replacePurchase(at, { ...at.goods, paid: 500 }),
    { in: 100, logged: [600, 500] },
  ],
  [
    'the drawer’s opening balance is raised',
    ({ owner, drawer }) => owner.patch(`/ledger/accounts/${drawer.id}`, { opening_balance: 101_000 }),
    { in: 1000, logged: [100_000, 101_000] },
  ],
])('if %s after its day was closed, only the difference is booked today', async (_, correct, moved) => {
  const morning = await startAfterClosing()
  const { id, owner } = morning
  const look = () => expectOk<DayClosePreview>(owner.get('/expenses/day-close/preview'))
  const before = await look()
  await expectOk(correct(morning))
  const { in: cash_in = 0, out: cash_out = 0 } = moved
  expect(await look()).toEqual({
    ...before,
    cash_in,
    cash_out,
    expected: before.opening + cash_in - cash_out,
    drawer_token: expect.any(String),
  })
  const { rows } = await expectOk<AuditSecurity>(owner.get('/shop-audit/security?preset=today'))
  expect(rows.map(({ before, after }) => [before, after])).toEqual([moved.logged])
  await checkClosedDays(id)
  await checkBooks(id)
})

/** The money that was received and paid out on a day, from the day's report. */
const moneyOn = async (owner: TestUser, day: string) => {
  const { money_in, money_out } = await expectOk<DayReport>(
    owner.get(`/reports/day?date_from=${day}&date_to=${day}`),
  )
  return [money_in, money_out]
}

test.each([
  ['is dated onto a closed day', { made: exampleDays[1], date: exampleDays[0], amount: 5000 }, [0, 0]],
  [
    'is dated onto a closed day and raised',
    { made: exampleDays[1], date: exampleDays[0], amount: 6000 },
    [1000, 1000],
  ],
  [
    'is dated onto a closed day and lowered',
    { made: exampleDays[1], date: exampleDays[0], amount: 4700 },
    [300, 300],
  ],
  [
    'is dated from a closed day onto an open day',
    { made: exampleDays[0], date: exampleDays[1], amount: 5000 },
    [0, 0],
  ],
  [
    'is dated from a closed day onto an open day and raised',
    { made: exampleDays[0], date: exampleDays[1], amount: 5500 },
    [500, 500],
  ],
])(
  'money that %s stays in the report of its original day, and only the difference is booked today',
  async (_, entry, moved) => {
    await travelTo(exampleDays[0])
    const { id, owner } = await startShop()
    const ali = await addParty(owner)
    const [category] = (await owner.get('/expenses/categories')).body
    const cable = await enterItem(owner)
    const goods = { party_id: ali.id, misc: [itemLine(cable, 10, 1000)] }
    if (entry.made !== exampleDays[0]) await expectOk(owner.post('/expenses/day-close', { counted: 0 }))
    await travelTo(entry.made)
    const took = await expectOk<PaymentResult>(
      owner.post('/payments', { party_id: ali.id, direction: 'in', amount: 5000 }),
    )
    const tea = await expectOk<Expense>(owner.post('/expenses', { category_id: category.id, amount: 2000 }))
    const bill = await buy(owner, { ...goods, paid: 3000 })
    if (entry.made === exampleDays[0]) await expectOk(owner.post('/expenses/day-close', { counted: 0 }))
    await travelTo(exampleDays[2])
    const before = [await moneyOn(owner, exampleDays[0]), await moneyOn(owner, exampleDays[1])]

    const { date, amount } = entry
    const [more, paid] = [amount - 5000, 3000]
    await expectOk(owner.put(`/payments/${took.id}`, { amount, date, reason }))
    await expectOk(owner.put(`/expenses/${tea.id}`, { category_id: category.id, amount: 2000 + more, date }))
    const purchased_at = `${date}T10:00:00+05:00`
    await expectOk(
      owner.post(`/purchases/${bill.id}/replace`, { kind: 'supplier', ...goods, paid, purchased_at, reason }),
    )
    expect([await moneyOn(owner, exampleDays[0]), await moneyOn(owner, exampleDays[1])]).toEqual(before)
    expect(await moneyOn(owner, exampleDays[2])).toEqual(moved)
    await checkClosedDays(id)
    await checkBooks(id)
  },
)

test('money stays on its original day if its record’s date is changed to a closed day and then to other days', async () => {
  await travelTo(exampleDays[0])
  const { id, owner } = await startShop()
  const ali = await addParty(owner)
  const [category] = (await owner.get('/expenses/categories')).body
  const goods = { party_id: ali.id, misc: [itemLine(await enterItem(owner), 10, 1000)] }
  await expectOk(owner.post('/expenses/day-close', { counted: 0 }))
  await travelTo(exampleDays[3])
  const given = { party_id: ali.id, direction: 'in', amount: 5000 }
  let payment = await expectOk<{ id: string }>(owner.post('/payments', given))
  const tea = await expectOk<Expense>(owner.post('/expenses', { category_id: category.id, amount: 2000 }))
  let bill: { id: string } = await buy(owner, { ...goods, paid: 3000 })
  const look = () => Promise.all(exampleDays.map((day) => moneyOn(owner, day)))
  const before = await look()
  for (const date of [exampleDays[0], exampleDays[2], exampleDays[1], exampleDays[3], exampleDays[2]]) {
    payment = await expectOk(owner.put(`/payments/${payment.id}`, { amount: 5000, date, reason }))
    await expectOk(owner.put(`/expenses/${tea.id}`, { category_id: category.id, amount: 2000, date }))
    const purchased_at = `${date}T10:00:00+05:00`
    const edited = { kind: 'supplier', ...goods, paid: 3000, purchased_at, reason }
    bill = await expectOk(owner.post(`/purchases/${bill.id}/replace`, edited))
    expect(await look()).toEqual(before)
  }
  await checkClosedDays(id)
  await checkBooks(id)
})

test('a deleted bill does not count as the last entry on the khatas it belonged to', async () => {
  await travelTo(exampleDays[0])
  const { owner } = await startShop()
  const [ali, bilal] = [await addParty(owner), await addParty(owner, 'Bilal')]
  for (const { id } of [ali, bilal])
    await expectOk(owner.post(`/ledger/parties/${id}/opening-balance`, { party_owes: true, amount: 900 }))
  await travelTo(exampleDays[2])
  const misc = [{ description: 'Cover', qty: 1, unit_price: 500 }]
  const sale = await sell(owner, { party_id: ali.id, misc, paid: 0 })
  await expectOk(owner.post(`/sales/${sale.id}/customer`, { party_id: bilal.id, reason }))
  await expectOk(owner.post(`/sales/${sale.id}/void`, { reason }))
  const owing = await expectOk<ReminderRow[]>(owner.get('/notifications/reminders?min_days=0'))
  expect(owing.map(({ name, days_since }) => [name, days_since]).sort()).toEqual([
    ['Ali', 2],
    ['Bilal', 2],
  ])
})

test('an edited record keeps its date, and a date in the year 1900 is rejected', async () => {
  const morning = await startAfterClosing()
  const { manager, payment } = morning
  expect((await editExpense(morning, { amount: 900 })).body.date).toBe(exampleDays[0])
  expect((await manager.put(`/payments/${payment.id}`, { amount: 1, reason })).body.date).toBe(exampleDays[0])
  expect((await replaceSale(morning, { ...morning.goods, paid: 0 })).body.date).toBe(exampleDays[0])
  expect((await editExpense(morning, { date: '1900-01-01' })).status).toBe(422)
})

test('a cash count after midnight closes the previous day, and the next evening has its own count', async () => {
  await travelTo(exampleDays[0], '20:00')
  const { id, owner, hire } = await startShop()
  const salesman = await hire('salesman')
  const cable = await enterItem(owner)
  const sellFor = (paid: number) => sell(owner, { misc: [itemLine(cable, 1, paid)], paid })
  const look = () => expectOk<DayClosePreview>(salesman.get('/expenses/day-close/preview'))
  const close = (counted: number, drawer_token?: string) =>
    salesman.post('/expenses/day-close', { counted, drawer_token })

  await sellFor(1000)
  await travelTo(exampleDays[1], '00:20')
  await sellFor(300)
  const night = await look()
  expect(night).toMatchObject({ date: exampleDays[0], cash_in: 1000, since_midnight: 300, expected: 1300 })

  // Another till makes a sale while the salesman counts the cash, so his preview is stale.
  await sellFor(50)
  expect((await close(1300, night.drawer_token)).code).toBe('preview_stale')
  const monday = { date: exampleDays[0], counted: 1350, difference: 0 }
  expect((await close(1350, (await look()).drawer_token)).body).toMatchObject(monday)
  expect(await look()).toMatchObject({ closed: true })

  await travelTo(exampleDays[1], '23:40')
  const evening = await look()
  expect(evening).toMatchObject({
    date: exampleDays[1],
    closed: false,
    opening: 1000,
    cash_in: 350,
    expected: 1350,
  })
  expect((await close(1250, evening.drawer_token)).body).toMatchObject({
    date: exampleDays[1],
    difference: -100,
  })
  // A shortage that nobody corrects appears again every evening, so the preview also shows the last difference.
  await travelTo(exampleDays[2])
  expect(await look()).toMatchObject({ expected: 1350, last_difference: -100 })
  await checkClosedDays(id)
  await checkBooks(id)
})

test('money that the owner takes is not counted as an expense, even if it is corrected after its day was closed', async () => {
  await travelTo(exampleDays[0])
  const { owner } = await startShop()
  const categories = await expectOk<ExpenseCategory[]>(owner.get('/expenses/categories'))
  const took = { category_id: categories.find(({ key }) => key === 'owner_drawing')!.id }
  const early = await expectOk<Expense>(owner.post('/expenses', { ...took, amount: 500 }))
  await expectOk(owner.post('/expenses/day-close', { counted: 0 }))
  await travelTo(exampleDays[1])
  await expectOk(owner.put(`/expenses/${early.id}`, { ...took, amount: 700 }))
  const late = await expectOk<Expense>(owner.post('/expenses', { ...took, amount: 40 }))
  await expectOk(owner.put(`/expenses/${late.id}`, { ...took, amount: 40, date: exampleDays[0] }))
  const { went_out } = await expectOk<DayReport>(owner.get(`/reports/day?date_from=${exampleDays[1]}`))
  expect(went_out).toMatchObject({ expenses: 0, other: 240 })
})
