import type { Day } from '../../../contract/days.ts'
import type { Paisa } from '../../../contract/money.ts'
import { rawSql, sql, type Transaction } from '../../core/database/database.ts'
import type { BillKind } from '../../trade/bill-kinds.ts'
import {
  duePaisaSql,
  isLiveBillSql,
  isPurchaseReturnedSql,
  paidPaisaSql,
  saleProfitPaisaSql,
  saleStatusSql,
} from '../../trade/bill-sql.ts'
import { bucketSql, dayInPeriodSql, fillBuckets, type Period } from './periods.ts'

/* The sums in this file are sums of bills, with tax. What was returned later is subtracted from the bill. */

export const isLiveBillInPeriodSql = (kind: BillKind, shop: string, period: Period) =>
  sql`${rawSql(kind)}.shop_id = ${shop} and ${dayInPeriodSql(period, `${kind}.day`)} and ${isLiveBillSql(kind)}`

/** The total of a bill minus what was returned. `total_paisa` alone is the amount that was billed. */
export const unreturnedPaisaSql = {
  sale: sql`greatest(sale.total_paisa - sale.returned_paisa, 0)`,
  purchase: sql`greatest(purchase.total_paisa - purchase.returned_paisa, 0)`,
}

/** The part of a bill that wasn't paid when it was made. What was paid with a traded-in phone isn't included. */
export const initiallyUnpaidPaisaSql = {
  sale: sql`(sale.total_paisa - sale.paid_paisa - sale.trade_in_paisa)`,
  purchase: sql`greatest(purchase.total_paisa - purchase.paid_paisa - purchase.trade_in_paisa, 0)`,
}

/** The profit on a row of `sale_line` that is named `line`, before expenses. Sum only lines that match `isUnreturnedLineSql`. */
export const lineProfitPaisaSql = sql`(line.net_total_paisa - line.tax_paisa - line.cost_paisa)`

/**
 * Joins the `profit` on each sale of the period, without the goods that were returned. Reads only the lines of returned goods,
 * because a long period has hundreds of thousands of others.
 */
export const withProfit = (shop: string, { date_from }: Period) => sql`left join (
  select line.sale_id, sum(${lineProfitPaisaSql}) as paisa
  from bill_return back join sale_line line on line.shop_id = back.shop_id and line.sale_id = back.sale_id and line.return_id = back.id
  where back.shop_id = ${shop} and back.day >= ${date_from} group by line.sale_id
) returned on returned.sale_id = sale.id
cross join lateral (select ${saleProfitPaisaSql} - coalesce(returned.paisa, 0) as profit) sale_profit`

/** Today's status of a bill: `open`, `partially_paid`, `paid`, `returned` or `void`. The query must join `withDebt`. */
export const billStatusSql = {
  sale: saleStatusSql,
  purchase: sql`case
    when purchase.voided_at is not null then 'void'
    when ${isPurchaseReturnedSql} then 'returned'
    when ${duePaisaSql} = 0 then 'paid'
    when ${paidPaisaSql('purchase')} > 0 then 'partially_paid'
    else 'open'
  end`,
}

/** The status of a live bill in the words of the audit: `unpaid`, `partial`, `paid` or `returned`. */
export const payStatusSql = (kind: BillKind) =>
  sql`replace(replace(${billStatusSql[kind]}, 'partially_paid', 'partial'), 'open', 'unpaid')`

interface BillSums {
  bills: number
  /** Includes phones that were returned later. */
  phones: number
  billed_paisa: Paisa
  /** `billed_paisa` minus everything that was returned from these bills, on any day. Answers call this `sales_total`. */
  total_paisa: Paisa
  on_credit_paisa: Paisa
  /** What was paid with goods instead of money, in exchanges. */
  exchanged_paisa: Paisa
}

/**
 * Sums the live bills of a period. `billed_paisa` includes goods that were returned later, and `total_paisa` doesn't. `phones`
 * counts all units, including returned ones.
 */
export const sumBills = (tx: Transaction, kind: BillKind, shop: string, period: Period) =>
  tx.one<BillSums>(sql`
    select count(*) as bills, (
        select count(*) from ${rawSql(kind)}_line line
        where line.shop_id = ${shop} and ${dayInPeriodSql(period, 'line.day')} and not is_void and device_id is not null
      ) as phones,
      coalesce(sum(total_paisa), 0)::bigint as billed_paisa,
      coalesce(sum(${unreturnedPaisaSql[kind]}), 0)::bigint as total_paisa,
      coalesce(sum(${initiallyUnpaidPaisaSql[kind]}), 0)::bigint as on_credit_paisa,
      coalesce(sum(trade_in_paisa), 0)::bigint as exchanged_paisa
    from ${rawSql(kind)} where ${isLiveBillInPeriodSql(kind, shop, period)}`)

/** Returns the total of the bills for each bucket of the period, such as each day or month. Returned goods are subtracted. */
export async function listBillTotals(tx: Transaction, kind: BillKind, shop: string, period: Period) {
  const rows = await tx.list<{ bucket: Day; total_paisa: Paisa }>(sql`
    select ${bucketSql(period)} as bucket, sum(${unreturnedPaisaSql[kind]})::bigint as total_paisa
    from ${rawSql(kind)} where ${isLiveBillInPeriodSql(kind, shop, period)} group by 1`)
  return fillBuckets(period, rows, { total_paisa: 0 })
}

interface ReturnSums {
  count: number
  phones: number
  amount_paisa: Paisa
  refund_paisa: Paisa
  /** The part of the returned goods' value that wasn't given back: by the shop to a customer, or by a supplier to the shop. */
  cut_paisa: Paisa
}

/** Sums the live returns that were made in the period. Their bills can be older. */
export const sumReturns = (tx: Transaction, kind: BillKind, shop: string, period: Period) =>
  tx.one<ReturnSums>(sql`
    select count(*) as count, coalesce(sum((
        select count(*) from bill_return_line line
        where line.shop_id = bill_return.shop_id and line.return_id = bill_return.id and coalesce(
          (select device_id from sale_line where shop_id = line.shop_id and id = line.sale_line_id),
          (select device_id from purchase_line where shop_id = line.shop_id and id = line.purchase_line_id)
        ) is not null
      )), 0)::bigint as phones,
      coalesce(sum(amount_paisa), 0)::bigint as amount_paisa,
      coalesce(sum(refund_paisa), 0)::bigint as refund_paisa,
      coalesce(sum(cut_paisa), 0)::bigint as cut_paisa
    from bill_return where shop_id = ${shop} and ${dayInPeriodSql(period)} and kind = ${kind} and voided_at is null`)
