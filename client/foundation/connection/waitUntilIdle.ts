import { isOnline } from './online.ts'
import { queryCache } from './queryCache.ts'

export const sleep = (ms: number) => new Promise((later) => setTimeout(later, ms))

/** The screen in use has all that it asked for, and somebody looks at it. */
export async function waitUntilIdle() {
  const isBusy = () => queryCache.isFetching() || queryCache.isMutating() || !isOnline() || document.hidden
  do await sleep(200)
  while (isBusy())
}
