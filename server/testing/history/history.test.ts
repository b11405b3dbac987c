/*
 * Runs one seeded history, checking both branches from 1 March up to each simulated day, and their
 * papers once at the end.
 */
import { test } from 'vitest'
import { checkBranches } from './branch-checks.ts'
import { simulateHistory } from './history.ts'
import { checkPapers } from './papers.ts'

test('after random days in two branches, their stock, khatas, books and papers agree', {
  timeout: 600_000,
}, async () => {
  const { branches } = await simulateHistory({
    seed: 1,
    eachEvening: (day, branches) => checkBranches(branches, '2025-03-01', day),
  })
  for (const branch of branches) await checkPapers(branch)
})
