import type { ItemRow } from '../../../contract/accessories/items.ts'
import type { RepairPart } from '../../../contract/repairs/jobs.ts'
import { newUuid } from '../../foundation/connection/keys.ts'

/** A part of the bill, as it is typed. */
export const lineOf = ({ description, accessory_id, qty, unit_price }: RepairPart) => ({
  key: newUuid(),
  description,
  /** Of the item whose name was typed, as it writes it. */
  title: undefined as string | undefined,
  accessory_id,
  qty: String(qty),
  price: unit_price ? String(unit_price) : '',
})
export type Line = ReturnType<typeof lineOf>

export const partOf = ({ description, title, accessory_id, qty, price }: Line): RepairPart => ({
  description: title ?? description.trim(),
  accessory_id,
  qty: Number(qty) || 1,
  unit_price: Number(price),
})

export const titleOf = ({ name, variant }: ItemRow) => [name, variant].filter(Boolean).join(' · ')

/** A name that is an item's is that item: its piece leaves stock, and it brings its price unless one was typed. */
export function named(line: Line, description: string, items: ItemRow[]): Line {
  const item = items.find((one) => titleOf(one).toLowerCase() === description.trim().toLowerCase())
  const before = items.find(({ id }) => id === line.accessory_id)
  const isTyped = line.price !== '' && line.price !== String(before?.price)
  const price = isTyped ? line.price : item?.price ? String(item.price) : ''
  return { ...line, description, title: item && titleOf(item), accessory_id: item?.id ?? null, price }
}

/**
 * Two can work on one phone. What the other has put on the bill or taken off it since this one was opened stays so: `seen` is
 * the bill as it was then, `now` as it is.
 */
export function withOthers(mine: RepairPart[], seen: RepairPart[], now: RepairPart[]): RepairPart[] {
  const takenOff = without(seen, now)
  const putOn = without(without(now, seen), without(mine, seen))
  return [...without(mine, takenOff), ...putOn]
}

/** Of two that are alike, one takes away one. */
function without(parts: RepairPart[], others: RepairPart[]) {
  const gone = others.map(contentOf)
  return parts.filter((part) => {
    const at = gone.indexOf(contentOf(part))
    if (at >= 0) gone.splice(at, 1)
    return at < 0
  })
}
const contentOf = ({ description, accessory_id, qty, unit_price }: RepairPart) =>
  JSON.stringify([description, accessory_id, qty, unit_price])
