import type { Activity, ActivityAction } from '../../contract/activity.ts'
import { shopDay } from '../../contract/days.ts'
import { sql, type Transaction } from './database/database.ts'
import type { Asker } from './http/requests.ts'

/**
 * Saves an entry in the activity log, which shows the owner who did what. Every write must call this function. If a late write is
 * sent by another user than its maker, both get an entry.
 */
export async function logActivity(
  tx: Transaction,
  asker: Pick<Asker, 'shop' | 'user'> & Partial<Asker>,
  { action, entity, paper, ref, amount_paisa, before_paisa, renamed, day, of_user }: Activity,
) {
  asker.hasLogged = true
  // If a new record has an earlier day than today, save that day in the entry, because the record changes figures that the owner
  // has already seen. Bills from a spreadsheet don't need this: their import has an entry of its own.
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
 * Returns the user columns of a saved document. An edited document stays with the user who made its first version, and
 * `edited_by` is the user who edited it.
 */
export const madeBy = (asker: Asker, replaces: { user_id: string } | undefined | null) => ({
  user_id: replaces?.user_id ?? asker.user.id,
  edited_by: replaces ? asker.user.id : null,
})
