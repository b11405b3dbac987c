/** `npm run to-postgres`: copies all shops from the embedded database to the PostgreSQL server in `DATABASE_URL`. */
import { existsSync } from 'node:fs'
import { rename } from 'node:fs/promises'
import { join } from 'node:path'
import { copyRows } from '../server/core/database/copy-rows.ts'
import { sql } from '../server/core/database/database.ts'
import { movedDatabaseName } from '../server/core/database/embedded.ts'
import { openDatabase } from '../server/core/database/open-database.ts'
import { describeStartFailure, readEnvironment, StartRefusal } from '../server/core/environment.ts'

async function copyShops() {
  const environment = readEnvironment(process.env)
  const { DATA_DIR, DATABASE_URL } = environment
  if (!DATABASE_URL) throw new StartRefusal('Set DATABASE_URL to the PostgreSQL server that the shops go to.')
  if (!existsSync(join(DATA_DIR, 'database')))
    throw new StartRefusal(`${DATA_DIR} holds no database. Set DATA_DIR to the folder of the shops.`)
  if (existsSync(join(DATA_DIR, movedDatabaseName)))
    throw new StartRefusal(
      `${join(DATA_DIR, movedDatabaseName)} is there from an earlier move. Rename it, then run this again. Nothing was changed.`,
    )
  const target = await openDatabase(environment)
  try {
    if (await target.transaction((tx) => tx.find(sql`select from app_user limit 1`)))
      throw new StartRefusal('The database of DATABASE_URL holds shops already. Nothing was changed.')
    const source = await openDatabase({ ...environment, DATABASE_URL: undefined })
    let count: number
    try {
      console.log('Copying …')
      count = await copyRows(source, target)
    } finally {
      await source.close()
    }
    // Otherwise a start without DATABASE_URL would open the old database, and the tills would sell from it.
    await rename(join(DATA_DIR, 'database'), join(DATA_DIR, movedDatabaseName))
    console.log(
      `All ${count} rows are copied. From now on start with this DATABASE_URL and the same DATA_DIR, which holds the pictures and secret.key.`,
    )
  } finally {
    await target.close()
  }
}

copyShops().catch((error) => {
  console.error(describeStartFailure(error))
  process.exitCode = 1
})
