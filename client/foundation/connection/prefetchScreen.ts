import { localDate } from '../format/dates.ts'
import { readRecord, writeRecord } from './localStorage.ts'
import { activeShopKey, prefetch } from './queries.ts'
import { queryCache } from './queryCache.ts'

/*
 * What a screen reads it tells only when it is drawn. On a slow phone the line would stand idle until then, so a page that opens
 * asks beside its scripts for what the same address showed the last time.
 */

const place = 'veltora.firstReads'
const mostAddresses = 12
/** A screen of today asks for another day tomorrow. */
const today = '{today}'

type FirstReads = Record<string, string[]>

export function prefetchScreen(address: string) {
  for (const path of readRecord<FirstReads>(place)?.[address] ?? [])
    void prefetch(path.replaceAll(today, localDate()))
}

/**
 * Once the screen stands. What it reads anew each time is left out: it would be asked twice. So is a record that need not
 * exist: without it the screen would be given an error.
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
