import type { ItemRow } from '../../contract/accessories/items.ts'
import { defaultItemKinds, hiddenItemKinds } from '../../contract/accessories/values.ts'
import { searchGoods } from '../../contract/search.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'
import { useShopMutation } from '../foundation/connection/shopMutation.ts'
import { keyOf, nameOf, type TextValue, translator } from '../foundation/text/translator.ts'

/* What every screen needs that shows an item. */

/** With its colour or size: two covers of one name are two things. */
export const itemTitle = (
  item: Pick<ItemRow, 'name' | 'name_ur' | 'variant'>,
  pick: (text: TextValue) => string,
) => [pick(nameOf(item)), item.variant].filter(Boolean).join(' · ')

/** The path of the whole list. A device keeps the list and searches it while there is no connection. */
export const allItemsPath = '/api/v1/accessories'

/** Searches a list of items on this device. */
export const searchItems = (items: ItemRow[], typed: string): ItemRow[] =>
  searchGoods(
    items,
    typed,
    ({ words, sku, barcode, codes }) => ({
      words,
      codes: `${[sku, barcode, ...(codes ?? [])].join(' ')} `.toLowerCase(),
    }),
    ({ name, brand, name_ur }) => ({ name: `${name} ${brand ?? ''}`, name_ur }),
  )

/** Whether a scanned code is the item's. With it an item is found without a connection. */
export const matchesCode = (code: string) => (item: Pick<ItemRow, 'sku' | 'barcode' | 'codes'>) =>
  [item.sku, item.barcode, ...(item.codes ?? [])].includes(code.toUpperCase())

/**
 * The pieces that can be taken: those in repaired phones are in stock until the phones are given back. Below 0 are only those
 * that were sold past zero.
 */
export const availableQty = ({ qty, fitted }: Pick<ItemRow, 'qty' | 'fitted'>) =>
  Math.max(qty - fitted, Math.min(qty, 0))

/** What has no label, such as a kind that the shop typed, stands as it is. */
const labelIn =
  (prefix: string) =>
  (value: string): TextValue =>
    translator.has(prefix + value) ? keyOf(prefix, value) : { en: value }

export const itemKindLabel = labelIn('acc.cat.')
export const gradeLabel = labelIn('acc.grades.')
export const unitLabel = labelIn('acc.units.')

export const useItemOptions = () => useShopQuery('/api/v1/accessories/options')

export const useItemQuery = (id?: string | null) => useShopQuery(id ? `/api/v1/accessories/${id}` : null)

/** The kinds that are offered as chips: the usual ones first. */
export function useItemKinds(): string[] {
  const known: readonly string[] = useShopQuery('/api/v1/accessories/categories').data ?? defaultItemKinds
  const offered = new Set([...defaultItemKinds.filter((kind) => known.includes(kind)), ...known])
  for (const kind of hiddenItemKinds) offered.delete(kind)
  return [...offered]
}

export const useDeleteItem = () =>
  useShopMutation('DELETE', (id: string) => `/api/v1/accessories/${id}`, { body: () => undefined })
    .mutateAsync
