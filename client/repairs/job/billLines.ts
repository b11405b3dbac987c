import type { ItemRow } from '../../../contract/accessories/items.ts'
import type { RepairPart } from '../../../contract/repairs/repairs.ts'
import { newUuid } from '../../foundation/connection/keys.ts'

/** Converts a spare part on the bill into the text fields of a form row. */
export const lineFromPart = ({ description, accessory_id, qty, unit_price }: RepairPart) => ({
  key: newUuid(),
  description,
  accessory_id,
  qty: String(qty),
  price: unit_price ? String(unit_price) : '',
})
export type BillLine = ReturnType<typeof lineFromPart>

export const partFromLine = ({ description, accessory_id, qty, price }: BillLine): RepairPart => ({
  description: description.trim(),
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
