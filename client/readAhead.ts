import { onlineManager } from '@tanstack/react-query'
import type { CatalogueBrand } from '../contract/catalogue.ts'
import type { KnownPath } from '../contract/paths.ts'
import type { Device } from '../contract/stock/devices.ts'
import { everyItem } from './accessories/ItemPicker.tsx'
import { activeShopKey, queryString } from './foundation/connection/queries.ts'
import { type NeededOffline, queryCache } from './foundation/connection/queryCache.ts'
import { apiRequest } from './foundation/connection/requests.ts'
import { tradeLines } from './foundation/connection/session.ts'
import { shelfFilter } from './trade/sale/cart/known.ts'

/*
 * Sales, purchases, payments and expenses can be entered without internet, also on a device that has not opened them
 * before: their lists are read ahead, under the names by which the screens ask for them.
 */

interface Reading {
  key: [name: NeededOffline, ...parameters: unknown[]]
  read: (shopId: string) => Promise<unknown>
  /** How old it may become. */
  minutes: number
}
const reading =
  (minutes: number) =>
  <Path extends string>(key: Reading['key'], path: KnownPath<'GET', Path>): Reading => ({
    key,
    read: (shopId) => apiRequest('GET', path, undefined, { shopId }),
    minutes,
  })
const goods = reading(10)
const words = reading(24 * 60)

const known = <Answer>(key: Reading['key']) => queryCache.getQueryData<Answer>([activeShopKey(), ...key])

/** What sells comes first. */
function* readings(): Generator<Reading> {
  const { mobiles, laptops, accessories, devices } = tradeLines()
  yield goods(['shop-full'], '/api/v1/shops/current')
  const shelf: Reading['key'] = ['devices', shelfFilter]
  if (devices) yield goods(shelf, `/api/v1/devices${queryString(shelfFilter)}`)
  if (accessories) {
    yield goods(everyItem as Reading['key'], '/api/v1/accessories')
    yield words(['item-options'], '/api/v1/accessories/options')
    yield words(['item-kinds'], '/api/v1/accessories/categories')
  }
  yield words(['exp-cats'], '/api/v1/expenses/categories')
  for (const kind of ['customer', 'supplier', 'shop', 'technician'] as const) {
    const filter = { q: '', kind }
    yield goods(['parties', filter], `/api/v1/parties${queryString(filter)}`)
  }
  if (!devices) return
  yield words(['device-options'], '/api/v1/devices/options')
  yield words(['storages'], '/api/v1/catalogue/storages')
  yield words(['colours'], '/api/v1/catalogue/colours')
  const stocked = new Set(known<Device[]>(shelf)?.map(({ brand_id }) => brand_id))
  for (const category of [mobiles && 'phone', laptops && 'laptop'] as const) {
    if (!category) continue
    yield words(['brands', category], `/api/v1/catalogue/brands${queryString({ category })}`)
    // All of the catalogue would be half a megabyte. The brands that the shop stocks, then those that everybody knows.
    const brands = [...(known<CatalogueBrand[]>(['brands', category]) ?? [])]
    brands.sort((a, b) => Number(stocked.has(b.id)) - Number(stocked.has(a.id)))
    for (const { id: brand_id } of brands.slice(0, 8))
      yield words(
        ['models', brand_id, '', category],
        `/api/v1/catalogue/models${queryString({ brand_id, category })}`,
      )
  }
}

export async function keepReadingAhead(leaving: AbortSignal) {
  while (!leaving.aborted) {
    const shop = activeShopKey()
    for (const { key, read, minutes } of shop === 'none' ? [] : readings()) {
      const queryKey = [shop, ...key]
      const { dataUpdatedAt = 0, errorUpdatedAt = 0 } = queryCache.getQueryState(queryKey) ?? {}
      if (Date.now() - Math.max(dataUpdatedAt, errorUpdatedAt) < minutes * 60_000) continue
      await quietMoment(leaving)
      if (leaving.aborted || shop !== activeShopKey()) break
      await queryCache.prefetchQuery({ queryKey, queryFn: () => read(shop), meta: { ahead: true } })
    }
    await pause(30_000)
  }
}

const pause = (ms: number) => new Promise((later) => setTimeout(later, ms))

/** The screen in use has all that it asked for, and somebody looks at it. */
async function quietMoment(leaving: AbortSignal) {
  const isBusy = () =>
    queryCache.isFetching() || queryCache.isMutating() || !onlineManager.isOnline() || document.hidden
  do await pause(200)
  while (isBusy() && !leaving.aborted)
}
