import { randomUUID } from 'node:crypto'
import pg from 'pg'
import { loadBuiltInCatalogue } from '../catalogue/built-in-catalogue.ts'
import { wrapPool } from '../core/database/database.ts'
import { migrate } from '../core/database/migrations.ts'

/** Makes `now()` on a PostgreSQL server return the time that a test has set. The embedded database does this automatically. */
class TestClockPool extends pg.Pool {
  private clockOffset = 0

  override async connect() {
    const client = await super.connect()
    const latestOffset = Math.round(Date.now() - performance.timeOrigin - performance.now())
    // Correct the database's clock only if it is at least a second off. Smaller corrections could give a later row an earlier
    // timestamp.
    if (Math.abs(latestOffset - this.clockOffset) >= 1000) this.clockOffset = latestOffset
    // Ignore an error here: a broken connection reports it again at its next statement.
    await client.query(`set test.ahead = '${this.clockOffset} ms'`).catch(() => {})
    return client
  }
}

const createPool = (serverUrl: string, database: string) =>
  new TestClockPool({
    connectionString: databaseUrl(serverUrl, database),
    max: 8,
    options: '-c search_path=test,public,pg_catalog -c test.ahead=0',
    lock_timeout: 10_000,
  })

function databaseUrl(serverUrl: string, database: string) {
  const url = new URL(serverUrl)
  url.pathname = database
  return url.href
}

async function runCommand(serverUrl: string, command: string) {
  const admin = new pg.Client(serverUrl)
  await admin.connect()
  await admin.query(command).finally(() => admin.end())
}

/** Creates a migrated database on the server. Each test file gets a copy of it. */
export async function createTemplateDatabase(serverUrl: string) {
  const name = `test_model_${randomUUID().replaceAll('-', '')}`
  await runCommand(serverUrl, `create database ${name}`)
  await runCommand(
    databaseUrl(serverUrl, name),
    `create schema test;
    create function test.now() returns timestamptz language sql stable
    return pg_catalog.now() + current_setting('test.ahead')::interval`,
  )
  const pool = createPool(serverUrl, name)
  const database = wrapPool(pool, console.error)
  await migrate(database)
  await loadBuiltInCatalogue(database)
  await pool.end()
  return { name, remove: () => runCommand(serverUrl, `drop database ${name}`) }
}

export async function copyTemplateDatabase(serverUrl: string, template: string) {
  const name = `test_${randomUUID().replaceAll('-', '')}`
  await runCommand(serverUrl, `create database ${name} template ${template}`)
  const pool = createPool(serverUrl, name)
  return {
    pool,
    async close() {
      await pool.end()
      await runCommand(serverUrl, `drop database ${name} with (force)`)
    },
  }
}
