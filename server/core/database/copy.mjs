/*
 * Copies the data folder of a server that goes on selling, and opens the copy to prove it. Runs by itself (core/backups.ts):
 * no till waits for it.
 *
 * The database's files are read at different moments, and a page may be torn in two. Its log of changes, read last, holds
 * all that was changed since the last checkpoint, torn pages whole: opening the copy, as after a power cut, brings it to the
 * moment at which the copying ended. So until then nobody may write a checkpoint, which clears that log away.
 */
import { link, mkdir, open, readdir, rename, statfs } from 'node:fs/promises'
import { constants, setPriority } from 'node:os'
import { dirname, join } from 'node:path'
import { setTimeout as wait } from 'node:timers/promises'
import { PGlite } from '@electric-sql/pglite'
import { NodeFS } from '@electric-sql/pglite/nodefs'
import { answer, given } from '../child-process.mjs'

const { data, backups, before, draft, finishedFolder, reserve } = given
process.once('disconnect', () => process.exit())
setPriority(constants.priority.PRIORITY_LOW)

const stretch = 4 * 1024 * 1024
const buffer = Buffer.allocUnsafe(stretch)

try {
  await copyDatabase()
  const rows = await readDatabase()
  // Only now: each picture that the copied records name is there.
  await copyOthers()
  await flush(draft)
  await rename(draft, finishedFolder)
  await flushFolder(backups)
  answer({ rows })
} catch (error) {
  answer({ failure: String(error.message ?? error), code: error.code, errno: error.errno })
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

/** Below a folder of the data, also making its folders. Names with `/` on every system. */
async function listFiles(folder) {
  const files = []
  for (const entry of await readdir(join(data, folder), { withFileTypes: true })) {
    const name = folder ? `${folder}/${entry.name}` : entry.name
    if (entry.isFile()) files.push(name)
    if (!entry.isDirectory() || join(data, name) === backups || name === 'database.new') continue
    await mkdir(join(draft, name), { recursive: true, mode: 0o700 })
    if (folder || name !== 'database') files.push(...(await listFiles(name)))
  }
  return files
}

/** PostgreSQL keeps old log files of 16 MB under the names of coming ones. Each tells on its first page which it is. */
async function isUsed(name) {
  const [, log, part] = /\/.{8}([0-9A-F]{8})([0-9A-F]{8})$/.exec(name) ?? []
  if (!log) return false
  const file = await open(join(data, name))
  const { buffer } = await file.read(Buffer.alloc(16))
  await file.close()
  return buffer.readBigUInt64LE(8) === (BigInt(`0x${log}`) << 32n) + BigInt(`0x${part}`) * BigInt(2 ** 24)
}

/** Every row, from pages that each carry a checksum. */
async function readDatabase() {
  const database = await PGlite.create({
    fs: new NodeFS(join(draft, 'database')),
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

async function copyOthers() {
  for (const name of await listFiles('')) {
    // A stored picture never changes: years of them take their room once.
    const isKept =
      before && name.startsWith('files/') && (await isLinked(join(before, name), join(draft, name)))
    if (!isKept) await copy(name)
  }
}

/** Not every disk knows links. */
function isLinked(from, to) {
  return link(from, to).then(
    () => true,
    () => false,
  )
}

async function copy(name) {
  const source = await open(join(data, name)).catch((error) => {
    // Removed meanwhile.
    if (error.code !== 'ENOENT') throw error
  })
  if (!source) return
  await mkdir(dirname(join(draft, name)), { recursive: true, mode: 0o700 })
  const target = await open(join(draft, name), 'w', 0o600)
  try {
    for (let length = stretch; length === stretch; ) {
      // The shop's books may need the same disk.
      const { bavail, bsize } = await statfs(draft)
      if (bavail * bsize < reserve) throw Object.assign(new Error('No room'), { code: 'ENOSPC' })
      const { bytesRead } = await source.read(buffer, 0, stretch, null)
      length = bytesRead
      await target.write(buffer, 0, length)
      if (length === stretch) await gently(() => target.datasync())
    }
  } finally {
    await source.close()
    await target.close()
  }
}

/** The tills wait for the same disk: after each turn it is theirs for as long. */
async function gently(work) {
  const begun = performance.now()
  await work()
  await wait(performance.now() - begun)
}

async function flush(folder) {
  const entries = await readdir(folder, { withFileTypes: true })
  for (const entry of entries) if (entry.isDirectory()) await flush(join(folder, entry.name))
  // The disk writes what is asked for together in one go.
  const files = entries.filter((entry) => entry.isFile()).map((entry) => join(folder, entry.name))
  while (files.length) await gently(() => Promise.all(files.splice(-16).map((path) => flushOne(path))))
  await flushFolder(folder)
}

// Windows flushes only what is open for writing, and keeps no folder open for that.
async function flushFolder(path) {
  if (process.platform !== 'win32') await flushOne(path, 'r')
}

async function flushOne(path, how = 'r+') {
  const file = await open(path, how)
  try {
    await file.sync()
  } finally {
    await file.close()
  }
}
