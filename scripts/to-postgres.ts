/** `npm run to-postgres`: copies all shops from the embedded database to the PostgreSQL server in `DATABASE_URL`. */
import { existsSync } from 'node:fs'
import { join } from 'node:path'
import { sql } from '../server/core/database/database.ts'
import { copyRows } from '../server/core/database/move.ts'
import { openDatabase } from '../server/core/database/open-database.ts'
import { describeFailure, readEnvironment, StartRefusal } from '../server/core/environment.ts'

async function start() {
  const { DATA_DIR, DATABASE_URL } = readEnvironment(process.env)
  if (!DATABASE_URL) throw new StartRefusal('Set DATABASE_URL to the PostgreSQL server that the shops go to.')
  if (!existsSync(join(DATA_DIR, 'database')))
    throw new StartRefusal(`${DATA_DIR} holds no database. Set DATA_DIR to the folder of the shops.`)
  const to = await openDatabase({ DATA_DIR, DATABASE_URL })
  try {
    if (await to.transaction((tx) => tx.find(sql`select from app_user limit 1`)))
      throw new StartRefusal('The database of DATABASE_URL holds shops already. Nothing was changed.')
    const from = await openDatabase({ DATA_DIR })
    try {
      console.log('Copying …')
      const count = await copyRows(from, to)
      console.log(
        `All ${count} rows are copied. From now on start with this DATABASE_URL and the same DATA_DIR, which holds the pictures and secret.key.`,
      )
    } finally {
      await from.close()
    }
  } finally {
    await to.close()
  }
}

start().catch((error) => {
  console.error(describeFailure(error))
  process.exitCode = 1
})
