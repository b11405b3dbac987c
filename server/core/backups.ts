import { mkdir, readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { shopDay } from '../../contract/days.ts'
import { ChildLimitExceeded, runInChildProcess } from './child-process.ts'
import { type Database, sql } from './database/database.ts'
import { isDiskFull } from './disk.ts'
import { type Environment, StartRefusal } from './environment.ts'
import { reservedForBooks } from './machine.ts'

/*
 * Every night a whole copy of the data folder, under its day: put in the folder's place, it is the shop of that night.
 * So is one made before a new release changes the data. Only of the embedded database: a PostgreSQL server has means of
 * its own.
 */

type Folders = Pick<Environment, 'DATA_DIR'> & Partial<Pick<Environment, 'BACKUP_DIR'>>

const minute = 60_000
/** Nobody sells at 4 in the morning. */
const nightHour = 4 * 60 * minute

/** A PC that is off at night makes its copy soon after it was switched on. */
export function startBackups(database: Database, environment: Environment): () => void {
  const ending = new AbortController()
  // Counted, not read off the clock: one that ran ahead for a moment would put off the next copy until that day.
  let minutesLeft = 10
  let isAtIt = false
  setInterval(async () => {
    if (isAtIt || --minutesLeft > 0) return
    isAtIt = true
    const isMade = await backUp(database, environment, ending.signal)
    minutesLeft = isMade ? 10 : 60
    isAtIt = false
  }, minute).unref()
  return () => ending.abort()
}

/** Makes tonight's copy, unless it is there. Tells whether it is; if not, the owner reads so on his home screen. */
export async function backUp(
  database: Database,
  { DATA_DIR, BACKUP_DIR = `${DATA_DIR}-backups` }: Folders,
  ending?: AbortSignal,
): Promise<boolean> {
  if (!database.withoutCheckpoints) return true
  const day = shopDay(new Date(Date.now() - nightHour))
  try {
    const made = await openFolder(BACKUP_DIR)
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
    console.error(
      `There is no backup of ${day} in ${BACKUP_DIR}: ${tellReason(error)}. The one before is untouched.`,
    )
    await clearUp(BACKUP_DIR).catch(() => {})
    await database
      .transaction((tx) =>
        tx.run(sql`insert into missing_backup (day) values (${day}) on conflict do nothing`),
      )
      .catch(console.error)
    return false
  }
}

/**
 * The data as the release before this one left it, whatever the night has copied: who goes back to that release takes the
 * morning's sales along. `step` is the first that this release is about to take (migrations.ts).
 */
export async function copyBeforeUpdate(
  database: Database,
  { DATA_DIR, BACKUP_DIR = `${DATA_DIR}-backups` }: Folders,
  step: string,
) {
  if (!database.withoutCheckpoints) return
  const before = `-before-${step}`
  const name = shopDay(new Date()) + before
  console.log(`This release changes how the data is kept. First it is copied to ${join(BACKUP_DIR, name)} …`)
  try {
    const made = await openFolder(BACKUP_DIR)
    // Of an update that ended halfway. That has changed nothing, so the data itself is newer.
    for (const old of made) if (old.endsWith(before)) await remove(BACKUP_DIR, old)
    const last = made.findLast((old) => !old.endsWith(before))
    await database.withoutCheckpoints(() => makeCopy(DATA_DIR, BACKUP_DIR, name, last))
  } catch (error) {
    await clearUp(BACKUP_DIR).catch(() => {})
    throw new StartRefusal(
      `This release changes how the data is kept, and it could not be copied to ${BACKUP_DIR} before: ${tellReason(error)}. Nothing was changed. Make room, name another folder in BACKUP_DIR, or start once with UPDATE_WITHOUT_COPY=yes.`,
    )
  }
}

const tellReason = (error: unknown) =>
  isDiskFull(error)
    ? 'the disk is full'
    : error instanceof ChildLimitExceeded
      ? 'the copying was ended from outside, or took too long'
      : (error as Error).message

/** In a process of its own, so that no till waits for it. */
async function makeCopy(data: string, backups: string, name: string, before: string | undefined) {
  const whole = join(backups, name)
  const places = { data, backups, whole, draft: whole + unfinished, before: before && join(backups, before) }
  const outcome = await runInChildProcess<{ failure?: string }>(
    new URL('database/copy.mjs', import.meta.url),
    // The books may need the same disk.
    { ...places, reserve: 2 * reservedForBooks },
    { megabytes: 512, seconds: 6 * 3600 },
  )
  if (outcome.failure) throw Object.assign(new Error(outcome.failure), outcome)
}

const unfinished = '.unfinished'

/** Answers the names of the whole copies in it, oldest first. */
async function openFolder(folder: string): Promise<string[]> {
  // Never the folders above it: they are those of a disk that is not there.
  await mkdir(folder, { mode: 0o700 }).catch((error) => {
    if (error.code !== 'EEXIST') throw error
  })
  return clearUp(folder)
}

/** What was cut off, while it was made or removed, goes. */
async function clearUp(folder: string): Promise<string[]> {
  const isCopy = /^\d{4}-\d\d-\d\d(-before-\d+)?(\.unfinished)?$/
  const names = (await readdir(folder)).filter((name) => isCopy.test(name)).sort()
  for (const name of names.filter((name) => name.endsWith(unfinished)))
    await rm(join(folder, name), { recursive: true, force: true })
  return names.filter((name) => !name.endsWith(unfinished))
}

/** Its name goes first: half a copy must never look like a whole one. */
async function remove(folder: string, name: string) {
  await rename(join(folder, name), join(folder, name + unfinished))
  await rm(join(folder, name + unfinished), { recursive: true })
}

/** All but the last seven nights, the first of each of the last four months, and the last two from before an update. */
export function listOutdated(copies: string[]): string[] {
  const days = copies.filter((name) => !name.includes('-before-')).sort()
  const updates = copies.filter((name) => name.includes('-before-')).sort()
  const firsts = new Map<string, string>()
  for (const day of days.toReversed()) firsts.set(day.slice(0, 7), day)
  const kept = new Set([...days.slice(-7), ...[...firsts.values()].slice(0, 4), ...updates.slice(-2)])
  return copies.filter((name) => !kept.has(name))
}
