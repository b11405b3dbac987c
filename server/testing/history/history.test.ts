import { test } from 'vitest'
import { liveHistory } from './history.ts'
import { proveBranches } from './proofs.ts'

test('whatever two branches do for days, stock, khatas and books agree', { timeout: 600_000 }, async () => {
  await liveHistory({ seed: 1, eachEvening: (day, branches) => proveBranches(branches, '2025-03-01', day) })
})
