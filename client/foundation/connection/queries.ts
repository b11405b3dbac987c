import { type QueryMeta, skipToken, type UseQueryResult, useQuery } from '@tanstack/react-query'
import type { AnswerAt, KnownPath } from '../../../contract/paths.ts'
import { writesWithoutSavedNotice } from '../../../contract/writes.ts'
import { stripInvisibleMarks } from '../text/invisibleMarks.ts'
import { announceToScreenReader, cancelAnnouncements } from '../text/screenReader.ts'
import { isPageClosing, isRetryable } from './entries.ts'
import { isOnline, runWhenOnline, useOnline } from './online.ts'
import { queryCache, refetchQueries } from './queryCache.ts'
import { ApiError, onWriteSent, sendUntypedRequest } from './requests.ts'
import { useSession } from './session.ts'

/**
 * The cache key of an answer. The path includes the query, so that each period and each filter has its own answer. `null`:
 * nothing is read.
 */
export type QueryKey = [shop: string, path: string | null]

export const shopKey = ({ activeShopId }: { activeShopId: string | null }) => activeShopId ?? 'none'
export const activeShopKey = () => shopKey(useSession.getState())

/** Returns all cached answers of a path, whatever their query. The newest comes last. */
export const findCachedLists = <Row>(listPath: `/api/v1/${string}`): Row[][] =>
  queryCache
    .getQueryCache()
    .findAll({ queryKey: [activeShopKey()] })
    .filter(({ queryKey: [, path] }) => String(path).split('?')[0] === listPath)
    .sort((a, b) => a.state.dataUpdatedAt - b.state.dataUpdatedAt)
    .flatMap(({ state }) => (state.data ? [state.data as Row[]] : []))

/** Builds `?name=value&…` and leaves out empty fields. The type check compares the names with the route's query. */
export function queryString<Fields extends object>(fields: Fields) {
  const filledFields = Object.entries(fields).filter(
    ([, value]) => value !== null && value !== undefined && value !== '',
  )
  const query = new URLSearchParams(
    filledFields.map(([name, value]) => [name, stripInvisibleMarks(String(value))]),
  )
  return (filledFields.length ? `?${query}` : '') as '' | `?${keyof Fields & string}=${string}`
}

/** Loads an answer into the cache, unless the cache already contains it. */
export function prefetch(path: string, meta?: QueryMeta) {
  const { activeShopId } = useSession.getState()
  return queryCache.prefetchQuery({
    queryKey: [shopKey({ activeShopId }), path] satisfies QueryKey,
    queryFn: () => sendUntypedRequest('GET', path, undefined, { shopId: activeShopId }),
    meta,
  })
}

interface ReadOptions<Answer> {
  staleTime?: number
  /** True for a typed search. The last result is then shown until the new one arrives. */
  search?: boolean
  /** The answer is cached only briefly, and not saved on the device. */
  isTransient?: boolean
  /** Returns data to show until the answer arrives, for example from another cached answer. */
  readPlaceholder?: () => Answer | undefined
  /** Repeats the read every few seconds while this returns true, because the server is still working. */
  pollWhile?: (answer: Answer | undefined) => boolean
  pollSeconds?: number
  /** Returns `null` for 403 and 404 instead of an error, for a record that may be missing. */
  nullIfMissing?: boolean
}

