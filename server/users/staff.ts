import type { StaffUser } from '../../contract/users/staff.ts'
import { logActivity } from '../core/activity.ts'
import { type Database, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, owner, type RequestTo, type SignedIn } from '../core/http/requests.ts'
import { logCredentialChange, setPassword } from './credentials.ts'
import { hashCredential } from './secrets.ts'
import { endSignIns } from './sessions.ts'

export const staff = defineRoutes((on) => {
  on.get('/staff', { who: owner }, (tx, { shop }) =>
    tx.list<StaffUser>(sql`
      select ${staffColumns} from app_user where ${isStaffOfShopSql(shop)} order by not is_active, role <> 'owner', name, id`),
  )
  on.patch('/staff/:id', { who: owner, prepare: hashNewPassword }, changeStaff)
  on.post(
    '/staff',
    { who: owner, idempotent: true, prepare: hashPasswordAndPin },
    (tx, asker, { name, phone, role }, hashes) => addStaff(tx, asker, { name, phone, role, ...hashes }),
  )
})

/** SQL for the staff of a shop in `app_user`. The provider isn't staff, even while he visits the shop. */
export const isStaffOfShopSql = (shop: string) =>
  sql`app_user.id in (select user_id from shop_member where shop_id = ${shop}) and not app_user.is_superuser`

const findStaff = (tx: Transaction, shop: string, id: string) =>
  tx.find<SignedIn['user']>(sql`
    select id, name, phone, role, is_superuser from app_user where id = ${id} and ${isStaffOfShopSql(shop)}`)

const staffColumns = sql`id, name, phone, role, is_active`

/** Hashes the password and the PIN before the transaction begins, because hashing takes long on purpose. */
async function hashPasswordAndPin(_: Database, __: Asker, { password, pin }: RequestTo<'POST /staff'>) {
  return { password_hash: await hashCredential(password), pin_hash: pin ? await hashCredential(pin) : null }
}

async function hashNewPassword(_: Database, __: Asker, { password }: RequestTo<'PATCH /staff/:id'>) {
  return password ? hashCredential(password) : null
}

/**
 * Changes a user's role or password, or enables or disables him. The change applies in all his branches from his next request on.
 */
async function changeStaff(
  tx: Transaction,
  asker: Asker,
  { id, role, is_active }: RequestTo<'PATCH /staff/:id'>,
  newPasswordHash: string | null,
): Promise<StaffUser> {
  if (
    [role, is_active, newPasswordHash].filter((change) => change !== undefined && change !== null).length !==
    1
  )
    throw new Refusal('one_staff_change')
  const user = await tx.read<StaffUser>(
    sql`select ${staffColumns} from app_user where id = ${id} and ${isStaffOfShopSql(asker.shop)}`,
  )
  if (user.role === 'owner') throw new Refusal('owner_unchangeable')

  const changedUser = { ...user, role: role ?? user.role, is_active: is_active ?? user.is_active }
  await tx.run(
    sql`update app_user set role = ${changedUser.role}, is_active = ${changedUser.is_active} where id = ${id}`,
  )
  if (newPasswordHash) await setPassword(tx, id, newPasswordHash, changedBy(asker))
  // End his sign-ins. Otherwise they would work again after he was enabled, on phones that he may no longer have.
  if (is_active === false) await endSignIns(tx, sql`id = ${id}`, 'owner')
  const action = newPasswordHash ? 'new_password' : role ? 'new_role' : is_active ? 'enable' : 'disable'
  await logActivity(tx, asker, { action, entity: 'user', ref: user.name })
  return changedUser
}

const changedBy = ({ user, browser }: Asker) =>
  ({
    authorKind: user.is_superuser ? 'super_admin' : 'owner',
    authorId: user.id,
    agent: browser.agent,
  }) as const

type NewUser = Pick<StaffUser, 'name' | 'phone' | 'role'> & {
  password_hash: string
  pin_hash: string | null
}

/** Adds a user to the shop. If he already works in another branch, he keeps his password and PIN. */
async function addStaff(tx: Transaction, asker: Asker, newUser: NewUser) {
  const existingUser = await tx.find<StaffUser>(sql`
    select ${staffColumns} from app_user where phone = ${newUser.phone} and business_id = ${asker.business}`)
  const userOfThisBranch = existingUser && (await findStaff(tx, asker.shop, existingUser.id))
  if (userOfThisBranch && !existingUser.is_active)
    throw new Refusal('staff_disabled', { name: existingUser.name })
  // If the user already works in this branch, `addUser` refuses the request, because the phone number is taken.
  const userOfOtherBranch = userOfThisBranch ? undefined : existingUser
  const user = userOfOtherBranch ?? (await addUser(tx, asker, newUser))
  await tx.run(sql`insert into shop_member (shop_id, user_id) values (${asker.shop}, ${user.id})`)
  await logActivity(tx, asker, { action: 'create', entity: 'user', ref: user.name })
  return userOfOtherBranch ? { ...userOfOtherBranch, kept_login: true as const } : user
}

async function addUser(
  tx: Transaction,
  asker: Asker,
  { name, phone, role, password_hash, pin_hash }: NewUser,
): Promise<StaffUser> {
  const user = await tx.find<StaffUser>(sql`
    insert into app_user (business_id, name, phone, role, password_hash, pin_hash)
    values (${asker.business}, ${name}, ${phone}, ${role}, ${password_hash}, ${pin_hash})
    on conflict (phone) do nothing returning ${staffColumns}`)
  if (!user) throw new Refusal('staff_phone_taken')
  const changeAuthor = changedBy(asker)
  await logCredentialChange(tx, user.id, 'password', 'set', changeAuthor)
  if (pin_hash) await logCredentialChange(tx, user.id, 'pin', 'set', changeAuthor)
  return user
}
