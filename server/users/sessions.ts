import { readTradeLines } from '../../contract/users/trade-lines.ts'
import type { AuthTokens, Role, SignInAnswer } from '../../contract/users/users.ts'
import { type Sql, sql, type Transaction } from '../core/database/database.ts'
import type { Identify } from '../core/http/gate.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Visitor } from '../core/http/requests.ts'
import { findForcedSignOut, findSignInRefusal, type SignInMethod } from './may-sign-in.ts'
import { isAccessValidSql, readMe } from './me.ts'
import { createToken, hashToken } from './secrets.ts'

/**
 * Signs in a user whose identity was verified. Returns a refusal instead of throwing it. Throwing would roll back the
 * transaction, and the new device that waits for the owner's approval would not be saved.
 */
export async function signIn(
  tx: Transaction,
  userId: string,
  method: SignInMethod,
  { browser }: Pick<Visitor, 'browser'>,
): Promise<SignInAnswer | Refusal> {
  const refusal = await findSignInRefusal(tx, userId, method, browser)
  if (refusal) return refusal
  const { id } = await tx.one<{ id: string }>(sql`
    insert into sign_in (user_id, method, allows_pin, device_hash, user_agent, ip)
    values (${userId}, ${method}, ${method !== 'pin'}, ${browser.deviceKey && hashToken(browser.deviceKey)}, ${browser.agent}, ${browser.ip})
    returning id`)
  await tx.run(sql`update app_user set last_login_at = now() where id = ${userId}`)
  await endProviderVisits(tx, sql`user_id = ${userId}`)
  return { tokens: await issueTokens(tx, id), me: await readMe(tx, userId) }
}

/** Ends the temporary access that the provider's staff have to customers' shops. */
export const endProviderVisits = (tx: Transaction, filter: Sql) =>
  tx.run(
    sql`delete from shop_member using app_user where app_user.id = user_id and is_superuser and ${filter}`,
  )

// How long an access token is valid. After the working hours that the owner has set, staff can still work until their token
// expires.
const accessTokenMinutes = 30
const refreshTokenDays = 90

async function issueTokens(
  tx: Transaction,
  signInId: string,
  replacedTokenHash?: string,
): Promise<AuthTokens> {
  const tokens = { access_token: createToken(), refresh_token: createToken() }
  await tx.run(sql`
    insert into sign_in_token (hash, sign_in_id, replaced_hash, kind, expires_at)
    select hash, ${signInId}, ${replacedTokenHash ?? null}, kind, now() + lasts
    from (values
      (${hashToken(tokens.access_token)}, 'access', ${accessTokenMinutes} * interval '1 minute'),
      (${hashToken(tokens.refresh_token)}, 'refresh', ${refreshTokenDays} * interval '1 day')
    ) token (hash, kind, lasts)`)
  return tokens
}

/**
 * Deletes the old refresh token when the device uses a new token. Only then is it sure that the device has received the new
 * tokens.
 */
const deleteReplacedToken = (tx: Transaction, replacedTokenHash: string) =>
  tx.run(sql`
    delete from sign_in_token
    where hash = (select hash from sign_in_token where hash = ${replacedTokenHash} for update skip locked)`)

