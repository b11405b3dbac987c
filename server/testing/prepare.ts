import { mkdtemp, rm, writeFile } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import { PGlite } from '@electric-sql/pglite'
import { createPgConfig } from '@electric-sql/pglite/node-postgres'
import pg from 'pg'
import type { TestProject } from 'vitest/node'
import { loadBuiltInCatalogue } from '../catalogue/built-in-catalogue.ts'
import { wrapPool } from '../core/database/database.ts'
import { migrate } from '../core/database/migrations.ts'
import { createTemplateDatabase } from './postgres.ts'

declare module 'vitest' {
  export interface ProvidedContext {
    /** A migrated database to copy: the path of a file, or the name of a database on the PostgreSQL server. */
    freshDatabase: string
  }
}

/** Creates the database once for all test files. Each file starts with a copy of it, which takes a tenth of the time. */
export default async function prepare(project: TestProject) {
  if (process.env.TEST_DATABASE_URL) {
    const template = await createTemplateDatabase(process.env.TEST_DATABASE_URL)
    project.provide('freshDatabase', template.name)
    return template.remove
  }
  const folder = await mkdtemp(join(tmpdir(), 'veltora-test-'))
  const file = join(folder, 'fresh.tar')
  const database = await PGlite.create('memory://', { postgresqlconf: ['shared_buffers=16MB'] })
  const pool = wrapPool(new pg.Pool({ ...(createPgConfig(database) as object), max: 1 }), console.error)
  await migrate(pool)
  await loadBuiltInCatalogue(pool)
  await pool.close()
  await database.exec('checkpoint')
  await writeFile(file, Buffer.from(await (await database.dumpDataDir('none')).arrayBuffer()))
  await database.close()
  project.provide('freshDatabase', file)
  return () => rm(folder, { recursive: true, force: true })
}
