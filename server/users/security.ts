/*
 * Lets an owner see and end sign-ins, set the rules for hours and devices, and decide about single
 * devices. The handlers work in the transaction they are given, limit their queries to the asker's
 * shop or business, and log the changes they make. Staff sign-ins are ended through `endSignIns`:
 * its first filter picks users, who also lose their fingerprint keys and passkeys, and its last
 * filter picks which of their sign-ins end.
 */
import { addDays, startOfDay } from '../../contract/days.ts'
import type { LoginSecurity, LoginSession, SecurityDevice } from '../../contract/users/security.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, owner, type RequestTo } from '../core/http/requests.ts'
import { endProviderVisits, endSignIns } from './sessions.ts'
import { isStaffOfShopSql } from './staff.ts'

/**
 * The owner's page about sign-ins: who is signed in, and his rules for hours and devices. `may-sign-in.ts` applies these rules.
 */
export const security = defineRoutes((on) => {
  on.get('/login-activity', { who: owner }, listSignIns)
  on.post('/login-activity/:id/end', { who: owner, idempotent: true }, endSignIn)
  on.get('/security', { who: owner }, readSecurity)
  on.put('/security/rules', { who: owner }, saveSignInRules)
  on.post('/security/devices/:id/approve', { who: owner, idempotent: true }, (tx, asker, { id }) =>
    changeDeviceApproval(tx, asker, id, 'approve'),
  )
  on.post('/security/devices/:id/reject', { who: owner, idempotent: true }, (tx, asker, { id }) =>
    changeDeviceApproval(tx, asker, id, 'reject'),
  )
  on.post('/security/devices/:id/revoke', { who: owner, idempotent: true }, (tx, asker, { id }) =>
    changeDeviceApproval(tx, asker, id, 'revoke'),
  )
  on.post('/security/logout-staff', { who: owner, idempotent: true }, async (tx, asker) => {
    // Sign the staff out in every branch of the business, not only in this shop.
    const isStaffSql = sql`business_id = ${asker.business} and role <> 'owner'`
    // Sign-ins whose tokens have all expired are left out, so `ended` counts those that could
    // still be used.
    const ended = await endSignIns(tx, isStaffSql, 'owner', hasValidTokenSql)
    const isOwnShopSql = sql`shop_id in (select id from shop where business_id = ${asker.business})`
    // The asker is left out, so he keeps his access if he is himself one of the provider's staff.
    await endProviderVisits(tx, sql`${isOwnShopSql} and user_id <> ${asker.user.id}`)
    await logActivity(tx, asker, { action: 'log_out', entity: 'all_staff' })
    return { ended }
  })
})

/**
 * Refers to the table as `sign_in`, so a query that includes this must not give that table an
 * alias.
 */
const hasValidTokenSql = sql`exists (select from sign_in_token where sign_in_id = sign_in.id and expires_at > now())`

/** Lists all open sign-ins, and those that ended in the last `days`. */
function listSignIns(
  tx: Transaction,
  { shop, day, signInId }: Asker,
  { days }: RequestTo<'GET /login-activity'>,
) {
  // Today counts as the first day: `days` = 1 starts at today's midnight, and 7 starts six days
  // earlier. An open sign-in is listed whatever its age, as long as one of its tokens is valid.
  return tx.list<LoginSession>(sql`
    select sign_in.id, user_id, name as user_name, role, user_agent, ip, method, end_reason,
      ended_at is null and last_seen_at > now() - interval '5 minutes' as online, sign_in.id = ${signInId} as this_device,
      moment(started_at) as started_at, moment(last_seen_at) as last_seen_at, moment(ended_at) as ended_at
    from sign_in join app_user on app_user.id = user_id
    where ${isStaffOfShopSql(shop)} and (ended_at >= ${startOfDay(addDays(day, 1 - days))} or (ended_at is null and ${hasValidTokenSql}))
    order by sign_in.last_seen_at desc, sign_in.id`)
}

