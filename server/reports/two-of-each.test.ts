import { expect, test } from 'vitest'
import type { CashAccount } from '../../contract/money/accounts.ts'
import type { Expense } from '../../contract/money/expenses.ts'
import type { AuditRankings } from '../../contract/reports/audit-people.ts'
import type { LedgerPage } from '../../contract/reports/books.ts'
import type { PartyJourney } from '../../contract/reports/parties.ts'
import {
  addParty,
  aSale,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  itemLine,
  phoneLine,
  sell,
  unitLine,
} from '../testing/goods.ts'
import { givePin, startShop } from '../testing/shop.ts'

/* With one user, one customer or one account in a shop, a report that takes the wrong one still looks right. */

test('reports name the right user, party and money account if a shop has several of each', async () => {
  const { owner, hire } = await startShop()
  const [manager, salesman] = [await hire('manager'), await hire('salesman')]
  const [ali, zain] = [await addParty(owner), await addParty(owner, 'Zain')]
  const [, bank] = await expectOk<CashAccount[]>(owner.get('/ledger/accounts'))
  const [cable, phone] = [await enterItem(owner), await enterPhone(owner)]
  await givePin(owner, '4321')
  const sale_rules = { below_asking: 'pin', asking_change: 'manager' }
  await expectOk(owner.patch('/shops/current', { sale_rules }))

  const used = await phoneLine(20_000, { condition: 'used' })
  const bought = await buy(manager, { party_id: zain.id, devices: [used], paid: 20_000 })
  const unchecked = unitLine({ id: bought.lines[0]!.device_id! }, 26_000)
  await sell(salesman, { party_id: ali.id, devices: [unchecked], override_reason: 'My neighbour' })
  await sell(salesman, { devices: [unitLine(phone, 44_000)], approval_pin: '4321' })
  const returned = await sell(salesman, { misc: [itemLine(cable, 1, 300)] })
  const line_ids = [returned.lines[0]!.id]
  await expectOk(manager.post('/returns/sale', { invoice_id: returned.id, line_ids, settlement: 'refund' }))
  const deleted = await sell(salesman, { misc: [itemLine(cable, 2, 300)] })
  await expectOk(manager.post(`/sales/${deleted.id}/void`, { reason: 'Entered twice' }))

  // Zain owes 500 for one bill, and is owed 150 for another.
  const udhaar = { party_id: zain.id, paid: 0 }
  const edited = await sell(salesman, { ...udhaar, misc: [itemLine(cable, 1, 300)] })
  const edit = { ...aSale({ ...udhaar, misc: [itemLine(cable, 1, 500)] }), reason: 'Typed wrong' }
  await expectOk(owner.post(`/sales/${edited.id}/replace`, edit))
  await buy(manager, { ...udhaar, misc: [itemLine(cable, 1, 150)] })
  const lent = { party_id: ali.id, direction: 'out', amount: 200, purpose: 'lending' }
  await expectOk(salesman.post('/payments', lent))

  const [{ id: category_id }] = await expectOk<[{ id: string }]>(owner.get('/expenses/categories'))
  await expectOk(manager.post('/expenses', { category_id, amount: 60 }))
  const wage = { category_id, amount: 40 }
  const { id: expense } = await expectOk<Expense>(salesman.post('/expenses', wage))
  const corrected = { ...wage, cash_account_id: bank!.id, staff_user_id: manager.id }
  await expectOk(owner.put(`/expenses/${expense}`, corrected))

  // biome-ignore lint/suspicious/noExplicitAny: each answer is held to the contract
  const read = (path: string) => expectOk<any>(owner.get(path))
  const audit = (part: string) => read(`/shop-audit/${part}preset=today`)
  const pick = (rows: Record<string, unknown>[], ...fields: string[]) =>
    rows.map((row) => fields.map((field) => row[field]))
  const bills = await audit('invoices?')
  expect.soft(pick(bills.by_user, 'user_name', 'sales', 'purchases', 'voids')).toEqual([
    ['salesman', 4, 0, 2],
    ['manager', 0, 2, 0],
  ])
  expect.soft(pick(bills.voided, 'by', 'amount')).toEqual([
    ['Bilal', 300],
    ['manager', 600],
  ])
  // The sales report counts a return for the user who made the bill, and the staff report for the user who took the goods back.
  const sales = await audit('sales?')
  expect
    .soft(pick(sales.by_user, 'user_name', 'bills', 'returns', 'billed'))
    .toEqual([['salesman', 4, 1, 70_800]])
  expect.soft(sales.rows[0]).toMatchObject({ user_name: 'salesman', party_name: 'Zain', billed: 500 })
  const { rows: staff } = await audit('staff?')
  expect
    .soft(staff.find((row: { user_name: string }) => row.user_name === 'manager'))
    .toMatchObject({ sales: { returns: 1 } })
  expect
    .soft(pick((await audit('security?kind=below_asking&')).rows, 'user_name', 'approved_by'))
    .toEqual([['salesman', 'Bilal']])
  expect.soft((await audit('security?kind=bypass&')).rows[0].user_name).toBe('salesman')

  const prices = await read('/reports/price-changes')
  expect
    .soft([...pick(prices.by_user, 'user_name'), ...pick(prices.rows, 'user_name', 'approved_by')])
    .toEqual([['salesman'], ['salesman', 'Bilal']])
  const checks = await audit('verification?')
  expect
    .soft([...pick(checks.by_user, 'user_name'), ...pick(checks.rows, 'user_name', 'party_name')])
    .toEqual([['salesman'], ['salesman', 'Zain']])
  const lending = await audit('lending?')
  expect
    .soft([...pick(lending.entries, 'by', 'party_name'), ...pick(lending.people, 'name', 'khata')])
    .toEqual([
      ['salesman', 'Ali'],
      ['Ali', 200],
    ])
  const spent = await audit('expenses?')
  expect.soft(pick(spent.largest, 'user_name', 'account', 'amount')).toEqual([
    ['manager', 'Cash (galla)', 60],
    ['salesman', 'Bank', 40],
  ])
  expect.soft(pick(spent.by_account, 'name', 'amount')).toEqual([
    ['Cash (galla)', 60],
    ['Bank', 40],
  ])

  const activity = await read('/staff-activity')
  expect.soft(pick(activity, 'user_name', 'sales_total', 'received', 'expenses_total')).toEqual([
    ['Bilal', 0, 0, 0],
    ['manager', 0, 0, 60],
    ['salesman', 70_500, 70_300, 40],
  ])
  expect.soft(pick((await read('/reports/overview')).recent.slice(0, 2), 'who', 'action')).toEqual([
    ['Bilal', 'update'],
    ['salesman', 'create'],
  ])
  expect.soft(pick((await read('/reports/day')).items, 'sold_by')).toEqual(Array(4).fill(['salesman']))
  const invoices = await read('/invoices')
  expect.soft([invoices.to_get, invoices.to_give]).toEqual([500, 150])
  expect.soft(pick(invoices.rows.slice(-2), 'party_name', 'total')).toEqual([
    ['Ali', 26_000],
    ['Zain', 20_000],
  ])
  const { rows: debtors } = await audit('rankings?metric=receivable&')
  expect.soft(pick(debtors, 'name', 'value', 'count')).toEqual([
    ['Zain', 350, 1],
    ['Ali', 200, 0],
  ])
})

