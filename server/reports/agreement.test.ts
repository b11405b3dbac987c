import { expect, test } from 'vitest'
import type { z } from 'zod'
import type { Api } from '../../contract/api.ts'
import { addDays, type Day } from '../../contract/days.ts'
import type { ExpenseCategory } from '../../contract/money/expenses.ts'
import { sumOf, toPaisa, toRupees } from '../../contract/money.ts'
import { stockPageStatuses } from '../../contract/stock/values.ts'
import { expectOk } from '../testing/goods.ts'
import { calculateByHand, type HandCalculation } from '../testing/history/by-hand.ts'
import { simulateHistory } from '../testing/history/history.ts'
import type { Branch } from '../testing/history/till.ts'
import { createSeededRandom } from '../testing/random.ts'
import type { TestUser } from '../testing/shop.ts'
import { movementSigns } from './figures/khatas.ts'
import { dayBefore, lastDays, monthUpTo, oneDay, type Period } from './figures/periods.ts'

test('after a random history, reports and exports match the figures calculated from the documents', {
  timeout: 300_000,
}, async () => {
  const { branches, days } = await simulateHistory({ seed: 2, days: 9, deedsPerDay: 45, eachEvening: payTax })
  const { pick } = createSeededRandom(2)
  const today = days.at(-1)!
  // Old balances and late purchases are dated before the first day, so include a few days more.
  const around = Array.from({ length: days.length + 6 }, (_, index) => addDays(today, 1 - index))
  const somePeriod = () => {
    const [date_from, date_to] = [pick(around), pick(days)].sort() as [Day, Day]
    return { date_from, date_to }
  }
  for (const { id, owner } of branches) {
    const byHand = await calculateByHand(id)
    // Charts of the longer periods are divided into weeks and months.
    const periods = [oneDay(pick(days)), somePeriod(), somePeriod(), lastDays(pick([40, 200]), today)]
    for (const period of periods) {
      const comparer = createReportComparer(owner, byHand, period)
      for (const prove of [proveProfit, proveBills, proveMoney, proveKhatas, proveLedgers])
        await prove(comparer)
    }
    for (const day of around) await proveBalances(createReportComparer(owner, byHand, oneDay(day)))
    await proveHome(createReportComparer(owner, byHand, oneDay(today)))
    await proveReasons(createReportComparer(owner, byHand, lastDays(400, today)))
  }
})

/** Enters the payment of sales tax every evening. The random history chooses this expense category too rarely. */
async function payTax(_: Day, branches: Branch[]) {
  for (const { owner } of branches) {
    const categories = await expectOk<ExpenseCategory[]>(owner.get('/expenses/categories'))
    const category_id = categories.find(({ key }) => key === 'tax_payable')!.id
    await expectOk(owner.post('/expenses', { category_id, amount: 1_250.5 }))
  }
}

type Read = keyof Api extends infer Name ? (Name extends `GET ${infer Path}` ? Path : never) : never
type AnswerOf<Path extends Read> = Api[`GET ${Path}`] extends { answer: infer Answer }
  ? z.output<Answer>
  : never
type Figure = number | null | undefined

/** Reads reports as the owner, for one period, and compares their figures. */
function createReportComparer(owner: TestUser, byHand: HandCalculation, period: Period) {
  const days = `date_from=${period.date_from}&date_to=${period.date_to}`
  const answers = new Map<string, Promise<unknown>>()
  const read = <Path extends Read>(path: Path, extraQuery = '') => {
    const url = `${path}?${days}&${extraQuery}`
    if (!answers.has(url)) answers.set(url, expectOk(owner.get(url)))
    return answers.get(url) as Promise<AnswerOf<Path>>
  }
  return {
    period,
    byHand,
    read,
    hand: byHand.figuresOf(period),
    /** All figures must equal the first one. */
    same(name: string, first: Figure, ...others: Figure[]) {
      expect(first, name).toBeTypeOf('number')
      expect.soft(others, `${name}, ${days}`).toEqual(others.map(() => first))
    },
    /** Each of the figures must be in a cell of the export. */
    async onPaper(path: Read, extraQuery: string, figures: Figure[]) {
      const sheet = String(await read(path, `format=csv&${extraQuery}`))
      const cells = sheet.split(/[,\r\n]/).map((cell) => Math.abs(Number(cell)))
      const missing = figures.filter((figure) => figure && !cells.includes(Math.abs(figure)))
      expect.soft(missing, `${path}?${extraQuery}, ${days}`).toEqual([])
    },
  }
}
type ReportComparer = ReturnType<typeof createReportComparer>

