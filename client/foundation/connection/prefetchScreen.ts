import { localDate } from '../format/dates.ts'
import { readFromLocalStorage, writeToLocalStorage } from './localStorage.ts'
import { activeShopKey, prefetch } from './queries.ts'
import { queryCache } from './queryCache.ts'

/* Remembers which data each screen reads. At the next visit, the data is requested while the page's scripts are still loading. */

const storageKey = 'veltora.firstReads'
const maxScreens = 12
/** Replaces today's date in the saved paths, because the next visit may be on another day. */
const todayPlaceholder = '{today}'

type ReadsByScreen = Record<string, string[]>

export function prefetchScreen(screenPath: string) {
  for (const path of readFromLocalStorage<ReadsByScreen>(storageKey)?.[screenPath] ?? [])
    void prefetch(path.replaceAll(todayPlaceholder, localDate()))
}

/** Saves which paths the present screen has read, so that `prefetchScreen` can request them at the next visit. */
export function rememberScreenReads(screenPath: string) {
  const paths = queryCache
    .getQueryCache()
    .findAll({ queryKey: [activeShopKey()], type: 'active', stale: false })
    .flatMap(({ queryKey: [, path, ...otherKeys], meta }) =>
      typeof path === 'string' && !otherKeys.length && !meta?.isTransient && !meta?.nullIfMissing
        ? [path.replaceAll(localDate(), todayPlaceholder)]
        : [],
    )
  const { [screenPath]: _, ...otherScreens } = readFromLocalStorage<ReadsByScreen>(storageKey) ?? {}
  const latestScreens = Object.entries(otherScreens).slice(0, maxScreens - 1)
  writeToLocalStorage(storageKey, { [screenPath]: paths, ...Object.fromEntries(latestScreens) })
}
