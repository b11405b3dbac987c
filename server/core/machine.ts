import { statfsSync } from 'node:fs'
import { type Database, sql, type Transaction } from './database/database.ts'
import { diskFullRefusal } from './disk.ts'
import { formatTimestamp } from './documents/format.ts'
import type { Environment } from './environment.ts'
import { Refusal } from './http/refusal.ts'
import type { Asker } from './http/requests.ts'

const hour = 3_600_000

/**
 * The disk space that must stay free. On a full disk, PostgreSQL would end, and the server with it. So writes are refused before
 * that.
 */
export const reservedDiskBytes = 64 * 1024 * 1024

export type CheckClockAndDisk = (tx: Transaction, business: string) => Promise<void>

/**
 * Returns whether the machine's clock can be right for a business: it isn't behind the last saved entry, or the owner confirmed
 * it.
 */
export type IsClockRight = (tx: Transaction, business: string) => Promise<boolean>

/**
 * The owner confirms that the clock is right, although saved entries have a later time. From then on, the clock only has to be
 * later than this confirmation.
 */
export const trustClock = (tx: Transaction, { business, at }: Pick<Asker, 'business' | 'at'>) =>
  tx.run(sql`update business set clock_trusted_at = ${at} where id = ${business}`)

/** Creates the check that refuses writes while this machine's clock is behind the last saved entry, or its disk is full. */
export async function createMachineCheck(
  database: Database,
  { TRUST_CLOCK, DATABASE_URL, DATA_DIR }: Environment,
): Promise<{ checkClockAndDisk: CheckClockAndDisk; isClockRight: IsClockRight }> {
  const { latest_entry_at } = await database.transaction((tx) =>
    tx.one<{ latest_entry_at: Date | null }>(sql`
      select max(at) as latest_entry_at from shop, lateral (
        select at from activity where shop_id = shop.id order by at desc limit 1
      ) latest`),
  )
  let latestEntryTime = +(latest_entry_at ?? 0)
  let hasReportedClock = false

  function checkClock() {
    const now = Date.now()
    const isBehind = !TRUST_CLOCK && now < latestEntryTime - hour
    if (isBehind && !hasReportedClock) {
      console.error(
        `This machine's clock says ${formatTimestamp(new Date(now))}, but the last entry was saved on ${formatTimestamp(new Date(latestEntryTime))}. Nothing is booked until the clock is right. If it is right, and that entry's date is wrong, the owner can say so in his shop, or start with TRUST_CLOCK=yes.`,
      )
    }
    hasReportedClock = isBehind
    return !isBehind
  }
  checkClock()

  const isClockRight: IsClockRight = async (tx, business) =>
    checkClock() ||
    Boolean(
      await tx.find(sql`
        select 1 as yes from business where id = ${business} and clock_trusted_at <= ${new Date(Date.now() + hour)}`),
    )

  const checkClockAndDisk: CheckClockAndDisk = async (tx, business) => {
    if (!(await isClockRight(tx, business))) {
      const [now, last] = [Date.now(), latestEntryTime].map((at) => formatTimestamp(new Date(at)))
      throw new Refusal('clock_behind', { now: now!, last: last! })
    }
    // Remember the time only from the first write on: at the start, a PC's clock can be hours ahead until the network corrects
    // it.
    latestEntryTime = Math.max(latestEntryTime, Date.now())
    if (DATABASE_URL) return
    const { bavail, bsize } = statfsSync(DATA_DIR)
    if (bavail * bsize < reservedDiskBytes) throw diskFullRefusal()
  }
  return { checkClockAndDisk, isClockRight }
}