const plus = (...figures: Figure[]) => toRupees(sumOf(figures, (figure) => toPaisa(figure ?? 0)))
const sum = <Row>(rows: Row[], field: keyof Row) => plus(...rows.map((row) => row[field] as Figure))
const amounts = (record: object): number[] => Object.values(record).filter((one) => typeof one === 'number')

async function proveProfit({ read, same, onPaper, hand, byHand, period }: ReportComparer) {
  const [day, tab, overview] = [
    await read('/reports/day'),
    await read('/reports/profit-loss'),
    await read('/reports/overview'),
  ]
  const [audit, pnl] = [await read('/shop-audit/overview'), await read('/shop-audit/pnl')]
  const [spent, tax, repairs] = [
    await read('/shop-audit/expenses'),
    await read('/shop-audit/tax'),
    await read('/shop-audit/repairs'),
  ]
  const { current, series } = pnl
  same(
    'profit',
    hand.net_profit,
    day.profit,
    tab.net_profit,
    audit.profit?.net_profit,
    current.net_profit,
    sum(series, 'net_profit'),
  )
  same(
    'net sales',
    hand.net_sales,
    tab.net_sales,
    audit.sales.net_sales,
    current.net_sales,
    sum(series, 'net_sales'),
  )
  same('down to net sales', hand.net_sales, plus(tab.gross_sales, -tab.discounts, -tab.sales_returns))
  same('returns by book', hand.sales_returns, tab.sales_returns, audit.sales.sales_returns)
  same('cost of goods', hand.cogs, tab.cogs, audit.profit?.cogs, current.cogs)
  same('other income', hand.other_income, tab.other_income)
  const month = byHand.figuresOf(monthUpTo(period.date_to))
  expect
    .soft(overview.month)
    .toMatchObject({ profit: month.net_profit, sales: month.sales_total, expenses: month.expenses })
  const before = byHand.figuresOf(lastDays((await read('/shop-audit/period')).days, dayBefore(period)))
  same('profit before', before.net_profit, audit.previous.net_profit, pnl.previous.net_profit)

  same(
    'expenses',
    hand.expenses,
    day.expenses,
    tab.total_expenses,
    overview.expenses,
    audit.expenses.total,
    spent.total,
  )
  same(
    'expenses by rows',
    hand.expenses,
    plus(...amounts(tab.expenses!)),
    sum(spent.series, 'amount'),
    plus(sum(spent.by_category, 'amount'), -hand.drawings, -hand.tax_paid),
  )
  same('drawings', hand.drawings, tab.owner_drawing, spent.owner_drawing)
  same('expenses entered', sum(spent.by_user, 'amount'), sum(spent.by_account, 'amount'))
  same('tax paid over', hand.tax_paid, spent.tax_paid)
  same('tax', hand.tax, tab.tax_collected, tax.tax_on_invoices, sum(tax.rows, 'tax_amount'))
  same('tax after returns', hand.tax_net, tax.tax_net_of_returns)
  const jobs = overview.repairs ?? { profit: 0, income: 0, came: 0, delivered: 0 }
  const { income, parts, lab_customer, profit } = repairs.money
  same(
    'repair profit',
    hand.repair_income,
    tab.repair_income,
    jobs.profit,
    profit,
    plus(income, -parts!, -lab_customer!),
  )
  same('repair bills', hand.repair_bills, income, jobs.income)
  same('repairs taken in', repairs.counts.came, jobs.came)
  same('repairs given back', repairs.counts.given, jobs.delivered)

  await onPaper('/exports/profit-loss', '', [
    ...amounts({ ...tab, total_expenses: 0 }),
    ...amounts(tab.expenses!),
  ])
  await onPaper('/exports/day', '', [day, day.came_in, day.went_out, day.received].flatMap(amounts))
  await onPaper('/exports/expenses', '', [
    plus(sum(spent.by_user, 'amount'), -hand.drawings, -hand.tax_paid),
    hand.drawings,
    hand.tax_paid,
  ])
  await onPaper(
    '/reports/overview/export',
    '',
    [overview, overview.sales, overview.purchases, overview.month].flatMap(amounts),
  )
  await onPaper('/shop-audit/report', 'sections=summary', [
    hand.net_profit,
    hand.net_sales,
    ...amounts(audit.money),
  ])
  await onPaper('/shop-audit/report', 'sections=pnl', [current, pnl.previous].flatMap(amounts))
  await onPaper(
    '/shop-audit/report',
    'sections=expenses,tax,repairs',
    [spent, tax, repairs.money].flatMap(amounts),
  )
}

