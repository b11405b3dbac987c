import type { Activity } from '../../contract/activity.ts'
import { shopDay } from '../../contract/days.ts'
import { sql, type Transaction } from './database/database.ts'
import type { Asker } from './http/requests.ts'

/** Saves an entry in the activity log, which shows the owner who did what. Every write must call this function. */
export async function logActivity(
  tx: Transaction,
  asker: Pick<Asker, 'shop' | 'user'> & Partial<Asker>,
  { action, entity, documentId, ref, amount_paisa, before_paisa, textChange, day, of_user }: Activity,
) {
  asker.hasLogged = true
  // A new record with an earlier day changes figures that the owner has already seen. So its entry contains that day.
  const recordDay = day ?? (asker.madeAt && asker.day)
  const isBackdated =
    action === 'create' && recordDay && recordDay < shopDay(new Date()) && !asker.isImporting
  await tx.run(sql`
    insert into activity (shop_id, user_id, of_user_id, action, entity, paper_id, ref, amount_paisa, before_paisa, was, becomes,
      counts_on, made_at)
    values (${asker.shop}, ${asker.user.id}, ${of_user ?? null}, ${action}, ${entity}, ${documentId ?? null}, ${ref ?? null}, ${amount_paisa ?? null}, ${before_paisa ?? null},
      ${textChange?.from ?? null}, ${textChange?.to ?? null}, ${isBackdated ? recordDay : null}, ${asker.madeAt ?? null})`)
}

/**
 * Returns the user columns of a saved document. `user_id`: the user who made the first version. `edited_by`: the user who edited
 * it.
 */
export const makerColumns = (asker: Asker, replacedDocument: { user_id: string } | undefined | null) => ({
  user_id: replacedDocument?.user_id ?? asker.user.id,
  edited_by: replacedDocument ? asker.user.id : null,
})
