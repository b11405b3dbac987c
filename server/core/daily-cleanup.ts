const minute = 60_000

/**
 * Runs a cleanup half an hour after the start, and then once a day. It has no fixed time, because a PC may be off at night.
 * Returns a function that stops the cleanups.
 */
export function scheduleDailyCleanup(cleanUp: () => Promise<void>): () => void {
  const run = () => cleanUp().catch(console.error)
  const timers = [setTimeout(run, 30 * minute), setInterval(run, 24 * 60 * minute)]
  for (const timer of timers) timer.unref()
  return () => timers.forEach(clearTimeout)
}
