import { statfsSync } from 'node:fs'
import { type Database, sql } from './database/database.ts'
import { refuseFullDisk } from './disk.ts'
import { momentText } from './documents/format.ts'
import type { Environment } from './environment.ts'
import { Refusal } from './http/refusal.ts'

const anHour = 3_600_000

/**
 * PostgreSQL ends, and the server with it, when there is no room for the next 16 MB of its log of changes. Before that the
 * shop is told, and can still read.
 */
export const reservedForBooks = 64 * 1024 * 1024

/**
 * What is returned refuses a write while this machine can't keep books: an empty battery has set its clock back by years, or
 * its disk is full. Once either is mended, the shop goes on by itself.
 */
export async function watchMachine(
  database: Database,
  { TRUST_CLOCK, DATABASE_URL, DATA_DIR }: Environment,
): Promise<() => void> {
  const { saved } = await database.transaction((tx) =>
    tx.one<{ saved: Date | null }>(sql`
      select max(at) as saved from shop, lateral (
        select at from activity where shop_id = shop.id order by at desc limit 1
      ) latest`),
  )
  let newest = +(saved ?? 0)
  let isTold = false

  function checkClock() {
    const now = Date.now()
    const isBehind = !TRUST_CLOCK && now < newest - anHour
    if (isBehind && !isTold) {
      console.error(
        `This machine's clock says ${momentText(new Date(now))}, but the last entry was saved on ${momentText(new Date(newest))}. Nothing is booked until the clock is right. If it is right, and that entry's date is wrong, start with TRUST_CLOCK=yes.`,
      )
    }
    isTold = isBehind
    return !isBehind
  }
  checkClock()

  return () => {
    if (!checkClock()) {
      const [now, last] = [Date.now(), newest].map((at) => momentText(new Date(at)))
      throw new Refusal('clock_behind', { now: now!, last: last! })
    }
    // Not at the start: a PC may begin hours ahead, until the network has put its clock right.
    newest = Math.max(newest, Date.now())
    if (DATABASE_URL) return
    const { bavail, bsize } = statfsSync(DATA_DIR)
    if (bavail * bsize < reservedForBooks) throw refuseFullDisk()
  }
}
