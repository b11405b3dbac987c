import { type ReactNode, useState } from 'react'
import type { Device } from '../../../../contract/stock/devices.ts'
import { useOnline } from '../../../foundation/connection/online.ts'
import { useOutbox } from '../../../foundation/connection/outbox.ts'
import { useDevicesQuery } from '../../../foundation/connection/reads.ts'
import { useDebouncedText } from '../../../foundation/debouncedText.ts'
import {
  CardList,
  Checkbox,
  EmptyNote,
  LoadState,
  MoreRows,
  SearchBox,
} from '../../../foundation/kit/index.ts'
import { emptyListAction } from '../../../foundation/shell/jobs.ts'
import { DeviceRow } from '../../../stock/list/DeviceRow.tsx'
import { deviceTitle } from '../../../stock/units/labels.ts'
import { queuedUnitIds, searchCachedUnits, shelfFilter } from './cachedStock.ts'

/** Searches the units in stock, in the first step of a sale and in the sheet that adds another phone to it. */
export function useStockSearch() {
  const [text, setText] = useState('')
  const [category, setCategory] = useState('')
  const online = useOnline()
  const queue = useOutbox((outbox) => outbox.queue)
  const q = useDebouncedText(text.trim())
  const shelf = useDevicesQuery(shelfFilter)
  const found = useDevicesQuery({
    ...shelfFilter,
    ...(online && q && { q }),
    ...(online && category && { category }),
  })
  const sold = queuedUnitIds(queue)
  const units = online ? found.data : shelf.data && searchCachedUnits(shelf.data, q, category)
  return {
    text,
    setText,
    category,
    setCategory,
    units: units?.filter(({ id }) => !sold.has(id)),
    /** Whether the list matches the typed text. While a search runs, it still shows the previous result. */
    isSettled: q === text.trim() && !found.isPlaceholderData,
    error: found.error,
    retry: found.refetch,
    clear() {
      setText('')
      setCategory('')
    },
  }
}
export type StockSearch = ReturnType<typeof useStockSearch>

/** Searches units. Enter chooses the unit if only one is left. */
export const StockSearchBox = ({
  search,
  onPick,
}: {
  search: StockSearch
  onPick: (unit: Device) => void
}) => (
  <SearchBox
    scan
    help="sale.search"
    placeholder="stock.searchPlaceholder"
    value={search.text}
    onChange={search.setText}
    onTake={() => search.isSettled && search.units?.length === 1 && onPick(search.units[0]!)}
  />
)

interface Props {
  search: StockSearch
  /** Ids of units to leave out. */
  without?: string[]
  /** The ids of the selected units. `undefined`: a tap chooses one directly. */
  ticked?: string[] | undefined
  onPick: (unit: Device) => void
  /** Shown if a search finds no unit. */
  otherwise?: ReactNode
}

const rowsAtOnce = 30

/** Shows more rows when the user scrolls to the end. `VirtualRows` doesn't work inside sheets and columns that scroll. */
export function StockList({ search, without = [], ticked, onPick, otherwise }: Props) {
  const [shown, setShown] = useState(rowsAtOnce)
  const units = search.units?.filter(({ id }) => !without.includes(id))
  if (!units) return <LoadState error={search.error} retry={search.retry} />
  if (!units.length) {
    if (search.text && otherwise) return otherwise
    const isNarrowed = search.text || search.category || search.units?.length
    return isNarrowed ? (
      <EmptyNote text="common.nothingFound" />
    ) : (
      <EmptyNote text="stock.noDevices" way={emptyListAction('addStock')} />
    )
  }
  return (
    <>
      <CardList>
        {units.slice(0, shown).map((unit) => (
          <div key={unit.id} className="flex items-center">
            {ticked && (
              <span className="ps-3">
                <Checkbox
                  bare
                  text={{ en: `${deviceTitle(unit)} ${unit.imei1}` }}
                  value={ticked.includes(unit.id)}
                  onChange={() => onPick(unit)}
                />
              </span>
            )}
            <div className="min-w-0 flex-1">
              <DeviceRow d={unit} onClick={() => onPick(unit)} />
            </div>
          </div>
        ))}
      </CardList>
      {units.length > shown && (
        <MoreRows more={{ load: () => setShown(shown + rowsAtOnce), isBusy: false, error: null }} />
      )}
    </>
  )
}
