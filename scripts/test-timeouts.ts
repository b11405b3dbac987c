import { availableParallelism, loadavg } from 'node:os'

/** How much slower the machine is now than when it is idle. Time limits are multiplied by this number. */
export const slowdownFactor = () => Math.max(1, loadavg()[0]! / availableParallelism())

export function testTimeouts(seconds: number) {
  const limit = Math.round(seconds * 1000 * slowdownFactor())
  return { testTimeout: limit, hookTimeout: limit }
}
