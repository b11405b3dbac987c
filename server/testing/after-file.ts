import { afterAll, vi } from 'vitest'
import { leftOpen } from './left-open.ts'

// The files of a worker share their modules, which takes half of the time. Nothing else may go on to the next one.
afterAll(async () => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  const closings = [...leftOpen]
  leftOpen.clear()
  for (const close of closings) await close()
})
