/** `npm run check`: the quick part of the proof, for every day. */
import { checkSources, reportTotals, runTests } from './check-steps.ts'

await checkSources()
await runTests('rules, server and screens', ['contract', 'server', 'client'])
reportTotals()
