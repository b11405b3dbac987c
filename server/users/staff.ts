import type { StaffUser } from '../../contract/users/staff.ts'
import { logActivity } from '../core/activity.ts'
import { type Database, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, owner, type RequestTo, subject } from '../core/http/requests.ts'
import { logCredential } from './credentials.ts'
import { hashSecret } from './secrets.ts'

/** Who works in the shop, as its owner keeps it. */
export const staff = subject((on) => {
  on.post('/staff', { who: owner, before: hashSecrets }, (tx, asker, { name, phone, role }, hashes) =>
    hire(tx, asker, { name, phone, role, ...hashes }),
  )
})

/** Hashing takes long on purpose: it comes before the transaction. */
async function hashSecrets(_: Database, __: Asker, { password, pin }: RequestTo<'POST /staff'>) {
  return { password_hash: await hashSecret(password), pin_hash: pin ? await hashSecret(pin) : null }
}

type Newcomer = Pick<StaffUser, 'name' | 'phone' | 'role'> & {
  password_hash: string
  pin_hash: string | null
}

/** Somebody who already works in another branch keeps his sign-in, and gets this shop too. */
async function hire(tx: Transaction, asker: Asker, newcomer: Newcomer): Promise<StaffUser> {
  const colleague = await tx.find<StaffUser>(sql`
    select id, name, phone, role, is_active from app_user
    where phone = ${newcomer.phone} and business_id = ${asker.business}
      and not exists (select 1 from shop_member where shop_id = ${asker.shop} and user_id = app_user.id)`)
  const user = colleague ?? (await addUser(tx, asker, newcomer))
  await tx.run(sql`insert into shop_member (shop_id, user_id) values (${asker.shop}, ${user.id})`)
  await logActivity(tx, asker, { action: 'create', entity: 'user', ref: user.name })
  return user
}

async function addUser(
  tx: Transaction,
  asker: Asker,
  { name, phone, role, password_hash, pin_hash }: Newcomer,
): Promise<StaffUser> {
  const user = await tx.find<StaffUser>(sql`
    insert into app_user (business_id, name, phone, role, password_hash, pin_hash)
    values (${asker.business}, ${name}, ${phone}, ${role}, ${password_hash}, ${pin_hash})
    on conflict (phone) do nothing returning id, name, phone, role, is_active`)
  if (!user) throw new Refusal('staff_phone_taken')
  const by = { by: 'owner', userId: asker.user.id, agent: asker.browser.agent } as const
  await logCredential(tx, user.id, 'password', 'set', by)
  if (pin_hash) await logCredential(tx, user.id, 'pin', 'set', by)
  return user
}
