/** `npm run check`: the quick part of the proof, for every day. */
import { checkSources, close, runTests } from './proof.ts'

await checkSources()
await runTests('rules, server and screens', ['contract', 'server', 'client'])
close()