async function endSignIn(tx: Transaction, asker: Asker, { id }: RequestTo<'POST /login-activity/:id/end'>) {
  if (id === asker.signInId) throw new Refusal('own_sign_in')
  const user = await tx.read<{ id: string; name: string }>(sql`
    select app_user.id, name from sign_in join app_user on app_user.id = user_id where sign_in.id = ${id} and ${isStaffOfShopSql(asker.shop)}`)
  // The last filter ends this one sign-in, but the user's keys are deleted for all his devices.
  await endSignIns(tx, sql`id = ${user.id}`, 'owner', sql`id = ${id}`)
  await logActivity(tx, asker, { action: 'log_out', entity: 'user', ref: user.name })
}

async function readSecurity(tx: Transaction, { business }: Asker): Promise<LoginSecurity> {
  const rules = await tx.one<LoginSecurity['rules']>(sql`
    select device_approval, hours_on, to_char(hours_from, 'HH24:MI') as hours_from, to_char(hours_to, 'HH24:MI') as hours_to
    from business where id = ${business}`)
  const devices = await tx.list<SecurityDevice>(sql`
    select known.id, status, name as user_name, role, label, ip, moment(requested_at) as requested_at,
      moment(last_used_at) as last_used_at, moment(decided_at) as decided_at
    from known_device known join app_user on app_user.id = user_id
    where known.business_id = ${business} order by known.requested_at desc, known.id`)
  // Counted from the same rows that are returned, so the number and the list agree.
  return { rules, devices, pending: devices.filter(({ status }) => status === 'pending').length }
}

async function saveSignInRules(tx: Transaction, asker: Asker, rules: RequestTo<'PUT /security/rules'>) {
  // A field that is missing keeps its saved value. `coalesce` skips null but not false, so
  // `hours_on: false` does switch the hours off.
  await tx.run(sql`
    update business set
      device_approval = coalesce(${rules.device_approval ?? null}, device_approval),
      hours_on = coalesce(${rules.hours_on ?? null}, hours_on),
      hours_from = coalesce(${rules.hours_from ?? null}, hours_from),
      hours_to = coalesce(${rules.hours_to ?? null}, hours_to)
    where id = ${asker.business}`)
  await logActivity(tx, asker, { action: 'update', entity: 'login_rules' })
}

/**
 * Approves, rejects or revokes a device. Rejecting and revoking also sign out the staff on that device. A revoked device needs a
 * new approval.
 */
async function changeDeviceApproval(
  tx: Transaction,
  asker: Asker,
  id: string,
  action: 'approve' | 'reject' | 'revoke',
) {
  const isThisDeviceSql = sql`business_id = ${asker.business} and id = ${id}`
  // Revoking deletes the row, so the next attempt on that device starts a new request. Rejecting
  // keeps it, so the device stays refused until the owner approves it.
  const changeSql =
    action === 'revoke'
      ? sql`delete from known_device`
      : sql`update known_device set status = ${action === 'approve' ? 'approved' : 'rejected'}, decided_at = now()`
  // `returning` serves both statements. After a delete, it is the last chance to get the hash that
  // the step below needs.
  const device = await tx.read<{ device_hash: string; label: string | null }>(
    sql`${changeSql} where ${isThisDeviceSql} returning device_hash, label`,
  )
  // The user filter has to be this narrow because `endSignIns` deletes the keys of each user it
  // matches. It picks staff who have ever signed in on this device, even if that sign-in has
  // ended. Owners are left out, so rejecting a device doesn't sign them out.
  if (action !== 'approve')
    await endSignIns(
      tx,
      sql`business_id = ${asker.business} and role <> 'owner' and exists (
        select from sign_in where user_id = app_user.id and device_hash = ${device.device_hash})`,
      'owner',
      sql`device_hash = ${device.device_hash}`,
    )
  await logActivity(tx, asker, { action, entity: 'login_device', ref: device.label })
}
