import pg from 'pg'
import { copyDataBeforeUpdate } from '../backups.ts'
import { type Environment, StartRefusal } from '../environment.ts'
import { type Database, wrapPool } from './database.ts'
import { openEmbeddedDatabase } from './embedded.ts'
import { migrate } from './migrations.ts'

/** Opens the shops' database and runs missing migrations: the embedded database, or the server in DATABASE_URL. */
export async function openDatabase(
  environment: Environment,
  reportError: (error: unknown) => void = console.error,
): Promise<Database> {
  const { pool, ...methods } = environment.DATABASE_URL
    ? await connect(environment.DATABASE_URL)
    : await openEmbeddedDatabase(environment.DATA_DIR)
  const database: Database = { ...wrapPool(pool, reportError), ...methods }
  try {
    await migrate(database, async (firstMigration) => {
      if (!environment.UPDATE_WITHOUT_COPY) await copyDataBeforeUpdate(database, environment, firstMigration)
    })
    return database
  } catch (error) {
    await methods.close()
    throw error
  }
}

async function connect(connectionString: string) {
  const pool = new pg.Pool({
    connectionString,
    max: 20,
    // A request that waits longer than this for a lock or a connection gets an error.
    lock_timeout: 10_000,
    connectionTimeoutMillis: 10_000,
    // A server that hangs keeps its locks. PostgreSQL ends its transaction after this time, so that other servers can continue.
    idle_in_transaction_session_timeout: 15_000,
  })
  await pool.query('select 1').catch((error) => {
    const { host } = new URL(connectionString)
    throw new StartRefusal(`The database at ${host} does not answer: ${error.message}. Check DATABASE_URL.`)
  })
  return { pool, close: () => pool.end() }
}
