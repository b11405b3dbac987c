const minute = 60_000
const day = 24 * 60 * minute

/**
 * Runs a cleanup once a day, first half an hour after the start, because a PC may be off at night. Returns a function that stops
 * it.
 */
export function scheduleDailyCleanup(clearUp: () => Promise<void>): () => void {
  let next = Date.now() + 30 * minute
  const timer = setInterval(async () => {
    if (Date.now() < next) return
    next = Date.now() + day
    await clearUp().catch(console.error)
  }, minute)
  timer.unref()
  return () => clearInterval(timer)
}
