/*
 * Converts an accessory item into form values and the edited values back into a request.
 * itemFormValues fills the form from an existing item or from defaults, and its return type
 * defines the shape that the other functions accept. fillFromLibrary lays a library item over the
 * current values. itemPayload does the reverse conversion: it trims text, parses numbers and turns
 * blank optional fields into null.
 */
import type { AccessoryItem, ItemRequest } from '../../../contract/accessories/items.ts'
import type { LibraryItem } from '../../../contract/accessories/variants.ts'
import { newUuid } from '../../foundation/connection/keys.ts'

const textFields = [
  'brand',
  'compatible',
  'color',
  'size',
  'capacity',
  'connector',
  'wattage',
  'warranty_terms',
  'location',
  'description',
  'promo_from',
  'promo_to',
] as const
/**
 * A blank field of this list is sent as null. The numbers that aren't in it (price, reorder_level,
 * warranty_days) are sent as 0 when blank, because Number('') is 0.
 */
const numberFields = [
  'wholesale_price',
  'min_price',
  'promo_price',
  'tax_rate',
  'max_stock',
  'markup_pct',
] as const

/**
 * Object.fromEntries loses the key names in its type. The cast restores them, and it holds because
 * each name gets a value.
 */
const createObjectWithKeys = <Name extends string, Value>(
  names: readonly Name[],
  createValue: (name: Name) => Value,
) => Object.fromEntries(names.map((name) => [name, createValue(name)])) as Record<Name, Value>

/** Returns the initial values of the form. Everything that the user types is stored as text. */
export function itemFormValues(item?: AccessoryItem, name = '') {
  // `??` replaces only null and undefined, so a stored 0 appears as '0' and a missing value as ''.
  // Each supplier row gets a new key to identify it in the form; itemPayload drops the key again.
  return {
    ...createObjectWithKeys([...textFields, ...numberFields, 'price'], (field) =>
      String(item?.[field] ?? ''),
    ),
    ...createObjectWithKeys(['box', 'carton'], (pack) => String(item?.pack_units?.[pack] ?? '')),
    name: item?.name ?? name,
    category: item?.category ?? 'charger',
    reorder_level: String(item?.reorder_level ?? 3),
    opening_qty: '',
    opening_cost: '',
    grade: item?.grade ?? 'unspecified',
    warranty_days: String(item?.warranty_days ?? 0),
    warranty_by: item?.warranty_by ?? 'shop',
    pricing_mode: item?.pricing_mode ?? 'fixed',
    tax_inclusive: item?.tax_inclusive ?? false,
    show_in_sale: item?.show_in_sale ?? true,
    supplier_skus: (item?.supplier_skus ?? []).map(({ party_id, sku }) => ({
      key: newUuid(),
      party_id,
      sku,
    })),
  }
}
export type ItemFormValues = ReturnType<typeof itemFormValues>

/** The props of each part of the form. */
export interface ItemFields {
  values: ItemFormValues
  /** Returns the value and `onChange` of a field. Use it as `{...field('brand')}`. */
  fieldProps: <Name extends keyof ItemFormValues>(
    name: Name,
  ) => { value: ItemFormValues[Name]; onChange: (value: ItemFormValues[Name]) => void }
}

/**
 * The order of the spreads decides which value wins: library details replace what was typed, and
 * fields that they lack stay. The typed brand survives if the library item has none.
 */
export const fillFromLibrary = (values: ItemFormValues, libraryItem: LibraryItem): ItemFormValues => ({
  ...values,
  ...libraryItem.details,
  name: libraryItem.name,
  category: libraryItem.kind,
  brand: libraryItem.brand ?? values.brand,
})

/**
 * The lines after `...numberValues` must stay after it, because markup_pct overrides the parsed
 * value: a markup of '20' is sent as null unless the pricing mode is 'markup'. Without a tax rate,
 * tax_inclusive is null too. Supplier rows with a blank code are dropped.
 */
export function itemPayload(values: ItemFormValues): ItemRequest {
  // The trim check comes first because Number('  ') is 0: a blank promo price must become null,
  // not a price of zero.
  const numberValues = createObjectWithKeys(numberFields, (name) =>
    values[name].trim() ? Number(values[name]) : null,
  )
  // A blank or zero pack size is left out. With box '10' and carton '' the request has { box: 10
  // }; with neither filled, pack_units is null.
  const filledPacks = (['box', 'carton'] as const).filter((pack) => Number(values[pack]) >= 1)
  return {
    ...createObjectWithKeys(textFields, (name) => values[name].trim() || null),
    ...createObjectWithKeys(['price', 'reorder_level', 'warranty_days'], (name) => Number(values[name])),
    ...numberValues,
    name: values.name.trim(),
    category: values.category,
    grade: values.grade as NonNullable<ItemRequest['grade']>,
    warranty_by: values.warranty_by,
    pack_units: filledPacks.length ? createObjectWithKeys(filledPacks, (pack) => Number(values[pack])) : null,
    pricing_mode: values.pricing_mode,
    markup_pct: values.pricing_mode === 'markup' ? numberValues.markup_pct : null,
    tax_inclusive: numberValues.tax_rate === null ? null : values.tax_inclusive,
    show_in_sale: values.show_in_sale,
    supplier_skus: values.supplier_skus
      .map(({ party_id, sku }) => ({ party_id, sku: sku.trim() }))
      .filter(({ sku }) => sku),
  }
}