const onScreenOnly = { change_pct: 0, margin_pct: 0, cash_bills: 0, credit_bills: 0, returns: 0 }

async function proveBills({ read, same, onPaper, hand }: ReportComparer) {
  const [day, overview, audit] = [
    await read('/reports/day'),
    await read('/reports/overview'),
    await read('/shop-audit/overview'),
  ]
  const [sales, purchases, papers] = [
    await read('/shop-audit/sales'),
    await read('/shop-audit/purchases'),
    await read('/shop-audit/invoices'),
  ]
  const [staff, products, top] = [
    await read('/shop-audit/staff'),
    await read('/shop-audit/products'),
    await read('/reports/top-sellers'),
  ]
  const returns = (await read('/shop-audit/returns')).sale
  const ofKind = (name: string) => papers.by_kind.find(({ kind }) => kind === name)
  const sellers = staff.rows.flatMap((row) => row.sales ?? [])
  const { totals } = sales

  same(
    'sold',
    hand.sales_total,
    day.sales_total,
    overview.sales.total,
    sum(top, 'amount'),
    sum(
      day.items.filter((item) => !item.returned),
      'amount',
    ),
  )
  same(
    'billed',
    hand.billed,
    totals.billed,
    ofKind('sale')?.amount,
    staff.totals.sales_billed,
    plus(totals.at_counter, totals.on_credit, hand.exchanged),
  )
  same(
    'billed by rows',
    hand.billed,
    sum(sales.by_status, 'amount'),
    ...[sales.series, sales.by_user, sales.by_party, sales.rows].map((rows) =>
      sum<{ billed: number }>(rows, 'billed'),
    ),
  )
  same(
    'bills',
    hand.bills,
    overview.sales.count,
    audit.sales.invoices,
    totals.bills,
    ofKind('sale')?.count,
    sum(sellers, 'bills'),
  )
  same(
    'phones sold',
    hand.phones_sold,
    day.phones_sold,
    overview.sales.phones,
    audit.sales.phones_sold,
    returns.totals.phones_sold,
  )
  same(
    'profit on bills',
    hand.profit_on_bills,
    overview.sales.profit,
    totals.profit,
    sum(sales.by_user, 'profit'),
    products.total_profit,
    ...[top, products.rows, sellers].map((rows) => sum<{ profit: Figure }>(rows, 'profit')),
  )
  same('profit on sales', hand.profit_on_sales, audit.profit?.gross_profit)
  same(
    'sales of the products without tax',
    hand.sales_without_tax,
    products.total_revenue,
    sum(products.rows, 'revenue'),
    sum(products.series, 'revenue'),
  )
  same('returned from the bills', plus(hand.billed, -hand.sales_total), totals.returned)
  for (const { total, paid, exchanged, credit } of [overview.sales, overview.purchases])
    same('how the bills were settled', total!, plus(paid, exchanged, credit))
  same(
    'udhaar given',
    hand.udhaar_given,
    day.udhaar_given,
    overview.udhaar_given,
    totals.on_credit,
    sum(sellers, 'on_credit'),
  )
  same('paid with bills', hand.paid_with_bills, plus(...amounts(day.received)))
  same(
    'billed, from the payments',
    hand.billed,
    plus(...amounts(day.received), hand.exchanged, day.udhaar_given),
  )
  same(
    'named customers',
    hand.sold_to_named,
    (await read('/shop-audit/rankings', 'metric=customers_sales')).total,
  )
  same(
    'received from people',
    plus(hand.paid_with_bills, hand.udhaar_received, hand.borrowed, hand.taken_for_repairs),
    overview.payments.in.total,
    sum(await read('/staff-activity'), 'received'),
  )
  same('still due', totals.due, sum(sales.rows, 'due'), sum(papers.by_status, 'due'))
  same('discounts', totals.discount, staff.totals.discount, sum(sales.by_user, 'discount'))

  same(
    'bought',
    hand.bought,
    purchases.totals.total,
    ofKind('purchase')?.amount,
    sum(purchases.by_status, 'amount'),
    ...[purchases.series, purchases.by_user, purchases.by_party, purchases.rows].map((rows) =>
      sum<{ total: number }>(rows, 'total'),
    ),
  )
  same(
    'bought and kept',
    hand.purchases,
    overview.purchases.total,
    (await read('/shop-audit/rankings', 'metric=suppliers_purchases')).total,
  )
  same(
    'phones bought',
    hand.phones_bought,
    overview.purchases.phones,
    audit.purchases.phones_bought,
    purchases.totals.phones,
  )
  same('still owed', purchases.totals.owed, sum(purchases.rows, 'owed'))

  same(
    'returned',
    hand.returned,
    overview.returns.sale.amount,
    returns.totals.amount,
    ofKind('sale_return')?.amount,
    sum(returns.by_reason, 'amount'),
  )
  same('refunded', hand.refunded, day.returns_refunded, overview.returns.sale.refund, returns.totals.refund)
  same('cuts', hand.cuts, day.returns_kept, overview.returns.sale.kept, returns.totals.kept)
  same('phones returned', hand.phones_returned, overview.returns.sale.phones, returns.totals.phones)

  const settled = ({ paid, exchanged }: typeof overview.sales | typeof overview.purchases) => [
    paid,
    exchanged,
  ]
  await onPaper('/exports/sales', '', [
    ...[hand.billed, hand.sales_total, hand.tax, totals.due],
    ...settled(overview.sales),
  ])
  await onPaper('/exports/purchases', '', [
    ...[hand.bought, purchases.totals.owed],
    ...settled(overview.purchases),
  ])
  await onPaper('/exports/top-sellers', '', top.flatMap(amounts))
  await onPaper(
    '/shop-audit/report',
    'sections=sales,purchases',
    [totals, purchases.totals].flatMap((all) => amounts({ ...all, ...onScreenOnly })),
  )
  await onPaper('/shop-audit/report', 'sections=products,invoices,staff', [
    products.total_revenue,
    products.total_profit,
    ...papers.by_kind.map(({ amount }) => amount),
    ...sellers.map(({ billed }) => billed),
  ])
}

