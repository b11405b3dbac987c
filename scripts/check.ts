/** `npm run check`: the quick checks for daily work, without a browser. */
import { checkSources, reportTotals, runTests } from './check-steps.ts'

await checkSources()
await runTests('rules, server and screens', ['contract', 'server', 'client'])
reportTotals()
