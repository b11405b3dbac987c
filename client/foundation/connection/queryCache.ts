import {
  type DehydratedState,
  dehydrate,
  hydrate,
  type InvalidateQueryFilters,
  onlineManager,
  type Query,
  QueryClient,
} from '@tanstack/react-query'
import {
  cachedAnswersKey,
  readFromLocalStorage,
  removeFromLocalStorage,
  writeSavedAnswers,
} from './localStorage.ts'
import { isOnline, useOnline } from './online.ts'
import { ApiError, pingServer } from './requests.ts'
import { useSession } from './session.ts'

/** Whether the server refused the request, for example because the record is deleted. Retrying would not help. */
const isRefused = (error: unknown) => error instanceof ApiError && error.status >= 400 && error.status < 500

const dayMs = 24 * 60 * 60_000

export const queryCache = new QueryClient({
  defaultOptions: {
    queries: {
      staleTime: 30_000,
      gcTime: dayMs,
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
  // `invalidateQueries` restarts only requests that a screen needs and that have an earlier answer. Let all others finish, and then
  // invalidate their answers.
  const refetches = cache
    .getQueryCache()
    .findAll({ ...filters, fetchStatus: 'fetching' })
    .filter((query) => query.state.data === undefined || !query.isActive())
    .map((query) => {
      const { queryKey } = query
      const refetch = query.fetch().then(
        () => cache.invalidateQueries({ queryKey, exact: true }),
        () => {},
      )
      // Don't wait for answers that no screen shows.
      return query.isActive() && refetch
    })
  await Promise.all([cache.invalidateQueries(filters), ...refetches])
}

// While the server is unreachable, reads are paused, so check every few seconds whether it answers again. `navigator.onLine`
// isn't enough: a server on this machine answers even without a network.
onlineManager.setEventListener((reportOnline) => {
  let pollTimer: ReturnType<typeof setInterval> | undefined
  const handleOnline = (online: boolean) => {
    reportOnline(online)
    clearInterval(pollTimer)
    if (online) return
    pollTimer = setInterval(pingServer, 10_000)
    void pingServer()
  }
  handleOnline(isOnline())
  const unsubscribe = useOnline.subscribe(handleOnline)
  return () => {
    unsubscribe()
    clearInterval(pollTimer)
  }
})

/**
 * The URL of this file, which is different in each release. Answers that another release has saved aren't used, because they may
 * lack fields.
 */
const releaseUrl = import.meta.url

interface SavedCache {
  buster: 'v1'
  release: string
  at: number
  userId: string
  queries: DehydratedState['queries']
}

const currentUserId = () => useSession.getState().me?.user.id

/** Saves the cached answers on the device, so that a reloaded page shows figures immediately. */
export const cachePersister = {
  /** Loads the saved answers and marks them as outdated, so that they are shown first and then read again. */
  restore() {
    const savedCache = readFromLocalStorage<SavedCache>(cachedAnswersKey)
    const isUsable =
      savedCache?.buster === 'v1' &&
      savedCache.release === releaseUrl &&
      savedCache.userId === currentUserId()
    if (!isUsable || Date.now() - savedCache.at > dayMs) return removeFromLocalStorage(cachedAnswersKey)
    hydrate(queryCache, { queries: savedCache.queries, mutations: [] })
    void queryCache.invalidateQueries({ refetchType: 'none' })
  },

  save() {
    const userId = currentUserId()
    if (!userId) return
    const { queries } = dehydrate(queryCache, {
      shouldDehydrateQuery: (query) => query.state.status === 'success' && !isTransient(query),
      shouldDehydrateMutation: () => false,
    })
    const selectedQueries = selectQueriesToSave(queries)
    const cacheToSave: SavedCache = {
      buster: 'v1',
      release: releaseUrl,
      at: Date.now(),
      userId,
      queries: selectedQueries,
    }
    writeSavedAnswers(cacheToSave)
  },
}

/** The lists that forms for sales, purchases, payments and expenses need offline. `offlineLists.ts` loads them. */
export const offlineListPaths = [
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
].map((path) => `/api/v1/${path}`)
const isNeededOffline = (path: unknown) => offlineListPaths.includes(String(path).split('?')[0]!)

/** The length of an answer as JSON. Calculated only once. */
function measureAnswer({ data }: { data?: unknown }): number {
  const measureJson = () => JSON.stringify(data ?? null).length
  if (typeof data !== 'object' || data === null) return measureJson()
  const size = answerSizes.get(data) ?? measureJson()
  answerSizes.set(data, size)
  return size
}
const answerSizes = new WeakMap<object, number>()

/** How many characters to save of answers that aren't needed offline. Writing more would make a cheap phone stutter. */
const maxOptionalSize = 1_000_000
/** How many characters a browser stores for a website. */
const maxStoredSize = 5_000_000

/** Selects the answers to save: first those that are needed offline, then as many others as there is room for. */
function selectQueriesToSave(queries: SavedCache['queries']): SavedCache['queries'] {
  const { activeShopId } = useSession.getState()
  const rankedQueries = queries.map((query) => {
    const [shopCacheKey, path] = query.queryKey
    const isNeeded = isNeededOffline(path)
    const rank = (isNeeded ? 0 : 2) + (shopCacheKey === activeShopId ? 0 : 1)
    return { query, isNeeded, rank, size: measureAnswer(query.state) }
  })
  rankedQueries.sort((a, b) => a.rank - b.rank || a.size - b.size)
  const neededSize = rankedQueries.reduce((sum, { isNeeded, size }) => sum + (isNeeded ? size : 0), 0)
  let remainingSize = Math.min(maxOptionalSize, maxStoredSize - neededSize)
  return rankedQueries.flatMap(({ query, isNeeded, size }) => {
    if (!isNeeded && size > remainingSize) return []
    if (!isNeeded) remainingSize -= size
    return [query]
  })
}

/** Whether an answer is needed only briefly, such as the result of a typed search. Such answers aren't saved on the device. */
const isTransient = ({ meta }: Query) => meta?.isTransient === true

let saveTimer: ReturnType<typeof setTimeout> | undefined

queryCache.getQueryCache().subscribe((event) => {
  const hasCacheChanged =
    event.type === 'removed' || (event.type === 'updated' && event.action.type === 'success')
  if (!hasCacheChanged || isTransient(event.query) || saveTimer) return
  // Save less often while lists are loaded for offline use: saving after each list would make a cheap phone stutter.
  const delay = event.query.meta?.isForOfflineUse ? 5_000 : 500
  saveTimer = setTimeout(() => {
    saveTimer = undefined
    cachePersister.save()
  }, delay)
})

// Clears the cache when another user signs in or the user's role changes, because he may not see everything in it, for example
// costs.
useSession.subscribe((session, previousSession) => {
  const [user, previousUser] = [session.me?.user, previousSession.me?.user]
  if (user?.id !== previousUser?.id) queryCache.clear()
  else if (user?.role !== previousUser?.role) void queryCache.resetQueries()
  else return
  clearTimeout(saveTimer)
  saveTimer = undefined
  removeFromLocalStorage(cachedAnswersKey)
})
