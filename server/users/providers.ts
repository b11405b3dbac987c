import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { setPassword } from './credentials.ts'

/**
 * Creates an account for the provider's staff, or gives an existing one this name and password. Only the server's command line
 * calls this function: there is no built-in account.
 */
export async function saveProvider(
  tx: Transaction,
  provider: { name: string; phone: string; password_hash: string },
) {
  const account = await tx.find<{ id: string }>(sql`
    insert into app_user (name, phone, role, is_superuser, password_hash)
    values (${provider.name}, ${provider.phone}, 'owner', true, ${provider.password_hash})
    on conflict (phone) do update set name = excluded.name, is_active = true where app_user.is_superuser
    returning id`)
  if (!account) throw new Refusal('phone_taken')
  await setPassword(tx, account.id, provider.password_hash, { authorKind: 'super_admin', agent: null })
  return account.id
}
