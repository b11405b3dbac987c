import { mkdir, readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { type Day, shopDay } from '../../contract/days.ts'
import { RanOut, runAside } from './aside.ts'
import { type Database, sql } from './database/database.ts'
import { isDiskFull } from './disk.ts'
import type { Environment } from './environment.ts'
import { reservedForBooks } from './machine.ts'

/*
 * Every night a whole copy of the data folder, under its day: put in the folder's place, it is the shop of that night.
 * Only of the embedded database: a PostgreSQL server has means of its own.
 */

const minute = 60_000
/** Nobody sells at 4 in the morning. */
const nightHour = 4 * 60 * minute

/** A PC that is off at night makes its copy soon after it was switched on. */
export function startBackups(database: Database, environment: Environment): () => void {
  const ending = new AbortController()
  let next = Date.now() + 10 * minute
  let isAtIt = false
  setInterval(async () => {
    if (isAtIt || Date.now() < next) return
    isAtIt = true
    const isMade = await backUp(database, environment, ending.signal)
    next = Date.now() + (isMade ? 10 : 60) * minute
    isAtIt = false
  }, minute).unref()
  return () => ending.abort()
}

/** Makes tonight's copy, unless it is there. Tells whether it is; if not, the owner reads so on his home screen. */
export async function backUp(
  database: Database,
  { DATA_DIR, BACKUP_DIR = `${DATA_DIR}-backups` }: Pick<Environment, 'DATA_DIR' | 'BACKUP_DIR'>,
  ending?: AbortSignal,
): Promise<boolean> {
  if (!database.withoutCheckpoints) return true
  const day = shopDay(new Date(Date.now() - nightHour))
  try {
    // Never the folders above it: they are those of a disk that is not there.
    await mkdir(BACKUP_DIR, { mode: 0o700 }).catch((error) => {
      if (error.code !== 'EEXIST') throw error
    })
    const made = await clearUp(BACKUP_DIR)
    if (!made.includes(day)) {
      await database.withoutCheckpoints(() => makeCopy(DATA_DIR, BACKUP_DIR, day, made.at(-1)))
      // Not the one just made, under whatever day a wrong clock has given it.
      for (const old of listOutdated([...made, day])) if (old !== day) await remove(BACKUP_DIR, old)
    }
    await database.transaction((tx) => tx.run(sql`delete from missing_backup`))
    return true
  } catch (error) {
    // Ctrl-C ends the copying, too. The next start makes it anew.
    if (ending?.aborted) return false
    const reason = isDiskFull(error)
      ? 'the disk is full'
      : error instanceof RanOut
        ? 'the copying was ended from outside, or took too long'
        : (error as Error).message
    console.error(`There is no backup of ${day} in ${BACKUP_DIR}: ${reason}. The one before is untouched.`)
    await clearUp(BACKUP_DIR).catch(() => {})
    await database
      .transaction((tx) =>
        tx.run(sql`insert into missing_backup (day) values (${day}) on conflict do nothing`),
      )
      .catch(console.error)
    return false
  }
}

/** In a process of its own, so that no till waits for it. */
async function makeCopy(data: string, backups: string, day: Day, before: Day | undefined) {
  const whole = join(backups, day)
  const places = { data, backups, whole, draft: whole + unfinished, before: before && join(backups, before) }
  const outcome = await runAside<{ failure?: string }>(
    new URL('database/copy.mjs', import.meta.url),
    // The books may need the same disk.
    { ...places, reserve: 2 * reservedForBooks },
    { megabytes: 512, seconds: 6 * 3600 },
  )
  if (outcome.failure) throw Object.assign(new Error(outcome.failure), outcome)
}

const unfinished = '.unfinished'

/** The days of the whole copies, oldest first. What was cut off, while it was made or removed, goes. */
async function clearUp(folder: string): Promise<Day[]> {
  const names = (await readdir(folder)).filter((name) => /^\d{4}-\d\d-\d\d(\.unfinished)?$/.test(name)).sort()
  for (const name of names.filter((name) => name.endsWith(unfinished)))
    await rm(join(folder, name), { recursive: true, force: true })
  return names.filter((name) => !name.endsWith(unfinished))
}

/** Its name goes first: half a copy must never look like a whole one. */
async function remove(folder: string, day: Day) {
  await rename(join(folder, day), join(folder, day + unfinished))
  await rm(join(folder, day + unfinished), { recursive: true })
}

/** All but the last seven, and the first of each of the last four months. */
export function listOutdated(days: Day[]): Day[] {
  const firsts = new Map<string, Day>()
  for (const day of [...days].sort().reverse()) firsts.set(day.slice(0, 7), day)
  const kept = new Set([...[...days].sort().slice(-7), ...[...firsts.values()].slice(0, 4)])
  return days.filter((day) => !kept.has(day))
}
