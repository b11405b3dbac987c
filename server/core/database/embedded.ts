import { fdatasyncSync } from 'node:fs'
import { access, chmod, mkdir, open, readdir, readFile, rename, rm } from 'node:fs/promises'
import { dirname, join } from 'node:path'
import { PGlite } from '@electric-sql/pglite'
import { createPgConfig } from '@electric-sql/pglite/node-postgres'
import { NodeFS } from '@electric-sql/pglite/nodefs'
import pg from 'pg'
import { diskFullAtStartMessage, isDiskFull } from '../disk.ts'
import { StartRefusal } from '../environment.ts'
import { lockFolder, unwritableFolderRefusal } from './folder-lock.ts'
import { startUpkeep } from './upkeep.ts'

/**
 * Opens the database inside this process, with its files in `folder`. A commit is confirmed only when it is on the disk, because
 * shops have power cuts. `docs/embedded-database.md` explains the settings.
 */
export async function openEmbeddedDatabase(folder: string) {
  const databasePath = join(folder, 'database')
  await refuseUnreadableData(databasePath)
  await mkdir(folder, { recursive: true, mode: 0o700 }).catch((error) => {
    throw unwritableFolderRefusal(folder, error)
  })
  // Lock the folder: two servers in one folder would destroy its data, and the embedded PostgreSQL doesn't notice.
  const unlockFolder = await lockFolder(folder)
  try {
    if (!(await exists(databasePath))) await createDatabaseFiles(databasePath)
    // Let only this user read the files, because they contain password hashes. Ignore disks without file permissions.
    await chmod(databasePath, 0o700).catch(() => {})
    const database = await openPglite(databasePath)
    const pool = new pg.Pool({ ...(createPgConfig(database) as object), max: 1 })
    let stopUpkeep = startUpkeep(pool)
    return {
      pool,
      async withoutCheckpoints<Result>(work: () => Promise<Result>) {
        await stopUpkeep()
        try {
          return await work()
        } finally {
          stopUpkeep = startUpkeep(pool)
        }
      },
      async close() {
        void stopUpkeep()
        await pool.end()
        await database.close()
        await unlockFolder()
      },
    }
  } catch (error) {
    await unlockFolder()
    throw error
  }
}

const exists = (path: string) =>
  access(path).then(
    () => true,
    () => false,
  )

// The PostgreSQL version of this release, as in its file PG_VERSION. Before you raise it, read `docs/embedded-database.md`.
const postgresVersion = 19

/** The name that the database gets when its shops have moved to a PostgreSQL server. */
export const movedDatabaseName = 'database-before-postgres'

async function refuseUnreadableData(databasePath: string) {
  if (!(await exists(databasePath))) {
    const movedDatabasePath = join(dirname(databasePath), movedDatabaseName)
    if (await exists(movedDatabasePath))
      throw new StartRefusal(
        `These shops have moved to a PostgreSQL server: set DATABASE_URL. Nothing was changed. To open them as they were before the move, rename ${movedDatabasePath} to database.`,
      )
    return
  }
  const version = Number(await readFile(join(databasePath, 'PG_VERSION'), 'utf8').catch(() => ''))
  if (version === postgresVersion) return
  if (version > postgresVersion)
    throw new StartRefusal(
      `The data in ${databasePath} was written by a newer Veltora. Update this one. Nothing was changed.`,
    )
  throw new StartRefusal(
    version > 0
      ? `The data in ${databasePath} was written by an older Veltora, in a form that this one doesn't read. Nothing was changed: the older one still opens it. Whoever gave you Veltora can move the data over.`
      : `${databasePath} holds something that is no database of this Veltora. Nothing was changed. Set DATA_DIR to another folder.`,
  )
}

/**
 * Creates the database in a temporary folder, and moves it to its place when it is complete. So an interrupted start leaves no
 * half-made database.
 */
async function createDatabaseFiles(databasePath: string) {
  const temporaryPath = `${databasePath}.new`
  await rm(temporaryPath, { recursive: true, force: true })
  // Tell the user what happens, because this can take a minute on a slow disk.
  console.log('Making the database …')
  try {
    const database = await openPglite(temporaryPath)
    await database.close()
    await flushRecursively(temporaryPath)
    await rename(temporaryPath, databasePath)
    await flushFolder(join(databasePath, '..'))
  } catch (error) {
    // Delete the incomplete files, because the disk may be full.
    await rm(temporaryPath, { recursive: true, force: true })
    throw error
  }
}

