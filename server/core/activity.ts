import { sql, type Transaction } from './database.ts'
import type { Asker, Visitor } from './requests.ts'

export interface ActivityEntry {
  /** What was done to what, as the staff activity log names it: `create` a `payment`, `void` an `expense`. */
  action: string
  entity: string
  /** The record's number or name, by which people know it. */
  ref?: string | null
  amountPaisa?: number | null
}

const noted = new WeakSet<Visitor>()
export const hasNoted = (asker: Visitor) => noted.has(asker)

/** Leaves the entry by which the owner sees who did what. Every write leaves one. */
export async function note(tx: Transaction, asker: Asker, entry: ActivityEntry) {
  noted.add(asker)
  await tx.run(sql`
    insert into activity (shop_id, user_id, action, entity, ref, amount_paisa)
    values (${asker.shop}, ${asker.user.id}, ${entry.action}, ${entry.entity}, ${entry.ref ?? null}, ${entry.amountPaisa ?? null})`)
}
