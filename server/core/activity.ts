import type { ActivityAction, ActivityEntity } from '../../contract/activity.ts'
import { sql, type Transaction } from './database/database.ts'
import type { Asker } from './http/requests.ts'

interface Activity {
  /** What was done to what, as the staff activity log names it: `create` a `payment`, `void` an `expense`. */
  action: ActivityAction
  entity: ActivityEntity
  /** The record's number or name, by which people know it. */
  ref?: string | null
  amount_paisa?: number
}

/** Leaves the entry by which the owner sees who did what. Every write leaves one, under the moment at which it arrived. */
export async function logActivity(
  tx: Transaction,
  asker: Asker,
  { action, entity, ref, amount_paisa }: Activity,
) {
  asker.hasLogged = true
  await tx.run(sql`
    insert into activity (shop_id, user_id, action, entity, ref, amount_paisa, made_at)
    values (${asker.shop}, ${asker.user.id}, ${action}, ${entity}, ${ref ?? null}, ${amount_paisa ?? null},
      ${asker.madeAt ?? null})`)
}
