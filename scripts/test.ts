/** `npm test`: runs all checks, and installs the programs that they need if this is possible. */
import { availableParallelism } from 'node:os'
import { checkSources, reportTotals, runTests, skipPart } from './check-steps.ts'
import { findOrInstall, withPostgres } from './machine.ts'

const postgres = findOrInstall('postgresql')
const chromium = findOrInstall('chromium')

await checkSources()
await runTests('rules, server and screens', ['contract', 'server', 'client'])

if ('missing' in postgres) skipPart(`Not run on a PostgreSQL server: ${postgres.missing}`)
else {
  await withPostgres(postgres.path, (url) =>
    runTests('the server on a PostgreSQL server', ['server'], { TEST_DATABASE_URL: url }),
  )
}

if ('missing' in chromium) skipPart(`No journeys in a browser: ${chromium.missing}`)
else {
  const headless = findOrInstall('chromium-headless-shell')
  const HEADLESS_CHROMIUM = 'path' in headless ? headless.path : chromium.path
  // Each test needs a server and a browser. With more tests in parallel, all of them would only get slower.
  const VITEST_MAX_WORKERS = String(Math.ceil(availableParallelism() / 2))
  await runTests('journeys in a browser', ['journeys'], {
    CHROMIUM: chromium.path,
    HEADLESS_CHROMIUM,
    VITEST_MAX_WORKERS,
  })
}

reportTotals()
