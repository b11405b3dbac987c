import { fdatasyncSync } from 'node:fs'
import { mkdir, readdir, readFile } from 'node:fs/promises'
import { join } from 'node:path'
import { PGlite } from '@electric-sql/pglite'
import { createPgConfig } from '@electric-sql/pglite/node-postgres'
import { NodeFS } from '@electric-sql/pglite/nodefs'
import pg from 'pg'
import { lockFolder } from './folder-lock.ts'
import { StartRefusal } from './settings.ts'

/**
 * PostgreSQL inside this process, its files in `folder`. Shops have power cuts: a commit is answered only when it
 * is on the disk.
 */
export async function openEmbedded(folder: string): Promise<{ pool: pg.Pool; close: () => Promise<void> }> {
  const files = join(folder, 'database')
  await mkdir(files, { recursive: true, mode: 0o700 }).catch((error: NodeJS.ErrnoException) => {
    throw new StartRefusal(
      `The data folder ${folder} can't be written (${error.code}). Set DATA_DIR to another one.`,
    )
  })
  // Two servers in one folder destroy its data, and PostgreSQL does not notice inside this process.
  const unlock = await lockFolder(folder)
  try {
    await refuseForeignFolder(files)
    const database = await PGlite.create({
      fs: new DurableFS(files),
      startParams: PGlite.defaultStartParams.filter((flag) => flag !== '-F'),
    }).catch((error) => {
      throw new StartRefusal(
        `The database in ${files} can't be opened: ${error.message}\nNothing was changed. Put a backup of the folder in its place, or set DATA_DIR to another one.`,
      )
    })
    const pool = new pg.Pool({ ...(createPgConfig(database) as object), max: 1 })
    return {
      pool,
      async close() {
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

type PostgresMod = Parameters<NodeFS['init']>[1]

// PGlite starts PostgreSQL without fsync, and its Node file system ignores fsync even when it is on.
class DurableFS extends NodeFS {
  override async init(database: PGlite, options: PostgresMod) {
    const ready = await super.init(database, options)
    const syncToDisk = (postgres: PostgresMod) => {
      const files = (postgres as unknown as { NODEFS: { stream_ops: object } }).NODEFS
      Object.assign(files.stream_ops, {
        fsync(stream: { nfd: number }) {
          fdatasyncSync(stream.nfd)
          return 0
        },
      })
    }
    ready.emscriptenOpts.preRun = [...[ready.emscriptenOpts.preRun ?? []].flat(), syncToDisk]
    return ready
  }
}

// The version that this release's PostgreSQL writes into PG_VERSION.
const postgresVersion = 19

async function refuseForeignFolder(files: string) {
  const names = await readdir(files)
  if (names.length === 0) return
  const version = await readFile(join(files, 'PG_VERSION'), 'utf8').catch(() => '')
  if (Number(version) === postgresVersion) return
  throw new StartRefusal(
    Number(version) > postgresVersion
      ? `The data in ${files} was written by a newer Veltora. Update this one. Nothing was changed.`
      : `${files} holds something that is no database of this Veltora. Nothing was changed. Set DATA_DIR to another folder.`,
  )
}
