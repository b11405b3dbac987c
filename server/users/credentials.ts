/*
 * Changes passwords and PINs, takes requests for forgotten passwords, and shows the history of
 * such changes. The routes first prove who is asking, by the current password or a confirmed
 * one-time code, then hash the new secret, and only then open the transaction that saves it.
 * `setPassword` and `setPin` do the saving: they replace the hash, write a history event and end
 * sign-ins that must not outlive the old secret. A user who can't prove anything goes through
 * `requestNewPassword`, which leaves a request for the owner or the provider and changes no
 * password.
 */
import type { PasswordRequest } from '../../contract/users/signing-in.ts'
import type { CredentialEvent } from '../../contract/users/users.ts'
import { type Sql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { anonymous, defineRoutes, shopStaff, signedIn } from '../core/http/requests.ts'
import { queueMessage, readLastSentAt } from '../core/messages.ts'
import { saveSecurityEvents } from '../core/security-events.ts'
import { countOrRefuseAttempt } from './attempts.ts'
import { consumeConfirmation } from './one-time-codes.ts'
import { hashCredential } from './secrets.ts'
import { endSignIns, signIn } from './sessions.ts'
import { deleteWrongAttempts, verifyUser } from './verify-user.ts'

export const credentials = defineRoutes((on) => {
  // `unlogged`: these changes are saved in a history of their own, not in the activity log.
  const signedInRoute = { who: signedIn, unlogged: true, ownTransactions: true } as const
  const publicRoute = { who: anonymous, unlogged: true, ownTransactions: true } as const

  on.put('/me/pin', signedInRoute, async (database, { user, browser, signInId }, { password, pin }) => {
    // Setting a PIN takes the password, not the old PIN, so a user who forgot his PIN can replace
    // it.
    await verifyUser(database, browser, user.phone, 'password', password)
    const hash = await hashCredential(pin)
    // The hash is ready before the transaction starts, so no database locks are held while it is
    // computed. `signInId` keeps the user signed in on the device he is using.
    await database.transaction((tx) =>
      setPin(tx, user.id, hash, { authorKind: 'self', agent: browser.agent }, signInId),
    )
  })

  on.put('/me/password', signedInRoute, async (database, asker, request) => {
    const { user, browser, signInId } = asker
    await verifyUser(database, browser, user.phone, 'password', request.current_password)
    const hash = await hashCredential(request.new_password)
    await database.transaction((tx) =>
      setPassword(tx, user.id, hash, { authorKind: 'self', agent: browser.agent }, signInId),
    )
  })

  on.post('/auth/reset-password', publicRoute, async (database, visitor, request) => {
    const { phone, otp_token, password } = request
    // Committed on its own, so what this step writes stays even if a later step fails.
    await database.transaction((tx) => consumeConfirmation(tx, phone, 'reset', otp_token))
    const hash = await hashCredential(password)
    // Password, security events and the new sign-in are saved together or not at all.
    return database.transaction(async (tx) => {
      const user = await tx.one<{ id: string; name: string; shops: string[] }>(sql`
        select id, name, array(select shop_id from shop_member where user_id = app_user.id) as shops
        from app_user where phone = ${phone}`)
      // Without a sign-in to keep, this ends all of the user's sign-ins. The new sign-in must
      // therefore come after it, or it would be ended too.
      await setPassword(tx, user.id, hash, { authorKind: 'code', agent: visitor.browser.agent })
      const log_entry = { action: 'new_password', entity: 'user' }
      for (const shop of user.shops)
        await saveSecurityEvents(tx, { shop, user }, [{ kind: 'security', label: user.name, log_entry }])
      return signIn(tx, user.id, 'reset', visitor)
    })
  })

  on.post('/auth/forgot', publicRoute, async (database, { browser }, { phone }) => {
    // Limits requests by network address and commits the count before the request is handled, so a
    // refusal below doesn't undo it. The first 20 within an hour go through. The 21st must come at
    // least one minute after the 20th, the 22nd two minutes after the 21st.
    await countOrRefuseAttempt(database, [
      { key: `forgotten from ${browser.ip}`, freeAttempts: 20, hours: 1 },
    ])
    return database.transaction((tx) => requestNewPassword(tx, phone))
  })

  on.get('/credentials/history', { who: shopStaff }, async (tx, asker): Promise<CredentialEvent[]> => {
    const { id, role } = asker.user
    // An owner sees the events of everybody in his shop except the provider's users, and other
    // staff see only their own.
    return listCredentialEvents(
      tx,
      role === 'owner'
        ? sql`app_user.id in (select user_id from shop_member where shop_id = ${asker.shop}) and not app_user.is_superuser`
        : sql`app_user.id = ${id}`,
    )
  })
})

/** Whether this server has a provider. Without one, nobody would ever answer a request to him. */
export const hasProvider = async (tx: Transaction) =>
  Boolean(await tx.find(sql`select id from app_user where is_superuser and is_active limit 1`))

/** Requests a new password. Staff ask their owner, and an owner asks the provider. */
async function requestNewPassword(tx: Transaction, phone: string): Promise<PasswordRequest> {
  // A user can belong to several shops, and the joins give a row for each. The order picks the
  // oldest owner account and then the oldest shop, so repeated requests go to the same place.
  // There is no row if the user is inactive, the business is deleted or no owner is active.
  const user = await tx.find<{
    id: string
    name: string
    role: string
    shop: string
    owner_phone: string
    locale: 'en' | 'ur'
  }>(sql`
    select app_user.id, app_user.name, app_user.role, shop.id as shop, owner.phone as owner_phone,
      settings ->> 'default_locale' as locale
    from app_user
    join business on business.id = app_user.business_id and deleted_at is null
    join app_user owner on owner.business_id = business.id and owner.role = 'owner' and owner.is_active
    join shop_member on shop_member.user_id = app_user.id
    join shop on shop.id = shop_member.shop_id
    where app_user.phone = ${phone} and app_user.is_active
    order by owner.created_at, shop.created_at limit 1`)
  if (!user) return { to: 'none' }
  const routedTo = user.role === 'owner' ? 'admin' : 'owner'
  // Refuses before anything is saved, so no request is left open that nobody could answer.
  if (routedTo === 'admin' && !(await hasProvider(tx))) throw new Refusal('password_is_set_on_server')
  // A user has at most one open request. Asking again changes nothing until `done_at` is set, and
  // after that a new row can be added.
  await tx.run(sql`
    insert into password_request (user_id, routed_to) values (${user.id}, ${routedTo})
    on conflict (user_id) where done_at is null do nothing`)
  // Anybody can send this request as often as he likes, so the owner gets at most one message an hour.
  const lastSentAt = await readLastSentAt(tx, user.shop, 'forgotten_password', user.id)
  // Only the message is held back, not the request. If the last one went out 40 minutes ago, the
  // request is still saved and the answer is the same, but the owner gets no second message.
  if (routedTo === 'owner' && !(lastSentAt && Date.now() - Date.parse(lastSentAt) < 3_600_000)) {
    const body = forgottenPasswordTexts[user.locale](user.name, phone)
    await queueMessage(tx, user.shop, {
      topic: 'forgotten_password',
      about: user.id,
      recipient: user.owner_phone,
      body,
      owner_only: true,
    })
  }
  return { to: routedTo }
}

/**
 * The keys are the values that a shop's `default_locale` can have. A further language needs its
 * text here.
 */
const forgottenPasswordTexts = {
  en: (name: string, phone: string) =>
    `${name} (${phone}) has forgotten the password. Set a new one on the Staff page and tell them.`,
  ur: (name: string, phone: string) =>
    `آپ کی دکان کے ${name} (${phone}) پاس ورڈ بھول گئے ہیں۔ عملے کے صفحے پر نیا پاس ورڈ بنا کر انہیں بتا دیں۔`,
}

/** Who changed a password or PIN: the user, his owner, the provider, or somebody with a one-time code. */
interface ChangedBy {
  /**
   * Also steers `setPassword`: 'self' is logged as changed instead of reset, and 'super_admin'
   * leaves an open request as it is.
   */
  authorKind: CredentialEvent['by_kind']
  /** The owner or the provider's user who made the change. */
  authorId?: string
  agent: string | null
}

const isUserSql = (id: string) => sql`id = ${id}`
/**
 * `is distinct from` also works with null. Without a sign-in to keep, each row matches, whereas
 * `<>` would match none and no sign-in would be ended.
 */
const isOtherSignInSql = (signIn: string | undefined) => sql`id is distinct from ${signIn ?? null}::uuid`

/** Replaces a password and ends the user's sign-ins, except `keptSignInId`. */
export async function setPassword(
  tx: Transaction,
  userId: string,
  hash: string,
  changedBy: ChangedBy,
  keptSignInId?: string,
) {
  await tx.run(sql`update app_user set password_hash = ${hash} where id = ${userId}`)
  await logCredentialChange(
    tx,
    userId,
    'password',
    changedBy.authorKind === 'self' ? 'changed' : 'reset',
    changedBy,
  )
  // The provider marks a request as done himself, after he has sent the new password to the user.
  if (changedBy.authorKind !== 'super_admin')
    await tx.run(
      sql`update password_request set done_at = now() where user_id = ${userId} and done_at is null`,
    )
  // Delete codes that were confirmed earlier: they must not change the password again.
  await tx.run(sql`
    delete from one_time_code where purpose = 'reset' and phone = (select phone from app_user where id = ${userId})`)
  // Unlike a new PIN, a new password ends sign-ins of every method.
  await endSignIns(tx, isUserSql(userId), 'password', isOtherSignInSql(keptSignInId))
  await deleteWrongAttempts(tx, userId)
}

/** Replaces a PIN, and ends the sign-ins that used the old one, because somebody else may have known it. */
export async function setPin(
  tx: Transaction,
  userId: string,
  hash: string,
  changedBy: ChangedBy,
  keptSignInId?: string,
) {
  // Must be read before the update, after which there is always a PIN. `for update` locks the
  // user's row, so of two changes at the same time the second sees the PIN of the first and is
  // logged as 'changed'.
  const { had_pin } = await tx.one<{ had_pin: boolean }>(sql`
    select pin_hash is not null as had_pin from app_user where id = ${userId} for update`)
  await tx.run(sql`update app_user set pin_hash = ${hash} where id = ${userId}`)
  await logCredentialChange(tx, userId, 'pin', had_pin ? 'changed' : 'set', changedBy)
  // A first PIN replaces nothing, so no sign-in can have used an old one. Sign-ins by other
  // methods continue in either case.
  if (had_pin)
    await endSignIns(tx, isUserSql(userId), 'pin', sql`method = 'pin' and ${isOtherSignInSql(keptSignInId)}`)
  await deleteWrongAttempts(tx, userId)
}

/**
 * `authorId` is left out when the user changed it himself or with a code. The history then shows
 * no `by_name`.
 */
export const logCredentialChange = (
  tx: Transaction,
  userId: string,
  kind: CredentialEvent['kind'],
  action: CredentialEvent['action'],
  { authorKind, authorId, agent }: ChangedBy,
) =>
  tx.run(sql`
    insert into credential_event (user_id, kind, action, by_kind, by_user_id, user_agent)
    values (${userId}, ${kind}, ${action}, ${authorKind}, ${authorId ?? null}, ${agent})`)

/**
 * `userFilter` must write `app_user.` before its columns, because the table is joined twice, the
 * second time for the author. The left join keeps events that have no author.
 */
export const listCredentialEvents = (tx: Transaction, userFilter: Sql) =>
  tx.list<CredentialEvent>(sql`
    select event.id, kind, action, app_user.name as user_name, app_user.role, by_kind, other.name as by_name, moment(at) as at,
      coalesce(user_agent, '') as user_agent
    from credential_event event
    join app_user on app_user.id = event.user_id
    left join app_user other on other.id = event.by_user_id
    where ${userFilter}
    order by event.at desc limit 300`)
