import type { SecurityKind } from '../../../../../contract/reports/audit-staff.ts'
import { itemLabelSql } from '../../../../accessories/item-sql.ts'
import { type Sql, sql } from '../../../../core/database/database.ts'
import { shopDaySql } from '../../../../core/periods.ts'
import { pricedBySql } from '../../../../trade/bill-sql.ts'
import { lineProfitPaisaSql } from '../../../figures/by-bill.ts'
import { dayInPeriodSql, type Period, timestampInPeriodSql } from '../../../figures/periods.ts'
import {
  activityEventsSql,
  activityLinkSql,
  activityNameSql,
  eventColumnsSql,
  type Fields,
  firstAndLastSql,
  linkSql,
  partyNameSql,
  unitFields,
} from './columns.ts'

/** Prices that were changed, goods that were sold below a limit, and prices that were refused. */
export function priceQueries(shop: string, period: Period) {
  const isBackdatedSql = sql`sale.day <> ${shopDaySql(sql`sale.created_at`)}`
  const wasEnteredInPeriodSql = timestampInPeriodSql(period, 'created_at')
  // The lines of all sales that were dated or entered in the period.
  const enteredLines = sql`(
    select * from sale_line where shop_id = ${shop} and ${dayInPeriodSql(period)}
    union all
    select line.* from sale join sale_line line on line.shop_id = sale.shop_id and line.sale_id = sale.id
    where sale.shop_id = ${shop} and ${isBackdatedSql} and ${timestampInPeriodSql(period, 'sale.created_at')} and not (${dayInPeriodSql(period, 'sale.day')})
  )`
  // Merge identical lines of a sale: fifty phones that were sold below the limit are one record.
  const mergedSaleLinesSql = (fields: Fields, conditionSql: Sql) => sql`
    select ${eventColumnsSql({
      label: sql`case when count(*) > 1 then count(*) || ' × ' else '' end || label`,
      ref: sql`ref`,
      before: sql`before`,
      after: sql`after`,
      approved_by: sql`approved_by`,
      amount_paisa: sql`sum(amount_paisa)`,
      link: sql`min(link::text)`,
    })} from (select ${eventColumnsSql({
      label: sql`line.label`,
      ref: sql`sale.no`,
      approved_by: sql`(select name from app_user where id = sale.approved_by)`,
      link: linkSql('invoice', sql`line.sale_id`),
      ...fields,
    })}
    from ${enteredLines} line
    cross join lateral (
      select ${pricedBySql} as user_id, created_at as at, no, approved_by from sale where shop_id = line.shop_id and id = line.sale_id offset 0
    ) sale
    where not is_void and ${conditionSql} and ${timestampInPeriodSql(period, 'sale.at')}) line
    group by user_id, at, label, ref, before, after, approved_by`

  return {
    asking_changed: sql`
      select ${eventColumnsSql({
        ...unitFields(shop, sql`event.device_id`),
        before: sql`data ->> 'from'`,
        after: sql`data ->> 'to'`,
        reason: sql`data ->> 'reason'`,
        approved_by: sql`data ->> 'approved_by'`,
        amount_paisa: sql`((data ->> 'to')::numeric - (data ->> 'from')::numeric) * 100`,
      })}
      from device_event event where shop_id = ${shop} and ${dayInPeriodSql(period)} and type = 'price_changed' and not reversed
      union all
      select ${eventColumnsSql({
        at: sql`max(at)`,
        label: firstAndLastSql(sql`item.name`),
        ref: sql`case when count(*) = 1 then min(item.sku) end`,
        before: sql`case when count(*) = 1 then rupees(min(old_paisa)) end`,
        after: sql`case when count(*) = 1 then rupees(min(coalesce(new_paisa, 0))) end`,
        amount_paisa: sql`sum(coalesce(new_paisa, 0) - old_paisa)`,
      })}
      from item_price_change change
      join (select id, shop_id, sku, ${itemLabelSql} as name from item) item on item.shop_id = change.shop_id and item.id = item_id
      where change.shop_id = ${shop} and field = 'min_price' and old_paisa is not null and ${timestampInPeriodSql(period, 'at')}
      group by user_id, at`,

    // Sold goods are compared line by line. For a repair, the total of the bill is compared with the minimum price of all its
    // parts together.
    below_asking: sql`
      ${mergedSaleLinesSql(
        {
          before: sql`rupees(asking_paisa)`,
          after: sql`rupees(unit_price_paisa)`,
          amount_paisa: sql`(unit_price_paisa - asking_paisa) * qty`,
        },
        sql`unit_price_paisa < asking_paisa`,
      )}
      union all
      select ${eventColumnsSql({
        label: activityNameSql(shop),
        ref: sql`ref`,
        before: sql`rupees(before_paisa)`,
        after: sql`rupees(amount_paisa)`,
        user_id: sql`coalesce(of_user_id, user_id)`,
        approved_by: sql`case when of_user_id is not null then (select name from app_user where id = user_id) end`,
        amount_paisa: sql`amount_paisa - before_paisa`,
        link: activityLinkSql,
      })}
      from activity
      where shop_id = ${shop} and ${timestampInPeriodSql(period, 'at')} and action = 'approve' and before_paisa is not null`,

    below_cost: sql`
      ${mergedSaleLinesSql(
        {
          before: sql`rupees(cost_paisa)`,
          after: sql`rupees(net_total_paisa - tax_paisa)`,
          amount_paisa: lineProfitPaisaSql,
        },
        sql`${lineProfitPaisaSql} < 0`,
      )}
      union all
      select ${eventColumnsSql({
        user_id: sql`given.user_id`,
        at: sql`given.at`,
        label: sql`device_desc`,
        ref: sql`no`,
        before: sql`rupees(parts_cost_paisa)`,
        after: sql`rupees(total_paisa)`,
        approved_by: sql`(
          select name from activity agreed join app_user on app_user.id = agreed.user_id
          where agreed.shop_id = repair_job.shop_id and paper_id = repair_job.id and action = 'approve' and of_user_id = given.user_id
          order by agreed.at desc limit 1
        )`,
        amount_paisa: sql`total_paisa - parts_cost_paisa`,
        link: linkSql('repair', sql`repair_job.id`),
      })}
      from repair_job cross join lateral (
        select log.user_id, log.at from repair_log log
        where log.shop_id = repair_job.shop_id and job_id = repair_job.id and to_status = 'delivered' order by seq desc limit 1
      ) given
      where shop_id = ${shop} and ${dayInPeriodSql(period, 'closed_on')} and status = 'delivered' and party_id is not null
        and total_paisa < parts_cost_paisa`,

    discount: sql`
      select ${eventColumnsSql({
        user_id: pricedBySql,
        label: sql`coalesce(${partyNameSql(shop, sql`sale.party_id`)}, no)`,
        ref: sql`no`,
        before: sql`rupees(subtotal_paisa)`,
        after: sql`rupees(subtotal_paisa - discount_paisa)`,
        approved_by: sql`(select name from app_user where id = sale.approved_by)`,
        amount_paisa: sql`-discount_paisa`,
        link: linkSql('invoice', sql`id`),
      })}
      from sale
      where shop_id = ${shop} and (${dayInPeriodSql(period)} or (${isBackdatedSql} and ${wasEnteredInPeriodSql})) and ${wasEnteredInPeriodSql} and discount_paisa > 0`,

    // Leave out a refused price if the repaired phone was later given back for exactly this price: the owner has then approved
    // it.
    price_refused: activityEventsSql(
      shop,
      period,
      sql`action = 'price_refused' and not exists (
        select from repair_job job join repair_log given on given.shop_id = job.shop_id and given.job_id = job.id
        where job.shop_id = activity.shop_id and job.id = activity.paper_id and job.total_paisa = activity.amount_paisa
          and given.to_status = 'delivered' and given.at >= activity.at
      )`,
      { after: sql`rupees(amount_paisa)` },
    ),
  } satisfies Partial<Record<SecurityKind, Sql>>
}
