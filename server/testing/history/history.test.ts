import { test } from 'vitest'
import { liveHistory } from './history.ts'
import { provePapers } from './papers.ts'
import { proveBranches } from './proofs.ts'

test('whatever two branches do for days, stock, khatas, books and papers agree', {
  timeout: 600_000,
}, async () => {
  const { branches } = await liveHistory({
    seed: 1,
    eachEvening: (day, branches) => proveBranches(branches, '2025-03-01', day),
  })
  for (const branch of branches) await provePapers(branch)
})
