import { afterAll, vi } from 'vitest'
import { testTimeouts } from '../../scripts/test-timeouts.ts'
import { cleanups } from './cleanups.ts'

vi.setConfig(testTimeouts(60))

// Test files that run in the same worker share their loaded modules, which saves half of the time. So reset or close everything
// else before the next file starts.
afterAll(async () => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  const closings = [...cleanups]
  cleanups.clear()
  for (const close of closings) await close()
})
