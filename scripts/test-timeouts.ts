import { availableParallelism, loadavg } from 'node:os'

/**
 * How much slower a busy machine is than an idle one. A limit in seconds that does not grow with it fails what is healthy; one
 * that does still ends what hangs.
 */
export const slowness = () => Math.max(1, loadavg()[0]! / availableParallelism())

/** The time of a test and of a hook, as the machine is right now. */
export function testTimeouts(seconds: number) {
  const limit = Math.round(seconds * 1000 * slowness())
  return { testTimeout: limit, hookTimeout: limit }
}