/** Exchanges a refresh token for new tokens. If the token comes from another device than the one that signed in, it is refused. */
export async function refreshTokens(
  tx: Transaction,
  { browser }: Pick<Visitor, 'browser'>,
  refreshToken: string,
): Promise<AuthTokens | Refusal> {
  const refreshTokenHash = hashToken(refreshToken)
  const signInRow = await tx.find<{ sign_in: string; user: string; replaced_hash: string | null }>(sql`
    select sign_in.id as sign_in, app_user.id as user, token.replaced_hash
    from sign_in_token token
    join sign_in on sign_in.id = token.sign_in_id and sign_in.ended_at is null
    join app_user on app_user.id = sign_in.user_id and app_user.is_active
    left join business on business.id = app_user.business_id
    where token.hash = ${refreshTokenHash} and token.kind = 'refresh' and token.expires_at > now() and business.deleted_at is null
      and (device_hash is null or device_hash = ${browser.deviceKey && hashToken(browser.deviceKey)})`)
  if (!signInRow) throw new Refusal('signed_out')
  const refusal = await findForcedSignOut(tx, signInRow.user)
  if (refusal) {
    await tx.run(
      sql`update sign_in set ended_at = now(), end_reason = 'rules' where id = ${signInRow.sign_in}`,
    )
    return refusal
  }
  if (signInRow.replaced_hash) await deleteReplacedToken(tx, signInRow.replaced_hash)
  // Keep the old token for a day. If the device didn't receive the answer, it has no other token.
  await tx.run(
    sql`update sign_in_token set expires_at = least(expires_at, now() + interval '1 day') where hash = ${refreshTokenHash}`,
  )
  await tx.run(sql`delete from sign_in_token where sign_in_id = ${signInRow.sign_in} and expires_at < now()`)
  return issueTokens(tx, signInRow.sign_in, refreshTokenHash)
}

/**
 * Ends the sign-ins of these users: all, or those that match `signInFilter`. Also deletes their fingerprint keys and passkeys,
 * which would sign the same phone in again.
 */
export async function endSignIns(
  tx: Transaction,
  userFilter: Sql,
  reason: 'owner' | 'password' | 'pin' | 'number' | 'closed',
  signInFilter: Sql = sql`true`,
): Promise<number> {
  const isOfUsersSql = sql`user_id in (select id from app_user where ${userFilter})`
  await tx.run(sql`delete from fingerprint_key where ${isOfUsersSql}`)
  return tx.run(sql`
    update sign_in set ended_at = now(), end_reason = ${reason} where ended_at is null and ${isOfUsersSql} and ${signInFilter}`)
}

interface KnownUser {
  sign_in: string
  id: string
  name: string
  phone: string
  role: Role
  is_superuser: boolean
  business: string | null
  shop: string | null
  modules: string[] | null
  is_idle: boolean
  /** The refresh token that was exchanged for this access token. `null`: it is already deleted. */
  replaced: string | null
}

/** Finds the user of an access token or link. His role is read each time, so a change applies immediately. */
export const identify: Identify = async (tx, { token, shop, linkedUrl }) => {
  const row = await tx.find<KnownUser>(sql`
    select sign_in.id as sign_in, app_user.id, app_user.name, app_user.phone, app_user.role, app_user.is_superuser,
      shop.business_id as business, shop.id as shop,
      (select modules from business own where own.id = shop.business_id) as modules,
      sign_in.last_seen_at < now() - interval '1 minute' as is_idle,
      (select hash from sign_in_token old where old.hash = token.replaced_hash) as replaced
    from sign_in_token token
    join sign_in on sign_in.id = token.sign_in_id and sign_in.ended_at is null
    join app_user on app_user.id = sign_in.user_id and app_user.is_active
    left join business on business.id = app_user.business_id
    left join shop_member on shop_member.user_id = app_user.id and shop_member.shop_id = coalesce(token.shop_id, ${shop}::uuid)
      and ${isAccessValidSql}
    left join shop on shop.id = shop_member.shop_id
      and not exists (select 1 from business gone where gone.id = shop.business_id and gone.deleted_at is not null)
    where token.hash = ${hashToken(token)} and token.expires_at > now()
      and token.kind = ${linkedUrl ? 'link' : 'access'} and token.linked_url is not distinct from ${linkedUrl}
      and business.deleted_at is null`)
  if (!row) return null
  // Save the time at most once a minute: that is enough for "In use now", and parallel requests don't wait for each other.
  if (row.is_idle) {
    await tx.run(sql`
      update sign_in set last_seen_at = now()
      where id = (select id from sign_in where id = ${row.sign_in} for update skip locked)`)
  }
  if (row.replaced) await deleteReplacedToken(tx, row.replaced)
  const { sign_in: signInId, business, shop: allowedShop, modules, is_idle, replaced, ...user } = row
  return {
    signInId,
    user,
    ...(allowedShop &&
      business && { shop: allowedShop, business, tradeLines: readTradeLines(modules, user.is_superuser) }),
  }
}
