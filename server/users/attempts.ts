import { type Database, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'

interface Limit {
  /** Attempts with the same `of` are counted together. It contains a phone number or a network address, for example. */
  of: string
  /** The number of attempts without a wait. Then the user waits for a minute, and after each further attempt twice as long. */
  free: number
  /** In minutes. Default: an hour. */
  longestWait?: number
  /** After this many hours an attempt no longer counts. At most thirty days. */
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
    const counted: string[] = []
    for (const limit of limits) counted.push(await countOneAttempt(tx, limit))
    return counted
  })

async function countOneAttempt(
  tx: Transaction,
  { of, free, hours, longestWait = 60 }: Limit,
): Promise<string> {
  await tx.run(sql`select pg_advisory_xact_lock(hashtextextended(${of}, 0))`)
  const { count, minutes_ago } = await tx.one<{ count: number; minutes_ago: number | null }>(sql`
    select count(*) as count, extract(epoch from now() - max(at)) / 60 as minutes_ago
    from attempt where counted_for = ${of} and at > now() - ${hours} * interval '1 hour'`)
  const wait = count < free ? 0 : Math.min(2 ** (count - free), longestWait) - (minutes_ago ?? 0)
  if (wait > 0) throw new Refusal('slow_down', { minutes: Math.ceil(wait) })
  const { id } = await tx.one<{ id: string }>(
    sql`insert into attempt (counted_for) values (${of}) returning id`,
  )
  return id
}

/**
 * Deletes attempts that must not count, for example because the password was right. `of`: all attempts of this phone number are
 * deleted, too.
 */
export const deleteAttempts = (tx: Transaction, counted: string[], of?: string) =>
  tx.run(sql`delete from attempt where id = any(${counted}) or counted_for = ${of ?? null}`)