async function flushRecursively(folder: string) {
  for (const entry of await readdir(folder, { withFileTypes: true })) {
    const path = join(folder, entry.name)
    await (entry.isDirectory() ? flushRecursively(path) : flushPath(path))
  }
  await flushFolder(folder)
}

// Flushes a folder to the disk. Does nothing on Windows, which can only flush files that are open for writing.
const flushFolder = (path: string) =>
  process.platform === 'win32' ? Promise.resolve() : flushPath(path, 'r')

async function flushPath(path: string, openFlags = 'r+') {
  const file = await open(path, openFlags)
  try {
    await file.sync()
  } finally {
    await file.close()
  }
}

async function openPglite(databasePath: string): Promise<PGlite> {
  const fileSystem = new DurableFiles(databasePath)
  const database = await PGlite.create({
    fs: fileSystem,
    startParams: [
      // Remove `-F`, which would switch fsync off.
      ...PGlite.defaultStartParams.filter((flag) => flag !== '-F'),
      // Use fsync: PGlite ignores all other sync methods, so commits would never reach the disk.
      ...['-c', 'wal_sync_method=fsync'],
      ...['-c', 'max_wal_size=128MB'],
      // Use little memory, because the shop's PC also runs the browser. The operating system caches the rest of the files.
      ...['-c', 'shared_buffers=64MB'],
      // An index lookup costs hardly more than a sequential read. If PostgreSQL doesn't know that, a month's report reads the
      // rows of all years.
      ...['-c', 'random_page_cost=1.1'],
    ],
  }).catch((error) => {
    if (isDiskFull(error)) throw error
    throw new StartRefusal(describeOpenFailure(databasePath, fileSystem.fatalError || error.message))
  })
  fileSystem.isOpen = true
  // PGlite calls this function four times per statement, but needs it only in browsers.
  database.syncToFs = async () => {}
  return database
}

const describeOpenFailure = (databasePath: string, reason: string) =>
  /No space left|Quota exceeded/.test(reason)
    ? diskFullAtStartMessage
    : `The database in ${databasePath} can't be opened: ${reason}\nMend that and start again, or put a backup of the folder in its place.`

type PostgresMod = Parameters<NodeFS['init']>[1]
const inputOutputError = 29

// Writes the database to the disk when PostgreSQL asks for it (fsync). PGlite's own file system ignores these requests.
class DurableFiles extends NodeFS {
  isOpen = false
  fatalError = ''

  override async init(database: PGlite, options: PostgresMod) {
    const initializedOptions = await super.init(database, options)
    const enableFsync = (postgres: PostgresMod) => {
      const fileSystem = (postgres as unknown as { NODEFS: { stream_ops: object } }).NODEFS
      Object.assign(fileSystem.stream_ops, { fsync: ({ nfd }: { nfd: number }) => flushToDisk(nfd) })
    }
    Object.assign(initializedOptions.emscriptenOpts, {
      preRun: [initializedOptions.emscriptenOpts.preRun ?? [], enableFsync].flat(),
      printErr: (line: string) => {
        this.fatalError = /(?:PANIC|FATAL): +(.*)/.exec(line)?.[1] ?? this.fatalError
      },
      onAbort: () => this.endServer(),
    })
    return initializedOptions
  }

  /**
   * Ends the server when PostgreSQL gives up because the disk is full or broken. PGlite would continue, and hang at the next
   * query.
   */
  private endServer() {
    console.error(
      this.isOpen
        ? `The database stopped: ${this.fatalError}\nEverything that was answered is saved. Look after the disk, then start again.`
        : describeOpenFailure(this.rootDir, this.fatalError),
    )
    process.exit(1)
  }
}

// Writes a file to the disk. Returns an error number instead of throwing: PGlite ignores exceptions, and would confirm a commit
// that isn't saved.
function flushToDisk(fileDescriptor: number): number {
  try {
    fdatasyncSync(fileDescriptor)
    return 0
  } catch (error) {
    // On Windows, folders can't be flushed and needn't be, so this isn't an error there.
    return process.platform === 'win32' && (error as NodeJS.ErrnoException).code === 'EPERM'
      ? 0
      : inputOutputError
  }
}
