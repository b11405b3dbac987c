import type { CatalogueBrand } from '../contract/catalogue.ts'
import { partyKinds } from '../contract/ledger/books.ts'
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

interface Reading {
  path: string
  /** The maximum age of the cached list. An older one is loaded again. */
  minutes: number
}
const reading =
  (minutes: number) =>
  <Path extends string>(path: KnownPath<'GET', Path>): Reading => ({ path, minutes })
const goods = reading(10)
const words = reading(24 * 60)

const known = <Answer>(path: string) => queryCache.getQueryData<Answer>([activeShopKey(), path])

/** Lists what to load, starting with what a sale needs. */
function* readings(): Generator<Reading> {
  const { mobiles, laptops, accessories, devices } = tradeLines()
  yield goods('/api/v1/shops/current')
  if (devices) yield goods(unitsInStockPath)
  if (accessories) {
    yield goods(allItemsPath)
    yield words('/api/v1/accessories/options')
    yield words('/api/v1/accessories/categories')
  }
  yield words('/api/v1/expenses/categories')
  for (const kind of partyKinds) yield goods(`/api/v1/parties${queryString({ kind })}`)
  if (!devices) return
  yield words('/api/v1/devices/options')
  yield words('/api/v1/catalogue/storages')
  yield words('/api/v1/catalogue/colours')
  const stocked = new Set(known<Device[]>(unitsInStockPath)?.map(({ brand_id }) => brand_id))
  for (const category of [mobiles && 'phone', laptops && 'laptop'] as const) {
    if (!category) continue
    const brandList = `/api/v1/catalogue/brands${queryString({ category })}` as const
    yield words(brandList)
    // The whole catalogue is too large, so load only the models of eight brands. Brands that the shop has in stock come first.
    const brands = [...(known<CatalogueBrand[]>(brandList) ?? [])]
    brands.sort((a, b) => Number(stocked.has(b.id)) - Number(stocked.has(a.id)))
    for (const { id: brand_id } of brands.slice(0, 8))
      yield words(`/api/v1/catalogue/models${queryString({ brand_id, category })}`)
  }
}

export async function keepOfflineListsFresh(leaving: AbortSignal) {
  while (!leaving.aborted) {
    const shop = activeShopKey()
    for (const { path, minutes } of shop === 'none' ? [] : readings()) {
      const queryKey = [shop, path]
      const { dataUpdatedAt = 0, errorUpdatedAt = 0, error } = queryCache.getQueryState(queryKey) ?? {}
      // If the server refused the request, wait as long as after a success. If there was no answer, request the list again in the
      // next round.
      const last = isRetryable(error) ? dataUpdatedAt : Math.max(dataUpdatedAt, errorUpdatedAt)
      if (Date.now() - last < minutes * 60_000) continue
      await waitUntilIdle()
      if (leaving.aborted || shop !== activeShopKey()) break
      await prefetch(path, { ahead: true })
    }
    await sleep(30_000)
  }
}
