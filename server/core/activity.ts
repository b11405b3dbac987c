import type { ActivityAction, ActivityEntity } from '../../contract/activity.ts'
import { sql, type Transaction } from './database/database.ts'
import type { Asker } from './http/requests.ts'

export interface Activity {
  /** What was done to what, as the staff activity log names it: `create` a `payment`, `void` an `expense`. */
  action: ActivityAction
  entity: ActivityEntity
  /** The record's number or name, by which people know it. */
  ref?: string | null
  amount_paisa?: number
  /** What the amount was before it was corrected. The owner's security list sets the two side by side. */
  before_paisa?: number
}

/**
 * Leaves the entry by which the owner sees who did what. Every write leaves one, under the moment at which it arrived. Who
 * sends what another one made has an entry of his own.
 */
export async function logActivity(
  tx: Transaction,
  asker: Asker,
  { action, entity, ref, amount_paisa, before_paisa }: Activity,
) {
  asker.hasLogged = true
  const leave = (user: string, did: ActivityAction) =>
    tx.run(sql`
      insert into activity (shop_id, user_id, action, entity, ref, amount_paisa, before_paisa, made_at)
      values (${asker.shop}, ${user}, ${did}, ${entity}, ${ref ?? null}, ${amount_paisa ?? null}, ${before_paisa ?? null},
        ${asker.madeAt ?? null})`)
  await leave(asker.user.id, action)
  if (asker.sender && action === 'create') await leave(asker.sender.id, 'send')
}

/** Whose paper it is: an edit leaves it with who made the first one, and says who edited. */
export const madeBy = (asker: Asker, replaces: { user_id: string } | undefined | null) => ({
  user_id: replaces?.user_id ?? asker.user.id,
  edited_by: replaces ? asker.user.id : null,
})
