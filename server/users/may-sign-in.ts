import { shopTimeOfDay } from '../../contract/days.ts'
import { describeBrowser } from '../../contract/users/browsers.ts'
import type { Role } from '../../contract/users/users.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Visitor } from '../core/http/requests.ts'
import { hashToken } from './secrets.ts'

export type SignInMethod = 'password' | 'pin' | 'fingerprint' | 'passkey' | 'signup' | 'reset' | 'resumed'

/**
 * Returns a refusal if the user may not sign in now, although his password, PIN, fingerprint or passkey was right. The
 * rules about working hours, devices and fingerprints don't apply to an owner.
 */
export async function findSignInRefusal(
  tx: Transaction,
  userId: string,
  method: SignInMethod,
  browser: Visitor['browser'],
): Promise<Refusal | undefined> {
  const user = await readSignInRules(tx, userId)
  if (!user.is_active) return new Refusal('account_off')
  if (user.is_closed) return new Refusal('business_closed')
  const deviceHash = browser.deviceKey && hashToken(browser.deviceKey)
  if (method === 'pin' && (await needsPasswordBeforePin(tx, userId, deviceHash)))
    return new Refusal('password_first')
  if (user.role === 'owner') return
  if ((method === 'fingerprint' || method === 'passkey') && !user.fingerprint_staff)
    return new Refusal('fingerprint_off')
  return (
    findHoursRefusal(user) ??
    (user.device_approval ? saveDeviceAndFindRefusal(tx, user, { ...browser, hash: deviceHash }) : undefined)
  )
}

/**
 * Whether the user must sign in with his password before his PIN works on this device. This is so after a change of the password:
 * somebody who knew the old one may have set the PIN.
 */
async function needsPasswordBeforePin(tx: Transaction, userId: string, deviceHash: string | null) {
  const { needs } = await tx.one<{ needs: boolean }>(sql`
    select exists (
      select 1 from credential_event renewed
      where user_id = ${userId} and kind = 'password' and action in ('changed', 'reset')
        and not exists (select 1 from credential_event where user_id = ${userId} and kind = 'pin' and at > renewed.at)
        and not exists (
          select 1 from sign_in
          where user_id = ${userId} and device_hash = ${deviceHash} and (ended_at is null or ended_at > renewed.at)
        )
    ) as needs`)
  return needs
}

/** Returns a refusal if the user may not stay signed in now. The rule for devices applies only to new sign-ins. */
export async function findForcedSignOut(tx: Transaction, userId: string): Promise<Refusal | undefined> {
  const user = await readSignInRules(tx, userId)
  return user.role === 'owner' ? undefined : findHoursRefusal(user)
}

/** The phone or computer of a sign-in. `hash` is the hash of its device key. */
interface SignInDevice {
  hash: string | null
  agent: string | null
  ip: string | null
}

/** Whether the user may sign in by fingerprint. For staff the owner decides. */
export async function canUseFingerprint(tx: Transaction, userId: string): Promise<boolean> {
  const user = await readSignInRules(tx, userId)
  return user.role === 'owner' || user.fingerprint_staff
}

interface SignInRules {
  id: string
  role: Role
  is_active: boolean
  is_closed: boolean
  business: string
  device_approval: boolean
  fingerprint_staff: boolean
  hours_on: boolean
  hours_from: string
  hours_to: string
}

/** Reads the rules for a user's sign-ins. `fingerprint_staff`: whether his owner lets the staff sign in by fingerprint. */
const readSignInRules = (tx: Transaction, userId: string) =>
  tx.one<SignInRules>(sql`
    select app_user.id, role, is_active, business.id as business, deleted_at is not null as is_closed,
      device_approval, fingerprint_staff, hours_on,
      to_char(hours_from, 'HH24:MI') as hours_from, to_char(hours_to, 'HH24:MI') as hours_to
    from app_user left join business on business.id = app_user.business_id
    where app_user.id = ${userId}`)

function findHoursRefusal({ hours_on, hours_from, hours_to }: SignInRules) {
  if (!hours_on || isWithinHours(shopTimeOfDay(new Date()), hours_from, hours_to)) return
  return new Refusal('outside_hours', { from: hours_from, to: hours_to })
}

/**
 * Whether a time of day is within these hours, which can include midnight: 22:00 to 02:00. Two equal times mean the whole day.
 */
export function isWithinHours(time: string, from: string, to: string): boolean {
  if (from === to) return true
  return from < to ? time >= from && time < to : time >= from || time < to
}

/**
 * Refuses a device that the owner hasn't approved. An unknown device is saved, so that he can approve it for all of his staff.
 */
async function saveDeviceAndFindRefusal(
  tx: Transaction,
  { id: userId, business }: SignInRules,
  { hash, agent, ip }: SignInDevice,
) {
  if (!hash) return new Refusal('device_refused')
  await tx.run(sql`
    insert into known_device (business_id, device_hash, status, user_id, label, ip)
    values (${business}, ${hash}, 'pending', ${userId}, ${agent && describeBrowser(agent)}, ${ip})
    on conflict (business_id, device_hash) do nothing`)
  const { status } = await tx.one<{ status: 'pending' | 'approved' | 'rejected' }>(sql`
    update known_device set last_used_at = case when status = 'approved' then now() else last_used_at end
    where business_id = ${business} and device_hash = ${hash} returning status`)
  if (status === 'approved') return
  return new Refusal(status === 'pending' ? 'device_waiting' : 'device_refused')
}
