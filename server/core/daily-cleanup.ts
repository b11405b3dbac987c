const minute = 60_000
const day = 24 * 60 * minute

/** Clears up once a day, first half an hour after the start: a PC may be off at night. Answers how to end it. */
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
