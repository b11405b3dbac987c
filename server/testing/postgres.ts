import { randomUUID } from 'node:crypto'
import pg from 'pg'
import { loadBuiltInCatalogue } from '../catalogue/built-in-catalogue.ts'
import { wrapPool } from '../core/database/database.ts'
import { migrate } from '../core/database/migrations.ts'

/** The embedded database lives on the day that a test has set, by itself. A server's `now()` must be told. */
class PoolOnTheTestsClock extends pg.Pool {
  private ahead = 0

  override async connect() {
    const client = await super.connect()
    const ahead = Math.round(Date.now() - performance.timeOrigin - performance.now())
    // A clock that a test has set goes in small leaps. Followed to the letter, what was saved later would stand before.
    if (Math.abs(ahead - this.ahead) >= 1000) this.ahead = ahead
    // A connection that has broken says so at its next statement.
    await client.query(`set test.ahead = '${this.ahead} ms'`).catch(() => {})
    return client
  }
}

const connect = (server: string, database: string) =>
  new PoolOnTheTestsClock({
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

async function order(server: string, command: string) {
  const admin = new pg.Client(server)
  await admin.connect()
  await admin.query(command).finally(() => admin.end())
}

/** A migrated database on the server, to be copied. */
export async function createTemplateDatabase(server: string) {
  const name = `test_model_${randomUUID().replaceAll('-', '')}`
  await order(server, `create database ${name}`)
  await order(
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
  return { name, remove: () => order(server, `drop database ${name}`) }
}

export async function copyTemplateDatabase(server: string, model: string) {
  const name = `test_${randomUUID().replaceAll('-', '')}`
  await order(server, `create database ${name} template ${model}`)
  const pool = connect(server, name)
  return {
    pool,
    async close() {
      await pool.end()
      await order(server, `drop database ${name} with (force)`)
    },
  }
}