async function proveMoney({ read, same, onPaper, hand, byHand, period }: ReportComparer) {
  const [day, cash, { money }] = [
    await read('/reports/day'),
    await read('/shop-audit/cash'),
    await read('/shop-audit/overview'),
  ]
  const { accounts } = cash
  same(
    'money in',
    hand.money_in,
    day.money_in,
    plus(...amounts(day.came_in)),
    cash.in_total,
    plus(...amounts(cash.in)),
    sum(accounts, 'cash_in'),
  )
  same(
    'money out',
    hand.money_out,
    day.money_out,
    plus(...amounts(day.went_out)),
    cash.out_total,
    plus(...amounts(cash.out)),
    sum(accounts, 'cash_out'),
  )
  same(
    'money at the start',
    byHand.balancesOn(dayBefore(period)).money,
    cash.opening,
    money.opening,
    sum(accounts, 'opening'),
  )
  same(
    'money at the end',
    byHand.balancesOn(period.date_to).money,
    cash.closing,
    money.closing,
    sum(accounts, 'closing'),
    sum(cash.by_kind, 'closing'),
    plus(money.opening, money.inflows, -money.outflows),
  )
  for (const { name, opening, cash_in, cash_out, closing } of accounts)
    same(name, closing, plus(opening, cash_in, -cash_out))
  same('payments in', plus(hand.udhaar_received, hand.borrowed), sum(cash.payments_by_method, 'in'))
  same('payments out', plus(hand.paid_to_people, hand.lent), sum(cash.payments_by_method, 'out'))
  await onPaper('/shop-audit/report', 'sections=cash', [cash, cash.in, cash.out].flatMap(amounts))
  expect.soft((await read('/shop-audit/reconcile')).checks.filter(({ ok }) => !ok)).toEqual([])
}