/** Reads from the server, with caching. */
export function useShopQuery<Path extends string>(
  path: KnownPath<'GET', Path> | null,
  {
    search: isSearch = false,
    isTransient = isSearch,
    readPlaceholder,
    pollWhile,
    pollSeconds = 5,
    nullIfMissing = false,
    ...options
  }: ReadOptions<AnswerAt<'GET', NoInfer<Path>>> = {},
): UseQueryResult<AnswerAt<'GET', Path>> {
  type Answer = AnswerAt<'GET', Path>
  const shopCacheKey = useSession(shopKey)
  // Draw again when the connection is lost: `readPlaceholder` may then return what is cached.
  useOnline()
  // The answer must belong to the shop in its cache key, even if the user switches shops before the request is sent.
  const shopId = shopCacheKey === 'none' ? null : shopCacheKey
  const ignoreMissing = (error: unknown) => {
    if (!(nullIfMissing && error instanceof ApiError && [403, 404].includes(error.status))) throw error
  }
  const read = async () =>
    (await sendUntypedRequest<Answer>('GET', path!, undefined, { shopId }).catch(ignoreMissing)) ??
    (null as Answer)
  return useQuery({
    queryKey: [shopCacheKey, path] satisfies QueryKey,
    queryFn: path === null ? skipToken : read,
    placeholderData(previousData, previousQuery) {
      // Never show another shop's result.
      const previousResult =
        isSearch && previousQuery?.queryKey[0] === shopCacheKey ? previousData : undefined
      return (readPlaceholder?.() as typeof previousData) ?? previousResult
    },
    ...(isTransient && { gcTime: 60_000 }),
    meta: { isTransient, nullIfMissing },
    refetchInterval: ({ state }) => (pollWhile?.(state.data) ? pollSeconds * 1000 : false),
    ...options,
  })
}

/**
 * Reads the shop's cached answers again, and resolves when the screen is up to date. `deletedId`: the id of a deleted record.
 * Answers about that record are not requested.
 */
export async function refreshShopData(shopCacheKey = activeShopKey(), deletedId?: string) {
  const canBeRefetched = ({ queryKey: [, path] }: { queryKey: readonly unknown[] }) =>
    !deletedId || !String(path).includes(deletedId)
  if (deletedId) void queryCache.invalidateQueries({ queryKey: [shopCacheKey], refetchType: 'none' })
  const pendingRefetch = refetchQueries({ queryKey: [shopCacheKey], predicate: canBeRefetched })
  if (!isOnline()) return
  // Wait until the screen is up to date, but at most ten seconds, and not without a connection. The entry is already saved, so
  // its form must not seem to hang.
  await new Promise<void>((resolve) => {
    const timeout = setTimeout(finish, 10_000)
    const unsubscribe = useOnline.subscribe((online) => online || finish())
    function finish() {
      // Never resolve while the page is being reloaded. Otherwise the form would assume that the user has seen its result, and
      // would not warn him if he saves the same entry again.
      if (isPageClosing) return
      clearTimeout(timeout)
      unsubscribe()
      resolve()
    }
    pendingRefetch.then(finish, finish)
  })
}

/** Creates a pattern for the requests to these routes: `POST /items/:id` matches `POST /api/v1/items/17`. */
const createRoutePattern = (routes: string[]) => {
  const patterns = routes.map((route) => route.replace(' ', ' /api/v1').replace(/:\w+/g, '[^/]+'))
  return new RegExp(`^(${patterns.join('|')})$`)
}
const readOnlyPattern = createRoutePattern(writesWithoutSavedNotice.readOnly)
const unannouncedPattern = createRoutePattern(writesWithoutSavedNotice.unannounced)
const deletionPattern = createRoutePattern(writesWithoutSavedNotice.deletions)

let latestRefresh = Promise.resolve()

// After every write, reads all cached answers again. A sale, for example, also changes balances, stock and reports.
onWriteSent(({ method, path, shopId, answer }) => {
  const sentRoute = `${method} ${path.split('?')[0]}`
  if (readOnlyPattern.test(sentRoute)) return
  const isAnnounced = useSession.getState().me && !unannouncedPattern.test(sentRoute)
  // If several writes follow each other, only the last one is announced.
  cancelAnnouncements()
  const handleAnswer = () => {
    latestRefresh = refreshShopData(
      shopId ?? 'none',
      method === 'DELETE' ? path.split('/').at(-1) : undefined,
    )
    const isDeletion = method === 'DELETE' || deletionPattern.test(sentRoute)
    if (isAnnounced) announceToScreenReader(isDeletion ? 'del.done' : 'settings.saved', latestRefresh)
  }
  // If the answer was lost, the write may still have been saved. Refresh the screen, so that the user sees this and doesn't enter
  // it again.
  answer.then(
    handleAnswer,
    (error) => isRetryable(error) && runWhenOnline(() => refreshShopData(shopId ?? 'none')),
  )
})

/** Resolves when the answers on the screen include the last write. */
export const waitForRefresh = () => latestRefresh
