import { useState } from 'react'
import type { Device } from '../../../../contract/stock/devices.ts'
import { useOnline } from '../../../foundation/connection/online.ts'
import { useOutbox } from '../../../foundation/connection/outbox.ts'
import { useDevicesQuery } from '../../../foundation/connection/reads.ts'
import { useDebouncedText } from '../../../foundation/debouncedText.ts'
import {
  blockTapsBriefly,
  CardList,
  Checkbox,
  EmptyNote,
  LoadMoreOnScroll,
  LoadState,
  SearchBox,
} from '../../../foundation/kit/index.ts'
import { DeviceRow } from '../../../stock/list/DeviceRow.tsx'
import { NoUnitsNote } from '../../../stock/list/NoUnitsNote.tsx'
import { deviceTitle } from '../../../stock/units/labels.ts'
import { listUnitIdsSoldOffline, searchCachedUnits, unitsInStockFilter } from './cachedStock.ts'

/** Searches the units in stock, in the first step of a sale and in the sheet that adds another phone to it. */
export function useStockSearch() {
  const [text, setText] = useState('')
  const [category, setCategory] = useState('')
  const isOnline = useOnline()
  const queue = useOutbox((outbox) => outbox.queue)
  const q = useDebouncedText(text.trim())
  const inStockQuery = useDevicesQuery(unitsInStockFilter)
  const searchQuery = useDevicesQuery({
    ...unitsInStockFilter,
    ...(isOnline && q && { q }),
    ...(isOnline && category && { category }),
  })
  const soldOfflineIds = listUnitIdsSoldOffline(queue)
  const rows = isOnline
    ? searchQuery.data
    : inStockQuery.data && searchCachedUnits(inStockQuery.data, q, category)
  const units = rows?.filter(({ id }) => !soldOfflineIds.has(id))
  return {
    text,
    setText,
    category,
    setCategory,
    units,
    isFetching: searchQuery.isFetching,
    error: searchQuery.error,
    retry: searchQuery.refetch,
    clear() {
      setText('')
      setCategory('')
    },
    /** Clears a text that matches only the phone that was just added to the bill. It would hide all others. */
    clearSingleMatch() {
      if (!units || units.length > 1) return
      setText('')
      // The list has changed under the user's finger, so a quick second tap would add another phone.
      blockTapsBriefly()
    },
  }
}
export type StockSearch = ReturnType<typeof useStockSearch>

export const StockSearchBox = ({ search }: { search: StockSearch }) => (
  <SearchBox
    scan
    help="sale.search"
    placeholder="stock.searchPlaceholder"
    value={search.text}
    onChange={search.setText}
  />
)

interface Props {
  search: StockSearch
  /** Ids of units to leave out. */
  excludedIds?: string[]
  /** The ids of the selected units. `undefined`: a tap chooses one directly. */
  selectedIds?: string[] | undefined
  onPick: (unit: Device) => void
}

const rowsPerPage = 30

/** Shows more rows when the user scrolls to the end. `VirtualRows` doesn't work inside sheets and columns that scroll. */
export function StockList({ search, excludedIds = [], selectedIds, onPick }: Props) {
  const [visibleCount, setVisibleCount] = useState(rowsPerPage)
  const units = search.units?.filter(({ id }) => !excludedIds.includes(id))
  if (!units) return <LoadState error={search.error} retry={search.retry} />
  if (!units.length) {
    const isFiltered = search.text || search.category || search.units?.length
    return isFiltered ? (
      <EmptyNote text="common.nothingFound" />
    ) : (
      <NoUnitsNote isFetching={search.isFetching} />
    )
  }
  return (
    <>
      <CardList>
        {units.slice(0, visibleCount).map((unit) => (
          <div key={unit.id} className="flex items-center">
            {selectedIds && (
              <span className="ps-3">
                <Checkbox
                  hidesText
                  text={{ en: `${deviceTitle(unit)} ${unit.imei1}` }}
                  value={selectedIds.includes(unit.id)}
                  onChange={() => onPick(unit)}
                />
              </span>
            )}
            <div className="min-w-0 flex-1">
              <DeviceRow unit={unit} onClick={() => onPick(unit)} />
            </div>
          </div>
        ))}
      </CardList>
      {units.length > visibleCount && (
        <LoadMoreOnScroll
          nextPage={{ load: () => setVisibleCount(visibleCount + rowsPerPage), isBusy: false, error: null }}
        />
      )}
    </>
  )
}
