import { randomUUID } from 'node:crypto'
import pg from 'pg'
import { loadBuiltInCatalogue } from '../catalogue/built-in-catalogue.ts'
import { wrapPool } from '../core/database/database.ts'
import { migrate } from '../core/database/migrations.ts'

/** Makes `now()` on a PostgreSQL server return the time that a test has set. The embedded database does this automatically. */
class TestClockPool extends pg.Pool {
  private ahead = 0

  override async connect() {
    const client = await super.connect()
    const ahead = Math.round(Date.now() - performance.timeOrigin - performance.now())
    // Correct the database's clock only if it is at least a second off. Smaller corrections could give a later row an earlier
    // timestamp.
    if (Math.abs(ahead - this.ahead) >= 1000) this.ahead = ahead
    // Ignore an error here: a broken connection reports it again at its next statement.
    await client.query(`set test.ahead = '${this.ahead} ms'`).catch(() => {})
    return client
  }
}

const connect = (server: string, database: string) =>
  new TestClockPool({
    connectionString: addressOf(server, database),
    max: 8,
    options: '-c search_path=test,public,pg_catalog -c test.ahead=0',
    lock_timeout: 10_000,
  })

function addressOf(server: string, database: string) {
  const address = new URL(server)
  address.pathname = database
  return address.href
}

async function runCommand(server: string, command: string) {
  const admin = new pg.Client(server)
  await admin.connect()
  await admin.query(command).finally(() => admin.end())
}

/** Creates a migrated database on the server. Each test file gets a copy of it. */
export async function createTemplateDatabase(server: string) {
  const name = `test_model_${randomUUID().replaceAll('-', '')}`
  await runCommand(server, `create database ${name}`)
  await runCommand(
    addressOf(server, name),
    `create schema test;
    create function test.now() returns timestamptz language sql stable
    return pg_catalog.now() + current_setting('test.ahead')::interval`,
  )
  const pool = connect(server, name)
  const database = wrapPool(pool, console.error)
  await migrate(database)
  await loadBuiltInCatalogue(database)
  await pool.end()
  return { name, remove: () => runCommand(server, `drop database ${name}`) }
}

export async function copyTemplateDatabase(server: string, model: string) {
  const name = `test_${randomUUID().replaceAll('-', '')}`
  await runCommand(server, `create database ${name} template ${model}`)
  const pool = connect(server, name)
  return {
    pool,
    async close() {
      await pool.end()
      await runCommand(server, `drop database ${name} with (force)`)
    },
  }
}
