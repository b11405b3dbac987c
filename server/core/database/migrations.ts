import { readdir, readFile } from 'node:fs/promises'
import { setTimeout as wait } from 'node:timers/promises'
import { isDiskFull } from '../disk.ts'
import { StartRefusal } from '../environment.ts'
import { type Database, sql, type Transaction } from './database.ts'

const schemaFolder = new URL('../../schema/', import.meta.url)
const migrationsFolder = new URL('../../migrations/', import.meta.url)

/**
 * The last migration whose changes the schema already contains. A new database is created from the schema, and then runs only the
 * later migrations.
 */
const lastMigrationInSchema = 228

/** The last migration of release 1.3.0. Data that lacks it is refused. */
const oldestAcceptedMigration = 224

/**
 * Creates the tables of a new database from the schema, and runs all missing migrations. This is one transaction: if a step fails,
 * nothing has changed. `beforeChange` runs first if the database has data.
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
  const runMigrations = async (tx: Transaction) => {
    await waitForOtherServerStarts(tx)
    const { missing } = await listMigrations(tx)
    if (!missing.length) return
    await lockTables(tx)
    for (const name of missing) await runMigration(tx, name)
    if (hasData) await disconnectOtherServers(tx)
  }
  for (;;) {
    try {
      return await database.transaction(runMigrations)
    } catch (error) {
      if (!isLockFailure(error as Failure)) throw error
      await waitForTransactions(database)
    }
  }
}

/** The first step of a new database. */
const schemaCreationStep = `${lastMigrationInSchema}_schema`

const migrationNumber = (migration: string) => Number.parseInt(migration, 10)

async function listMigrations(tx: Transaction) {
  const files = await listFiles(migrationsFolder)
  const listLaterThan = (number: number) => files.filter((name) => migrationNumber(name) > number)
  const finishedMigrations = await tx.list<{ name: string }>(sql`select name from migration`)
  if (!finishedMigrations.length)
    return { isNew: true, missing: [schemaCreationStep, ...listLaterThan(lastMigrationInSchema)] }

  const latestNumber = Math.max(...finishedMigrations.map(({ name }) => migrationNumber(name)))
  if (latestNumber < oldestAcceptedMigration)
    throw new StartRefusal(
      'This data is from a release before 1.3.0: open it once with release 1.3.0, then with this one. Nothing was changed.',
    )
  if (latestNumber > Math.max(lastMigrationInSchema, ...files.map(migrationNumber)))
    throw new StartRefusal(
      `This data was written by a newer Veltora (it knows migration ${latestNumber}). Update this one. Nothing was changed.`,
    )
  return { isNew: false, missing: listLaterThan(latestNumber) }
}

const listFiles = async (folder: URL) =>
  (await readdir(folder)).filter((name) => name.endsWith('.sql')).sort()

async function runMigration(tx: Transaction, name: string) {
  const files =
    name === schemaCreationStep
      ? (await listFiles(schemaFolder)).map((file) => new URL(file, schemaFolder))
      : [new URL(name, migrationsFolder)]
  try {
    for (const file of files) await tx.script(await readFile(file, 'utf8'))
  } catch (error) {
    if (isDiskFull(error) || isLockFailure(error as Failure)) throw error
    throw new StartRefusal(
      `The data could not be made ready for this release: ${name} failed (${(error as Error).message}). Nothing was changed: the release before still opens it. Whoever gave you Veltora can mend this.`,
    )
  }
  await tx.run(sql`insert into migration (name) values (${name})`)
}

/** The application's own tables. */
const ownTablesSql = sql`pg_class where relkind = 'r' and relnamespace = current_schema()::regnamespace`

/**
 * Locks all tables before the first change, so that a migration and a till can never wait for each other.
 *
 * Every request reads `sign_in_token` first. This table is locked before the others, so that no new request starts.
 *
 * Gives up after five seconds. The caller then waits for long transactions, and tries again.
 */
async function lockTables(tx: Transaction) {
  const tables = await tx.list<{ name: string }>(
    sql`select oid::regclass::text as name from ${ownTablesSql} order by relname <> 'sign_in_token', relname`,
  )
  await tx.script(`
    set local lock_timeout = 5000;
    lock table ${tables.map(({ name }) => name).join()} in access exclusive mode;
    set local lock_timeout to default`)
}

type Failure = Error & { code?: string }

/** Whether the error is a lock timeout or a deadlock. */
const isLockFailure = ({ code }: Failure) => code === '55P03' || code === '40P01'

/**
 * Waits until the transactions that are now using the tables have ended. This can take minutes, for example if somebody is making
 * a dump of the database.
 */
async function waitForTransactions(database: Database) {
  const listTransactions = () =>
    database.transaction((tx) =>
      tx.list<{ work: string; pid: number; program: string }>(sql`
        select distinct virtualtransaction as work, pid, application_name as program
        from pg_locks join pg_stat_activity using (pid)
        where granted and relation in (select oid from ${ownTablesSql}) and database = datid and pid <> pg_backend_pid()`),
    )
  let remainingTransactions = await listTransactions()
  for (let checks = 1; remainingTransactions.length; checks++) {
    const { program, pid } = remainingTransactions[0]!
    if (checks === 5)
      console.log(
        `${program || 'A long request of another server'} (process ${pid} of the database) works with the shops' data. This start waits until it has ended; the shops go on selling.`,
      )
    await wait(500)
    const runningTransactionIds = new Set((await listTransactions()).map(({ work }) => work))
    remainingTransactions = remainingTransactions.filter(({ work }) => runningTransactionIds.has(work))
  }
}

/**
 * Ends the connections of other servers that wait for a locked table. Their transactions began before the migration, and could
 * see the changed tables as empty. These servers then connect again and retry.
 */
async function disconnectOtherServers(tx: Transaction) {
  await tx.run(sql`
    select pg_terminate_backend(pid) from pg_stat_activity
    where datname = current_database() and usename = current_user and pid <> pg_backend_pid()
      and pid not in (select pid from pg_locks where locktype = 'advisory' and not granted)`)
}

/** If several servers start at the same time, only one of them runs the migrations. The others wait as long as it takes. */
export async function waitForOtherServerStarts(tx: Transaction) {
  await tx.run(sql`set local lock_timeout = 0`)
  await tx.run(sql`select pg_advisory_xact_lock(4600)`)
  await tx.run(sql`set local lock_timeout to default`)
}