/**
 * Compares the amounts by reason, such as "udhaar received", with the other figures of the same name. They are equal only
 * in a period that includes the voided documents and their reversals.
 */
async function proveReasons({ read, same, hand }: ReportComparer) {
  const [day, cash] = [await read('/reports/day'), await read('/shop-audit/cash')]
  const { movement } = await read('/shop-audit/udhaar')
  same('udhaar given, by movement', hand.udhaar_given, movement.udhaar_given)
  same('udhaar taken, by movement', hand.udhaar_taken, movement.udhaar_taken)
  same('received, by movement', hand.udhaar_received, movement.received)
  same('paid, by movement', hand.paid_to_people, movement.paid)
  same(
    'lent and borrowed, by movement',
    plus(hand.lent, -hand.borrowed),
    plus(movement.lent, -movement.borrowed),
  )
  same('udhaar received, by reason', day.udhaar_received, day.came_in.udhaar_back)
  const { totals } = await read('/shop-audit/sales')
  same('paid at the counter', totals.at_counter, day.came_in.sales)
  const bought = (await read('/shop-audit/purchases')).totals
  same(
    'paid at purchase',
    bought.at_counter,
    plus(day.went_out.stock, hand.paid_to_exchangers),
    plus(cash.out.stock_now, hand.paid_to_exchangers),
  )
  same(
    'expenses paid',
    plus(day.expenses, -hand.expenses_in_goods),
    day.went_out.expenses,
    plus(cash.out.expenses, -hand.drawings, -hand.tax_paid),
  )
}

async function proveKhatas({ read, same, onPaper, hand, byHand, period }: ReportComparer) {
  const [udhaar, lending, { debt }] = [
    await read('/shop-audit/udhaar'),
    await read('/shop-audit/lending', `as_of=${period.date_to}`),
    await read('/shop-audit/overview'),
  ]
  const [day, overview] = [await read('/reports/day'), await read('/reports/overview')]
  const [start, end] = [byHand.balancesOn(dayBefore(period)), byHand.balancesOn(period.date_to)]
  for (const [side, name] of [
    ['receivable', 'to_get'],
    ['payable', 'to_give'],
  ] as const) {
    same(`${name} at the start`, start[name], udhaar[side]?.opening, debt[side].opening)
    const ranked = await read('/shop-audit/rankings', `metric=${side}`)
    same(`${name} at the end`, end[name], udhaar[side]?.closing, debt[side].closing, ranked.total)
    same(`people ${name} at the end`, ranked.parties, udhaar[side]?.parties, debt[side].parties)
    same(
      `${name} now`,
      overview.dues[name],
      udhaar[side]?.current,
      sum(udhaar[`${side}_rows`]!, 'amount'),
      sum(udhaar[`${side}_bands`]!, 'amount'),
    )
    // The amounts due on a party's phones must not exceed the balance of his khata, whatever he returned from other bills.
    const bills = new Map(
      udhaar.phones.filter((phone) => phone.side === side).map((phone) => [phone.no, phone]),
    )
    for (const name of new Set([...bills.values()].map(({ party_name }) => party_name))) {
      const owed = [...bills.values()].filter(({ party_name }) => party_name === name)
      const khata = udhaar[`${side}_rows`]!.find((row) => row.name === name)
      expect.soft(sum(owed, 'doc_remaining'), `${side} of ${name}`).toBeLessThanOrEqual(khata?.amount ?? 0)
    }
  }
  const moved = Object.entries(movementSigns).map(([name, sign]) => sign * udhaar.movement[name as 'paid']!)
  same('all khatas', plus(end.to_get, -end.to_give), plus(start.to_get, -start.to_give, ...moved))
  same(
    'udhaar received',
    hand.udhaar_received,
    day.udhaar_received,
    overview.udhaar_collected,
    debt.received_in_period,
  )
  same('paid to people', hand.paid_to_people, debt.paid_in_period)
  for (const way of ['lent', 'borrowed'] as const)
    same(
      way,
      hand[way],
      lending.totals[way],
      sum(lending.series, way),
      sum(lending.by_method, way),
      sum(lending.people, way),
    )
  same('len-den to get', lending.as_of?.owed_to_shop.amount, udhaar.lending.receivable)
  await onPaper('/shop-audit/report', 'sections=udhaar,lending', [
    ...moved,
    end.to_get,
    end.to_give,
    hand.lent,
    hand.borrowed,
  ])
}

