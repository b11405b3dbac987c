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

export const partOfItem = (item: ItemRow): RepairPart => ({
  description: titleOf(item),
  accessory_id: item.id,
  qty: 1,
  unit_price: item.price,
})

/** A name that is an item's is that item: its piece leaves stock, and it brings its price unless one was typed. */
export function linkToItem(line: Line, description: string, items: ItemRow[]): Line {
  const item = items.find((one) => titleOf(one).toLowerCase() === description.trim().toLowerCase())
  const before = items.find(({ id }) => id === line.accessory_id)
  const isTyped = line.price !== '' && line.price !== String(before?.price)
  const price = isTyped ? line.price : item?.price ? String(item.price) : ''
  return { ...line, description, title: item && titleOf(item), accessory_id: item?.id ?? null, price }
}

/**
 * Two can work on one phone. A line that this one has left as he found it is as the other has left it meanwhile; what he has
 * changed is his. `seen` is the bill as he found it, `now` as it is.
 */
export function mergeParts(mine: RepairPart[], seen: RepairPart[], now: RepairPart[]): RepairPart[] {
  const [his, found, others] = [byName(mine), byName(seen), byName(now)]
  return [...new Set([...his.keys(), ...others.keys()])].flatMap((name) => {
    const isLeft = contentOf(his.get(name)) === contentOf(found.get(name))
    return (isLeft ? others : his).get(name) ?? []
  })
}

/** The second line of one part is a part of its own. */
function byName(parts: RepairPart[]) {
  const lines = new Map<string, RepairPart>()
  for (const part of parts) {
    let name = part.accessory_id ?? part.description
    while (lines.has(name)) name += '+'
    lines.set(name, part)
  }
  return lines
}
const contentOf = (part?: RepairPart) =>
  part && JSON.stringify([part.description, part.accessory_id, part.qty, part.unit_price])
