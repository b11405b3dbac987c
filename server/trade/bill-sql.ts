import { emptySql, rawSql, sql } from '../core/database/database.ts'
import { type Period, within } from '../core/periods.ts'
import { stateTokenSql } from '../core/state-tokens.ts'
import { handedOverOfLine } from '../stock/box-items.ts'
import { type BillKind, billKinds } from './bill-kinds.ts'

/* What every list and report must say alike of a row of `sale` or `purchase`, joined to its debt by `withDebt`. */

export const isLive = (bill: BillKind) => rawSql(`${bill}.voided_at is null`)

/**
 * A walk-in's bill has no debt, nor has a deleted one. A debt is of its bill's day: where all bills of a period are read, saying
 * so lets the database read their debts in one go instead of each by itself.
 */
export const withDebt = (bill: BillKind, period?: Period) =>
  sql`left join debt on debt.shop_id = ${rawSql(bill)}.shop_id and debt.document_id = ${rawSql(bill)}.id
    ${period ? sql`and ${within(period, 'debt.day')}` : emptySql}`

/**
 * The state that an edit of the bill has seen: who it is on, what was corrected, what came back, what is owed of the boxes. A payment
 * or a print is no change of it. An edited purchase takes its units in anew, so what is known of them counts, too.
 */
export const billToken = (bill: BillKind) =>
  stateTokenSql(sql`json_build_array(${rawSql(bill)}.party_id, ${rawSql(bill)}.voided_at,
    (select count(*) from journal_entry where shop_id = ${rawSql(bill)}.shop_id and document_id = ${rawSql(bill)}.id),
    (select count(*) + count(voided_at) from bill_return where shop_id = ${rawSql(bill)}.shop_id and ${rawSql(bill)}_id = ${rawSql(bill)}.id),
    (select count(*) from ${rawSql(bill)}_line line join device_accessory thing
      on thing.shop_id = line.shop_id and thing.device_id = line.device_id and thing.round = line.round
      where line.shop_id = ${rawSql(bill)}.shop_id and ${rawSql(bill)}_id = ${rawSql(bill)}.id and ${rawSql(billKinds[bill].owedOfBox)})
    ${
      bill === 'purchase'
        ? sql`, (
          select sum(last_seq) from purchase_line line join device on device.shop_id = line.shop_id and device.id = device_id
          where line.shop_id = purchase.shop_id and purchase_id = purchase.id
        )`
        : emptySql
    })`)

/**
 * What went with the unit of a `sale_line line`, and what is still promised. The line itself keeps what was agreed: that is told
 * once the unit is back.
 */
export const boxOfLine = sql`case when line.device_id is null or line.return_id is not null or line.is_void then line.accessories else ${handedOverOfLine} end`

export const duePaisa = sql`coalesce(debt.due_paisa, 0)`

/** All that came in since the bill, also what has gone on to other bills as the credit of a return. */
export const paidLaterPaisa = sql`(coalesce(debt.settled_paisa, 0) + coalesce((
  select sum(use.amount_paisa) from credit_use use where use.shop_id = debt.shop_id and credit_id = debt.document_id
), 0))::bigint`

/** With the bill, by an exchanged phone, and later. Over several bills the credit of a return would count with each that it paid. */
export const paidPaisa = (bill: BillKind) =>
  sql`(${rawSql(bill)}.paid_paisa + ${rawSql(bill)}.set_off_paisa + ${paidLaterPaisa})`

/**
 * How a bill's total was settled: by money, by the other phone of an exchange, or not yet (`duePaisa`). With what came back they are
 * the total, so what was paid for goods that came back is in none of them.
 */
export const settledPaisa = (bill: BillKind) => {
  const settled = sql`greatest(${rawSql(`${bill}.total_paisa - ${bill}.returned_paisa`)} - ${duePaisa}, 0)`
  const byPhone = sql`least(${settled}, ${rawSql(bill)}.set_off_paisa)`
  return { byMoney: sql`(${settled} - ${byPhone})`, byPhone }
}

/** Of the money that moved with the bill, what paid the lines that have not come back. What was paid later is no part of it. */
export const paidForRestPaisa = (bill: BillKind) => sql`greatest(0, (
  select coalesce(sum(${rawSql(billKinds[bill].worth)}), 0)::bigint from ${rawSql(bill)}_line line
  where line.shop_id = ${rawSql(bill)}.shop_id and line.${rawSql(bill)}_id = ${rawSql(bill)}.id and return_id is null
) - greatest(0, coalesce(debt.amount_paisa, 0)))`

/** A purchase of which everything has gone back. A sale keeps that itself. */
export const isSentBack = sql`not exists (
  select from purchase_line line where line.shop_id = purchase.shop_id and line.purchase_id = purchase.id and line.return_id is null
)`

export const saleStatus = sql`case
  when sale.voided_at is not null then 'void'
  when sale.is_returned then 'returned'
  when ${duePaisa} = 0 then 'paid'
  when ${paidPaisa('sale')} > 0 then 'partially_paid'
  else 'open'
end`

/** Of a sale: who answers for its prices. An edit sets them all anew, whoever sold. */
export const pricedBy = sql`coalesce(edited_by, user_id)`

/** Who sent it in its maker's name, after it had waited on a device. */
export const sentBy = (bill: BillKind) => sql`(
  select app_user.name from activity join app_user on app_user.id = activity.user_id
  where activity.shop_id = ${rawSql(bill)}.shop_id and action = 'send' and paper_id = ${rawSql(bill)}.id limit 1
)`

/** Of `sale`: the payment that came beside it, change kept for old udhaar or money above the bill, as it stands since it was corrected. */
export const paymentBeside = (column: 'change_payment_id' | 'advance_payment_id') => sql`(
  with recursive taken as (
    select sale.${rawSql(column)} as id
    union all
    select next.id from taken join payment next on next.shop_id = sale.shop_id and next.replaces_id = taken.id
  )
  select id from payment where shop_id = sale.shop_id and id in (select id from taken) and voided_at is null
)`

/** Returns are not taken off. */
export const saleProfitPaisa = sql`(sale.total_paisa - sale.tax_paisa - sale.cost_paisa)`

/** Of a row named `line`: its bill is not deleted, and it has not come back. */
export const isKept = sql`(not line.is_void and line.return_id is null)`

/** Of a row named `line`, as answers have it. */
export const returnedAt = sql`(select moment(at) from bill_return where bill_return.shop_id = line.shop_id and bill_return.id = line.return_id)`

/** Of a row named `line`: "2 × Cable". */
export const lineText = sql`case when line.qty > 1 then line.qty || ' × ' else '' end || line.label`

/** What a bill holds, on one line. */
export const goodsOf = (bill: BillKind, which = emptySql) => sql`(
  select string_agg(${lineText}, ', ' order by line.position)
  from ${rawSql(`${bill}_line line where line.shop_id = ${bill}.shop_id and line.${bill}_id = ${bill}.id`)} ${which}
)`

/** What has not come back of it, or all if nothing is left. */
export const goodsLeftOf = (bill: BillKind) =>
  sql`coalesce(${goodsOf(bill, sql`and return_id is null`)}, ${goodsOf(bill)})`