async function proveLedgers({ read, same, onPaper, period }: ReportComparer) {
  const { rows } = await read('/reports/trial-balance', `as_of=${period.date_to}`)
  const balanceOf = (...keys: string[]) =>
    plus(...rows.filter(({ key }) => keys.includes(key)).flatMap(({ debit, credit }) => [debit, -credit]))
  for (const { key, kind } of await read('/reports/chart-of-accounts')) {
    if (key === 'payable') continue
    const ledger = await read('/reports/general-ledger', `account=${key}&limit=5000`)
    const side = ['liability', 'equity', 'income'].includes(kind) ? -1 : 1
    const balance = key === 'receivable' ? balanceOf(key, 'payable') : plus(side * balanceOf(key))
    const moved = plus(sum(ledger.rows, 'debit'), -sum(ledger.rows, 'credit'))
    same(
      key,
      balance,
      ledger.closing,
      plus(ledger.opening, side * moved),
      ledger.rows.at(-1)?.balance ?? ledger.opening,
    )
    same(`${key}, debits`, ledger.debit, sum(ledger.rows, 'debit'))
    if (key === 'receivable')
      await onPaper('/exports/general-ledger', `account=${key}`, amounts({ ...ledger, count: 0 }))
  }
}

async function proveBalances({ read, same, byHand, period }: ReportComparer) {
  const [sheet, trial] = [
    await read('/reports/balance-sheet', `as_of=${period.date_to}`),
    await read('/reports/trial-balance', `as_of=${period.date_to}`),
  ]
  const { money, inventory, to_get, to_give } = byHand.balancesOn(period.date_to)
  same(
    'assets',
    plus(money, inventory, to_get),
    sheet.total_assets,
    sum(sheet.assets, 'amount'),
    plus(sheet.total_liabilities, sheet.total_owner),
    plus(sum(sheet.liabilities, 'amount'), sum(sheet.owner, 'amount')),
  )
  same('to give', to_give, sheet.liabilities.find(({ key }) => key === 'payable')?.amount)
  same('trial balance', trial.debit, trial.credit, sum(trial.rows, 'debit'), sum(trial.rows, 'credit'))
  const [shelf, { stock }] = [
    await read('/shop-audit/inventory', `as_of=${period.date_to}`),
    await read('/shop-audit/overview'),
  ]
  same('units on the day', shelf.count, stock.closing.count, sum(shelf.by_condition, 'count'))
  same('cost of the units on the day', shelf.cost_value, stock.closing.cost_value)
  expect.soft([sheet.balanced, trial.balanced]).toEqual([true, true])
}

