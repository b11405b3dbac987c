import {
  type DehydratedState,
  dehydrate,
  hydrate,
  type InvalidateQueryFilters,
  onlineManager,
  type Query,
  QueryClient,
} from '@tanstack/react-query'
import { readRecord, removeRecord, savedAnswersKey, writeSavedAnswers } from './localStorage.ts'
import { isOnline, useOnline } from './online.ts'
import { ApiError, rawRequest } from './requests.ts'
import { useSession } from './session.ts'

/** The server has understood and refused: a deleted record, say. Waiting changes nothing. */
const isRefused = (error: unknown) => error instanceof ApiError && error.status >= 400 && error.status < 500

const day = 24 * 60 * 60_000

/** The server's answers that this page holds. */
export const queryCache = new QueryClient({
  defaultOptions: {
    queries: {
      staleTime: 30_000,
      gcTime: day,
      // Who has waited that long decides himself.
      retry: (tries, error) => tries < 1 && !(error instanceof ApiError && error.code === 'standstill'),
      retryDelay: (_, error) => (isRefused(error) ? 0 : 1_000),
    },
    // A write is always tried; without a connection it fails at once and can wait in the outbox.
    mutations: { networkMode: 'always' },
  },
})

/**
 * Reads what the page holds once more. An answer that is still on its way may be older than what was saved since, and would pass for
 * a new one. Where there is none yet, or its screen was left, it isn't asked for anew before it has come.
 */
export async function refetchQueries(filters: InvalidateQueryFilters = {}, cache = queryCache) {
  const coming = cache
    .getQueryCache()
    .findAll({ ...filters, fetchStatus: 'fetching' })
    .filter((query) => query.state.data === undefined || !query.isActive())
    .map((query) => {
      const { queryKey } = query
      const again = query.fetch().then(
        () => cache.invalidateQueries({ queryKey, exact: true }),
        () => {},
      )
      // For what nobody sees, nobody waits.
      return query.isActive() && again
    })
  await Promise.all([cache.invalidateQueries(filters), ...coming])
}

// Reads wait while the shop server can't be reached, so something has to ask whether it is back. The browser's own word
// is not enough: when the shop's router dies, a server on this very machine still answers.
onlineManager.setEventListener((follow) => {
  let asking: ReturnType<typeof setInterval> | undefined
  const ask = () =>
    void rawRequest('GET', '/api/v1/me', undefined, false, { timeout: 10_000 }).catch(() => {})
  const heed = (online: boolean) => {
    follow(online)
    clearInterval(asking)
    if (online) return
    asking = setInterval(ask, 10_000)
    ask()
  }
  heed(isOnline())
  const leave = useOnline.subscribe(heed)
  return () => {
    leave()
    clearInterval(asking)
  }
})

/** The address of this very file, which each release names anew: another one's answers may lack what its screens read. */
const release = import.meta.url

interface Saved {
  buster: 'v1'
  release: string
  at: number
  userId: string
  queries: DehydratedState['queries']
}

const userId = () => useSession.getState().me?.user.id

/** The copy of the answers on this device, so that a reloaded page opens with figures instead of empty. */
export const cachePersister = {
  /** Puts the copy into the cache. Every answer counts as old: it is shown at once and read again. */
  restore() {
    const saved = readRecord<Saved>(savedAnswersKey)
    const isOurs = saved?.buster === 'v1' && saved.release === release && saved.userId === userId()
    if (!isOurs || Date.now() - saved.at > day) return removeRecord(savedAnswersKey)
    hydrate(queryCache, { queries: saved.queries, mutations: [] })
    void queryCache.invalidateQueries({ refetchType: 'none' })
  },

  save() {
    const user = userId()
    if (!user) return
    const { queries } = dehydrate(queryCache, {
      shouldDehydrateQuery: (query) => query.state.status === 'success' && !isPassing(query),
      shouldDehydrateMutation: () => false,
    })
    const kept = worthKeeping(queries)
    const saved: Saved = { buster: 'v1', release, at: Date.now(), userId: user, queries: kept }
    writeSavedAnswers(saved)
  },
}

/**
 * The lists without which no sale, purchase, payment or expense can be entered while there is no internet. `offlineLists.ts` sees
 * to it that they are there.
 */
export const neededOffline = [
  'shops/current',
  'parties',
  'expenses/categories',
  'catalogue/brands',
  'catalogue/models',
  'catalogue/storages',
  'catalogue/colours',
  'devices',
  'devices/options',
  'accessories',
  'accessories/options',
  'accessories/categories',
].map((address) => `/api/v1/${address}`)
const isNeededOffline = (path: unknown) => neededOffline.includes(String(path).split('?')[0]!)

/** Of an answer in signs, counted once. */
function sizeOf({ data }: { data?: unknown }): number {
  const count = () => JSON.stringify(data ?? null).length
  if (typeof data !== 'object' || data === null) return count()
  const size = sizes.get(data) ?? count()
  sizes.set(data, size)
  return size
}
const sizes = new WeakMap<object, number>()

/** In signs. A browser gives about five million, and a cheap phone stutters when it has to write them all. */
const roomForTheRest = 1_000_000

/** What the counter needs, this shop's first; then as many other answers as there is room for. The small before the large. */
function worthKeeping(queries: Saved['queries']): Saved['queries'] {
  const { activeShopId } = useSession.getState()
  const ranked = queries.map((query) => {
    const [shop, path] = query.queryKey
    const isNeeded = isNeededOffline(path)
    const rank = (isNeeded ? 0 : 2) + (shop === activeShopId ? 0 : 1)
    return { query, isNeeded, rank, size: sizeOf(query.state) }
  })
  ranked.sort((a, b) => a.rank - b.rank || a.size - b.size)
  let room = roomForTheRest
  return ranked.flatMap(({ query, isNeeded, size }) => {
    if (!isNeeded && size > room) return []
    if (!isNeeded) room -= size
    return [query]
  })
}

/** Answers to typed searches would soon fill the device. */
const isPassing = ({ meta }: Query) => meta?.isTransient === true

let nextSave: ReturnType<typeof setTimeout> | undefined

queryCache.getQueryCache().subscribe((event) => {
  const isNew = event.type === 'removed' || (event.type === 'updated' && event.action.type === 'success')
  if (!isNew || isPassing(event.query) || nextSave) return
  // What is read ahead comes one after another: a cheap phone would stutter at each.
  const wait = event.query.meta?.ahead ? 5_000 : 500
  nextSave = setTimeout(() => {
    nextSave = undefined
    cachePersister.save()
  }, wait)
})

// The next user of this page must not see what only the last one may: the owner's cost and profit, say. Nor may the same one,
// once his role has changed: he goes on with the screen that he has open.
useSession.subscribe((now, before) => {
  const [user, last] = [now.me?.user, before.me?.user]
  if (user?.id !== last?.id) queryCache.clear()
  else if (user?.role !== last?.role) void queryCache.resetQueries()
  else return
  clearTimeout(nextSave)
  nextSave = undefined
  removeRecord(savedAnswersKey)
})
