import { emptySql, rawSql, type Sql, sql } from '../core/database/database.ts'
import { dayInPeriodSql, type Period } from '../core/periods.ts'
import { stateTokenSql } from '../core/state-tokens.ts'
import { leftToPaySql } from '../money/left-to-pay.ts'
import { lineHandoverSql } from '../stock/box-items.ts'
import { type BillKind, billKinds } from './bill-kinds.ts'

/* SQL expressions for rows of `sale` and `purchase`, joined to their debt by `withDebt`. All lists and reports share them. */

export const isLiveBillSql = (kind: BillKind) => rawSql(`${kind}.voided_at is null`)

/** Joins the debt of each bill. `period`: makes the join faster if the query reads all bills of a period. */
export const withDebt = (kind: BillKind, period?: Period) =>
  sql`left join debt on debt.shop_id = ${rawSql(kind)}.shop_id and debt.document_id = ${rawSql(kind)}.id
    ${period ? sql`and ${dayInPeriodSql(period, 'debt.day')}` : emptySql}`

/** The bill's state token, checked before an edit. Payments don't change it. */
export const billStateTokenSql = (kind: BillKind) =>
  stateTokenSql(sql`json_build_array(${rawSql(kind)}.party_id, ${rawSql(kind)}.voided_at,
    (select count(*) from journal_entry where shop_id = ${rawSql(kind)}.shop_id and document_id = ${rawSql(kind)}.id),
    (select count(*) + count(voided_at) from bill_return where shop_id = ${rawSql(kind)}.shop_id and ${rawSql(kind)}_id = ${rawSql(kind)}.id),
    (select count(*) from ${rawSql(kind)}_line line join device_accessory box
      on box.shop_id = line.shop_id and box.device_id = line.device_id and box.round = line.round
      where line.shop_id = ${rawSql(kind)}.shop_id and ${rawSql(kind)}_id = ${rawSql(kind)}.id and ${rawSql(billKinds[kind].boxItemOwedColumn)})
    ${
      kind === 'purchase'
        ? sql`, (
          select sum(last_seq) from purchase_line line join device on device.shop_id = line.shop_id and device.id = device_id
          where line.shop_id = purchase.shop_id and purchase_id = purchase.id
        )`
        : emptySql
    })`)

/**
 * The box items of a sold phone as JSON: `given` to the buyer, and `pending` if the shop still owes them. `line` must be a row of
 * `sale_line`.
 */
export const lineBoxItemsSql = sql`case when line.device_id is null or line.return_id is not null or line.is_void then line.accessories else ${lineHandoverSql} end`

export const duePaisaSql = sql`coalesce(debt.due_paisa, 0)`

/** Adds `held` to a query of bills: the part of `balance_due` that other money on their khatas covers. */
export const withHeldMoney = (shop: string, billsSql: Sql) => sql`
  with bill as materialized (${billsSql}),
  unpaid as materialized (select * from ${leftToPaySql(shop, sql`debt.party_id in (select party_id from bill)`)} document)
  select bill.*, rupees(
    round(balance_due * 100) - coalesce((select left_paisa from unpaid where balance_due > 0 and document_id = bill.id), 0)
  ) as held
  from bill`

/**
 * What the bill's credit has paid since: other documents, and money that was handed back. A bill has a credit if its goods were
 * returned after they had been paid.
 */
export const usedCreditPaisaSql = sql`coalesce((
  select sum(amount_paisa) from settlement
  where settlement.shop_id = debt.shop_id and (debt.direction = 'in' and credit_id = debt.document_id or debt.direction = 'out' and debit_id = debt.document_id)
), 0)::bigint`

/** What was paid on the bill after it was saved. If goods were returned since, their money is still included. */
export const paidLaterPaisaSql = sql`(coalesce(debt.settled_paisa, 0) + ${usedCreditPaisaSql})`

/**
 * Everything that was paid on the bill, with it or later. Don't add this up over several bills: money that has moved from one
 * bill to another would count twice.
 */
export const paidPaisaSql = (kind: BillKind) =>
  sql`(${rawSql(kind)}.paid_paisa + ${rawSql(kind)}.trade_in_paisa + ${paidLaterPaisaSql})`

