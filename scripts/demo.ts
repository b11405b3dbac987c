/** `npm run demo`: fills an empty data folder with a shop that has traded for half a year. */
import { rmSync } from 'node:fs'
import { mkdir, readdir, rename, rm } from 'node:fs/promises'
import { join } from 'node:path'
import { buildApp } from '../server/app.ts'
import { type Database, sql } from '../server/core/database/database.ts'
import { lockFolder, unwritableFolderRefusal } from '../server/core/database/folder-lock.ts'
import { openDatabase } from '../server/core/database/open-database.ts'
import { describeStartFailure, readEnvironment, StartRefusal } from '../server/core/environment.ts'
import { fillShop } from './demo/fill-shop.ts'
import { providerPhone } from './demo/staff.ts'

async function fillDataFolder() {
  const environment = readEnvironment(process.env)
  const { DATA_DIR } = environment
  await mkdir(DATA_DIR, { recursive: true, mode: 0o700 }).catch((error) => {
    throw unwritableFolderRefusal(DATA_DIR, error)
  })
  await lockFolder(DATA_DIR)
  await refuseUsedFolder(DATA_DIR)
  const unfinishedFolder = await createUnfinishedFolder(DATA_DIR)
  let database: Database | undefined
  const { staff, credentials } = await fillShop({
    days: 182,
    async openApp() {
      database = await openDatabase({ ...environment, DATA_DIR: unfinishedFolder })
      await refuseUsedDatabase(database)
      // Don't wait until the data is on the disk. If the script is interrupted, it starts again from the beginning anyway.
      await database.transaction((tx) => tx.script('set synchronous_commit to off'))
      // Ignore all settings except the data folder. With a message gateway, the demo would send real messages.
      return buildApp(database, readEnvironment({ DATA_DIR: unfinishedFolder }))
    },
    async onMonth(month) {
      console.log(`Living through ${month} …`)
      // The tables were empty when the database made its query plans. Update its statistics, so that it makes better ones.
      await database?.transaction((tx) => tx.script('analyze'))
    },
  }).finally(() => database?.close())
  for (const name of await readdir(unfinishedFolder))
    await rename(join(unfinishedFolder, name), join(DATA_DIR, name))

  const { owner, manager, salesmen, technician } = staff
  const people = [owner, manager, ...salesmen, technician]
  console.log(`
The demo shop is ready. Open it with npm start and log in as any of them:

${people.map(({ phone, role, name }) => `  ${phone}  ${name}, ${role}`).join('\n')}

  Password ${credentials.password}, PIN ${credentials.pin}

The provider's control room, at /control, opens to ${providerPhone} with the same password.`)
}

const unfinishedName = 'demo.unfinished'

/** Returns a temporary folder for the new shop. The shop is moved to the data folder only when it is complete. */
async function createUnfinishedFolder(folder: string): Promise<string> {
  const unfinishedFolder = join(folder, unfinishedName)
  await rm(unfinishedFolder, { recursive: true, force: true })
  process.once('exit', () => rmSync(unfinishedFolder, { recursive: true, force: true }))
  for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.once(signal, () => process.exit(1))
  return unfinishedFolder
}

async function refuseUsedFolder(DATA_DIR: string) {
  const files = await readdir(DATA_DIR)
  if (files.some((name) => name !== unfinishedName && !name.startsWith('lock-')))
    throw new StartRefusal(
      `${DATA_DIR} holds data already, and the demo shop takes an empty folder. Nothing was changed. Set DATA_DIR to another one, here and for npm start.`,
    )
}

async function refuseUsedDatabase(database: Database) {
  if (await database.transaction((tx) => tx.find(sql`select 1 as used from app_user limit 1`)))
    throw new StartRefusal('The database holds a shop already. Set DATABASE_URL to an empty one.')
}

fillDataFolder().catch((error) => {
  console.error(describeStartFailure(error))
  process.exitCode = 1
})
