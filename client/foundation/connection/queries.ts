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
 * The cache key of an answer: its shop and its whole path, so that another shop, period or filter has an answer of its own.
 * `null`: nothing is read.
 */
export type QueryKey = [shop: string, path: string | null]

export const shopKey = ({ activeShopId }: { activeShopId: string | null }) => activeShopId ?? 'none'
export const activeShopKey = () => shopKey(useSession.getState())

/** Returns all cached lists of a path, whatever their filters, the newest last. */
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

/** Reads what a screen will need, unless it is cached. */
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
  /**
   * Set for a typed search: until its result arrives, the last result is shown. Results are cached only briefly, and not saved on
   * the device.
   */
  search?: boolean
  /** The answer is cached only briefly, and not saved on the device. */
  isTransient?: boolean
  /** Returns data from other cached answers, which is shown until this answer arrives. */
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
  // Use the shop of the cache key, even if the user switches shops before the request is sent.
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

/** Whether the user is leaving the page, so that the browser aborts its requests. `pageshow` resets it if he comes back. */
let isBeingLeft = false
window.addEventListener('pagehide', () => (isBeingLeft = true))
window.addEventListener('pageshow', () => (isBeingLeft = false))

/**
 * Reads the shop's cached answers again, and resolves when the screen is up to date. If a record was deleted, pass its id as
 * `gone`: answers about it are not requested, because they would be errors.
 */
export async function refreshShop(shop = activeShopKey(), gone?: string) {
  const isThere = ({ queryKey: [, path] }: { queryKey: readonly unknown[] }) =>
    !gone || !String(path).includes(gone)
  if (gone) void queryCache.invalidateQueries({ queryKey: [shop], refetchType: 'none' })
  const reading = refetchQueries({ queryKey: [shop], predicate: isThere })
  if (!isOnline()) return
  // Wait at most ten seconds, and only while there is a connection: the entry is saved, so the form must not seem to hang.
  await new Promise<void>((resolve) => {
    const longEnough = setTimeout(end, 10_000)
    const leave = useOnline.subscribe((online) => online || end())
    function end() {
      // While the page is being reloaded, never resolve: the form would treat its entry as confirmed to the user, who could then
      // save it a second time without a warning.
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

// After every write, reads all cached answers again, so that no screen has to know what else a write changes: a balance, a
// report, another list.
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
  // Also refresh if the answer was lost: the write may have been saved, and a user who sees old figures would enter it again.
  answer.then(follow, (error) => isRetryable(error) && whenOnline(() => refreshShop(shopId ?? 'none')))
})

/** Resolves when the answers on the screen include the last write. */
export const waitForRefresh = () => refreshing
