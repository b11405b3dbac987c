/*
 * Combines two sources into one list of price events: logged changes of asking prices, and sale
 * lines that went below the asking price. readPriceChanges builds the union once as an SQL
 * fragment and queries it twice, for totals per user and for the newest rows.
 */
import type { PriceChange, PriceChanges } from '../../../contract/reports/tabs.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { defineRoutes, ownerOrManager } from '../../core/http/requests.ts'
import { unitLabelSql } from '../../stock/unit-sql.ts'
import { pricedBySql } from '../../trade/bill-sql.ts'
import { lineProfitPaisaSql } from '../figures/by-bill.ts'
import { dayInPeriodSql, type Period, readPeriod } from '../figures/periods.ts'

/** Lists who changed asking prices, and who sold a unit for less than its asking price. */
export const priceChanges = defineRoutes((on) => {
  on.get('/reports/price-changes', { who: ownerOrManager }, (tx, asker, query) =>
    readPriceChanges(tx, asker.shop, readPeriod(asker, query)),
  )
})

/**
 * Limits the rows but not the totals per user, so by_user can count more events than the list
 * shows.
 */
const maxRows = 500

async function readPriceChanges(tx: Transaction, shop: string, period: Period): Promise<PriceChanges> {
  // The union matches columns by position, so both halves must keep the same order. Sale amounts
  // are divided by 100 to get rupees. A line without an asking price is left out, because
  // comparing with null is not true.
  const changesSql = sql`(
    select 'asking_changed' as kind, coalesce(data ->> 'source', 'stock') as source, device_id, user_id, at, document_no as invoice_no,
      (data ->> 'from')::numeric as old_asking, (data ->> 'to')::numeric as new_asking, null::numeric as sold_price, null::numeric as profit,
      data ->> 'reason' as reason, data ->> 'approved_by' as approved_by
    from device_event where shop_id = ${shop} and ${dayInPeriodSql(period)} and type = 'price_changed' and not reversed
    union all
    select 'below_asking', 'checkout', device_id, user_id, at, no,
      asking_paisa / 100.0, null, (unit_price_paisa - discount_paisa) / 100.0, ${lineProfitPaisaSql} / 100.0,
      null, (select name from app_user where id = sale.approved_by)
    from sale_line line
    cross join lateral (select ${pricedBySql} as user_id, at, no, approved_by from sale where shop_id = line.shop_id and id = line.sale_id offset 0) sale
    where line.shop_id = ${shop} and ${dayInPeriodSql(period, 'line.day')} and not is_void and device_id is not null and unit_price_paisa - discount_paisa < asking_paisa
  ) change`
  // user_id comes from the surrounding query, so this fragment fits only where that column is in
  // scope.
  const userNameSql = sql`(select name from app_user where id = user_id) as user_name`
  // An asking price of 50000 sold at 49000 with a discount of 500 gives a sold_price of 48500, a
  // diff of -1500 and adds 1500 to under_by. Asking changes have no sold_price, so sum skips them.
  // The limit applies before the device lookup, so labels are built for at most maxRows events;
  // the order is repeated because a join doesn't guarantee it.
  return {
    by_user: await tx.list<PriceChanges['by_user'][number]>(sql`
      select ${userNameSql}, count(*) filter (where kind = 'asking_changed') as asking_changed,
        count(*) filter (where kind = 'below_asking') as below_asking, coalesce(sum(old_asking - sold_price), 0) as under_by
      from ${changesSql} group by user_id order by under_by desc, asking_changed desc, user_name`),
    rows: await tx.list<PriceChange>(sql`
      select kind, source, label, imei1, ${userNameSql}, moment(at) as at, invoice_no, old_asking, new_asking, sold_price,
        coalesce(sold_price, new_asking) - old_asking as diff, profit, reason, approved_by
      from (select * from ${changesSql} order by at desc, kind desc, device_id limit ${maxRows}) newest
      cross join lateral (select ${unitLabelSql} as label, imei1 from device where shop_id = ${shop} and id = device_id offset 0) unit
      order by newest.at desc, kind desc, device_id`),
  }
}
