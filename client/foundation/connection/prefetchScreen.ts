import { localDate } from '../format/dates.ts'
import { readRecord, writeRecord } from './localStorage.ts'
import { activeShopKey, prefetch } from './queries.ts'
import { queryCache } from './queryCache.ts'

/*
 * Remembers what each screen reads. When a page opens, it requests the same data while its scripts are still loading. Otherwise
 * the connection of a slow phone would be idle until the screen is drawn.
 */

const place = 'veltora.firstReads'
const mostAddresses = 12
/** Replaces today's date in the stored paths, so that tomorrow they request tomorrow's data. */
const today = '{today}'

type FirstReads = Record<string, string[]>

export function prefetchScreen(address: string) {
  for (const path of readRecord<FirstReads>(place)?.[address] ?? [])
    void prefetch(path.replaceAll(today, localDate()))
}

/**
 * Saves what the present screen has read. Leaves out reads that are always fresh, because they would be requested twice, and
 * records that may be missing, because the prefetched error would reach the screen.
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
