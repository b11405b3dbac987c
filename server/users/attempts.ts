import { type Database, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'

interface Limit {
  /** Whose attempts are counted together, for example those from one phone number or one network address. */
  of: string
  /**
   * The number of attempts without a wait. After each further attempt the wait doubles: one minute, two, four, up to
   * `longestWait`.
   */
  free: number
  /** In minutes. Default: an hour. */
  longestWait?: number
  /** After this many hours an attempt no longer counts. At most thirty days. */
  hours: number
}

/**
 * Counts an attempt before it is made. Refuses it if the user must still wait because of earlier ones. The count is committed
 * immediately, so a refusal later in the request doesn't remove it, and parallel attempts can't avoid it. Returns the ids that
 * `deleteAttempts` needs.
 */
export const countAttempt = (database: Database, limits: Limit[]): Promise<string[]> =>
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
 * Deletes attempts that must not count, for example because the password was right: those with the ids in `counted`, and all
 * attempts of `of` (a phone number, for example).
 */
export const deleteAttempts = (tx: Transaction, counted: string[], of?: string) =>
  tx.run(sql`delete from attempt where id = any(${counted}) or counted_for = ${of ?? null}`)
