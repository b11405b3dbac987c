import { afterAll, vi } from 'vitest'
import { testTimeouts } from '../../scripts/test-timeouts.ts'
import { cleanups } from './cleanups.ts'

vi.setConfig(testTimeouts(60))

// The files of a worker share their modules, which takes half of the time. Nothing else may go on to the next one.
afterAll(async () => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  const closings = [...cleanups]
  cleanups.clear()
  for (const close of closings) await close()
})
