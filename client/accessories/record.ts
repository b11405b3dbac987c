import type { ItemRow } from '../../contract/accessories/items.ts'
import { defaultItemKinds, hiddenItemKinds } from '../../contract/accessories/values.ts'
import { searchGoods } from '../../contract/search.ts'
import { listScannedForms } from '../../contract/typed/imeis.ts'
import { useShopQuery } from '../foundation/connection/queries.ts'
import { useShopMutation } from '../foundation/connection/shopMutation.ts'
import { buildTextKey, nameOf, type TextValue, translator } from '../foundation/text/translator.ts'

/** Returns the name of an item with its colour or size, because two covers with the same name are different items. */
export const itemTitle = (
  item: Pick<ItemRow, 'name' | 'name_ur' | 'variant'>,
  pick: (text: TextValue) => string,
) => [pick(nameOf(item)), item.variant].filter(Boolean).join(' · ')

/** The URL of the complete list of items. Its cached answer is searched when the device is offline. */
export const allItemsPath = '/api/v1/accessories'

/** Searches a list of items on the device, without the server. An item whose code was typed or scanned comes first. */
export function searchItems(items: ItemRow[], search: string): ItemRow[] {
  const matches = searchGoods(
    items,
    search,
    ({ words, sku, barcode, codes }) => ({
      words,
      codes: `${[sku, barcode, ...(codes ?? [])].join(' ')} `.toLowerCase(),
    }),
    ({ name, brand, name_ur }) => ({ name: `${name} ${brand ?? ''}`, name_ur }),
  )
  return [...new Set([...findItemsByCode(items, search), ...matches])]
}

/**
 * Finds the items with a scanned code, without the server. Several items can have a dealer's code, such as the colours of a cover.
 * The user must then pick the right one.
 */
export function findItemsByCode(items: ItemRow[], scannedCode: string): ItemRow[] {
  const forms = listScannedForms(scannedCode.toUpperCase())
  const itemWithOwnCode = items.find(({ sku, barcode }) => forms.includes(sku) || forms.includes(barcode))
  return itemWithOwnCode
    ? [itemWithOwnCode]
    : items.filter(({ codes }) => codes?.some((code) => forms.includes(code)))
}

/**
 * Returns how many pieces can be sold or used, without those that are built into phones in repair (`fitted`). Negative: the shop
 * has sold more pieces than it had entered.
 */
export const availableQty = ({ qty, fitted }: Pick<ItemRow, 'qty' | 'fitted'>) =>
  Math.max(qty - fitted, Math.min(qty, 0))

/**
 * Creates a function that returns the label of a value. A value without a label, such as a kind that the shop has typed, is
 * returned unchanged.
 */
const createLabelFunction =
  (textKeyPrefix: string) =>
  (value: string): TextValue =>
    translator.has(textKeyPrefix + value) ? buildTextKey(textKeyPrefix, value) : { en: value }

export const itemKindLabel = createLabelFunction('acc.cat.')
export const gradeLabel = createLabelFunction('acc.grades.')
export const unitLabel = createLabelFunction('acc.units.')

export const useItemOptions = () => useShopQuery('/api/v1/accessories/options')

export const useItemQuery = (id?: string | null) => useShopQuery(id ? `/api/v1/accessories/${id}` : null)

/** Lists the kinds to show as chips. The default kinds come first. */
export function useItemKinds(): string[] {
  const existingKinds: readonly string[] =
    useShopQuery('/api/v1/accessories/categories').data ?? defaultItemKinds
  const offeredKinds = new Set([
    ...defaultItemKinds.filter((kind) => existingKinds.includes(kind)),
    ...existingKinds,
  ])
  for (const kind of hiddenItemKinds) offeredKinds.delete(kind)
  return [...offeredKinds]
}

export const useDeleteItem = () =>
  useShopMutation('DELETE', (id: string) => `/api/v1/accessories/${id}`, { body: () => undefined })
    .mutateAsync
