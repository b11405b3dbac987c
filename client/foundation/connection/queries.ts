import {
  type QueryClient,
  skipToken,
  type UseQueryResult,
  useQuery,
  useQueryClient,
} from '@tanstack/react-query'
import { useCallback } from 'react'
import type { AnswerAt, KnownPath } from '../../../contract/paths.ts'
import { withoutMarks } from '../text/marks.ts'
import { useOutbox } from './outbox.ts'
import { ApiError, sendRequest } from './requests.ts'
import { useSession } from './session.ts'

/** Every key begins with the shop: whoever goes to another shop sees that one's lists. */
export type QueryKey = [shop: string, name: string, ...parameters: unknown[]]

export const shopKey = ({ activeShopId }: { activeShopId: string | null }) => activeShopId ?? 'none'
export const activeShopKey = () => shopKey(useSession.getState())

/** The fields as `?name=value&…`, without those that are empty. The type check holds their names to the address. */
export function queryString<Fields extends object>(fields: Fields) {
  const given = Object.entries(fields).filter(
    ([, value]) => value !== null && value !== undefined && value !== '',
  )
  const query = new URLSearchParams(given.map(([name, value]) => [name, withoutMarks(String(value))]))
  return (given.length ? `?${query}` : '') as '' | `?${keyof Fields & string}=${string}`
}

interface ReadOptions<Answer> {
  staleTime?: number
  /**
   * The answer to a typed search: until it has come, the last one stands in for it. It is soon forgotten, and not saved
   * on the device.
   */
  search?: boolean
  /** What the device knows of it from other answers. It stands in until this one has come. */
  known?: () => Answer | undefined
  /** The server is still at work on it: it is read again every few seconds. */
  watchWhile?: (answer: Answer | undefined) => boolean
  watchSeconds?: number
  /** A record that need not exist: 403 and 404 read as `null`. Every other failure stays one. */
  mayBeNone?: boolean
}

/** A cached read. `key` begins with a name in kebab case; with no path nothing is read. */
export function useShopQuery<Path extends string>(
  key: [name: string, ...parameters: unknown[]],
  path: KnownPath<'GET', Path> | null,
  {
    search = false,
    known,
    watchWhile,
    watchSeconds = 5,
    mayBeNone = false,
    ...options
  }: ReadOptions<AnswerAt<'GET', NoInfer<Path>>> = {},
): UseQueryResult<AnswerAt<'GET', Path>> {
  type Answer = AnswerAt<'GET', Path>
  const shop = useSession(shopKey)
  // The shop of the key, whichever is active when the request goes out.
  const shopId = shop === 'none' ? null : shop
  const orNone = (error: unknown) => {
    if (!(mayBeNone && error instanceof ApiError && [403, 404].includes(error.status))) throw error
  }
  const read = async () =>
    (await sendRequest<Answer>('GET', path!, undefined, { shopId }).catch(orNone)) ?? (null as Answer)
  return useQuery({
    queryKey: [shop, ...key] satisfies QueryKey,
    queryFn: path === null ? skipToken : read,
    placeholderData(last, from) {
      // Never another shop's.
      const lastFound = search && from?.queryKey[0] === shop ? last : undefined
      return (known?.() as typeof last) ?? lastFound
    },
    ...(search && { gcTime: 60_000, meta: { passing: true } }),
    refetchInterval: ({ state }) => (watchWhile?.(state.data) ? watchSeconds * 1000 : false),
    ...options,
  })
}

/**
 * Gives `refresh(...names)`: reads the answers under these names again, or without names all of the shop's. It ends when
 * those on screen have arrived.
 */
export function useInvalidateShop() {
  const cache = useQueryClient()
  const shop = useSession(shopKey)
  return useCallback((...names: string[]) => invalidateShop(cache, shop, names), [cache, shop])
}

/** The same after a record was deleted. Its own page is still open then: what that shows is not asked for once more. */
export function useInvalidateWithout() {
  const cache = useQueryClient()
  const shop = useSession(shopKey)
  return useCallback((id: string) => invalidateShop(cache, shop, [], id), [cache, shop])
}

async function invalidateShop(cache: QueryClient, shop: string, names: string[], gone?: string) {
  const keys = names.length ? names.map((name) => [shop, name]) : [[shop]]
  const predicate = ({ queryKey }: { queryKey: readonly unknown[] }) => !gone || !queryKey.includes(gone)
  if (gone) void cache.invalidateQueries({ queryKey: [shop], refetchType: 'none' })
  const refreshed = Promise.all(keys.map((queryKey) => cache.invalidateQueries({ queryKey, predicate })))
  if (!useOutbox.getState().online) return
  // What was saved is saved: a connection that breaks or crawls now must not leave the user before a form that seems to
  // hang. The lists follow when they come.
  await new Promise<void>((resolve) => {
    const longEnough = setTimeout(end, 10_000)
    const leave = useOutbox.subscribe(({ online }) => online || end())
    function end() {
      clearTimeout(longEnough)
      leave()
      resolve()
    }
    refreshed.then(end, end)
  })
}
