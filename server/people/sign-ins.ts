import type { SignInAnswer, Tokens } from '../../contract/people.ts'
import { type Transaction, sql } from '../core/database.ts'
import type { Identify } from '../core/gate.ts'
import type { Device } from '../core/requests.ts'
import { readMe } from './me.ts'
import { hashToken, newToken } from './secrets.ts'

export type SignInMethod = 'password' | 'pin' | 'fingerprint' | 'passkey' | 'signup' | 'reset' | 'resumed'

/** Opens a sign-in. Whoever calls this has proved who the user is and that he may come in now. */
export async function openSignIn(
  tx: Transaction,
  userId: string,
  method: SignInMethod,
  device: Device,
): Promise<SignInAnswer> {
  const { id } = await tx.one<{ id: string }>(sql`
    insert into sign_in (user_id, method, device_hash, user_agent, address)
    values (${userId}, ${method}, ${device.key && hashToken(device.key)}, ${device.agent}, ${device.address})
    returning id`)
  await tx.run(sql`update app_user set last_login_at = now() where id = ${userId}`)
  return { tokens: await issueTokens(tx, id), me: await readMe(tx, userId) }
}

// Half an hour at most: the owner's sign-in hours promise that an open sign-in ends that soon after closing.
const accessMinutes = 30
const refreshDays = 90

export async function issueTokens(tx: Transaction, signInId: string): Promise<Tokens> {
  const tokens = { access_token: newToken(), refresh_token: newToken() }
  await tx.run(sql`
    insert into sign_in_token (hash, sign_in_id, kind, expires_at) values
      (${hashToken(tokens.access_token)}, ${signInId}, 'access', now() + ${accessMinutes} * interval '1 minute'),
      (${hashToken(tokens.refresh_token)}, ${signInId}, 'refresh', now() + ${refreshDays} * interval '1 day')`)
  return tokens
}

/** Ends sign-ins at once: their next request is refused, and their tokens buy nothing more. */
export async function endSignIns(tx: Transaction, which: { userId: string; but?: string | undefined }, reason: string) {
  return tx.run(sql`
    update sign_in set ended_at = now(), end_reason = ${reason}
    where user_id = ${which.userId} and ended_at is null and id is distinct from ${which.but ?? null}::uuid`)
}

interface KnownUser {
  session: string
  id: string
  name: string
  phone: string
  role: 'owner' | 'manager' | 'salesman' | 'technician'
  is_superuser: boolean
  business: string | null
  shop: string | null
  is_idle: boolean
}

/** Who holds this access token, as the database knows him now: a changed role counts from the next request. */
export const identify: Identify = async (tx, token, shop) => {
  const known = await tx.find<KnownUser>(sql`
    select sign_in.id as session, app_user.id, app_user.name, app_user.phone, app_user.role, app_user.is_superuser,
      shop.business_id as business, shop.id as shop,
      sign_in.last_seen_at < now() - interval '1 minute' as is_idle
    from sign_in_token token
    join sign_in on sign_in.id = token.sign_in_id and sign_in.ended_at is null
    join app_user on app_user.id = sign_in.user_id and app_user.is_active
    left join business on business.id = app_user.business_id
    left join shop_member on shop_member.user_id = app_user.id and shop_member.shop_id = ${shop}::uuid
    left join shop on shop.id = shop_member.shop_id
    where token.hash = ${hashToken(token)} and token.kind = 'access' and token.expires_at > now()
      and business.binned_at is null`)
  if (!known) return null
  // "In use now" is told to the minute: one write a minute is enough.
  if (known.is_idle) await tx.run(sql`update sign_in set last_seen_at = now() where id = ${known.session}`)
  const { session, business, shop: admitted, is_idle, ...user } = known
  return { session, user, ...(admitted && business && { shop: admitted, business }) }
}
