import type { CatalogueBrand } from '../contract/catalogue.ts'
import { partyKinds } from '../contract/money/books.ts'
import type { KnownPath } from '../contract/paths.ts'
import type { Device } from '../contract/stock/devices.ts'
import { allItemsPath } from './accessories/record.ts'
import { isRetryable } from './foundation/connection/entries.ts'
import { activeShopKey, prefetch, queryString } from './foundation/connection/queries.ts'
import { queryCache } from './foundation/connection/queryCache.ts'
import { tradeLines } from './foundation/connection/session.ts'
import { sleep, waitUntilIdle } from './foundation/connection/waitUntilIdle.ts'
import { unitsInStockPath } from './trade/sale/cart/cachedStock.ts'

/* Loads the lists that forms need offline, for example for a sale. They are cached under the URLs that the forms use. */

interface OfflineList {
  path: string
  /** The maximum age of the cached list. An older one is loaded again. */
  maxAgeMinutes: number
}
/** Creates a function that turns the path of a list into an `OfflineList` with the given maximum age. */
const createListFunction =
  (maxAgeMinutes: number) =>
  <Path extends string>(path: KnownPath<'GET', Path>): OfflineList => ({ path, maxAgeMinutes })
const shortLivedList = createListFunction(10)
const dailyList = createListFunction(24 * 60)

const findCached = <Answer>(path: string) => queryCache.getQueryData<Answer>([activeShopKey(), path])

const maxCachedBrands = 8
const pauseBetweenChecksMs = 30_000

/** Lists what to load, starting with what a sale needs. */
function* selectOfflineLists(): Generator<OfflineList> {
  const {
    mobiles: sellsMobiles,
    laptops: sellsLaptops,
    accessories: sellsItems,
    devices: sellsUnits,
  } = tradeLines()
  yield shortLivedList('/api/v1/shops/current')
  if (sellsUnits) yield shortLivedList(unitsInStockPath)
  if (sellsItems) {
    yield shortLivedList(allItemsPath)
    yield dailyList('/api/v1/accessories/options')
    yield dailyList('/api/v1/accessories/categories')
  }
  yield dailyList('/api/v1/expenses/categories')
  yield shortLivedList(`/api/v1/parties${queryString({ with_balance: true })}`)
  for (const kind of partyKinds) yield shortLivedList(`/api/v1/parties${queryString({ kind })}`)
  if (!sellsUnits) return
  yield dailyList('/api/v1/devices/options')
  yield dailyList('/api/v1/catalogue/storages')
  yield dailyList('/api/v1/catalogue/colours')
  const stockedBrandIds = new Set(findCached<Device[]>(unitsInStockPath)?.map(({ brand_id }) => brand_id))
  for (const category of [sellsMobiles && 'phone', sellsLaptops && 'laptop'] as const) {
    if (!category) continue
    const brandsPath = `/api/v1/catalogue/brands${queryString({ category })}` as const
    yield dailyList(brandsPath)
    // The whole catalogue is too large, so load only the models of some brands. Brands that the shop has in stock come first.
    const brands = [...(findCached<CatalogueBrand[]>(brandsPath) ?? [])]
    brands.sort((a, b) => Number(stockedBrandIds.has(b.id)) - Number(stockedBrandIds.has(a.id)))
    for (const { id: brand_id } of brands.slice(0, maxCachedBrands))
      yield dailyList(`/api/v1/catalogue/models${queryString({ brand_id, category })}`)
  }
}

export async function keepOfflineListsFresh(signal: AbortSignal) {
  while (!signal.aborted) {
    const shopKey = activeShopKey()
    for (const { path, maxAgeMinutes } of shopKey === 'none' ? [] : selectOfflineLists()) {
      const queryKey = [shopKey, path]
      const { dataUpdatedAt = 0, errorUpdatedAt = 0, error } = queryCache.getQueryState(queryKey) ?? {}
      // If the server refused the request, wait as long as after a success. If there was no answer, request the list again soon.
      const lastAnswerAt = isRetryable(error) ? dataUpdatedAt : Math.max(dataUpdatedAt, errorUpdatedAt)
      // The last answer seems to lie in the future if the device's clock was set back.
      if (Math.abs(Date.now() - lastAnswerAt) < maxAgeMinutes * 60_000) continue
      await waitUntilIdle()
      if (signal.aborted || shopKey !== activeShopKey()) break
      await prefetch(path, { isForOfflineUse: true })
    }
    await sleep(pauseBetweenChecksMs)
  }
}
