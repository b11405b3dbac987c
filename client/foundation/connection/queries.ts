import { type QueryMeta, skipToken, type UseQueryResult, useQuery } from '@tanstack/react-query'
import type { AnswerAt, KnownPath } from '../../../contract/paths.ts'
import { writes } from '../../../contract/writes.ts'
import { stripInvisibleMarks } from '../text/invisibleMarks.ts'
import { announceToScreenReader, cancelAnnouncements } from '../text/screenReader.ts'
import { isRetryable } from './entries.ts'
import { isOnline, useOnline, whenOnline } from './online.ts'
import { queryCache, refetchQueries } from './queryCache.ts'
import { ApiError, onWriteSent, sendRequest } from './requests.ts'
import { useSession } from './session.ts'

/**
 * The cache key of an answer. The path includes the query, so that each period and each filter has its own answer. `null`:
 * nothing is read.
 */
export type QueryKey = [shop: string, path: string | null]

export const shopKey = ({ activeShopId }: { activeShopId: string | null }) => activeShopId ?? 'none'
export const activeShopKey = () => shopKey(useSession.getState())

/** Returns all cached answers of a path, whatever their query. The newest comes last. */
export const findCachedLists = <Row>(address: `/api/v1/${string}`): Row[][] =>
  queryCache
    .getQueryCache()
    .findAll({ queryKey: [activeShopKey()] })
    .filter(({ queryKey: [, path] }) => String(path).split('?')[0] === address)
    .sort((a, b) => a.state.dataUpdatedAt - b.state.dataUpdatedAt)
    .flatMap(({ state }) => (state.data ? [state.data as Row[]] : []))

/** Builds `?name=value&…` and leaves out empty fields. The type check compares the names with the route's query. */
export function queryString<Fields extends object>(fields: Fields) {
  const given = Object.entries(fields).filter(
    ([, value]) => value !== null && value !== undefined && value !== '',
  )
  const query = new URLSearchParams(given.map(([name, value]) => [name, stripInvisibleMarks(String(value))]))
  return (given.length ? `?${query}` : '') as '' | `?${keyof Fields & string}=${string}`
}

/** Loads an answer into the cache, unless the cache already contains it. */
export function prefetch(path: string, meta?: QueryMeta) {
  const { activeShopId } = useSession.getState()
  return queryCache.prefetchQuery({
    queryKey: [shopKey({ activeShopId }), path] satisfies QueryKey,
    queryFn: () => sendRequest('GET', path, undefined, { shopId: activeShopId }),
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
    search = false,
    isTransient = search,
    readPlaceholder,
    pollWhile,
    pollSeconds = 5,
    nullIfMissing = false,
    ...options
  }: ReadOptions<AnswerAt<'GET', NoInfer<Path>>> = {},
): UseQueryResult<AnswerAt<'GET', Path>> {
  type Answer = AnswerAt<'GET', Path>
  const shop = useSession(shopKey)
  // The answer must belong to the shop in its cache key, even if the user switches shops before the request is sent.
  const shopId = shop === 'none' ? null : shop
  const orNone = (error: unknown) => {
    if (!(nullIfMissing && error instanceof ApiError && [403, 404].includes(error.status))) throw error
  }
  const read = async () =>
    (await sendRequest<Answer>('GET', path!, undefined, { shopId }).catch(orNone)) ?? (null as Answer)
  return useQuery({
    queryKey: [shop, path] satisfies QueryKey,
    queryFn: path === null ? skipToken : read,
    placeholderData(last, from) {
      // Never show another shop's result.
      const lastFound = search && from?.queryKey[0] === shop ? last : undefined
      return (readPlaceholder?.() as typeof last) ?? lastFound
    },
    ...(isTransient && { gcTime: 60_000 }),
    meta: { isTransient, nullIfMissing },
    refetchInterval: ({ state }) => (pollWhile?.(state.data) ? pollSeconds * 1000 : false),
    ...options,
  })
}

/** Whether the user is closing or reloading the page. The browser then aborts all requests. */
let isBeingLeft = false
window.addEventListener('pagehide', () => (isBeingLeft = true))
window.addEventListener('pageshow', () => (isBeingLeft = false))

/**
 * Reads the shop's cached answers again, and resolves when the screen is up to date. `gone`: the id of a deleted record. Answers
 * about that record are not requested.
 */
export async function refreshShop(shop = activeShopKey(), gone?: string) {
  const isThere = ({ queryKey: [, path] }: { queryKey: readonly unknown[] }) =>
    !gone || !String(path).includes(gone)
  if (gone) void queryCache.invalidateQueries({ queryKey: [shop], refetchType: 'none' })
  const reading = refetchQueries({ queryKey: [shop], predicate: isThere })
  if (!isOnline()) return
  // Wait until the screen is up to date, but at most ten seconds, and not without a connection. The entry is already saved, so
  // its form must not seem to hang.
  await new Promise<void>((resolve) => {
    const longEnough = setTimeout(end, 10_000)
    const leave = useOnline.subscribe((online) => online || end())
    function end() {
      // Never resolve while the page is being reloaded. Otherwise the form would assume that the user has seen its result, and
      // would not warn him if he saves the same entry again.
      if (isBeingLeft) return
      clearTimeout(longEnough)
      leave()
      resolve()
    }
    reading.then(end, end)
  })
}

const among = (addresses: string[]) => {
  const patterns = addresses.map((address) => address.replace(' ', ' /api/v1').replace(/:\w+/g, '[^/]+'))
  return new RegExp(`^(${patterns.join('|')})$`)
}
const asks = among(writes.asks)
const acts = among(writes.acts)
const deletes = among(writes.deletes)

let refreshing = Promise.resolve()

// After every write, reads all cached answers again. A sale, for example, also changes balances, stock and reports.
onWriteSent(({ method, path, shopId, answer }) => {
  const write = `${method} ${path.split('?')[0]}`
  if (asks.test(write)) return
  const isTold = useSession.getState().me && !acts.test(write)
  // If several writes follow each other, only the last one is announced.
  cancelAnnouncements()
  const follow = () => {
    refreshing = refreshShop(shopId ?? 'none', method === 'DELETE' ? path.split('/').at(-1) : undefined)
    const isGone = method === 'DELETE' || deletes.test(write)
    if (isTold) announceToScreenReader(isGone ? 'del.done' : 'settings.saved', refreshing)
  }
  // If the answer was lost, the write may still have been saved. Refresh the screen, so that the user sees this and doesn't enter
  // it again.
  answer.then(follow, (error) => isRetryable(error) && whenOnline(() => refreshShop(shopId ?? 'none')))
})

/** Resolves when the answers on the screen include the last write. */
export const waitForRefresh = () => refreshing