/** What was paid for the goods that weren't returned: in money, and with the other phone of an exchange. */
export const paymentsForUnreturnedSql = (kind: BillKind) => {
  const paidForUnreturned = sql`greatest(${rawSql(`${kind}.total_paisa - ${kind}.returned_paisa`)} - ${duePaisaSql}, 0)`
  const byTradeIn = sql`least(${paidForUnreturned}, ${rawSql(kind)}.trade_in_paisa)`
  return { byMoney: sql`(${paidForUnreturned} - ${byTradeIn})`, byTradeIn }
}

/** How much of the money paid with the bill belongs to the goods that weren't returned. Later payments aren't included. */
export const paidUpfrontForUnreturnedPaisaSql = (kind: BillKind) => sql`greatest(0, (
  select coalesce(sum(${rawSql(billKinds[kind].lineTotalColumn)}), 0)::bigint from ${rawSql(kind)}_line line
  where line.shop_id = ${rawSql(kind)}.shop_id and line.${rawSql(kind)}_id = ${rawSql(kind)}.id and return_id is null
) - greatest(0, coalesce(debt.amount_paisa, 0)))`

/** The other part of the money paid with the bill: that for returned goods. */
export const paidUpfrontForReturnedPaisaSql = (kind: BillKind) =>
  sql`greatest(0, least(${rawSql(kind)}.paid_paisa, ${rawSql(kind)}.total_paisa) - ${paidUpfrontForUnreturnedPaisaSql(kind)})`

/** Whether all goods of a purchase were returned. For a sale, the column `is_fully_returned` says so. */
export const isPurchaseReturnedSql = sql`not exists (
  select from purchase_line line where line.shop_id = purchase.shop_id and line.purchase_id = purchase.id and line.return_id is null
)`

export const saleStatusSql = sql`case
  when sale.voided_at is not null then 'void'
  when sale.is_fully_returned then 'returned'
  when ${duePaisaSql} = 0 then 'paid'
  when ${paidPaisaSql('sale')} > 0 then 'partially_paid'
  else 'open'
end`

/** SQL for the user responsible for the prices of a bill. After an edit, that is the one who edited it. */
export const pricedBySql = sql`coalesce(edited_by, user_id)`

/** The id of a payment that was saved with a `sale`. If the payment was edited: the id of its latest version. */
export const idOfPaymentSavedWithSaleSql = (column: 'change_payment_id' | 'advance_payment_id') => sql`(
  with recursive taken as (
    select sale.${rawSql(column)} as id
    union all
    select next.id from taken join payment next on next.shop_id = sale.shop_id and next.replaces_id = taken.id
  )
  select id from payment where shop_id = sale.shop_id and id in (select id from taken) and voided_at is null
)`

/** The profit on a sale, including the profit on goods that were returned later. */
export const saleProfitPaisaSql = sql`(sale.total_paisa - sale.tax_paisa - sale.cost_paisa)`

/** For a row `line`: its bill isn't deleted, and its goods weren't returned. */
export const isUnreturnedLineSql = sql`(not line.is_void and line.return_id is null)`

/** For a row `line`: when it was returned, as a timestamp for answers. */
export const returnedAtSql = sql`(select moment(at) from bill_return where bill_return.shop_id = line.shop_id and bill_return.id = line.return_id)`

/** For a row `line`: "2 × Cable". */
export const lineTextSql = sql`case when line.qty > 1 then line.qty || ' × ' else '' end || line.label`

/** The goods of a bill in one line of text. */
export const goodsTextSql = (kind: BillKind, filter = emptySql) => sql`(
  select string_agg(${lineTextSql}, ', ' order by line.position)
  from ${rawSql(`${kind}_line line where line.shop_id = ${kind}.shop_id and line.${kind}_id = ${kind}.id`)} ${filter}
)`

/** SQL for the goods of a bill that weren't returned, or for all of its goods if everything was returned. */
export const unreturnedGoodsTextSql = (kind: BillKind) =>
  sql`coalesce(${goodsTextSql(kind, sql`and return_id is null`)}, ${goodsTextSql(kind)})`
