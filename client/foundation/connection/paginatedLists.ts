import { skipToken, useInfiniteQuery } from '@tanstack/react-query'
import { useMemo } from 'react'
import { pageSize } from '../../../contract/pagination.ts'
import type { AnswerAt, KnownPath } from '../../../contract/paths.ts'
import { shopKey } from './queries.ts'
import { sendUntypedRequest } from './requests.ts'
import { useSession } from './session.ts'

type AnyRow = { id: string } | { entry_id: string }
type Page = AnyRow[] | { rows: AnyRow[] }
type RowOf<Answer> = Answer extends (infer Row)[] | { rows: (infer Row)[] } ? Row : never

/** Loads the rows that are still on the server. */
export interface NextPage {
  load: () => unknown
  /** The next rows are being loaded. */
  isBusy: boolean
  error: unknown
}

/**
 * Reads a paginated list, newest first, with caching. Spread the result into `VirtualRows`, which loads more while the user
 * scrolls. `rows` contains only the loaded rows, so never calculate a total from them.
 */
export function usePaginatedList<Path extends string>(
  path: KnownPath<'GET', Path> | null,
  /** `search`: true if the path contains a typed search. The old rows then stay until the new ones arrive. */
  { search: isSearch = false } = {},
) {
  const shopCacheKey = useSession(shopKey)
  const read = async ({ pageParam: lastId }: { pageParam: string }) => {
    const pageQuery = lastId && `${path!.includes('?') ? '&' : '?'}before=${lastId}`
    const page = await sendUntypedRequest<Page>('GET', path + pageQuery, undefined, {
      shopId: shopCacheKey === 'none' ? null : shopCacheKey,
    })
    return Array.isArray(page) ? page : page.rows
  }
  const { data, error, refetch, hasNextPage, fetchNextPage, fetchStatus, isPlaceholderData } =
    useInfiniteQuery({
      // Use another cache key than a plain read of the same path, because the data has another format.
      queryKey: [shopCacheKey, path, 'parts'],
      queryFn: path === null ? skipToken : read,
      initialPageParam: '',
      getNextPageParam: (rows: AnyRow[]) => (rows.length < pageSize ? undefined : idOf(rows.at(-1)!)),
      placeholderData: (previousData, previousQuery) =>
        isSearch && previousQuery?.queryKey[0] === shopCacheKey ? previousData : undefined,
      ...(isSearch && { gcTime: 60_000, meta: { isTransient: true } }),
    })
  const rows = useMemo(() => data?.pages.flat() as RowOf<AnswerAt<'GET', Path>>[] | undefined, [data])
  const nextPage: NextPage | undefined =
    hasNextPage && !isPlaceholderData
      ? // After an error, load the whole list again, because its last row may have been deleted.
        { load: error ? refetch : fetchNextPage, isBusy: fetchStatus !== 'idle', error }
      : undefined
  return { rows, error, retry: refetch, nextPage }
}

const idOf = (row: AnyRow) => ('id' in row ? row.id : row.entry_id)
