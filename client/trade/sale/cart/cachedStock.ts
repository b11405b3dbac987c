import type { ItemRow } from '../../../../contract/accessories/items.ts'
import { searchGoods } from '../../../../contract/search.ts'
import type { Device } from '../../../../contract/stock/devices.ts'
import { normalizeSerial } from '../../../../contract/stock/values.ts'
import type { SaleRequest } from '../../../../contract/trade/sales.ts'
import { listScannedForms } from '../../../../contract/typed/imeis.ts'
import { type OutboxItem, useOutbox } from '../../../foundation/connection/outbox.ts'
import { activeShopKey, findCachedLists, queryString } from '../../../foundation/connection/queries.ts'
import { queryCache } from '../../../foundation/connection/queryCache.ts'

/* Without a connection, the sale screen uses the lists that are cached on this device. */

/**
 * The units that can be sold. The sale screen loads them when it opens, so that they are cached if the connection is lost later.
 */
export const unitsInStockFilter = { status: 'in_stock', with_faulty: true, limit: 1000 } as const
export const unitsInStockPath = `/api/v1/devices${queryString(unitsInStockFilter)}` as const

/** Returns the ids of the units that were sold offline. The cached lists still contain them. */
export const listUnitIdsSoldOffline = (queue: OutboxItem[]) =>
  new Set(
    queue
      .filter((item) => item.kind === 'sale' && item.error === null)
      .flatMap(({ body }) => (body as SaleRequest).devices?.map(({ device_id }) => device_id) ?? []),
  )

const searchableNumbersOf = ({ imei1, imei2, serial, barcode }: Device) =>
  [imei1, imei2, serial, barcode].flatMap((number) => (number ? normalizeSerial(number) : []))

export function findCachedUnit(code: string): Device | undefined {
  const units = queryCache.getQueryData<Device[]>([activeShopKey(), unitsInStockPath])
  const [unit] = listScannedForms(normalizeSerial(code)).flatMap(
    (form) => units?.find((candidate) => searchableNumbersOf(candidate).includes(form)) ?? [],
  )
  return unit && listUnitIdsSoldOffline(useOutbox.getState().queue).has(unit.id)
    ? { ...unit, status: 'sold' }
    : unit
}

export const searchCachedUnits = (units: Device[], text: string, category: string): Device[] =>
  searchGoods(
    units.filter((unit) => !category || unit.category === category),
    text,
    (unit) => ({
      words: unit.words,
      // Each code must end with a space: three typed digits only match the end of a code.
      codes: `${[unit.serial, ...searchableNumbersOf(unit)].join(' ')} `.toLowerCase(),
      people: `${unit.source_party_name ?? ''} ${unit.reserved_party_name ?? ''}`,
    }),
    ({ brand_name, model_name, colour_name }) => ({ name: `${brand_name} ${model_name} ${colour_name}` }),
  )

/** Lists the items of all cached lists, each as the newest list has it. */
export const listCachedItems = (): ItemRow[] => [
  ...new Map(
    findCachedLists<ItemRow>('/api/v1/accessories').flatMap((items) => items.map((item) => [item.id, item])),
  ).values(),
]
