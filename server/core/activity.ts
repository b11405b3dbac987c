import type { Activity } from '../../contract/activity.ts'
import type { SecurityKind } from '../../contract/reports/audit-staff.ts'
import { sql, type Transaction } from './database/database.ts'
import type { Asker } from './http/requests.ts'
import { type NewSecurityEvent, saveSecurityEvents } from './security-events.ts'

/**
 * Saves an entry in the activity log, which shows the owner who did what. Every write must call this function. `security`: what
 * the owner's security list says about the write.
 */
export async function logActivity(
  tx: Transaction,
  asker: Pick<Asker, 'shop' | 'user'> & Partial<Asker>,
  { security, ...activity }: Activity & { security?: NewSecurityEvent | false | undefined },
) {
  asker.hasLogged = true
  const { action, entity, ref = null, amount_paisa = null } = activity
  await tx.run(sql`
    insert into activity (shop_id, user_id, action, entity, ref, amount_paisa, made_offline_at)
    values (${asker.shop}, ${asker.user.id}, ${action}, ${entity}, ${ref}, ${amount_paisa}, ${asker.madeAt ?? null})`)
  // During an import or its undo, one security event for the whole spreadsheet is enough: don't add one for each record.
  const kind = (!asker.isImporting || entity === 'bulk_import') && findSecurityKind(activity)
  if (security) await saveSecurityEvents(tx, asker, [{ ref, amount_paisa, ...security }])
  else if (kind) await saveSecurityEvents(tx, asker, [{ kind, label: ref, log_entry: { action, entity } }])
}

const adminActions = [
  'import',
  'new_number',
  'new_password',
  'provider_password',
  'provider_pin',
  'provider_visit',
]

/** Some log entries are always in the security list, too: wrong PINs, deleted records, and changes of passwords and shops. */
function findSecurityKind({ action, entity }: Activity): SecurityKind | undefined {
  if (action === 'pin_wrong') return action
  if (adminActions.includes(action)) return 'security'
  if (entity === 'shop') return ['create', 'delete', 'restore'].includes(action) ? 'security' : undefined
  // A held sale is only a parked cart.
  if (action === 'delete' && entity !== 'held_sale') return action
}

/**
 * Returns the user columns of a saved document. `user_id`: the user who made the first version. `edited_by`: the user who edited
 * it.
 */
export const authorColumns = (asker: Asker, replacedDocument: { user_id: string } | undefined | null) => ({
  user_id: replacedDocument?.user_id ?? asker.user.id,
  edited_by: replacedDocument ? asker.user.id : null,
})
