import { addDays, type Day } from '../../contract/days.ts'
import { type Paisa, toRupees } from '../../contract/money.ts'
import type { PriceHint } from '../../contract/stock/checks.ts'
import { joinSql, sql, type Transaction } from '../core/database/database.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { isOnShelfSql } from '../stock/unit-sql.ts'
import { isUnreturnedLineSql } from '../trade/bill-sql.ts'

export const priceHint = defineRoutes((on) => {
  on.get('/devices/price-hint', { who: shopStaff }, readPriceHint)
})

type PriceHintRequest = RequestTo<'GET /devices/price-hint'>

interface SoldUnit {
  day: Day
  price_paisa: Paisa
  cost_paisa: Paisa
  days_in_stock: number | null
  storage_id: string | null
  condition: string
}

const sixMonthsInDays = 183

async function readPriceHint(tx: Transaction, asker: Asker, request: PriceHintRequest): Promise<PriceHint> {
  const isOfModelSql = sql`device.shop_id = ${asker.shop} and device.model_id = ${request.model_id}
    and device.id is distinct from ${request.exclude_device_id ?? null}::uuid`
  // Read the prices at which units of the model were sold, the newest sale first. The cost is what the seller got, without
  // freight and repairs.
  const soldUnits = await tx.list<SoldUnit>(sql`
    select line.day, line.unit_price_paisa - line.discount_paisa as price_paisa,
      coalesce(bought.net_cost_paisa, line.cost_paisa) as cost_paisa, line.days_in_stock, device.storage_id, line.condition
    from device
    join sale_line line on line.shop_id = device.shop_id and line.device_id = device.id
    join sale on sale.shop_id = line.shop_id and sale.id = line.sale_id
    left join purchase_line bought
      on bought.shop_id = line.shop_id and bought.device_id = line.device_id and bought.round = line.round
    where ${isOfModelSql} and line.day >= ${addDays(asker.day, -sixMonthsInDays)} and ${isUnreturnedLineSql}
    order by line.day desc, sale.created_at desc, line.position desc`)
  const { basis, sales } = findSimilarSales(soldUnits, request)
  // Select units in stock by the same criteria as the sales, because the screen shows both under one heading.
  const { condition = null, storage_id = null } = request
  const similarUnitConditions = [
    isOfModelSql,
    isOnShelfSql,
    ...(basis === 'exact' || basis === 'condition' ? [sql`condition = ${condition}`] : []),
    ...(basis === 'exact' ? [sql`storage_id is not distinct from ${storage_id}::uuid`] : []),
  ]
  const shelfPrices = await tx.one<{ count: number; low: Paisa | null; high: Paisa | null }>(sql`
    select count(*) as count, min(asking_paisa) as low, max(asking_paisa) as high from device where ${joinSql(similarUnitConditions, ' and ')}`)

  const [lastSale] = sales
  const prices = sortAscending(sales.map((sale) => sale.price_paisa))
  return {
    basis,
    samples: sales.length,
    last: lastSale
      ? { price: toRupees(lastSale.price_paisa), date: lastSale.day, days_to_sell: lastSale.days_in_stock }
      : null,
    low: toRupees(prices[0] ?? 0),
    high: toRupees(prices.at(-1) ?? 0),
    cost_median: toRupees(median(sortAscending(sales.map((sale) => sale.cost_paisa)))),
    in_stock_same: shelfPrices.count,
    stock_asking_low: toRupees(shelfPrices.low ?? 0),
    stock_asking_high: toRupees(shelfPrices.high ?? 0),
    // Round to whole hundreds: nobody asks for 43,275.
    suggested: Math.round(toRupees(median(prices)) / 100) * 100,
  }
}

/**
 * Finds the sales that a price can be compared with: of the same storage and condition, or else of the same condition, or else of
 * the model. `basis` tells which of them were found, or is `stock` if there are none.
 */
function findSimilarSales(
  soldUnits: SoldUnit[],
  { storage_id = null, condition }: Omit<PriceHintRequest, 'storage_id'> & { storage_id?: string | null },
) {
  const salesInCondition = soldUnits.filter((sale) => sale.condition === condition)
  const candidates = [
    { basis: 'exact', sales: salesInCondition.filter((sale) => sale.storage_id === storage_id) },
    { basis: 'condition', sales: salesInCondition },
    { basis: 'model', sales: soldUnits },
  ] as const
  return candidates.find(({ sales }) => sales.length) ?? ({ basis: 'stock', sales: soldUnits } as const)
}

const sortAscending = (amounts: Paisa[]) => amounts.sort((a, b) => a - b)

function median(sortedAmounts: Paisa[]): Paisa {
  const middleIndex = (sortedAmounts.length - 1) / 2
  return sortedAmounts.length
    ? Math.round((sortedAmounts[Math.floor(middleIndex)]! + sortedAmounts[Math.ceil(middleIndex)]!) / 2)
    : 0
}
