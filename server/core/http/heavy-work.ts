import { Refusal } from './refusal.ts'

/**
 * Exports hold all their rows in memory, so only a few are made at a time and the others wait before they read anything.
 * A shop has one place at most and then goes to the back: sixty exports of one shop keep no other shop waiting.
 */
export function openQueue({ places = 3, longest = 100 } = {}) {
  const working = new Set<string>()
  // In the order in which the shops have their turns.
  const waiting = new Map<string, (() => void)[]>()

  function callNext() {
    for (const [shop, line] of waiting) {
      if (working.size >= places) return
      if (working.has(shop)) continue
      working.add(shop)
      line.shift()?.()
      if (!line.length) waiting.delete(shop)
    }
  }

  return async function inTurn<Result>(shop: string, work: () => Promise<Result>): Promise<Result> {
    const line = waiting.get(shop) ?? []
    if (line.length >= longest) throw new Refusal('too_many_requests')
    await new Promise<void>((start) => {
      line.push(start)
      waiting.set(shop, line)
      callNext()
    })
    try {
      return await work()
    } finally {
      working.delete(shop)
      const rest = waiting.get(shop)
      if (rest && waiting.delete(shop)) waiting.set(shop, rest)
      callNext()
    }
  }
}
