import { useMemo, useState } from 'react'
import { useDevicesQuery } from '../../foundation/connection/reads.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { useDebouncedText } from '../../foundation/debouncedText.ts'
import { useHistoryState } from '../../foundation/historyState.ts'
import { useLanguage } from '../../foundation/text/translator.ts'
import { pickInLanguage } from '../../foundation/text/uiLanguage.ts'
import { type ColumnSort, sortByColumn } from './columns.ts'
import { filterAndSortUnits, toDeviceFilter, useStockFilters } from './filters.ts'

/** What the user looks for in the stock list (search, model, filters, order), and the units that match it. */
export function useMatchingUnits(searchParams: URLSearchParams) {
  const language = useLanguage()
  const canSeeCost = useIsOwnerOrManager()
  const [search, setSearch] = useHistoryState('q', searchParams.get('q') ?? '')
  const [modelId, setModelId] = useHistoryState('model', searchParams.get('model_id') || undefined)
  const [filters, changeFilters] = useStockFilters(searchParams)
  const [columnSort, setColumnSort] = useState<ColumnSort | null>(null)

  const q = useDebouncedText(search)
  const listQuery = { ...filters, q, modelId, canSeeCost }
  const { data: units, error, refetch, isFetching } = useDevicesQuery(toDeviceFilter(listQuery))
  const { selection, sort } = filters
  const rows = useMemo(
    () =>
      units &&
      sortByColumn(filterAndSortUnits(units, { selection, sort }), columnSort, (text) =>
        pickInLanguage(language, text),
      ),
    [units, selection, sort, columnSort, language],
  )
  return {
    search,
    setSearch,
    /** The search text, as soon as the user pauses typing. */
    q,
    modelId,
    showAllModels: () => setModelId(undefined),
    filters,
    changeFilters,
    columnSort,
    setColumnSort,
    listQuery,
    /** The server's answer. */
    units,
    /** The units that are shown, in their order. */
    rows,
    error,
    refetch,
    isFetching,
  }
}
export type MatchingUnits = ReturnType<typeof useMatchingUnits>
