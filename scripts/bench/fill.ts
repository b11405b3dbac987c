import { addDays, shopDay } from '../../contract/days.ts'
import type { BooksChecks } from '../../contract/reports/checks.ts'
import { buildApp } from '../../server/app.ts'
import { wrapPool } from '../../server/core/database/database.ts'
import { openEmbeddedDatabase } from '../../server/core/database/embedded.ts'
import { migrate } from '../../server/core/database/migrations.ts'
import { readEnvironment } from '../../server/core/environment.ts'
import { fakeClock } from '../demo/clock.ts'
import { timestampAtHour } from '../demo/days.ts'
import { createDemoShop, signIn } from '../demo/staff.ts'
import { repeatStretch, savePermanentIds } from './repeat.ts'
import { password } from './shop.ts'
import { prepareTrade, stretchDays } from './trade.ts'

/**
 * Fills a folder with a shop that has traded for some years. Only two weeks and today are simulated with requests. SQL copies the
 * two weeks until the years are full.
 *
 * This script runs in a process of its own, because it changes the clock.
 */
const [folder, count] = process.argv.slice(2)
const stretchCount = Number(count)
const now = new Date()
const firstDay = addDays(shopDay(now), -stretchCount * stretchDays)
const clock = fakeClock(timestampAtHour(firstDay, 9))

const environment = readEnvironment({ DATA_DIR: folder })
const { pool, close } = await openEmbeddedDatabase(environment.DATA_DIR)
const database = wrapPool(pool, console.error)
await pool.query('set synchronous_commit to off')
await migrate(database)
const app = await buildApp(database, environment)
const staff = await createDemoShop(app, { password, pin: '4719' })
const trade = await prepareTrade(staff)

await database.transaction(savePermanentIds)
await trade.simulateStretch(firstDay, clock.goTo)
await database.transaction((tx) => repeatStretch(tx, stretchDays, stretchCount - 1))
// A running server would have done this maintenance already.
await pool.query('vacuum analyze')

clock.restore()
for (const colleague of [staff.owner, staff.manager, ...staff.salesmen, staff.technician])
  Object.assign(colleague, await signIn(app, '/auth/login', { phone: colleague.phone, password }))
await trade.simulateToday()
await pool.query('analyze device, repair_job, installment_plan')

const { ok, checks } = await staff.owner.get<BooksChecks>('/shop-audit/reconcile?preset=all_time')
if (!ok)
  throw new Error(`The filled shop's books are wrong: ${JSON.stringify(checks.filter((check) => !check.ok))}`)
await app.close()
await close()
