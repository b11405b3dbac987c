import { type Database, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Visitor } from '../core/http/requests.ts'
import { countOrRefuseAttempt, deleteAttempts } from './attempts.ts'
import { hashToken, verifyCredential } from './secrets.ts'

const attemptLimits = {
  password: { hours: 24 },
  // There are only 10,000 PINs of four digits, so guessing must stay slow even over months.
  pin: { hours: 30 * 24, maxWaitMinutes: 12 * 60 },
}

/** A password or PIN that was right. `hash`: the saved hash with which it was compared. */
interface VerifiedCredential {
  userId: string
  kind: 'password' | 'pin'
  hash: string
}

/**
 * Returns the user of a verified password or PIN, or refuses if it was changed in the meantime. Call this function in the
 * transaction that saves the new sign-in: a password change then waits for that transaction, and ends the new sign-in, too.
 */
export async function readVerifiedUserId(
  tx: Transaction,
  { userId, kind, hash }: VerifiedCredential,
): Promise<string> {
  const unchangedUser = await tx.find(sql`
    select id from app_user
    where id = ${userId} and ${kind === 'pin' ? sql`pin_hash` : sql`password_hash`} = ${hash} for no key update`)
  if (!unchangedUser) throw new Refusal('bad_credentials')
  return userId
}

/**
 * Finds the user with this phone number and password or PIN. After ten wrong ones he has to wait.
 *
 * A device on which the user has signed in before has its own count. So nobody can lock an owner out of his shop by guessing
 * elsewhere.
 *
 * A PIN works only on a device on which the user has signed in by another method. On other devices, the refusal reveals neither
 * whether the PIN is right nor whether the number has an account.
 */
export async function verifyUser(
  database: Database,
  browser: Visitor['browser'],
  phone: string,
  kind: 'password' | 'pin',
  passwordOrPin: string,
): Promise<VerifiedCredential> {
  const user = await database.transaction((tx) =>
    tx.find<{ id: string; hash: string | null; has_used_device: boolean; is_pin_allowed: boolean }>(sql`
      select id, case ${kind} when 'pin' then pin_hash else password_hash end as hash,
        device.count > 0 as has_used_device, device.pin_sign_ins > 0 as is_pin_allowed
      from app_user cross join lateral (
        select count(*), count(*) filter (where allows_pin) as pin_sign_ins
        from sign_in where user_id = app_user.id and device_hash = ${browser.deviceKey && hashToken(browser.deviceKey)}
      ) device
      where phone = ${phone}`),
  )
  if (kind === 'pin' && !user?.is_pin_allowed) throw new Refusal('pin_elsewhere')
  const deviceGroup = user?.has_used_device ? hashToken(browser.deviceKey ?? '') : 'other devices'
  const attemptKey = `secret of ${phone}: ${kind} on ${deviceGroup}`
  const attemptIds = await countOrRefuseAttempt(database, [
    { key: attemptKey, freeAttempts: 10, ...attemptLimits[kind] },
    // The limit is higher for network addresses: thousands of phones can share the address of a mobile network.
    ...(user?.has_used_device ? [] : [{ key: `secrets from ${browser.ip}`, freeAttempts: 50, hours: 1 }]),
  ])
  if (!(await verifyCredential(passwordOrPin, user?.hash)) || !user) throw new Refusal('bad_credentials')
  // A correct password resets the count of wrong attempts, but a correct PIN doesn't. Otherwise, on a shared till, the staff
  // could guess ten more PINs each time the owner signs in.
  await database.transaction((tx) =>
    deleteAttempts(tx, attemptIds, kind === 'password' ? attemptKey : undefined),
  )
  return { userId: user.id, kind, hash: user.hash! }
}

/** Deletes the wrong attempts of a user who got a new password or PIN: they must not make him wait. */
export const deleteWrongAttempts = (tx: Transaction, userId: string) =>
  tx.run(sql`
    delete from attempt
    where starts_with(limit_key, 'secret of ' || (select phone from app_user where id = ${userId}) || ':')`)
