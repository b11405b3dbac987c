import { useState } from 'react'
import type { Device } from '../../../contract/stock/devices.ts'
import { useDevicesQuery } from '../../foundation/connection/reads.ts'
import { CardList, EmptyNote, LoadState, SearchBox } from '../../foundation/kit/index.ts'
import { useBarcodeScan } from '../../foundation/scan/index.ts'
import { DeviceRow } from './DeviceRow.tsx'
import { NoUnitsNote } from './NoUnitsNote.tsx'

interface Props {
  /** The maximum number of units to show. */
  maxRows: number
  /** The ids of units that are already chosen. */
  excludedIds?: string[]
  includesFaulty?: boolean
  onPick: (unit: Device) => void
}

/** Finds a unit in stock by typing or scanning. */
export function InStockSearch({ maxRows, excludedIds = [], includesFaulty, onPick }: Props) {
  const [q, setQ] = useState('')
  // Handle scanned codes here. Otherwise the app would open the page of the scanned phone, and the user's input on this one would
  // be lost.
  useBarcodeScan(setQ)
  const { data, error, refetch, isFetching } = useDevicesQuery({
    status: 'in_stock',
    limit: 50,
    ...(includesFaulty && { with_faulty: true }),
    ...(q && { q }),
  })
  const offeredUnits = data?.filter(({ id }) => !excludedIds.includes(id)).slice(0, maxRows)
  return (
    <div className="space-y-3">
      <SearchBox scan value={q} onChange={setQ} placeholder="stock.searchPlaceholder" />
      {!offeredUnits && <LoadState error={error} retry={refetch} />}
      {offeredUnits?.length === 0 &&
        (q || data?.length ? (
          <EmptyNote text="common.nothingFound" />
        ) : (
          <NoUnitsNote isFetching={isFetching} />
        ))}
      {!!offeredUnits?.length && (
        <CardList>
          {offeredUnits.map((unit) => (
            <DeviceRow key={unit.id} unit={unit} onClick={() => onPick(unit)} />
          ))}
        </CardList>
      )}
    </div>
  )
}
