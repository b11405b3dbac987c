import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PGlite } from '@electric-sql/pglite'
import { createPgConfig } from '@electric-sql/pglite/node-postgres'
import pg from 'pg'
import type { TestProject } from 'vitest/node'
import { loadBuiltInCatalogue } from '../catalogue/built-in-catalogue.ts'
import { openPool } from '../core/database/database.ts'
import { migrate } from '../core/database/migrations.ts'

declare module 'vitest' {
  export interface ProvidedContext {
    /** A file that holds a fresh, migrated database. */
    freshDatabase: string
  }
}

/** Makes the embedded database once for all test files: each starts from a copy in a tenth of the time. */
export default async function prepare(project: TestProject) {
  const folder = await mkdtemp(join(tmpdir(), 'veltora-test-'))
  const file = join(folder, 'fresh.tar')
  if (!process.env.TEST_DATABASE_URL) {
    const database = await PGlite.create('memory://')
    const pool = openPool(new pg.Pool({ ...(createPgConfig(database) as object), max: 1 }), console.error)
    await migrate(pool)
    await loadBuiltInCatalogue(pool)
    await pool.close()
    await writeFile(file, Buffer.from(await (await database.dumpDataDir('none')).arrayBuffer()))
    await database.close()
  }
  project.provide('freshDatabase', file)
  return () => rm(folder, { recursive: true, force: true })
}
