import { Refusal } from './refusal.ts'

/**
 * Limits how many exports run at the same time, because each has all its rows in memory. The businesses take turns, and each runs
 * only one export at a time.
 */
export function createExportQueue({ maxRunning = 3, maxWaiting = 100 } = {}) {
  const runningBusinesses = new Set<string>()
  // The waiting exports of each business, in the order in which the businesses get their turn.
  const waitingByBusiness = new Map<string, (() => void)[]>()

  function startNext() {
    for (const [business, queue] of waitingByBusiness) {
      if (runningBusinesses.size >= maxRunning) return
      if (runningBusinesses.has(business)) continue
      runningBusinesses.add(business)
      queue.shift()?.()
      if (!queue.length) waitingByBusiness.delete(business)
    }
  }

  return async function runInTurn<Result>(business: string, work: () => Promise<Result>): Promise<Result> {
    const queue = waitingByBusiness.get(business) ?? []
    if (queue.length >= maxWaiting) throw new Refusal('too_many_requests')
    await new Promise<void>((start) => {
      queue.push(start)
      waitingByBusiness.set(business, queue)
      startNext()
    })
    try {
      return await work()
    } finally {
      runningBusinesses.delete(business)
      // Move the business to the end of the queue, so that the other businesses get their turn first.
      const remaining = waitingByBusiness.get(business)
      if (remaining && waitingByBusiness.delete(business)) waitingByBusiness.set(business, remaining)
      startNext()
    }
  }
}
