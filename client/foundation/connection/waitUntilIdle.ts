import { isOnline } from './online.ts'
import { queryCache } from './queryCache.ts'

export const sleep = (ms: number) => new Promise((resolve) => setTimeout(resolve, ms))

/** Resolves when the present screen has loaded everything, and the page is visible. */
export async function waitUntilIdle() {
  const isBusy = () => queryCache.isFetching() || queryCache.isMutating() || !isOnline() || document.hidden
  do await sleep(200)
  while (isBusy())
}
