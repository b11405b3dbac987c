import type { Day } from '../../../contract/days.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import { emptySql, listAsJson, sql, type Transaction } from '../../core/database/database.ts'
import { type Asker, canManage } from '../../core/http/requests.ts'
import { bucketOf, listBuckets, type Period, within } from './periods.ts'

/*
 * By book: a return counts on the day it came back, tax is left out, and so is whatever was deleted or corrected,
 * together with its counter entry. Every profit of a period that any screen shows comes from here.
 */

export type Profit = ReturnType<typeof workOutProfit>

export const readProfit = async (
  tx: Transaction,
  shop: string,
  period: Period,
  reader?: Reader,
): Promise<Profit> =>
  workOutProfit(
    await tx.list<AccountSum>(sql`
      select account, why, sum(live_paisa)::bigint as paisa from ledger_day
      where shop_id = ${shop} and ${within(period)} and ${isResultFor(reader)} group by account, why`),
  )

/**
 * `from ${returnedLines(shop, period)} line`: what customers brought back in the period, of whichever day its bill is. By these
 * amounts the period's net sales and its profit on sales are less than those of the lines sold in it.
 */
export const returnedLines = (shop: string, period: Period) => sql`(
  select line.sale_id, line.device_id, line.item_id, line.label, line.qty, back.day, line.net_total_paisa - line.tax_paisa as revenue_paisa,
    line.net_total_paisa - line.tax_paisa - returned.cost_paisa as profit_paisa
  from bill_return back
  join bill_return_line returned on returned.shop_id = back.shop_id and returned.return_id = back.id
  join sale_line line on line.shop_id = back.shop_id and line.id = returned.sale_line_id
  where back.shop_id = ${shop} and ${within(period, 'back.day')} and back.kind = 'sale' and back.voided_at is null
)`

/** The same for every bucket of the period. */
export async function listProfits(tx: Transaction, shop: string, period: Period, reader?: Reader) {
  const sums = await listAsJson<AccountSum & { bucket: Day }>(
    tx,
    sql`
    select ${bucketOf(period)} as bucket, account, why, sum(live_paisa)::bigint as paisa from ledger_day
    where shop_id = ${shop} and ${within(period)} and ${isResultFor(reader)} group by 1, 2, 3`,
  )
  return listBuckets(period).map((bucket) => ({
    bucket,
    ...workOutProfit(sums.filter((sum) => sum.bucket === bucket)),
  }))
}

/** Name him wherever every role is shown the expenses. */
export type Reader = Pick<Asker, 'user'>

/** Goods are written off at their cost, so staff get the expenses without them. */
const isResultFor = (reader: Reader | undefined) => sql`account not in ('cash', 'people', 'inventory')
  ${reader && !canManage(reader) ? sql`and (account <> 'expense:stock_loss' or why = 'expense')` : emptySql}`

interface AccountSum {
  account: string
  why: string
  /** Above 0 on the debit side. */
  paisa: Paisa
}

function workOutProfit(sums: AccountSum[]) {
  const returns = sums.filter((sum) => sum.why === 'sale_return')
  const others = sums.filter((sum) => sum.why !== 'sale_return')
  const taxPaid = sums.filter((sum) => sum.why === 'expense' && sum.account === 'tax_payable')
  const debited = (account: string, among = sums): Paisa =>
    sumOf(among, (sum) => (sum.account === account ? sum.paisa : 0))
  const credited = (account: string, among = sums): Paisa => 0 - debited(account, among)

  const spent = [...new Set(sums.map((sum) => sum.account))]
    .filter((account) => account === 'purchases' || account.startsWith('expense:'))
    .map((account) => [account.replace('expense:', ''), debited(account)] as const)
  // Typed purchase lines and expenses of the category of that name are one line.
  const expenses = [...new Set(spent.map(([key]) => key))]
    .map((key) => [key, sumOf(spent, ([its, paisa]) => (its === key ? paisa : 0))] as const)
    .filter(([, paisa]) => paisa !== 0)
    .sort((a, b) => b[1] - a[1] || a[0].localeCompare(b[0]))

  // Lost stock and typed purchase lines: no money left for them as an expense.
  const inGoods = sums.filter(
    ({ account, why }) => why !== 'expense' && (account === 'purchases' || account.startsWith('expense:')),
  )

  const netSales: Paisa = credited('sales') - debited('discounts')
  const grossProfit: Paisa = netSales - debited('cogs')
  const totalExpenses: Paisa = sumOf(expenses, ([, paisa]) => paisa)
  const operatingProfit: Paisa = grossProfit - totalExpenses
  const netProfit: Paisa = operatingProfit + credited('repair_income') + credited('other_income')
  return {
    gross_sales_paisa: credited('sales', others),
    discounts_paisa: debited('discounts'),
    sales_returns_paisa: debited('sales', returns),
    net_sales_paisa: netSales,
    cogs_paisa: debited('cogs'),
    gross_profit_paisa: grossProfit,
    /** Paisa by the category's key, biggest first. Lost stock and typed purchase lines are among them, drawings not. */
    expenses: Object.fromEntries(expenses) as Record<string, Paisa>,
    total_expenses_paisa: totalExpenses,
    /** Of them what was no expense of money: lost stock, typed purchase lines. */
    expenses_in_goods_paisa: sumOf(inGoods, (sum) => sum.paisa),
    operating_profit_paisa: operatingProfit,
    repair_income_paisa: credited('repair_income'),
    other_income_paisa: credited('other_income'),
    net_profit_paisa: netProfit,
    /** On the period's bills. What returns gave back of it stands apart. */
    tax_collected_paisa: credited('tax_payable', others) + sumOf(taxPaid, (sum) => sum.paisa),
    tax_returned_paisa: debited('tax_payable', returns),
    /** To the government. */
    tax_paid_paisa: sumOf(taxPaid, (sum) => sum.paisa),
    owner_drawing_paisa: debited('owner_drawing'),
  }
}

/**
 * Every account of the ledger at the end of a day, above 0 on the debit side, with every entry as it then stood: they add
 * up to 0. Money is `cash:<id>`; all khatas together are `people`, whose two sides `sumKhatasOn` tells.
 */
export const listBalances = (tx: Transaction, shop: string, day: Day) =>
  tx.list<{ key: string; balance_paisa: Paisa }>(sql`
    select concat_ws(':', account, cash_account_id) as key, sum(debit_paisa - credit_paisa)::bigint as balance_paisa
    from ledger_day where shop_id = ${shop} and day <= ${day} group by account, cash_account_id order by 1`)
