import { Refusal } from './refusal.ts'

/**
 * Exports hold all their rows in memory, so only a few are made at a time and the others wait before they read anything.
 * A business has one place at most and then goes to the back: sixty exports of one keep no other waiting.
 */
export function createQueue({ places = 3, longest = 100 } = {}) {
  const working = new Set<string>()
  // In the order in which the businesses have their turns.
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
