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

/** Whether the server refused the request, for example because the record is deleted. Retrying would not help. */
const isRefused = (error: unknown) => error instanceof ApiError && error.status >= 400 && error.status < 500

const day = 24 * 60 * 60_000

export const queryCache = new QueryClient({
  defaultOptions: {
    queries: {
      staleTime: 30_000,
      gcTime: day,
      // Don't retry a request that stopped receiving data: the user has waited long enough, and can retry himself.
      retry: (tries, error) => tries < 1 && !(error instanceof ApiError && error.code === 'standstill'),
      retryDelay: (_, error) => (isRefused(error) ? 0 : 1_000),
    },
    // Always try a write. Without a connection it fails immediately, and can wait in the outbox.
    mutations: { networkMode: 'always' },
  },
})

/**
 * Reads cached answers again. A request that is already running is repeated, because its answer may be older than the last write.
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
      // Don't wait for answers that no screen shows.
      return query.isActive() && again
    })
  await Promise.all([cache.invalidateQueries(filters), ...coming])
}

// While the server is unreachable, reads are paused, so check every few seconds whether it answers again. `navigator.onLine`
// isn't enough: a server on this machine answers even without a network.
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

/**
 * The URL of this file, which is different in each release. Answers that another release has saved aren't used, because they may
 * lack fields.
 */
const release = import.meta.url

interface Saved {
  buster: 'v1'
  release: string
  at: number
  userId: string
  queries: DehydratedState['queries']
}

const userId = () => useSession.getState().me?.user.id

/** Saves the cached answers on the device, so that a reloaded page shows figures immediately. */
export const cachePersister = {
  /** Loads the saved answers and marks them as outdated, so that they are shown first and then read again. */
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

/** The lists that forms for sales, purchases, payments and expenses need offline. `offlineLists.ts` loads them. */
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

/** The length of an answer as JSON. Calculated only once. */
function sizeOf({ data }: { data?: unknown }): number {
  const count = () => JSON.stringify(data ?? null).length
  if (typeof data !== 'object' || data === null) return count()
  const size = sizes.get(data) ?? count()
  sizes.set(data, size)
  return size
}
const sizes = new WeakMap<object, number>()

/** How many characters to save of answers that aren't needed offline. Writing more would make a cheap phone stutter. */
const roomForTheRest = 1_000_000

/** Selects the answers to save: first those that are needed offline, then as many others as there is room for. */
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

/** Whether an answer is needed only briefly, such as the result of a typed search. Such answers aren't saved on the device. */
const isPassing = ({ meta }: Query) => meta?.isTransient === true

let nextSave: ReturnType<typeof setTimeout> | undefined

queryCache.getQueryCache().subscribe((event) => {
  const isNew = event.type === 'removed' || (event.type === 'updated' && event.action.type === 'success')
  if (!isNew || isPassing(event.query) || nextSave) return
  // Save less often while lists are loaded for offline use: saving after each list would make a cheap phone stutter.
  const wait = event.query.meta?.ahead ? 5_000 : 500
  nextSave = setTimeout(() => {
    nextSave = undefined
    cachePersister.save()
  }, wait)
})

// Clears the cache when another user signs in or the user's role changes, because he may not see everything in it, for example
// costs.
useSession.subscribe((now, before) => {
  const [user, last] = [now.me?.user, before.me?.user]
  if (user?.id !== last?.id) queryCache.clear()
  else if (user?.role !== last?.role) void queryCache.resetQueries()
  else return
  clearTimeout(nextSave)
  nextSave = undefined
  removeRecord(savedAnswersKey)
})