test('if a phone was bought twice, the profit of each resale counts for the party who had sold it to the shop', async () => {
  const { owner } = await startShop()
  const [ali, zain] = [await addParty(owner), await addParty(owner, 'Zain')]
  const line = await phoneLine(20_000)
  const buyFrom = async (party_id: string, cost: number) => {
    const { lines } = await buy(owner, { party_id, devices: [{ ...line, cost }] })
    return { id: lines[0]!.device_id! }
  }
  await sell(owner, { party_id: ali.id, devices: [unitLine(await buyFrom(zain.id, 20_000), 26_000)] })
  await sell(owner, { devices: [unitLine(await buyFrom(ali.id, 22_000), 27_000)] })
  const { rows } = await expectOk<AuditRankings>(owner.get('/shop-audit/rankings?metric=suppliers_profit'))
  expect(rows.map(({ name, value }) => [name, value])).toEqual([
    ['Zain', 6_000],
    ['Ali', 5_000],
  ])

  // Ali brings back goods that a walk-in customer had bought. They must not be subtracted from what Ali himself has bought.
  const cover = await sell(owner, { misc: [{ description: 'Cover', qty: 1, unit_price: 300 }] })
  const back = {
    invoice_id: cover.id,
    line_ids: [cover.lines[0]!.id],
    settlement: 'refund',
    party_id: ali.id,
  }
  await expectOk(owner.post('/returns/sale', back))
  const journey = await expectOk<PartyJourney>(owner.get(`/shop-audit/parties/${ali.id}/journey`))
  expect(journey).toMatchObject({ sold: { value: 26_000 }, bought: { sourced_profit: 5_000 } })

  // A bill is moved from Ali's khata to Zain's. Its earlier journal lines keep Ali's name.
  const moved = await sell(owner, {
    party_id: ali.id,
    misc: [{ description: 'Glass', qty: 1, unit_price: 70 }],
    paid: 0,
  })
  await expectOk(owner.post(`/sales/${moved.id}/customer`, { party_id: zain.id, reason: 'Wrong man' }))
  const ledger = await expectOk<LedgerPage>(owner.get('/reports/general-ledger?account=receivable'))
  expect(ledger.rows.slice(-3).map(({ party_name }) => party_name)).toEqual(['Ali', 'Ali', 'Zain'])
})
