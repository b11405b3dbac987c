const minute = 60_000
const day = 24 * 60 * minute

/**
 * Runs a cleanup half an hour after the start, and then once a day. It has no fixed time, because a PC may be off at night.
 * Returns a function that stops the cleanups.
 */
export function scheduleDailyCleanup(clearUp: () => Promise<void>): () => void {
  let nextCleanupAt = Date.now() + 30 * minute
  const timer = setInterval(async () => {
    if (Date.now() < nextCleanupAt) return
    nextCleanupAt = Date.now() + day
    await clearUp().catch(console.error)
  }, minute)
  timer.unref()
  return () => clearInterval(timer)
}