async function proveHome({ read, same, onPaper, byHand, period }: ReportComparer) {
  const [home, trends, sheet] = [
    await read('/reports/dashboard'),
    await read('/reports/trends', 'days=30'),
    await read('/reports/balance-sheet'),
  ]
  expect.soft(trends.rows).toEqual(
    trends.rows.map(({ date }) => {
      const { sales_total, purchases, net_profit } = byHand.figuresOf(oneDay(date))
      const { to_get, to_give } = byHand.balancesOn(date)
      return { date, sales: sales_total, purchases, profit: net_profit, to_get, to_give }
    }),
  )
  expect.soft(home.sales_7d).toEqual(trends.rows.slice(-7).map(({ date, sales }) => ({ date, total: sales })))
  const allTime = await read('/shop-audit/overview', 'preset=all_time')
  same(
    'profit so far',
    byHand.figuresOf(lastDays(400, period.date_to)).net_profit,
    trends.totals.profit,
    allTime.profit?.net_profit,
    sheet.owner.find(({ key }) => key === 'profit')?.amount,
  )
  const now = byHand.balancesOn(period.date_to)
  expect.soft(home).toMatchObject({ cash_in_hand: now.money, receivable: now.to_get, payable: now.to_give })
  const today = await read('/shop-audit/cash', 'preset=today')
  const movedToday = (isCounted: (kind: string) => boolean) =>
    plus(...today.accounts.flatMap((one) => (isCounted(one.kind) ? [one.cash_in, -one.cash_out] : [])))
  same(
    'money today',
    (await read('/reports/day')).cash_net,
    movedToday(() => true),
    plus(home.today_cash, home.today_bank),
  )
  same(
    'cash today',
    home.today_cash,
    movedToday((kind) => kind === 'cash'),
  )

  const [shelf, ages, types] = [
    await read('/shop-audit/inventory'),
    await read('/shop-audit/inventory/ageing'),
    await read('/reports/stock-by-type'),
  ]
  const old = await read('/reports/stock-ageing')
  same(
    'units',
    allTime.stock.closing.count,
    shelf.count,
    types.total.count,
    sum(old, 'count'),
    sum(ages.bands, 'count'),
    allTime.stock.current.count,
  )
  same(
    'cost of the units',
    allTime.stock.current.cost_value,
    shelf.cost_value,
    types.total.cost,
    sum(old, 'value'),
    sum(ages.rows, 'cost'),
    sum(shelf.by_supplier, 'cost'),
  )
  same(
    'asking prices of the units',
    allTime.stock.current.asking_value,
    shelf.asking_value,
    types.total.retail,
    sum(shelf.by_brand, 'asking'),
  )
  const worth = await read('/reports/stock-summary')
  same('units in the shop', shelf.count, home.stock_count, worth.count)
  same(
    'value of the units in the shop',
    shelf.cost_value,
    home.stock_worth,
    worth.value,
    sum(worth.brands, 'value'),
  )
  const status = await read('/devices/stock-status')
  same('all goods', now.inventory, home.stock_value_cost, status.value_cost)
  const { on_hand } = status.units
  const listed = await read('/devices', `statuses=${stockPageStatuses}&limit=1000`)
  const { alerts } = await read('/reports/overview')
  same(
    'phones on hand',
    on_hand,
    listed.length,
    alerts.on_hand,
    sum(
      Object.values(status.by_kind).map((n) => ({ n })),
      'n',
    ),
  )
  same('cost of the phones on hand', status.units_value_cost, sum(listed, 'cost_price'))
  await onPaper('/exports/stock-summary', '', [worth.value])
  await onPaper('/exports/stock-cost', '', [worth.value])
  await onPaper('/exports/stock-ageing', '', [shelf.cost_value, shelf.asking_value])
  await onPaper('/shop-audit/report', 'sections=inventory,ageing', amounts(shelf))
  await onPaper('/exports/khata', '', [now.to_get, now.to_give])
  await onPaper(
    '/exports/parties',
    '',
    (await read('/parties')).map(({ balance }) => balance),
  )
  await onPaper('/exports/forecast', '', amounts(await read('/reports/forecast')))
}
