import type { Day } from '../../../../contract/days.ts'
import { type Paisa, sumOf, toRupees } from '../../../../contract/money.ts'
import type { AuditProducts, ProductClass, ProductGroup } from '../../../../contract/reports/audit-goods.ts'
import { listViaJson, type Sql, sql, type Transaction } from '../../../core/database/database.ts'
import { defineRoutes, shopStaff } from '../../../core/http/requests.ts'
import { readShopSettings } from '../../../core/shop-settings.ts'
import { isOnShelfSql } from '../../../stock/unit-sql.ts'
import { isUnreturnedLineSql } from '../../../trade/bill-sql.ts'
import { lineProfitPaisaSql } from '../../figures/by-bill.ts'
import {
  bucketSql,
  chooseGranularity,
  dayInPeriodSql,
  fillBuckets,
  type Period,
  readAuditPeriod,
  readInChunks,
} from '../../figures/periods.ts'
import { inRupees } from '../../figures/rupees.ts'
import { marginPct, sharePct } from '../../figures/shares.ts'
import { modelNameSql } from '../../tabs/top-sellers.ts'

export const auditProducts = defineRoutes((on) => {
  on.get('/shop-audit/products', { who: shopStaff }, async (tx, asker, { group, ...query }) => {
    const period = await readAuditPeriod(tx, asker, query)
    return {
      ...(await readProducts(tx, asker.shop, period, group)),
      granularity: chooseGranularity(period),
      series: await listSoldAndBought(tx, asker.shop, period, group),
    }
  })
})

export type Products = Omit<AuditProducts, 'granularity' | 'series'>

/** Reads what was sold of each model, brand or category, and how well it sells. `units` also counts the pieces of items. */
export async function readProducts(
  tx: Transaction,
  shop: string,
  period: Period,
  groupBy: ProductGroup,
): Promise<Products> {
  const { top_share, low_units } = (await readShopSettings(tx, shop)).audit_prefs
  const soldGoods = await listSoldGoods(tx, shop, period, groupBy)
  const totalSoldCount = sumOf(soldGoods, (row) => row.units)
  const classify = (soldCount: number): ProductClass =>
    soldCount <= low_units ? 'low' : soldCount * 100 >= top_share * totalSoldCount ? 'top' : 'average'
  const rows = soldGoods.map((row) => ({
    ...inRupees(row),
    model_id: groupBy === 'model' && row.kind === 'device' ? row.key : null,
    performance: classify(row.units),
    share: sharePct(row.units, totalSoldCount) ?? 0,
    margin_pct: marginPct(row.profit_paisa, row.revenue_paisa - row.profit_paisa),
    avg_price: toRupees(row.units && Math.round(row.revenue_paisa / row.units)),
  }))
  const countClass = (productClass: ProductClass) =>
    rows.filter(({ performance }) => performance === productClass).length
  return {
    total_units: totalSoldCount,
    total_revenue: toRupees(sumOf(soldGoods, (row) => row.revenue_paisa)),
    total_profit: toRupees(sumOf(soldGoods, (row) => row.profit_paisa)),
    classes: { top: countClass('top'), average: countClass('average'), low: countClass('low') },
    thresholds: { top_share, low_units },
    rows,
  }
}

/** How units are grouped into rows: the column of `device` with the group's key, and SQL for the group's label. */
const groups: Record<ProductGroup, { groupColumn: Sql; label: Sql }> = {
  model: { groupColumn: sql`model_id`, label: modelNameSql },
  brand: { groupColumn: sql`brand_id`, label: sql`(select name from brand where id = brand_id)` },
  category: { groupColumn: sql`category`, label: sql`initcap(category)` },
}

type SoldGoods = Pick<
  Products['rows'][number],
  'key' | 'label' | 'kind' | 'units' | 'returns' | 'in_stock' | 'avg_holding_days'
> &
  Record<'revenue_paisa' | 'profit_paisa', Paisa>

/** The columns that each row sums from `sale_line`. Pieces that were returned later count only in `returns`. */
const sumColumns = sql`
  coalesce(sum(qty) filter (where return_id is null), 0)::bigint as units,
  coalesce(sum(net_total_paisa - tax_paisa) filter (where return_id is null), 0)::bigint as revenue_paisa,
  coalesce(sum(${lineProfitPaisaSql}) filter (where return_id is null), 0)::bigint as profit_paisa,
  coalesce(sum(qty) filter (where return_id is not null), 0)::bigint as returns,
  sum(days_in_stock) as total_days, count(days_in_stock) as timed_units`

const soldLinesSql = (shop: string, period: Period) =>
  sql`line.shop_id = ${shop} and ${dayInPeriodSql(period, 'line.day')} and not is_void`

/**
 * The figures of a row for one part of the period, because a long period is read in parts. `total_days`: the total time that the sold
 * units were in stock. `timed_units`: the number of these units.
 */
