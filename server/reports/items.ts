/*
 * Answers six read-only reports on a shop's accessories, computed in SQL. The reports on sales
 * start from the sale lines of a period, summed per item, and join the item afterwards; the
 * reports on stock start from the item rows. Amounts stay in paisa through the sums, and `rupees`
 * converts them last. The queries select costs for every role: `canManage` changes only the order
 * of a list here, so a new cost field also needs the test that a salesman gets no costs.
 */
import { addDays } from '../../contract/days.ts'
import type {
  FastAndSlowItems,
  ItemProfit,
  ItemSupplier,
  ItemsToOrder,
  ItemsValue,
  UnsoldItem,
} from '../../contract/reports/items.ts'
import { isItemListedSql, isStockLowSql, itemLabelSql, shelfPiecesSql } from '../accessories/item-sql.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { type Asker, canManage, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { dayInPeriodSql, type Period } from '../core/periods.ts'
import { isUnreturnedLineSql } from '../trade/bill-sql.ts'

/* Six reports on accessories, for every role. Lists are sorted by cost only for users who may see costs. */

export const itemReports = defineRoutes((on) => {
  on.get('/accessories/reports/low-stock', { who: shopStaff }, (tx, asker) =>
    readItemsToOrder(tx, asker.shop),
  )
  on.get('/accessories/reports/valuation', { who: shopStaff }, (tx, asker) => readItemsValue(tx, asker.shop))
  on.get('/accessories/reports/movers', { who: shopStaff }, readFastAndSlowItems)
  on.get('/accessories/reports/profit', { who: shopStaff }, listItemProfits)
  on.get('/accessories/reports/dead-stock', { who: shopStaff }, listDeadStock)
  on.get('/accessories/reports/suppliers', { who: shopStaff }, listItemSuppliers)
})

/**
 * Needs a row named `item`. A subquery that takes its place must keep the columns that are read
 * here and by `itemLabelSql`.
 */
const itemColumns = sql`item.id, ${itemLabelSql} as name, item.sku, item.qty`

/** What was sold of each item on these days. The revenue is without tax. */
const soldPiecesSql = (shop: string, period: Period) => sql`(
  select item_id, sum(qty) as pieces, sum(net_total_paisa - tax_paisa)::bigint as revenue,
    sum(net_total_paisa - tax_paisa - cost_paisa)::bigint as profit
  from sale_line line
  where shop_id = ${shop} and ${dayInPeriodSql(period)} and item_id is not null and ${isUnreturnedLineSql}
  group by item_id
)`

/** `offset 0` makes PostgreSQL look up the few sold items one by one, instead of reading all items of the shop. */
const soldItemsSql = (shop: string, period: Period) => sql`${soldPiecesSql(shop, period)} sold
  cross join lateral (select * from item where shop_id = ${shop} and id = item_id offset 0) item`

/**
 * Finds the last purchase of each low item that isn't void, and groups the items by its supplier.
 * A returned purchase still counts, because it shows where the item can be bought. Items without a
 * purchase share a group whose `party_id` is null, which comes last.
 */
async function readItemsToOrder(tx: Transaction, shop: string): Promise<ItemsToOrder> {
  // With 2 pieces on the shelf, a reorder level of 3 and no maximum, the suggestion is 3 × 3 - 2 =
  // 7. `last_cost_paisa` is the price shown on a line, while `cost_paisa` prefers the average cost
  // and feeds only the estimate. Both come from the landed cost per piece if there is no average.
  const groups = await tx.list<ItemsToOrder['groups'][number]>(sql`
    with low as (
      select item.id, ${itemLabelSql} as name, item.sku, ${shelfPiecesSql(shop)} as qty, reorder_level, last_purchase.party_id, coalesce(last_purchase.cost_paisa, avg_cost_paisa) as last_cost_paisa,
        -- The average cost is 0 if the only purchase was returned.
        coalesce(nullif(avg_cost_paisa, 0), last_purchase.cost_paisa, 0) as cost_paisa,
        -- Without a maximum, suggest to fill the shelf up to three times the reorder level.
        greatest(0, coalesce(max_stock, 3 * reorder_level) - ${shelfPiecesSql(shop)}) as suggest_qty
      from item left join lateral (
        select party_id, round(landed_cost_paisa::numeric / pieces)::bigint as cost_paisa
        from purchase_line line join purchase on purchase.shop_id = line.shop_id and purchase.id = purchase_id
        where line.shop_id = item.shop_id and item_id = item.id and not line.is_void
        order by line.day desc, purchase.created_at desc limit 1
      ) last_purchase on true
      where item.shop_id = ${shop} and ${isItemListedSql} and ${isStockLowSql(shop)}
    )
    select party_id, party.name as party_name, rupees(sum(suggest_qty * cost_paisa)::bigint) as estimated_cost,
      json_agg(json_build_object('id', low.id, 'name', low.name, 'sku', sku, 'qty', qty, 'reorder_level', reorder_level,
        'suggest_qty', suggest_qty, 'last_cost', rupees(last_cost_paisa)) order by lower(low.name)) as lines
    from low left join party on party.shop_id = ${shop} and party.id = party_id
    group by party_id, party.name
    order by lower(party.name) nulls last`)
  // Counts items, not suppliers. Each item is in one group, because the lateral join finds at most
  // one purchase.
  return { count: groups.flatMap(({ lines }) => lines).length, groups }
}

