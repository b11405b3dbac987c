import type { SecurityKind } from '../../../../../contract/reports/audit-staff.ts'
import { isManualAdjustmentSql } from '../../../../accessories/adjustments.ts'
import { itemLabelSql } from '../../../../accessories/item-sql.ts'
import { type Sql, sql } from '../../../../core/database/database.ts'
import { dayInPeriodSql, type Period, timestampInPeriodSql } from '../../../figures/periods.ts'
import { eventColumnsSql, firstAndLastSql, unitFields } from './columns.ts'

/** Goods that entered or left the stock without a bill, and phones that were sold before their ID check. */
export function goodsQueries(shop: string, period: Period) {
  return {
    stock_adjust: sql`
      select ${eventColumnsSql({
        label: sql`(select concat_ws(' ', name, variant) from item where shop_id = ${shop} and id = item_id)`,
        ref: sql`(select sku from item where shop_id = ${shop} and id = item_id)`,
        before: sql`qty_after - qty_delta`,
        after: sql`qty_after`,
        reason: sql`note`,
        amount_paisa: sql`value_paisa`,
      })}
      from item_movement movement where shop_id = ${shop} and ${dayInPeriodSql(period)} and ${isManualAdjustmentSql}
      union all
      select ${eventColumnsSql({
        ...unitFields(shop, sql`event.device_id`),
        before: sql`1`,
        after: sql`0`,
        reason: sql`data ->> 'note'`,
        amount_paisa: sql`-amount_paisa`,
      })}
      from device_event event
      where shop_id = ${shop} and ${dayInPeriodSql(period)} and from_status <> to_status and type = 'used_for_parts'
      union all
      select ${eventColumnsSql({
        at: sql`max(at)`,
        label: firstAndLastSql(sql`name`),
        before: sql`0`,
        after: sql`sum(pieces)`,
        amount_paisa: sql`sum(paisa)`,
      })}
      from (
        select user_id, at, (select ${itemLabelSql} from item where shop_id = ${shop} and id = item_id) as name, qty_delta as pieces,
          value_paisa as paisa
        from item_movement where shop_id = ${shop} and ${dayInPeriodSql(period)} and document_type = 'opening_stock'
        union all
        select user_id, at, ${unitFields(shop, sql`event.device_id`).label}, 1, amount_paisa
        from device_event event
        where shop_id = ${shop} and ${dayInPeriodSql(period)} and from_status <> to_status and document_type = 'opening_stock'
          and type = 'purchased'
      ) opening
      -- Old stock that a user entered within one minute comes from one sheet, so it is one record.
      group by user_id, date_trunc('minute', at)
      union all
      -- Pieces of items that a user has turned into units, with another cost than before.
      select ${eventColumnsSql({
        ...unitFields(shop, sql`event.device_id`),
        user_id: sql`event.user_id`,
        at: sql`event.at`,
        before: sql`rupees(-value_paisa)`,
        after: sql`rupees(amount_paisa)`,
        reason: sql`data ->> 'note'`,
        amount_paisa: sql`amount_paisa + value_paisa`,
      })}
      from device_event event
      join item_movement piece on piece.shop_id = event.shop_id and piece.document_id = event.document_id
      where event.shop_id = ${shop} and ${dayInPeriodSql(period, 'event.day')} and from_status <> to_status and type = 'purchased'
        and event.document_type = 'other' and amount_paisa <> -value_paisa
      union all
      -- List a repair of the shop's own unit if the unit now costs more than its asking price: the shop would lose money on the
      -- sale.
      select ${eventColumnsSql({
        ...unitFields(shop, sql`repaired.device_id`),
        before: sql`rupees(cost_paisa)`,
        after: sql`rupees(cost_paisa + amount_paisa)`,
        reason: sql`document_no`,
        amount_paisa: sql`asking_paisa - cost_paisa - amount_paisa`,
      })}
      from (
        select event.*, (before ->> 'cost_paisa')::bigint as cost_paisa, coalesce((
          select later.before ->> 'asking_paisa' from device_event later
          where later.shop_id = event.shop_id and later.device_id = event.device_id and later.seq > event.seq and later.before ? 'asking_paisa'
          order by seq limit 1
        )::bigint, (select asking_paisa from device where shop_id = ${shop} and id = event.device_id)) as asking_paisa
        from device_event event
        where shop_id = ${shop} and ${dayInPeriodSql(period)} and from_status <> to_status and type = 'repair_returned'
          and not reversed and amount_paisa > 0
      ) repaired
      where cost_paisa + amount_paisa > asking_paisa`,

    bypass: sql`
      select ${eventColumnsSql({ ...unitFields(shop, sql`skip.device_id`), at: sql`entered_at`, reason: sql`reason` })}
      from id_check_skip skip where shop_id = ${shop} and ${timestampInPeriodSql(period, 'entered_at')}`,
  } satisfies Partial<Record<SecurityKind, Sql>>
}