interface SoldInChunk extends Omit<SoldGoods, 'in_stock' | 'avg_holding_days'> {
  total_days: number | null
  timed_units: number
  /**
   * The id of an item, for counting its stock. Items with the same name share a row of the report. `null`: a unit or a free-text
   * line.
   */
  item_id: string | null
}

/**
 * Lists sold goods, those with the most pieces first. Goods that were all returned keep their row, with 0 sold. Items with the same
 * name share a row. `stockKeys`: the keys under which `countInStock` returns the stock of a row.
 */
async function listSoldGoods(
  tx: Transaction,
  shop: string,
  period: Period,
  groupBy: ProductGroup,
): Promise<SoldGoods[]> {
  const { groupColumn, label } = groups[groupBy]
  const devicesSql = (chunk: Period) => sql`
    select ${groupColumn}::text as key, ${label} as label, 'device' as kind, null::uuid as item_id, units, revenue_paisa, profit_paisa, returns, total_days, timed_units
    from (
      select ${groupColumn}, ${sumColumns} from sale_line line join device on device.shop_id = line.shop_id and device.id = line.device_id
      where ${soldLinesSql(shop, chunk)} group by ${groupColumn}
    ) sold`
  const otherGoodsSql = (chunk: Period) => sql`
    select 'item:' || label as key, label, 'item' as kind, item_id, ${sumColumns}
    from sale_line line where ${soldLinesSql(shop, chunk)} and device_id is null group by label, item_id`
  const soldByChunk = await readInChunks(period, (chunk) =>
    listViaJson<SoldInChunk>(
      tx,
      groupBy === 'model' ? sql`${devicesSql(chunk)} union all ${otherGoodsSql(chunk)}` : devicesSql(chunk),
    ),
  )

  const soldByKey = new Map<string, Omit<SoldInChunk, 'item_id'> & { stockKeys: Set<string> }>()
  for (const { item_id, ...chunkRow } of soldByChunk.flat()) {
    const stockKey = chunkRow.kind === 'device' ? chunkRow.key : item_id
    const sum = soldByKey.get(chunkRow.key)
    if (!sum) soldByKey.set(chunkRow.key, { ...chunkRow, stockKeys: new Set(stockKey ? [stockKey] : []) })
    else {
      for (const figure of ['units', 'revenue_paisa', 'profit_paisa', 'returns', 'timed_units'] as const)
        sum[figure] += chunkRow[figure]
      sum.total_days = (sum.total_days ?? 0) + (chunkRow.total_days ?? 0)
      if (stockKey) sum.stockKeys.add(stockKey)
    }
  }
  const inStock = await countInStock(tx, shop, groupColumn)
  return [...soldByKey.values()]
    .map(({ total_days, timed_units, stockKeys, ...row }) => ({
      ...row,
      avg_holding_days: timed_units ? Math.round((total_days ?? 0) / timed_units) : null,
      in_stock: sumOf([...stockKeys], (key) => inStock.get(key) ?? 0),
    }))
    .sort((a, b) => b.units - a.units || b.revenue_paisa - a.revenue_paisa || a.label.localeCompare(b.label))
}

/**
 * Counts the goods in stock. The keys of the result are the values of the column `groupColumn` for units, and the ids of items.
 */
async function countInStock(tx: Transaction, shop: string, groupColumn: Sql) {
  const rows = await listViaJson<{ key: string; qty: number }>(
    tx,
    sql`
    select ${groupColumn}::text as key, count(*) as qty from device where shop_id = ${shop} and ${isOnShelfSql} group by ${groupColumn}
    union all
    select id::text, qty from item where shop_id = ${shop} and qty <> 0`,
  )
  return new Map(rows.map(({ key, qty }) => [key, qty]))
}

/**
 * Counts for each bucket what was sold (`units`) and bought (`bought_units`). Pieces of items are only included if the report is
 * grouped by model.
 */
async function listSoldAndBought(tx: Transaction, shop: string, period: Period, groupBy: ProductGroup) {
  const isIncludedLineSql = groupBy === 'model' ? sql`true` : sql`device_id is not null`
  const rows = await tx.list<{ bucket: Day; units: number; bought_units: number; revenue_paisa: Paisa }>(sql`
    select ${bucketSql(period)} as bucket, sum(units)::bigint as units, sum(bought)::bigint as bought_units, sum(paisa)::bigint as revenue_paisa
    from (
      select day, sum(qty) as units, 0 as bought, sum(net_total_paisa - tax_paisa) as paisa from sale_line line
      where shop_id = ${shop} and ${dayInPeriodSql(period)} and ${isUnreturnedLineSql} and ${isIncludedLineSql} group by day
      union all
      select day, 0, sum(pieces), 0 from purchase_line line
      where shop_id = ${shop} and ${dayInPeriodSql(period)} and ${isUnreturnedLineSql} and ${isIncludedLineSql} group by day
    ) moved group by 1`)
  return fillBuckets(period, rows, { units: 0, bought_units: 0, revenue_paisa: 0 }).map(inRupees)
}
