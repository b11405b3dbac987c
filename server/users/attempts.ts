import { type Database, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'

interface Limit {
  /** Attempts with the same `key` are counted together. It contains a phone number or a network address, for example. */
  key: string
  /** The number of attempts without a wait. Then the user waits for a minute, and after each further attempt twice as long. */
  freeAttempts: number
  /** In minutes. Default: an hour. */
  maxWaitMinutes?: number
  /** Attempts are forgotten after this many hours, at most thirty days. */
  hours: number
}

/**
 * Counts an attempt before it is made, and refuses it if the user must still wait. The count is committed immediately, so that a
 * refusal later in the request doesn't remove it.
 *
 * Returns the ids that `deleteAttempts` needs.
 */
export const countOrRefuseAttempt = (database: Database, limits: Limit[]): Promise<string[]> =>
  database.transaction(async (tx) => {
    await tx.run(sql`delete from attempt where at < now() - interval '30 days'`)
    const attemptIds: string[] = []
    for (const limit of limits) attemptIds.push(await countOrRefuseOneAttempt(tx, limit))
    return attemptIds
  })

async function countOrRefuseOneAttempt(
  tx: Transaction,
  { key, freeAttempts, hours, maxWaitMinutes = 60 }: Limit,
): Promise<string> {
  await tx.run(sql`select pg_advisory_xact_lock(hashtextextended(${key}, 0))`)
  const { count, minutes_ago } = await tx.one<{ count: number; minutes_ago: number | null }>(sql`
    select count(*) as count, extract(epoch from now() - max(at)) / 60 as minutes_ago
    from attempt where limit_key = ${key} and at > now() - ${hours} * interval '1 hour'`)
  const waitMinutes =
    count < freeAttempts ? 0 : Math.min(2 ** (count - freeAttempts), maxWaitMinutes) - (minutes_ago ?? 0)
  if (waitMinutes > 0) throw new Refusal('slow_down', { minutes: Math.ceil(waitMinutes) })
  const { id } = await tx.one<{ id: string }>(
    sql`insert into attempt (limit_key) values (${key}) returning id`,
  )
  return id
}

/**
 * Deletes attempts that must not make the user wait, because the password was right, for example. `limitKey`: all earlier attempts
 * that were counted under this key are deleted, too.
 */
export const deleteAttempts = (tx: Transaction, attemptIds: string[], limitKey?: string) =>
  tx.run(sql`delete from attempt where id = any(${attemptIds}) or limit_key = ${limitKey ?? null}`)