/** Reads the value of all items. `units` is the number of their pieces. The cost is exactly the amount in the ledger. */
async function readItemsValue(tx: Transaction, shop: string): Promise<ItemsValue> {
  // `coalesce` gives a shop without items a value of 0 instead of null.
  const costSql = sql`coalesce(sum(value_paisa), 0)::bigint`
  const retailSql = sql`coalesce(sum(qty * price_paisa), 0)::bigint`
  const figureColumns = sql`count(*) as items, coalesce(sum(qty), 0) as units, rupees(${costSql}) as cost, rupees(${retailSql}) as retail`
  const fromItemsSql = sql`from item where shop_id = ${shop} and ${isItemListedSql}`
  // Without `group by`, the first query returns a row even for an empty shop, as `tx.one` needs.
  // Both queries share their columns and filter, so the categories add up to the totals.
  return {
    ...(await tx.one<Omit<ItemsValue, 'by_category'>>(
      sql`select ${figureColumns}, rupees(${retailSql} - ${costSql}) as expected_profit ${fromItemsSql}`,
    )),
    by_category: await tx.list(
      sql`select category, ${figureColumns} ${fromItemsSql} group by category order by retail desc, category`,
    ),
  }
}

/**
 * Lists the 20 items that were sold most in the period, and 20 items in stock that were sold least. `days_of_cover`: for how many
 * days the pieces in stock will last.
 */
async function readFastAndSlowItems(
  tx: Transaction,
  { shop }: Asker,
  period: Period,
): Promise<FastAndSlowItems> {
  // Both ends of the period count: from the 1st to the 30th is 30 days.
  const dayCountSql = sql`(${period.date_to}::date - ${period.date_from}::date + 1)`
  // The fast list starts from sold items, so the division by `pieces` doesn't meet unsold ones.
  // The slow list uses a left join to keep those, with 0 sold. It picks its 20 rows inside the
  // subquery and sorts again outside, because SQL doesn't promise to keep a subquery's order. In a
  // small shop, an item can be in both lists.
  return {
    fast: await tx.list(sql`
      select ${itemColumns}, pieces as sold, rupees(profit) as profit,
        case when qty > 0 then round(qty::numeric * ${dayCountSql} / pieces) end as days_of_cover
      from ${soldItemsSql(shop, period)}
      order by pieces desc, revenue desc, sku limit 20`),
    slow: await tx.list(sql`
      select ${itemColumns}, sold from (
        select id, name, variant, sku, qty, coalesce(pieces, 0) as sold from item left join ${soldPiecesSql(shop, period)} sold on item_id = item.id
        where shop_id = ${shop} and qty > 0
        order by coalesce(pieces, 0), qty desc, sku limit 20
      ) item order by sold, qty desc, sku`),
  }
}

function listItemProfits(tx: Transaction, asker: Asker, query: RequestTo<'GET /accessories/reports/profit'>) {
  // Items without a brand are grouped under an empty key instead of null.
  const groupKeySql = query.group === 'brand' ? sql`coalesce(brand, '')` : sql`category`
  // Groups without regard to case: `Ronin` and `ronin` make one row, and `min` picks one of the
  // spellings as its key. Users who may not see costs get the order by revenue, because an order
  // by profit would hint at the costs.
  return tx.list<ItemProfit>(sql`
    select min(${groupKeySql}) as key, sum(pieces) as units, rupees(sum(revenue)::bigint) as revenue, rupees(sum(profit)::bigint) as profit
    from ${soldItemsSql(asker.shop, query)}
    group by lower(${groupKeySql})
    order by ${canManage(asker) ? sql`sum(profit)` : sql`sum(revenue)`} desc, key`)
}

/**
 * Lists items in stock whose last unreturned sale is more than `days` days ago. With 90 days, an
 * item sold 90 days ago is left out and one sold 91 days ago is listed. An item that was never
 * sold is listed whatever `days` is.
 */
function listDeadStock(
  tx: Transaction,
  asker: Asker,
  { days }: RequestTo<'GET /accessories/reports/dead-stock'>,
) {
  // The lateral join returns only `day`, so the plain `shop_id` and `qty` below can only mean the
  // item's columns.
  return tx.list<UnsoldItem>(sql`
    select ${itemColumns}, last.day as last_sold, rupees(value_paisa) as value
    from item left join lateral (
      select day from sale_line line where line.shop_id = item.shop_id and item_id = item.id and ${isUnreturnedLineSql}
      order by day desc limit 1
    ) last on true
    where shop_id = ${asker.shop} and qty > 0 and (last.day is null or last.day < ${addDays(asker.day, -days)})
    order by ${canManage(asker) ? sql`value_paisa` : sql`qty * price_paisa`} desc, sku`)
}

/**
 * Sums the purchase lines of items by supplier, without returned lines. Lines that have no item
 * are left out.
 */
function listItemSuppliers(tx: Transaction, asker: Asker, period: Period) {
  // `distinct` counts a purchase with several item lines as one bill. The day is written as
  // `line.day`, because `purchase` has a `day` too.
  return tx.list<ItemSupplier>(sql`
    select party_id, party.name as party_name, count(distinct purchase_id) as bills, sum(pieces) as units,
      rupees(sum(net_cost_paisa)::bigint) as amount
    from purchase_line line
    join purchase on purchase.shop_id = line.shop_id and purchase.id = purchase_id
    join party on party.shop_id = line.shop_id and party.id = party_id
    where line.shop_id = ${asker.shop} and ${dayInPeriodSql(period, 'line.day')} and item_id is not null and ${isUnreturnedLineSql}
    group by party_id, party.name
    order by ${canManage(asker) ? sql`sum(net_cost_paisa)` : sql`sum(pieces)`} desc, party.name`)
}
