import type { Activity, ActivityAction } from '../../contract/activity.ts'
import { shopDay } from '../../contract/days.ts'
import { sql, type Transaction } from './database/database.ts'
import type { Asker } from './http/requests.ts'

/** Saves an entry in the activity log, which shows the owner who did what. Every write must call this function. */
export async function logActivity(
  tx: Transaction,
  asker: Pick<Asker, 'shop' | 'user'> & Partial<Asker>,
  { action, entity, paper, ref, amount_paisa, before_paisa, renamed, day, of_user }: Activity,
) {
  asker.hasLogged = true
  // A new record with an earlier day changes figures that the owner has already seen. So its entry contains that day.
  const countsOn = day ?? (asker.madeAt && asker.day)
  const isDatedBack = action === 'create' && countsOn && countsOn < shopDay(new Date()) && !asker.tellsNobody
  const leave = (user: string, did: ActivityAction, other = of_user) =>
    tx.run(sql`
      insert into activity (shop_id, user_id, of_user_id, action, entity, paper_id, ref, amount_paisa, before_paisa, was, becomes,
        counts_on, made_at)
      values (${asker.shop}, ${user}, ${other ?? null}, ${did}, ${entity}, ${paper ?? null}, ${ref ?? null}, ${amount_paisa ?? null}, ${before_paisa ?? null},
        ${renamed?.from ?? null}, ${renamed?.to ?? null}, ${isDatedBack && did === action ? countsOn : null}, ${asker.madeAt ?? null})`)
  await leave(asker.user.id, action)
  if (asker.sender && action === 'create') await leave(asker.sender.id, 'send', asker.user.id)
}

/**
 * Returns the user columns of a saved document. `user_id`: the user who made the first version. `edited_by`: the user who edited
 * it.
 */
export const makerColumns = (asker: Asker, replaces: { user_id: string } | undefined | null) => ({
  user_id: replaces?.user_id ?? asker.user.id,
  edited_by: replaces ? asker.user.id : null,
})
