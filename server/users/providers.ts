import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { setPassword } from './credentials.ts'

/**
 * Opens an account for the software provider's own staff, whom the control room lets in; one that exists gets the new
 * name and password. Only whoever sits at the server can do this: no such account is built in.
 */
export async function saveProvider(
  tx: Transaction,
  wanted: { name: string; phone: string; password_hash: string },
) {
  const account = await tx.find<{ id: string }>(sql`
    insert into app_user (name, phone, role, is_superuser, password_hash)
    values (${wanted.name}, ${wanted.phone}, 'owner', true, ${wanted.password_hash})
    on conflict (phone) do update set name = excluded.name, is_active = true where app_user.is_superuser
    returning id`)
  if (!account) throw new Refusal('phone_taken')
  await setPassword(tx, account.id, wanted.password_hash, { by: 'super_admin', agent: null })
  return account.id
}
