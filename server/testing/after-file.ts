import { afterAll, vi } from 'vitest'
import { limits } from '../../scripts/patience.ts'
import { leftOpen } from './left-open.ts'

vi.setConfig(limits(60))

// The files of a worker share their modules, which takes half of the time. Nothing else may go on to the next one.
afterAll(async () => {
  vi.useRealTimers()
  vi.restoreAllMocks()
  vi.unstubAllEnvs()
  const closings = [...leftOpen]
  leftOpen.clear()
  for (const close of closings) await close()
})
