import { localDate } from '../format/dates.ts'
import { readRecord, writeRecord } from './localStorage.ts'
import { activeShopKey, prefetch } from './queries.ts'
import { queryCache } from './queryCache.ts'

/* Remembers which data each screen reads. At the next visit, the data is requested while the page's scripts are still loading. */

const place = 'veltora.firstReads'
const mostAddresses = 12
/** Replaces today's date in the saved paths, because the next visit may be on another day. */
const today = '{today}'

type FirstReads = Record<string, string[]>

export function prefetchScreen(address: string) {
  for (const path of readRecord<FirstReads>(place)?.[address] ?? [])
    void prefetch(path.replaceAll(today, localDate()))
}

/** Saves which paths the present screen has read, so that `prefetchScreen` can request them at the next visit. */
export function rememberScreenReads(address: string) {
  const paths = queryCache
    .getQueryCache()
    .findAll({ queryKey: [activeShopKey()], type: 'active', stale: false })
    .flatMap(({ queryKey: [, path, ...more], meta }) =>
      typeof path === 'string' && !more.length && !meta?.isTransient && !meta?.nullIfMissing
        ? [path.replaceAll(localDate(), today)]
        : [],
    )
  const { [address]: _, ...others } = readRecord<FirstReads>(place) ?? {}
  const latest = Object.entries(others).slice(0, mostAddresses - 1)
  writeRecord(place, { [address]: paths, ...Object.fromEntries(latest) })
}
