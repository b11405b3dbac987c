/*
 * Reads returns as records, with money in rupees. One query joins each return to its bill, party
 * and lines, and adds figures such as the profit change, whether a phone was sold again and which
 * bill the customer made soon afterwards. Sales and purchases are merged by unions, where a return
 * finds its bill through `sale_id` or `purchase_id`, so both kinds share one record shape. The
 * caller's filter and the profit fragments are written against the alias `back`, so they break if
 * the query renames it.
 */
import type { ReturnRecord } from '../../../contract/trade/returns.ts'
import {
  firstOrNotFound,
  listViaJson,
  type Sql,
  sql,
  type Transaction,
} from '../../core/database/database.ts'
import { isUnreturnedLineSql } from '../bill-sql.ts'
import { dueWithoutReturnSql } from './rows.ts'

/** If the customer buys another phone within this many days after a return, reports say that he took it instead. */
const daysToTakeAnother = 7

/** A return with all its fields, before the gate removes the secret ones. */
export type FullReturnRecord = Required<ReturnRecord>

/**
 * Uses the same query as the lists, so a single record has the same fields as a listed one. The
 * query also filters by shop, so an id from another shop gives an empty list to `firstOrNotFound`.
 * Voided returns are found too, with status 'voided'. The preview of a voiding needs this, because
 * it reads the return after reversing it.
 */
export async function readReturnRecord(tx: Transaction, shop: string, id: string) {
  // The column needs its `back.` prefix, because the party and the bill in the same query also
  // have an `id`.
  return firstOrNotFound(await listReturnRecords(tx, shop, sql`back.id = ${id}`))
}

/**
 * The profit that the sale had made on these goods, without tax. For an amount of 11,800 with
 * 1,800 tax and a cost of 8,000 it is 2,000; if the shop keeps 500, the net change below is 500 -
 * 2,000 = -1,500. Goods sold at a loss give a negative figure, so their return raises the profit.
 * A return to the supplier has no sale profit to undo, hence 0; its net change has its own
 * formula: 9,000 given back, 500 cut and a cost of 8,000 make 500.
 */
const profitUndoneSql = sql`case back.kind when 'sale' then back.amount_paisa - back.tax_paisa - back.cost_paisa else 0 end`

/**
 * How the return changes the shop's profit. For a return to the supplier, this is what he gives back minus the cost in the books.
 */
const profitChangeSql = sql`case back.kind
  when 'sale' then back.cut_paisa - ${profitUndoneSql}
  else back.amount_paisa - back.cut_paisa - back.cost_paisa
end`

/** Lists the returns that match `filter`, a condition on rows named `back`, newest first. */
export const listReturnRecords = (tx: Transaction, shop: string, filter: Sql) =>
  listViaJson<FullReturnRecord>(
    tx,
    sql`
    select back.id, back.kind, case when back.voided_at is null then 'posted' else 'voided' end as status, back.no, back.day as date,
      back.day - bill.day as days_after, bill.id as bill_id, bill.id as document_id, bill.no as bill_no, bill.day as bill_date,
      rupees(${dueWithoutReturnSql}) as due_without,
      back.party_id, party.name as party_name, party.phone as party_phone,
      (select name from app_user where id = back.user_id) as by, back.user_id as by_id,
      back.reason_code, back.reason, back.item_condition, goods.lines, goods.items, goods.in_warranty,
      (select no from bill_return where shop_id = back.shop_id and id = back.replaces_id) as replaces_no, (
        select json_build_object('id', id, 'no', no, 'total', rupees(total_paisa)) from sale
        where back.kind = 'sale' and goods.has_unit and shop_id = back.shop_id and party_id = back.party_id and voided_at is null
          and day between back.day and back.day + ${daysToTakeAnother}::int and at >= back.at and id <> back.sale_id
          and exists (select from sale_line where shop_id = sale.shop_id and sale_id = sale.id and device_id is not null)
        order by at limit 1
      ) as another_bill,
      rupees(back.amount_paisa) as amount, rupees(back.refund_paisa) as refund, rupees(back.cut_paisa) as kept,
      (select name from cash_account where shop_id = back.shop_id and id = back.cash_account_id) as refund_account,
      back.cash_account_id as refund_account_id,
      rupees(back.to_khata_paisa) as to_khata, rupees(${profitUndoneSql}) as profit_undone, rupees(${profitChangeSql}) as net
    from bill_return back
    left join party on party.shop_id = back.shop_id and party.id = back.party_id
    cross join lateral (
      select id, no, day from sale where shop_id = back.shop_id and id = back.sale_id
      union all
      select id, no, day from purchase where shop_id = back.shop_id and id = back.purchase_id
    ) bill
    cross join lateral (
      select json_agg(json_build_object('invoice_line_id', bill_line.id) order by position) as lines,
        bool_or(bill_line.device_id is not null) as has_unit,
        bool_or(warranty_days > 0 and back.day - bill.day <= warranty_days) as in_warranty,
        json_agg(json_build_object(
          'kind', back.kind, 'label', bill_line.label || case when pieces > 1 then ' ×' || pieces else '' end,
          'imei', device.imei1, 'device_id', bill_line.device_id, 'status_now', nullif(device.status, 'removed'),
          'price', rupees(returned.amount_paisa), 'cost', rupees(nullif(returned.cost_paisa, 0)), 'sold_again', (
            select json_build_object('price', rupees(net_total_paisa), 'date', line.day,
              'profit', rupees(net_total_paisa - line.tax_paisa - line.cost_paisa))
            from sale_line line
            where back.kind = 'sale' and line.shop_id = back.shop_id and line.device_id = bill_line.device_id and line.round = bill_line.round
              and line.id <> bill_line.id and ${isUnreturnedLineSql}
          )
        ) order by position) as items
      from bill_return_line returned
      cross join lateral (
        select id, label, device_id, round, qty as pieces, warranty_days from sale_line
        where shop_id = returned.shop_id and id = returned.sale_line_id
        union all
        select id, label, device_id, round, pieces, 0 from purchase_line
        where shop_id = returned.shop_id and id = returned.purchase_line_id
      ) bill_line
      left join device on device.shop_id = returned.shop_id and device.id = bill_line.device_id
      where returned.shop_id = back.shop_id and returned.return_id = back.id
    ) goods
    where back.shop_id = ${shop} and ${filter}
    order by back.day desc, back.created_at desc, back.no desc`,
  )
