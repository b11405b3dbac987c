import type { Day } from '../../../contract/days.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import { emptySql, listViaJson, sql, type Transaction } from '../../core/database/database.ts'
import { type Asker, canManage } from '../../core/http/requests.ts'
import { bucketSql, dayInPeriodSql, listBuckets, type Period } from './periods.ts'

/*
 * The sums in this file come from the ledger: a return is subtracted on the day on which it was made, and tax is left out. Every
 * profit that a screen shows for a period is calculated here.
 */

export type Profit = ReturnType<typeof calculateProfit>

export const readProfit = async (
  tx: Transaction,
  shop: string,
  period: Period,
  viewer?: Viewer,
): Promise<Profit> =>
  calculateProfit(
    await tx.list<AccountSum>(sql`
      select account, reason, sum(live_net_paisa)::bigint as paisa from ledger_day
      where shop_id = ${shop} and ${dayInPeriodSql(period)} and ${isProfitAccountSql(viewer)} group by account, reason`),
  )

/** Calculates the profit for each bucket of the period. */
export async function listProfits(tx: Transaction, shop: string, period: Period, viewer?: Viewer) {
  const sums = await listViaJson<AccountSum & { bucket: Day }>(
    tx,
    sql`
    select ${bucketSql(period)} as bucket, account, reason, sum(live_net_paisa)::bigint as paisa from ledger_day
    where shop_id = ${shop} and ${dayInPeriodSql(period)} and ${isProfitAccountSql(viewer)} group by 1, 2, 3`,
  )
  return listBuckets(period).map((bucket) => ({
    bucket,
    ...calculateProfit(sums.filter((sum) => sum.bucket === bucket)),
  }))
}

/**
 * The user for whom the figures are calculated. If no user is given, the figures include all expenses, even those that salesmen
 * and technicians may not see.
 */
export type Viewer = Pick<Asker, 'user'>

/**
 * Selects the accounts that make up the profit. For salesmen and technicians, leaves out the expenses without an entry in the list
 * of expenses: they are what written-off goods and the free-text lines of purchases have cost.
 */
const isProfitAccountSql = (viewer: Viewer | undefined) => sql`account not in ('cash', 'people', 'inventory')
  ${viewer && !canManage(viewer) ? sql`and (reason = 'expense' or account <> 'purchases' and account not like 'expense:%')` : emptySql}`

interface AccountSum {
  account: string
  reason: string
  /** Positive: debit. Negative: credit. */
  paisa: Paisa
}

/** Calculates the lines of a profit statement from the sums of the ledger's accounts. */
function calculateProfit(sums: AccountSum[]) {
  const returnSums = sums.filter((sum) => sum.reason === 'sale_return')
  const sumsWithoutReturns = sums.filter((sum) => sum.reason !== 'sale_return')
  const taxPaymentSums = sums.filter((sum) => sum.reason === 'expense' && sum.account === 'tax_payable')
  const netDebit = (account: string, includedSums = sums): Paisa =>
    sumOf(includedSums, (sum) => (sum.account === account ? sum.paisa : 0))
  const netCredit = (account: string, includedSums = sums): Paisa => 0 - netDebit(account, includedSums)

  const expenses = sumExpenses(sums)

  const netSales: Paisa = netCredit('sales') - netDebit('discounts')
  const grossProfit: Paisa = netSales - netDebit('cogs')
  const totalExpenses: Paisa = sumOf(expenses, ([, paisa]) => paisa)
  const operatingProfit: Paisa = grossProfit - totalExpenses
  const netProfit: Paisa = operatingProfit + netCredit('repair_income') + netCredit('other_income')
  return {
    gross_sales_paisa: netCredit('sales', sumsWithoutReturns),
    discounts_paisa: netDebit('discounts'),
    sales_returns_paisa: netDebit('sales', returnSums),
    net_sales_paisa: netSales,
    cogs_paisa: netDebit('cogs'),
    gross_profit_paisa: grossProfit,
    /** Amounts by the category's key, the largest first. Includes lost stock, but not what the owner took for himself. */
    expenses: Object.fromEntries(expenses) as Record<string, Paisa>,
    total_expenses_paisa: totalExpenses,
    operating_profit_paisa: operatingProfit,
    repair_income_paisa: netCredit('repair_income'),
    other_income_paisa: netCredit('other_income'),
    net_profit_paisa: netProfit,
    /** The tax on the period's bills. Tax that was refunded with returns is in `tax_returned_paisa`. */
    tax_collected_paisa:
      netCredit('tax_payable', sumsWithoutReturns) + sumOf(taxPaymentSums, (sum) => sum.paisa),
    tax_returned_paisa: netDebit('tax_payable', returnSums),
    /** Sales tax that the shop paid to the government. */
    tax_paid_paisa: sumOf(taxPaymentSums, (sum) => sum.paisa),
    owner_drawing_paisa: netDebit('owner_drawing'),
  }
}

const isExpenseAccount = (account: string) => account === 'purchases' || account.startsWith('expense:')

/** Adds up the expenses by the key of their category, the largest first. */
function sumExpenses(sums: AccountSum[]): [string, Paisa][] {
  const expenses = new Map<string, Paisa>()
  for (const { account, paisa } of sums) {
    if (!isExpenseAccount(account)) continue
    // The accounts `purchases` and `expense:purchases` have the same key, because they are shown as one line.
    const key = account.replace('expense:', '')
    expenses.set(key, (expenses.get(key) ?? 0) + paisa)
  }
  return [...expenses]
    .filter(([, paisa]) => paisa !== 0)
    .sort((a, b) => b[1] - a[1] || a[0].localeCompare(b[0]))
}

/**
 * Lists the balance of every account of the ledger at the end of a day. Positive: debit. Negative: credit. Money accounts have
 * the key `cash:<id>`, and all khatas together have the key `people`.
 */
export const listAccountBalances = (tx: Transaction, shop: string, day: Day) =>
  tx.list<{ key: string; balance_paisa: Paisa }>(sql`
    select concat_ws(':', account, cash_account_id) as key, sum(debit_paisa - credit_paisa)::bigint as balance_paisa
    from ledger_day where shop_id = ${shop} and day <= ${day} group by account, cash_account_id order by 1`)
