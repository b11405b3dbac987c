import { sql, type Transaction } from '../core/database/database.ts'
import { isOwnedByShopSql } from '../stock/unit-sql.ts'

/** Lists every unit, item and bill whose figures differ from the ledger or from its own history. */
export const listStockErrors = (tx: Transaction, shop: string) =>
  tx.list(sql`
    with booked as (
      select coalesce(device_id, item_id) as id, sum(debit_paisa - credit_paisa) as paisa
      from journal_line where shop_id = ${shop} and account = 'inventory' group by 1
    ),
    compared (what, name, kept, counted) as (
      select 'cost of a unit', imei1, case when ${isOwnedByShopSql} then cost_paisa else 0 end, paisa
      from device left join booked using (id) where shop_id = ${shop}
      union all
      select 'unit without its last event', imei1, 1, 0 from device
      where shop_id = ${shop} and not exists (
        select from device_event event where event.shop_id = device.shop_id and device_id = id and seq = last_seq and to_status = status
      )
      union all
      select 'value of an item', name, value_paisa, paisa from item left join booked using (id) where shop_id = ${shop}
      union all
      select 'count of an item', name, qty, (select sum(qty_delta) from item_movement where shop_id = item.shop_id and item_id = item.id)
      from item where shop_id = ${shop}
      union all
      select 'batches of an item', name, greatest(qty, 0), (select sum(qty_left) from item_batch where shop_id = item.shop_id and item_id = item.id)
      from item where shop_id = ${shop}
      union all
      select 'lines of a sale', no, total_paisa, (select sum(net_total_paisa) from sale_line where shop_id = sale.shop_id and sale_id = sale.id)
      from sale where shop_id = ${shop}
      union all
      select 'lines of a purchase', no, total_paisa,
        (select sum(landed_cost_paisa) from purchase_line where shop_id = purchase.shop_id and purchase_id = purchase.id)
      from purchase where shop_id = ${shop}
    )
    select * from compared where kept <> coalesce(counted, 0)`)

/** Lists the rows of `bill_model` that differ from the lines of their bills. Triggers update this table. */
export const listWrongLots = (tx: Transaction, shop: string) =>
  tx.list(sql`
    with kept as (select * from bill_model where shop_id = ${shop}),
    counted as (
      select line.shop_id, bill_id, model_id, count(*)::int, sum(agreed_paisa)::bigint, count(*) filter (where is_back)::int,
        sum(case when is_back then agreed_paisa else 0 end)::bigint
      from unit_on_bill line join device on device.shop_id = line.shop_id and device.id = device_id
      where line.shop_id = ${shop} group by line.shop_id, bill_id, model_id
    )
    (table kept except table counted) union all (table counted except table kept)`)
