/*
 * Copies the data folder while the server is running, and opens the copy to check it. Runs in a process of its own
 * (`core/backups.ts`), so that no till has to wait.
 *
 * The database changes while its files are copied, so the copied files don't match each other. PostgreSQL's log (`pg_wal`) is
 * copied last. It contains all changes since the last checkpoint. When the copy is opened, PostgreSQL repeats these changes, as
 * after a power cut. A checkpoint would delete the log, so none may be written until the copy is complete.
 */
import { link, mkdir, open, readdir, rename, statfs } from 'node:fs/promises'
import { constants, setPriority } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { PGlite } from '@electric-sql/pglite'
import { NodeFS } from '@electric-sql/pglite/nodefs'
import { input, sendResult } from '../child-process.mjs'

const { data, backups, previousBackup, unfinishedFolder, finishedFolder, reserve } = input
process.once('disconnect', () => process.exit())
setPriority(constants.priority.PRIORITY_LOW)

const chunkBytes = 4 * 1024 * 1024
const buffer = Buffer.allocUnsafe(chunkBytes)

try {
  // Fails if another server is making its backup under the same name.
  await mkdir(unfinishedFolder, { mode: 0o700 })
  // Copy the key first: it tells other servers whose backup this is.
  await copy('secret.key')
  await copyDatabase()
  const rows = await readDatabase()
  // Copy the pictures after the database. Then the copy has every picture to which a copied record refers.
  await copyOtherFiles()
  await flush(unfinishedFolder)
  await rename(unfinishedFolder, finishedFolder)
  await flushFolder(backups)
  sendResult({ rows })
} catch (error) {
  sendResult({ failure: String(error.message ?? error), code: error.code, errno: error.errno })
}

async function copyDatabase() {
  const control = 'database/global/pg_control'
  const isLog = (name) => name.startsWith('database/pg_wal/')
  const files = await listFiles('database')
  await copy(control)
  for (const name of files)
    if (!isLog(name) && name !== control && !name.endsWith('postmaster.pid')) await copy(name)
  for (const name of (await listFiles('database')).filter(isLog)) if (await isUsed(name)) await copy(name)
}

/** Lists the files in a folder of the data, and creates the same folders in the copy. The names have a `/` on Windows, too. */
async function listFiles(folder) {
  const files = []
  for (const entry of await readdir(join(data, folder), { withFileTypes: true })) {
    const name = folder ? `${folder}/${entry.name}` : entry.name
    if (entry.isFile()) files.push(name)
    if (!entry.isDirectory() || join(data, name) === backups || name === 'database.new') continue
    await mkdir(join(unfinishedFolder, name), { recursive: true, mode: 0o700 })
    if (folder || name !== 'database') files.push(...(await listFiles(name)))
  }
  return files
}

/**
 * Whether a log file is in use. PostgreSQL renames old log files to reuse them later. The first page of a file contains its
 * position in the log, which then doesn't match the new name.
 */
async function isUsed(name) {
  const [, log, part] = /\/.{8}([0-9A-F]{8})([0-9A-F]{8})$/.exec(name) ?? []
  if (!log) return false
  const file = await open(join(data, name))
  const { buffer } = await file.read(Buffer.alloc(16))
  await file.close()
  return buffer.readBigUInt64LE(8) === (BigInt(`0x${log}`) << 32n) + BigInt(`0x${part}`) * BigInt(2 ** 24)
}

/** Reads every row of the copy, and returns their number. PostgreSQL checks the checksum of each page that it reads. */
async function readDatabase() {
  const database = await PGlite.create({
    fs: new NodeFS(join(unfinishedFolder, 'database')),
    startParams: [...PGlite.defaultStartParams, '-c', 'wal_recycle=off', '-c', 'shared_buffers=16MB'],
  })
  await database.exec(
    'set enable_indexonlyscan to off; set enable_indexscan to off; set enable_bitmapscan to off',
  )
  const { rows: tables } = await database.query(
    'select relid::regclass::text as name from pg_stat_user_tables',
  )
  let rows = 0
  for (const { name } of tables)
    rows += (await database.query(`select count(*)::int as rows from ${name}`)).rows[0].rows
  await database.close()
  if (!rows) throw new Error('The copy is empty.')
  return rows
}

async function copyOtherFiles() {
  for (const name of await listFiles('')) {
    // A stored picture never changes. Link it to the previous backup, so that all backups together contain it only once.
    const isLinkedToPrevious =
      previousBackup &&
      name.startsWith('files/') &&
      (await createHardLink(join(previousBackup, name), join(unfinishedFolder, name)))
    if (!isLinkedToPrevious) await copy(name)
  }
}

/** Creates a hard link. Returns false if the disk doesn't support them. */
function createHardLink(from, to) {
  return link(from, to).then(
    () => true,
    () => false,
  )
}

async function copy(name) {
  const source = await open(join(data, name)).catch((error) => {
    // Ignore a file that was deleted in the meantime.
    if (error.code !== 'ENOENT') throw error
  })
  if (!source) return
  await mkdir(dirname(join(unfinishedFolder, name)), { recursive: true, mode: 0o700 })
  const target = await open(join(unfinishedFolder, name), 'w', 0o600)
  try {
    for (let length = chunkBytes; length === chunkBytes; ) {
      // Leave some space free: the database may be on the same disk.
      const { bavail, bsize } = await statfs(unfinishedFolder)
      if (bavail * bsize < reserve) throw Object.assign(new Error('No room'), { code: 'ENOSPC' })
      const { bytesRead } = await source.read(buffer, 0, chunkBytes, null)
      length = bytesRead
      await target.write(buffer, 0, length)
      if (length === chunkBytes) await writeWithPauses(() => target.datasync())
    }
  } finally {
    await source.close()
    await target.close()
  }
}

/** Writes to the disk, and then pauses for the same time, so that the tills can use the disk. */
async function writeWithPauses(work) {
  const begun = performance.now()
  await work()
  await wait(performance.now() - begun)
}

/** Flushes a folder with all its files and folders to the disk. */
async function flush(folder) {
  const entries = await readdir(folder, { withFileTypes: true })
  for (const entry of entries) if (entry.isDirectory()) await flush(join(folder, entry.name))
  // Flush 16 files in parallel, because the disk then writes them together.
  const files = entries.filter((entry) => entry.isFile()).map((entry) => join(folder, entry.name))
  while (files.length)
    await writeWithPauses(() => Promise.all(files.splice(-16).map((path) => flushPath(path))))
  await flushFolder(folder)
}

// Does nothing on Windows, which can only flush files that are open for writing.
async function flushFolder(path) {
  if (process.platform !== 'win32') await flushPath(path, 'r')
}

async function flushPath(path, openFlags = 'r+') {
  const file = await open(path, openFlags)
  try {
    await file.sync()
  } finally {
    await file.close()
  }
}
