import { setTimeout as wait } from 'node:timers/promises'
import { beforeEach, expect, test, vi } from 'vitest'
import { testApp } from '../../testing/shop.ts'
import { type Database, sql } from './database.ts'
import { migrate } from './migrations.ts'

let said: string[]
beforeEach(() => {
  said = []
  vi.spyOn(console, 'log').mockImplementation((line) => void said.push(line))
})

/** The data as a release left it that did not know these steps. */
async function openOlder(...steps: string[]) {
  const { database } = await testApp()
  await database.transaction((tx) => tx.run(sql`delete from migration where name = any(${steps})`))
  return database
}
/** One that can run again. */
const step = '053_newest_units.sql'
const hasRun = (database: Database) =>
  database.transaction((tx) => tx.find(sql`select from migration where name = ${step}`))

// Nobody else works with the embedded database.
const besideOthers = test.runIf(process.env.TEST_DATABASE_URL)

besideOthers.each([
  { who: 'a till that turns to what the update holds already', seconds: 0.5, isTold: false },
  { who: 'a dump, which takes longer than any till waits', seconds: 8, isTold: true },
])('an update waits for $who', async ({ seconds, isTold }) => {
  const database = await openOlder(step)
  const work = database.transaction(async (tx) => {
    await tx.run(sql`select from device`)
    await wait(seconds * 1000)
    await tx.run(sql`select from sign_in_token`)
  })
  await wait(200)
  await Promise.all([migrate(database), work])
  expect(await hasRun(database)).toBeTruthy()
  expect(said.some((line) => line.includes('This start waits until it has ended'))).toBe(isTold)
})

besideOthers('whoever waits for an update begins anew after it: he would find tables empty', async () => {
  const database = await openOlder(step)
  const till = database.transaction(async (tx) => {
    await tx.run(sql`select from device`)
    await wait(1000)
  })
  await wait(200)
  const updated = migrate(database)
  await wait(200)
  let tries = 0
  await database.snapshot((tx) => {
    tries++
    return tx.run(sql`select from sign_in_token`)
  })
  expect(tries).toBe(2)
  await Promise.all([till, updated])
})

test('an update of which one step fails changes nothing', async () => {
  const database = await openOlder(step, '130_item_prices_before.sql')
  await expect(migrate(database)).rejects.toThrow('130_item_prices_before.sql failed')
  expect(await hasRun(database)).toBeUndefined()
})
