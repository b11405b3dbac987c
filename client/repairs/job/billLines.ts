import type { ItemRow } from '../../../contract/accessories/items.ts'
import type { RepairPart } from '../../../contract/repairs/jobs.ts'
import { newUuid } from '../../foundation/connection/keys.ts'

/** Converts a spare part on the bill into the text fields of a form row. */
export const lineFromPart = ({ description, accessory_id, qty, unit_price }: RepairPart) => ({
  key: newUuid(),
  description,
  /** The name of the matching item from stock. */
  title: undefined as string | undefined,
  accessory_id,
  qty: String(qty),
  price: unit_price ? String(unit_price) : '',
})
export type BillLine = ReturnType<typeof lineFromPart>

export const partFromLine = ({ description, title, accessory_id, qty, price }: BillLine): RepairPart => ({
  description: title ?? description.trim(),
  accessory_id,
  qty: Number(qty) || 1,
  unit_price: Number(price),
})

export const itemTitle = ({ name, variant }: ItemRow) => [name, variant].filter(Boolean).join(' · ')

export const partFromItem = (item: ItemRow): RepairPart => ({
  description: itemTitle(item),
  accessory_id: item.id,
  qty: 1,
  unit_price: item.price,
})

/**
 * Renames a row. If an item has this name, the part is taken from stock. Its price is filled in, unless the user has typed one.
 */
export function linkToItem(line: BillLine, description: string, items: ItemRow[]): BillLine {
  const item = items.find(
    (candidate) => itemTitle(candidate).toLowerCase() === description.trim().toLowerCase(),
  )
  const previousItem = items.find(({ id }) => id === line.accessory_id)
  const hasTypedPrice = line.price !== '' && line.price !== String(previousItem?.price)
  const price = hasTypedPrice ? line.price : item?.price ? String(item.price) : ''
  return { ...line, description, title: item && itemTitle(item), accessory_id: item?.id ?? null, price }
}
