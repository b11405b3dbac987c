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
 * An answer is kept under its shop and its whole address: whoever goes to another shop, period or filter sees what belongs
 * there. With no path nothing is read.
 */
export type QueryKey = [shop: string, path: string | null]

export const shopKey = ({ activeShopId }: { activeShopId: string | null }) => activeShopId ?? 'none'
export const activeShopKey = () => shopKey(useSession.getState())

/** The lists that this page holds of one address, whatever they were filtered by. The newest comes last. */
export const findCachedLists = <Row>(address: `/api/v1/${string}`): Row[][] =>
  queryCache
    .getQueryCache()
    .findAll({ queryKey: [activeShopKey()] })
    .filter(({ queryKey: [, path] }) => String(path).split('?')[0] === address)
    .sort((a, b) => a.state.dataUpdatedAt - b.state.dataUpdatedAt)
    .flatMap(({ state }) => (state.data ? [state.data as Row[]] : []))

/** The fields as `?name=value&…`, without those that are empty. The type check holds their names to the address. */
export function queryString<Fields extends object>(fields: Fields) {
  const given = Object.entries(fields).filter(
    ([, value]) => value !== null && value !== undefined && value !== '',
  )
  const query = new URLSearchParams(given.map(([name, value]) => [name, stripInvisibleMarks(String(value))]))
  return (given.length ? `?${query}` : '') as '' | `?${keyof Fields & string}=${string}`
}

/** Reads what a screen will ask, unless this page has it. */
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
   * The answer to a typed search: until it has come, the last one stands in for it. It is soon forgotten, and not saved
   * on the device.
   */
  search?: boolean
  /** Only a help: it is soon forgotten, too, and not saved on the device. */
  isTransient?: boolean
  /** What the device knows of it from other answers. It stands in until this one has come. */
  readPlaceholder?: () => Answer | undefined
  /** The server is still at work on it: it is read again every few seconds. */
  pollWhile?: (answer: Answer | undefined) => boolean
  pollSeconds?: number
  /** A record that need not exist: 403 and 404 read as `null`. Every other failure stays one. */
  nullIfMissing?: boolean
}

/** A cached read. */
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
  // The shop of the key, whichever is active when the request goes out.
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
      // Never another shop's.
      const lastFound = search && from?.queryKey[0] === shop ? last : undefined
      return (readPlaceholder?.() as typeof last) ?? lastFound
    },
    ...(isTransient && { gcTime: 60_000 }),
    meta: { isTransient, nullIfMissing },
    refetchInterval: ({ state }) => (pollWhile?.(state.data) ? pollSeconds * 1000 : false),
    ...options,
  })
}

/** The browser cuts off what such a page still reads. One that is gone back to may go on as it was. */
let isBeingLeft = false
window.addEventListener('pagehide', () => (isBeingLeft = true))
window.addEventListener('pageshow', () => (isBeingLeft = false))

/**
 * Reads the shop's answers again. It ends when those on screen have arrived. A record that was deleted (`gone`) may still be
 * open: what its own page shows is not asked for once more.
 */
export async function refreshShop(shop = activeShopKey(), gone?: string) {
  const isThere = ({ queryKey: [, path] }: { queryKey: readonly unknown[] }) =>
    !gone || !String(path).includes(gone)
  if (gone) void queryCache.invalidateQueries({ queryKey: [shop], refetchType: 'none' })
  const reading = refetchQueries({ queryKey: [shop], predicate: isThere })
  if (!isOnline()) return
  // What was saved is saved: a connection that breaks or crawls now must not leave the user before a form that seems to
  // hang. The lists follow when they come.
  await new Promise<void>((resolve) => {
    const longEnough = setTimeout(end, 10_000)
    const leave = useOnline.subscribe((online) => online || end())
    function end() {
      // Whoever reloads the page has been told nothing yet: should he type it anew, he is asked.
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

// What else follows from a write (a balance, a report, a list on another page) no screen has to know, nor that some users
// only hear that it was saved.
onWriteSent(({ method, path, shopId, answer }) => {
  const write = `${method} ${path.split('?')[0]}`
  if (asks.test(write)) return
  const isTold = useSession.getState().me && !acts.test(write)
  // Of several in a row it is the end of the last one that counts.
  cancelAnnouncements()
  const follow = () => {
    refreshing = refreshShop(shopId ?? 'none', method === 'DELETE' ? path.split('/').at(-1) : undefined)
    const isGone = method === 'DELETE' || deletes.test(write)
    if (isTold) announceToScreenReader(isGone ? 'del.done' : 'settings.saved', refreshing)
  }
  // It may have been saved, and who finds the old figures on the screen enters it once more.
  answer.then(follow, (error) => isRetryable(error) && whenOnline(() => refreshShop(shopId ?? 'none')))
})

/** Ends when the answers on screen know of the last write. */
export const waitForRefresh = () => refreshing
