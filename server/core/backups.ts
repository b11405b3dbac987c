import { existsSync } from 'node:fs'
import { mkdir, readdir, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { addDays, type Day, shopDay } from '../../contract/days.ts'
import { ChildLimitExceeded, runInChildProcess } from './child-process.ts'
import { type Database, sql } from './database/database.ts'
import { isDiskFull } from './disk.ts'
import { type Environment, StartRefusal } from './environment.ts'
import { reservedDiskBytes } from './machine.ts'

/*
 * Copies the data folder every night, into a folder named after the day. To restore a backup, put it in the place of the data
 * folder.
 *
 * All this is only for the embedded database: a PostgreSQL server has its own backup tools.
 */

type Folders = Pick<Environment, 'DATA_DIR' | 'BACKUP_DIR'>

const minute = 60_000
/** The time of the backup: 4 in the morning, when nobody sells. */
const backupTimeOfDay = 4 * 60 * minute

/**
 * Checks every ten minutes whether tonight's backup is due, and waits an hour after a failed one. If the PC was off at night, the
 * backup is made soon after the next start.
 */
export function startBackups(database: Database, environment: Environment): () => void {
  const stopController = new AbortController()
  // Count minutes instead of comparing timestamps. If the PC's clock was ahead for a while, the next backup would otherwise be
  // far in the future.
  let minutesToNextCheck = 10
  let isRunning = false
  setInterval(async () => {
    if (isRunning || --minutesToNextCheck > 0) return
    isRunning = true
    const hasBackup = await backUp(database, environment, stopController.signal)
    minutesToNextCheck = hasBackup ? 10 : 60
    isRunning = false
  }, minute).unref()
  return () => stopController.abort()
}

/** Makes tonight's backup, unless it exists already. Returns false if that fails. The owner then sees a notice. */
export async function backUp(
  database: Database,
  folders: Folders,
  stopSignal?: AbortSignal,
): Promise<boolean> {
  // Only the embedded database needs these backups: a PostgreSQL server has its own backup tools.
  if (!database.withoutCheckpoints) return true
  const { BACKUP_DIR } = folders
  const day = shopDay(new Date(Date.now() - backupTimeOfDay))
  try {
    let existingBackups = await prepareFolderAndListBackups(folders)
    if (!existingBackups.includes(day)) {
      existingBackups = await renameLaterBackups(folders, existingBackups, day)
      await database.withoutCheckpoints(() => copyDataFolder(folders, day, existingBackups.at(-1)))
      // Never remove the new backup itself: if the clock is wrong, it can look like the oldest one.
      for (const backup of listOutdatedBackups([...existingBackups, day]))
        if (backup !== day) await deleteBackup(BACKUP_DIR, backup)
    }
    await database.transaction((tx) => tx.run(sql`delete from missing_backup`))
    return true
  } catch (error) {
    // Ctrl-C also interrupts the copying. That is no error: the backup is made after the next start.
    if (stopSignal?.aborted) return false
    console.error(
      `There is no backup of ${day} in ${BACKUP_DIR}: ${describeBackupError(error)}. The one before is untouched.`,
    )
    await deleteUnfinishedAndListBackups(folders).catch(() => {})
    await database
      .transaction((tx) =>
        tx.run(sql`insert into missing_backup (day) values (${day}) on conflict do nothing`),
      )
      .catch(console.error)
    return false
  }
}

/**
 * Copies the data before a new release changes it. The shop can then return to the old release without losing this morning's
 * sales.
 *
 * `firstMigration`: the first migration that will run (`migrations.ts`).
 */
export async function copyDataBeforeUpdate(database: Database, folders: Folders, firstMigration: string) {
  // Only the embedded database needs this copy: a PostgreSQL server has its own backup tools.
  if (!database.withoutCheckpoints) return
  const { BACKUP_DIR } = folders
  const updateSuffix = `-before-${firstMigration}`
  const name = shopDay(new Date()) + updateSuffix
  console.log(`This release changes how the data is kept. First it is copied to ${join(BACKUP_DIR, name)} …`)
  try {
    const existingBackups = await prepareFolderAndListBackups(folders)
    // If this update has failed before, it has left a copy. Replace that copy, because it is older than the data.
    for (const backup of existingBackups)
      if (backup.endsWith(updateSuffix)) await deleteBackup(BACKUP_DIR, backup)
    const latestBackup = existingBackups.findLast((backup) => !backup.endsWith(updateSuffix))
    await database.withoutCheckpoints(() => copyDataFolder(folders, name, latestBackup))
  } catch (error) {
    await deleteUnfinishedAndListBackups(folders).catch(() => {})
    throw new StartRefusal(
      `This release changes how the data is kept, and it could not be copied to ${BACKUP_DIR} before: ${describeBackupError(error)}. Nothing was changed. Make room, name another folder in BACKUP_DIR, or start once with UPDATE_WITHOUT_COPY=yes.`,
    )
  }
}

const describeBackupError = (error: unknown) =>
  isDiskFull(error)
    ? 'the disk is full'
    : error instanceof ChildLimitExceeded
      ? 'the copying was ended from outside, or took too long'
      : (error as Error).message

/** Copies the folder in a child process, so that no till has to wait. */
async function copyDataFolder(
  { DATA_DIR, BACKUP_DIR }: Folders,
  backupName: string,
  previousBackup: string | undefined,
) {
  const finishedFolder = join(BACKUP_DIR, backupName)
  if (existsSync(finishedFolder))
    throw new Error(
      `${backupName} belongs to another server or program. Set BACKUP_DIR to a folder that nothing else uses`,
    )
  const paths = {
    data: DATA_DIR,
    backups: BACKUP_DIR,
    finishedFolder,
    unfinishedFolder: finishedFolder + unfinishedSuffix,
    previousBackup: previousBackup && join(BACKUP_DIR, previousBackup),
  }
  const outcome = await runInChildProcess<{ failure?: string }>(
    new URL('database/copy.mjs', import.meta.url),
    // Leave some space free, because the database may be on the same disk.
    { ...paths, reserve: 2 * reservedDiskBytes },
    { megabytes: 512, seconds: 6 * 3600 },
  )
  if (outcome.failure) throw Object.assign(new Error(outcome.failure), outcome)
}

const unfinishedSuffix = '.unfinished'
const isCopyBeforeUpdate = (name: string) => name.includes('-before-')

/** Creates the backup folder if necessary, and returns the names of its complete backups, oldest first. */
async function prepareFolderAndListBackups(folders: Folders): Promise<string[]> {
  // If the parent folder is missing, the backup disk isn't connected. Then fail, instead of creating the folder on another disk.
  await mkdir(folders.BACKUP_DIR, { mode: 0o700 }).catch((error) => {
    if (error.code !== 'EEXIST') throw error
  })
  return deleteUnfinishedAndListBackups(folders)
}

const backupNamePattern = /^\d{4}-\d\d-\d\d(-before-\d+)?(\.unfinished)?$/

/**
 * Deletes backups that were interrupted while they were made or removed. Returns the names of the others, oldest first.
 *
 * Ignores the folders of other servers and programs: a backup contains the `secret.key` of its data, and each data folder has its
 * own.
 */
async function deleteUnfinishedAndListBackups({ DATA_DIR, BACKUP_DIR }: Folders): Promise<string[]> {
  const readKey = (folder: string) => readFile(join(folder, 'secret.key'), 'hex').catch(() => undefined)
  const ownKey = await readKey(DATA_DIR)
  const backups: string[] = []
  for (const name of (await readdir(BACKUP_DIR)).filter((name) => backupNamePattern.test(name)).sort()) {
    const key = await readKey(join(BACKUP_DIR, name))
    const isUnfinished = name.endsWith(unfinishedSuffix)
    if (!isUnfinished && key === ownKey) backups.push(name)
    // A half-deleted backup may have lost its key already.
    if (isUnfinished && (!key || key === ownKey))
      await rm(join(BACKUP_DIR, name), { recursive: true, force: true })
  }
  return backups
}

/**
 * Renames backups whose day is later than tonight: they were made while the clock was ahead. Each gets the last free day before
 * tonight. Otherwise it would outlive newer backups, and a later night would seem to have its backup already. If all backups are
 * later, the clock is behind now, and none is renamed.
 */
async function renameLaterBackups(folders: Folders, backups: string[], day: Day): Promise<string[]> {
  const { BACKUP_DIR } = folders
  const isClockBehind = backups.every((name) => name > day)
  const laterBackups = backups.filter((name) => name > day && !isCopyBeforeUpdate(name))
  let freeDay = day
  for (const name of isClockBehind ? [] : laterBackups.reverse()) {
    do freeDay = addDays(freeDay, -1)
    while (existsSync(join(BACKUP_DIR, freeDay)))
    await rename(join(BACKUP_DIR, name), join(BACKUP_DIR, freeDay))
  }
  return deleteUnfinishedAndListBackups(folders)
}

/** Rename the folder before deleting it, so that a half-deleted backup never looks complete. */
async function deleteBackup(folder: string, name: string) {
  await rename(join(folder, name), join(folder, name + unfinishedSuffix))
  await rm(join(folder, name + unfinishedSuffix), { recursive: true })
}

/**
 * Returns the backups to delete. It keeps the last seven nights, the first night of each of the last four months, and the last
 * two copies from before an update.
 */
export function listOutdatedBackups(backups: string[]): string[] {
  const nightlyBackups = backups.filter((name) => !isCopyBeforeUpdate(name)).sort()
  const copiesBeforeUpdates = backups.filter(isCopyBeforeUpdate).sort()
  const firstBackupByMonth = new Map<string, string>()
  for (const day of nightlyBackups.toReversed()) firstBackupByMonth.set(day.slice(0, 7), day)
  const backupsToKeep = new Set([
    ...nightlyBackups.slice(-7),
    ...[...firstBackupByMonth.values()].slice(0, 4),
    ...copiesBeforeUpdates.slice(-2),
  ])
  return backups.filter((name) => !backupsToKeep.has(name))
}
