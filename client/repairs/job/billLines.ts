import type { ItemRow } from '../../../contract/accessories/items.ts'
import type { RepairPart } from '../../../contract/repairs/jobs.ts'
import { newUuid } from '../../foundation/connection/keys.ts'

/** Converts a spare part on the bill into the text fields of a form row. */
export const lineOf = ({ description, accessory_id, qty, unit_price }: RepairPart) => ({
  key: newUuid(),
  description,
  /** The name of the matching item from stock. */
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

/**
 * Renames a row. If an item has this name, the part is taken from stock. Its price is filled in, unless the user has typed one.
 */
export function linkToItem(line: Line, description: string, items: ItemRow[]): Line {
  const item = items.find((one) => titleOf(one).toLowerCase() === description.trim().toLowerCase())
  const before = items.find(({ id }) => id === line.accessory_id)
  const isTyped = line.price !== '' && line.price !== String(before?.price)
  const price = isTyped ? line.price : item?.price ? String(item.price) : ''
  return { ...line, description, title: item && titleOf(item), accessory_id: item?.id ?? null, price }
}

/**
 * Merges the parts after two people have edited the same bill. `mine`: as this user has typed them. `seen`: as they were before.
 * `now`: as the other user has saved them.
 */
export function mergeParts(mine: RepairPart[], seen: RepairPart[], now: RepairPart[]): RepairPart[] {
  const [his, found, others] = [byName(mine), byName(seen), byName(now)]
  return [...new Set([...his.keys(), ...others.keys()])].flatMap((name) => {
    const isLeft = contentOf(his.get(name)) === contentOf(found.get(name))
    return (isLeft ? others : his).get(name) ?? []
  })
}

/** Returns the parts by item or name. A second part with the same name gets a "+" after it. */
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
