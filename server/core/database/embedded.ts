import { fdatasyncSync } from 'node:fs'
import { access, chmod, mkdir, open, readdir, readFile, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { PGlite } from '@electric-sql/pglite'
import { createPgConfig } from '@electric-sql/pglite/node-postgres'
import { NodeFS } from '@electric-sql/pglite/nodefs'
import pg from 'pg'
import { diskFullAtStart, isDiskFull } from '../disk.ts'
import { StartRefusal } from '../environment.ts'
import { cannotWrite, lockFolder } from './folder-lock.ts'
import { startUpkeep } from './upkeep.ts'

/**
 * PostgreSQL inside this process, its files in `folder`. Shops have power cuts: a commit is answered only when it
 * is on the disk. Why it is set up this way: docs/embedded-database.md.
 */
export async function openEmbedded(folder: string) {
  const files = join(folder, 'database')
  await refuseForeignFiles(files)
  await mkdir(folder, { recursive: true, mode: 0o700 }).catch((error) => {
    throw cannotWrite(folder, error)
  })
  // Two servers in one folder destroy its data, and PostgreSQL does not notice inside this process.
  const unlock = await lockFolder(folder)
  try {
    if (!(await exists(files))) await makeDatabase(files)
    // Password hashes lie in it, and the data folder may be open to every account. Some disks know no accounts.
    await chmod(files, 0o700).catch(() => {})
    const database = await openFiles(files)
    const pool = new pg.Pool({ ...(createPgConfig(database) as object), max: 1 })
    let endUpkeep = startUpkeep(pool)
    return {
      pool,
      async withoutCheckpoints<Result>(work: () => Promise<Result>) {
        await endUpkeep()
        try {
          return await work()
        } finally {
          endUpkeep = startUpkeep(pool)
        }
      },
      async close() {
        void endUpkeep()
        await pool.end()
        await database.close()
        await unlock()
      },
    }
  } catch (error) {
    await unlock()
    throw error
  }
}

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  )

// What this release's PostgreSQL writes into PG_VERSION. Before it grows, docs/embedded-database.md says what that takes.
const postgresVersion = 19

async function refuseForeignFiles(files: string) {
  if (!(await exists(files))) return
  const version = Number(await readFile(join(files, 'PG_VERSION'), 'utf8').catch(() => ''))
  if (version === postgresVersion) return
  if (version > postgresVersion)
    throw new StartRefusal(
      `The data in ${files} was written by a newer Veltora. Update this one. Nothing was changed.`,
    )
  throw new StartRefusal(
    version > 0
      ? `The data in ${files} was written by an older Veltora, in a form that this one doesn't read. Nothing was changed: the older one still opens it. Whoever gave you Veltora can move the data over.`
      : `${files} holds something that is no database of this Veltora. Nothing was changed. Set DATA_DIR to another folder.`,
  )
}

/**
 * Made beside its place, and moved there when it is whole and on the disk: a first start that ends halfway leaves
 * nothing that the next one could take for a database.
 */
async function makeDatabase(files: string) {
  const draft = `${files}.new`
  await rm(draft, { recursive: true, force: true })
  // A minute on a slow disk.
  console.log('Making the database …')
  try {
    const database = await openFiles(draft)
    await database.close()
    await flush(draft)
    await rename(draft, files)
    await flushFolder(join(files, '..'))
  } catch (error) {
    // On a full disk each megabyte counts.
    await rm(draft, { recursive: true, force: true })
    throw error
  }
}

async function flush(folder: string) {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name)
    await (entry.isDirectory() ? flush(path) : flushOne(path))
  }
  await flushFolder(folder)
}

// Windows flushes only what is open for writing, and keeps no folder open for that.
const flushFolder = (path: string) => (process.platform === 'win32' ? Promise.resolve() : flushOne(path, 'r'))

async function flushOne(path: string, how = 'r+') {
  const file = await open(path, how)
  try {
    await file.sync()
  } finally {
    await file.close()
  }
}

async function openFiles(files: string): Promise<PGlite> {
  const disk = new DurableFiles(files)
  const database = await PGlite.create({
    fs: disk,
    startParams: [
      ...PGlite.defaultStartParams.filter((flag) => flag !== '-F'),
      // The only way to the disk that PGlite passes on. With PostgreSQL's own choice no commit ever gets there.
      ...['-c', 'wal_sync_method=fsync'],
      ...['-c', 'max_wal_size=128MB'],
      // It shares a shop's PC with the browser. What does not fit here, the system keeps in its own memory …
      ...['-c', 'shared_buffers=64MB'],
      // … so a jump by an index costs little more than reading on, and a month's report need not read all the years.
      ...['-c', 'random_page_cost=1.1'],
    ],
  }).catch((error) => {
    if (isDiskFull(error)) throw error
    throw new StartRefusal(cannotOpen(files, disk.lastWords || error.message))
  })
  disk.isOpen = true
  // A browser's way to save. For files it does nothing, but queues for that four times a statement.
  database.syncToFs = async () => {}
  return database
}

const cannotOpen = (files: string, reason: string) =>
  /No space left|Quota exceeded/.test(reason)
    ? diskFullAtStart
    : `The database in ${files} can't be opened: ${reason}\nMend that and start again, or put a backup of the folder in its place.`

type PostgresMod = Parameters<NodeFS['init']>[1]
const inputOutputError = 29

// PGlite starts PostgreSQL without fsync, and its Node file system ignores fsync even when it is on.
class DurableFiles extends NodeFS {
  isOpen = false
  lastWords = ''

  override async init(database: PGlite, options: PostgresMod) {
    const ready = await super.init(database, options)
    const passFsyncOn = (postgres: PostgresMod) => {
      const files = (postgres as unknown as { NODEFS: { stream_ops: object } }).NODEFS
      Object.assign(files.stream_ops, { fsync: ({ nfd }: { nfd: number }) => toDisk(nfd) })
    }
    Object.assign(ready.emscriptenOpts, {
      preRun: [ready.emscriptenOpts.preRun ?? [], passFsyncOn].flat(),
      printErr: (line: string) => {
        this.lastWords = /(?:PANIC|FATAL): +(.*)/.exec(line)?.[1] ?? this.lastWords
      },
      onAbort: () => this.giveUp(),
    })
    return ready
  }

  /**
   * PostgreSQL stops at once when it can't keep its promise: the disk is full, or fails. PGlite would go on and
   * hang at the next query, so the whole server ends here; what it had answered is saved.
   */
  private giveUp() {
    console.error(
      this.isOpen
        ? `The database stopped: ${this.lastWords}\nEverything that was answered is saved. Look after the disk, then start again.`
        : cannotOpen(this.rootDir, this.lastWords),
    )
    process.exit(1)
  }
}

// A thrown error would be lost on its way through PGlite, and the commit answered as saved.
function toDisk(file: number): number {
  try {
    fdatasyncSync(file)
    return 0
  } catch (error) {
    // Windows keeps no folder open for writing, and needs no flush of it.
    return process.platform === 'win32' && (error as NodeJS.ErrnoException).code === 'EPERM'
      ? 0
      : inputOutputError
  }
}
