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
import { shelfPath } from './trade/sale/cart/cachedStock.ts'

/*
 * Loads the lists that are needed to enter sales, purchases, payments and expenses offline. They are cached under the URLs that
 * the forms use, so the forms find them even if they were never opened on this device.
 */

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
  if (devices) yield goods(shelfPath)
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
  const stocked = new Set(known<Device[]>(shelfPath)?.map(({ brand_id }) => brand_id))
  for (const category of [mobiles && 'phone', laptops && 'laptop'] as const) {
    if (!category) continue
    const brandList = `/api/v1/catalogue/brands${queryString({ category })}` as const
    yield words(brandList)
    // The whole catalogue is too large (half a megabyte), so load the brands that the shop has in stock and then the most common
    // ones.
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
      // After a refusal, wait as long as after a success, because the server would refuse the request again. If there was no
      // answer, request the list again in the next round.
      const last = isRetryable(error) ? dataUpdatedAt : Math.max(dataUpdatedAt, errorUpdatedAt)
      if (Date.now() - last < minutes * 60_000) continue
      await waitUntilIdle()
      if (leaving.aborted || shop !== activeShopKey()) break
      await prefetch(path, { ahead: true })
    }
    await sleep(30_000)
  }
}
