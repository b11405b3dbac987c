import { Refusal } from './refusal.ts'

/**
 * Limits how many exports run at the same time, because each has all its rows in memory. The businesses take turns, and each runs
 * only one export at a time.
 */
export function createQueue({ places = 3, longest = 100 } = {}) {
  const working = new Set<string>()
  // The waiting exports of each business, in the order in which the businesses get their turn.
  const waiting = new Map<string, (() => void)[]>()

  function callNext() {
    for (const [business, line] of waiting) {
      if (working.size >= places) return
      if (working.has(business)) continue
      working.add(business)
      line.shift()?.()
      if (!line.length) waiting.delete(business)
    }
  }

  return async function inTurn<Result>(business: string, work: () => Promise<Result>): Promise<Result> {
    const line = waiting.get(business) ?? []
    if (line.length >= longest) throw new Refusal('too_many_requests')
    await new Promise<void>((start) => {
      line.push(start)
      waiting.set(business, line)
      callNext()
    })
    try {
      return await work()
    } finally {
      working.delete(business)
      const rest = waiting.get(business)
      if (rest && waiting.delete(business)) waiting.set(business, rest)
      callNext()
    }
  }
}
