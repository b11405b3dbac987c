import { localDate } from '../format/dates.ts'
import { readRecord, writeRecord } from './localStorage.ts'
import { activeShopKey, prefetch } from './queries.ts'
import { queryCache } from './queryCache.ts'

/* Remembers which data each screen reads, and requests it already while the page's scripts are loading. */

const place = 'veltora.firstReads'
const mostAddresses = 12
/** Replaces today's date in the saved paths. Tomorrow, this placeholder is replaced by tomorrow's date. */
const today = '{today}'

type FirstReads = Record<string, string[]>

export function prefetchScreen(address: string) {
  for (const path of readRecord<FirstReads>(place)?.[address] ?? [])
    void prefetch(path.replaceAll(today, localDate()))
}

/**
 * Saves which paths the present screen has read. Leaves out paths that are read again on every visit anyway, and records that may
 * no longer exist.
 */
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
