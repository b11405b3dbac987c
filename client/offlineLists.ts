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
 * Sales, purchases, payments and expenses can be entered without internet, also on a device that has not opened them
 * before: their lists are read ahead, from the addresses at which the screens ask for them.
 */

interface Reading {
  path: string
  /** How old it may become. */
  minutes: number
}
const reading =
  (minutes: number) =>
  <Path extends string>(path: KnownPath<'GET', Path>): Reading => ({ path, minutes })
const goods = reading(10)
const words = reading(24 * 60)

const known = <Answer>(path: string) => queryCache.getQueryData<Answer>([activeShopKey(), path])

/** What sells comes first. */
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
    // All of the catalogue would be half a megabyte. The brands that the shop stocks, then those that everybody knows.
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
      // What the server refuses it refuses tomorrow, too. What got lost on the way is asked for in the next round.
      const last = isRetryable(error) ? dataUpdatedAt : Math.max(dataUpdatedAt, errorUpdatedAt)
      if (Date.now() - last < minutes * 60_000) continue
      await waitUntilIdle()
      if (leaving.aborted || shop !== activeShopKey()) break
      await prefetch(path, { ahead: true })
    }
    await sleep(30_000)
  }
}
