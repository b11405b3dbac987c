import type { Day } from '../../../contract/days.ts'
import type { Paisa } from '../../../contract/money.ts'
import { rawSql, sql, type Transaction } from '../../core/database/database.ts'
import type { BillKind } from '../../trade/bill-kinds.ts'
import { duePaisa, isLive, isSentBack, paidPaisa, saleStatus } from '../../trade/bill-sql.ts'
import { bucketOf, fillBuckets, type Period, within } from './periods.ts'

/* By bill: the period's bills that are not deleted, tax included. What came back later is taken off the bill it came from. */

/** The `where` of a period's live bills. */
export const liveBills = (bill: BillKind, shop: string, period: Period) =>
  sql`${rawSql(bill)}.shop_id = ${shop} and ${within(period, `${bill}.day`)} and ${isLive(bill)}`

/** What a bill counts for. `total_paisa` alone is what was billed. */
export const keptPaisa = {
  sale: sql`greatest(sale.total_paisa - sale.returned_paisa, 0)`,
  purchase: sql`greatest(purchase.total_paisa - purchase.returned_paisa, 0)`,
}

/** What was not paid at the counter. A traded-in phone counts as paid. */
export const onCreditPaisa = {
  sale: sql`(sale.total_paisa - sale.paid_paisa - sale.set_off_paisa)`,
  purchase: sql`greatest(purchase.total_paisa - purchase.paid_paisa - purchase.set_off_paisa, 0)`,
}

/** Of a row named `line` of `sale_line`. Over the lines that are kept (`isKept`) it is the profit before expenses. */
export const lineProfitPaisa = sql`(line.net_total_paisa - line.tax_paisa - line.cost_paisa)`

/** `open`, `partially_paid`, `paid`, `returned` or `void`, today. Needs `withDebt`. */
export const billStatus = {
  sale: saleStatus,
  purchase: sql`case
    when purchase.voided_at is not null then 'void'
    when ${isSentBack} then 'returned'
    when ${duePaisa} = 0 then 'paid'
    when ${paidPaisa('purchase')} > 0 then 'partially_paid'
    else 'open'
  end`,
}

/** The same of a live bill in the audit's words: `unpaid`, `partial`, `paid`, `returned`. */
export const payStatus = (bill: BillKind) =>
  sql`replace(replace(${billStatus[bill]}, 'partially_paid', 'partial'), 'open', 'unpaid')`

interface BillSums {
  bills: number
  /** Also those that came back later. */
  phones: number
  billed_paisa: Paisa
  /** Less what came back of these bills, on any day: `sales_total`. */
  total_paisa: Paisa
  on_credit_paisa: Paisa
  /** Paid by the other phone of an exchange. */
  exchanged_paisa: Paisa
}

export const sumBills = (tx: Transaction, bill: BillKind, shop: string, period: Period) =>
  tx.one<BillSums>(sql`
    select count(*) as bills, (
        select count(*) from ${rawSql(bill)}_line line
        where line.shop_id = ${shop} and ${within(period, 'line.day')} and not is_void and device_id is not null
      ) as phones,
      coalesce(sum(total_paisa), 0)::bigint as billed_paisa,
      coalesce(sum(${keptPaisa[bill]}), 0)::bigint as total_paisa,
      coalesce(sum(${onCreditPaisa[bill]}), 0)::bigint as on_credit_paisa,
      coalesce(sum(set_off_paisa), 0)::bigint as exchanged_paisa
    from ${rawSql(bill)} where ${liveBills(bill, shop, period)}`)

/** `total_paisa` of `sumBills` for every bucket of the period. */
export async function listBillTotals(tx: Transaction, bill: BillKind, shop: string, period: Period) {
  const rows = await tx.list<{ bucket: Day; total_paisa: Paisa }>(sql`
    select ${bucketOf(period)} as bucket, sum(${keptPaisa[bill]})::bigint as total_paisa
    from ${rawSql(bill)} where ${liveBills(bill, shop, period)} group by 1`)
  return fillBuckets(period, rows, { total_paisa: 0 })
}

interface ReturnSums {
  count: number
  phones: number
  amount_paisa: Paisa
  refund_paisa: Paisa
  /** The cut of the shop, or of the seller. */
  kept_paisa: Paisa
}

/** The live returns that were made in the period, of whichever day their bills are. */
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
      coalesce(sum(kept_paisa), 0)::bigint as kept_paisa
    from bill_return where shop_id = ${shop} and ${within(period)} and kind = ${kind} and voided_at is null`)
