/** `npm run demo`: an empty data folder becomes a shop with half a year behind it, to look around in. */
import { readdir } from 'node:fs/promises'
import { buildApp } from '../server/app.ts'
import { type Database, sql } from '../server/core/database/database.ts'
import { openDatabase } from '../server/core/database/open-database.ts'
import { type Environment, readEnvironment, StartRefusal, tellFailure } from '../server/core/environment.ts'
import { fillShop } from './demo/fill-shop.ts'
import { providerPhone } from './demo/staff.ts'

async function start() {
  const environment = readEnvironment(process.env)
  await refuseUsedFolder(environment)
  let database: Database | undefined
  try {
    const { staff, secrets } = await fillShop({
      days: 182,
      async openApp() {
        database = await openDatabase(environment)
        await refuseUsedDatabase(database)
        // Should it end halfway, it begins anew anyway: no entry needs to wait for the disk.
        await database.transaction((tx) => tx.script('set synchronous_commit to off'))
        // Of the settings only the place of the data counts: a message gateway must not write to the people of the demo.
        return buildApp(database, readEnvironment({ DATA_DIR: environment.DATA_DIR }))
      },
      async onMonth(month) {
        console.log(`Living through ${month} …`)
        // Plans that were made for empty tables get slow as they fill.
        await database?.transaction((tx) => tx.script('analyze'))
      },
    })
    const { owner, manager, salesmen, technician } = staff
    const people = [owner, manager, ...salesmen, technician]
    console.log(`
The demo shop is ready. Open it with npm start and log in as any of them:

${people.map(({ phone, role, name }) => `  ${phone}  ${name}, ${role}`).join('\n')}

  Password ${secrets.password}, PIN ${secrets.pin}

The provider's control room, at /control, opens to ${providerPhone} with the same password.`)
  } finally {
    await database?.close()
  }
}

async function refuseUsedFolder({ DATA_DIR }: Environment) {
  const files = await readdir(DATA_DIR).catch(() => [])
  if (files.length)
    throw new StartRefusal(
      `${DATA_DIR} holds data already, and the demo shop takes an empty folder. Nothing was changed. Set DATA_DIR to another one, here and for npm start.`,
    )
}

async function refuseUsedDatabase(database: Database) {
  if (await database.transaction((tx) => tx.find(sql`select 1 as used from app_user limit 1`)))
    throw new StartRefusal('The database holds a shop already. Set DATABASE_URL to an empty one.')
}

start().catch((error) => {
  console.error(tellFailure(error))
  process.exitCode = 1
})
