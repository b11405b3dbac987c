import { type Database, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Visitor } from '../core/http/requests.ts'
import { countAttempt, deleteAttempts } from './attempts.ts'
import { hashToken, verifySecret } from './secrets.ts'

const patience = {
  password: { hours: 24 },
  // There are only 10,000 PINs of four digits: whoever guesses on for months must not get there.
  pin: { hours: 30 * 24, longestWait: 12 * 60 },
}

/** Whose password or PIN it was when it was compared. */
interface VerifiedSecret {
  user: string
  kind: 'password' | 'pin'
  hash: string
}

/**
 * The user, in the transaction that lets him in. Comparing takes long on purpose: a secret that was changed meanwhile opens nothing,
 * and one that is being changed now waits for this, and ends the sign-in with all others.
 */
export async function readVerifiedUser(
  tx: Transaction,
  { user, kind, hash }: VerifiedSecret,
): Promise<string> {
  const held = await tx.find(sql`
    select id from app_user
    where id = ${user} and ${kind === 'pin' ? sql`pin_hash` : sql`password_hash`} = ${hash} for no key update`)
  if (!held) throw new Refusal('bad_credentials')
  return user
}

/**
 * The user whose password or PIN this is. Ten wrong ones, and the next must wait; the message says how long.
 *
 * A device on which this user signed in before has a count of its own: whoever guesses elsewhere at an owner's
 * password slows down his own guessing, and does not lock the owner out of his shop. And while PINs must wait, the
 * password still lets in.
 *
 * A PIN is for fast login on a device where its user has come in by something else: the owner types his on his salesmen's
 * phones, and four digits must not open the shop on a phone that nobody knows. Whether they are right isn't told there, nor
 * whether the number has an account.
 */
export async function verifyUser(
  database: Database,
  browser: Visitor['browser'],
  phone: string,
  kind: 'password' | 'pin',
  secret: string,
): Promise<VerifiedSecret> {
  const user = await database.transaction((tx) =>
    tx.find<{ id: string; hash: string | null; knows_device: boolean; is_vouched: boolean }>(sql`
      select id, case ${kind} when 'pin' then pin_hash else password_hash end as hash,
        device.count > 0 as knows_device, device.vouched > 0 as is_vouched
      from app_user cross join lateral (
        select count(*), count(*) filter (where vouches) as vouched
        from sign_in where user_id = app_user.id and device_hash = ${browser.key && hashToken(browser.key)}
      ) device
      where phone = ${phone}`),
  )
  if (kind === 'pin' && !user?.is_vouched) throw new Refusal('pin_elsewhere')
  const where = user?.knows_device ? hashToken(browser.key ?? '') : 'other devices'
  const guessed = `secret of ${phone}: ${kind} on ${where}`
  const counted = await countAttempt(database, [
    { of: guessed, free: 10, ...patience[kind] },
    // One carrier's address can stand for thousands of phones.
    ...(user?.knows_device ? [] : [{ of: `secrets from ${browser.ip}`, free: 50, hours: 1 }]),
  ])
  if (!(await verifySecret(secret, user?.hash)) || !user) throw new Refusal('bad_credentials')
  // Wrong PINs stay counted: on a shared till the owner's own sign-in would give his staff ten new guesses each day.
  await database.transaction((tx) => deleteAttempts(tx, counted, kind === 'password' ? guessed : undefined))
  return { user: user.id, kind, hash: user.hash! }
}

/** Whoever has a new password or PIN starts counting afresh: he must not wait for his slips with the forgotten one. */
export const resetGuesses = (tx: Transaction, userId: string) =>
  tx.run(sql`
    delete from attempt
    where starts_with(counted_for, 'secret of ' || (select phone from app_user where id = ${userId}) || ':')`)
