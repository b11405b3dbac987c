import { readdir, readFile } from 'node:fs/promises'
import { isDiskFull } from '../disk.ts'
import { StartRefusal } from '../environment.ts'
import { type Database, sql, type Transaction } from './database.ts'

const schemaFolder = new URL('../../schema/', import.meta.url)
const migrationsFolder = new URL('../../migrations/', import.meta.url)

/** The last migration of release 1.3.0. Data that lacks it is refused. */
const oldestAcceptedMigration = 224

/**
 * Creates the tables of a new database from the schema, or runs all migrations that older data lacks. This is one transaction: if a
 * step fails, nothing has changed. `beforeChange` runs first if the database has data.
 *
 * `docs/server.md` has the rules for migrations.
 */
export async function migrate(database: Database, beforeChange?: (firstMigration: string) => Promise<void>) {
  const [firstMissingMigration, hasData] = await database.transaction(async (tx) => {
    await waitForOtherServerStarts(tx)
    await tx.script(
      'create table if not exists migration (name text primary key, ran_at timestamptz not null default now())',
    )
    const { missing, isNew } = await listMigrations(tx)
    return [missing[0], !isNew]
  })
  if (!firstMissingMigration) return
  if (hasData) {
    await beforeChange?.(firstMissingMigration.replace(/_.*/, ''))
    console.log('The data is being made ready for this release. With years of trade this takes a while …')
  }
  await database.transaction(async (tx) => {
    await waitForOtherServerStarts(tx)
    const { missing } = await listMigrations(tx)
    for (const name of missing) await runMigration(tx, name)
  })
}

const migrationNumber = (migration: string) => Number.parseInt(migration, 10)

async function listMigrations(tx: Transaction) {
  const files = await listFiles(migrationsFolder)
  const lastNumber = migrationNumber(files.at(-1)!)
  const finishedMigrations = await tx.list<{ name: string }>(sql`select name from migration`)
  // The schema contains the changes of all migrations.
  if (!finishedMigrations.length) return { isNew: true, missing: [`${lastNumber}_schema`] }

  const dataNumber = Math.max(...finishedMigrations.map(({ name }) => migrationNumber(name)))
  if (dataNumber < oldestAcceptedMigration)
    throw new StartRefusal(
      'This data is from a release before 1.3.0: open it once with release 1.3.0, then with this one. Nothing was changed.',
    )
  if (dataNumber > lastNumber)
    throw new StartRefusal(
      `This data was written by a newer Veltora (it knows migration ${dataNumber}). Update this one. Nothing was changed.`,
    )
  return { isNew: false, missing: files.filter((name) => migrationNumber(name) > dataNumber) }
}

const listFiles = async (folder: URL) =>
  (await readdir(folder)).filter((name) => name.endsWith('.sql')).sort()

async function runMigration(tx: Transaction, name: string) {
  const files = name.endsWith('.sql')
    ? [new URL(name, migrationsFolder)]
    : (await listFiles(schemaFolder)).map((file) => new URL(file, schemaFolder))
  try {
    for (const file of files) await tx.script(await readFile(file, 'utf8'))
  } catch (error) {
    if (isDiskFull(error)) throw error
    throw new StartRefusal(
      `The data could not be made ready for this release: ${name} failed (${(error as Error).message}). Nothing was changed: the release before still opens it. Whoever gave you Veltora can mend this.`,
    )
  }
  await tx.run(sql`insert into migration (name) values (${name})`)
}

/** If several servers start at the same time, only one of them runs the migrations. The others wait as long as it takes. */
export async function waitForOtherServerStarts(tx: Transaction) {
  await tx.run(sql`set local lock_timeout = 0`)
  await tx.run(sql`select pg_advisory_xact_lock(4600)`)
  await tx.run(sql`set local lock_timeout to default`)
}
