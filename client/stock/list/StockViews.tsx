/*
 * Draws the listed units as a table, cards, tiles or lines. `StockUnits` defers the view, the rows
 * and their order, and hands them to the memoized `ChosenView`, which picks one of the four views.
 * The views keep no state: they report taps through the callbacks, and the caller answers with new
 * props. A defined `selectedIds`, even an empty one, makes them offer selection and leave out the
 * actions of each unit.
 */
import { Square, SquareCheck } from 'lucide-react'
import { memo, useDeferredValue, useId, useMemo } from 'react'
import type { Device } from '../../../contract/stock/devices.ts'
import type { StockColumnKey } from '../../../contract/stock/lists.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import {
  Checkbox,
  DataTable,
  DotSeparated,
  LabelledByContext,
  ListRow,
  MoneyAmount,
  type TableColumn,
  VirtualRows,
  VirtualTiles,
} from '../../foundation/kit/index.ts'
import { useIsWideScreen } from '../../foundation/look/wideScreen.ts'
import { fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { deviceTitle } from '../units/labels.ts'
import {
  type ColumnSort,
  columnValues,
  isEmptyValue,
  nextColumnSort,
  sumPrices,
  visibleTableColumns,
} from './columns.ts'
import { CostLine, DeviceCard, DeviceRowActions } from './DeviceCard.tsx'
import { BrandInitials, NotInStockBadge } from './DeviceRow.tsx'
import type { StockView } from './viewChoices.tsx'

/* The four views of the stock list. For speed, each renders only the units near the visible part of the screen. */

interface UnitControls {
  /**
   * Works as a set: values and table columns appear in the order of `stockColumns`, whatever the
   * order here.
   */
  fields: StockColumnKey[]
  onOpen: (id: string) => void
  onSelect: (id: string) => void
  /**
   * Of the four views, only the cards use it.
   */
  onSell: (id: string) => void
}

interface ViewProps extends UnitControls {
  rows: Device[]
  /** The ids of the selected units. `undefined`: the user isn't selecting any. */
  selectedIds: string[] | undefined
}

interface UnitProps extends UnitControls {
  unit: Device
  /** `undefined`: the user isn't selecting units. */
  isSelected: boolean | undefined
}

export type StockUnitsProps = TableProps & { view: StockView }

/** Shows the units. `useDeferredValue` lets the buttons react before the long list is rendered. */
export function StockUnits({ view, rows, columnSort, ...viewProps }: StockUnitsProps) {
  // React first renders with the old values, which `memo` on `ChosenView` makes cheap, and then
  // builds the new list in the background. Without `memo`, that first pass would render the long
  // list as well. The order is deferred along with the rows, so the table's headings don't
  // announce an order that the rows don't have yet. `selectedIds` isn't deferred, so a tick shows
  // at once.
  return (
    <ChosenView
      view={useDeferredValue(view)}
      rows={useDeferredValue(rows)}
      columnSort={useDeferredValue(columnSort)}
      {...viewProps}
    />
  )
}

const ChosenView = memo(({ view, columnSort, onSort, ...viewProps }: StockUnitsProps) => {
  if (view === 'table') return <StockTableView columnSort={columnSort} onSort={onSort} {...viewProps} />
  // Each view other than `table` needs an entry here, or `View` is `undefined` and React throws.
  const View = { cards: StockCardsView, grid: StockGridView, list: StockListView }[view]
  return <View {...viewProps} />
})

/**
 * Identifies a unit by its id rather than its position, so that sorting or filtering doesn't turn
 * one unit's row into another's.
 */
const idOf = ({ id }: Device) => id

/**
 * `selectedIds?.includes` yields three states: `undefined` if the user isn't selecting, `false`
 * for an empty or other selection, and `true` for a picked unit.
 */
const StockCardsView = ({ rows, selectedIds, ...controls }: ViewProps) => (
  <VirtualTiles rows={rows} keyOf={idOf} width={360} height={210} maxColumns={2}>
    {(unit) => <UnitCard unit={unit} isSelected={selectedIds?.includes(unit.id)} {...controls} />}
  </VirtualTiles>
)

/**
 * Gets its own `isSelected` instead of the whole array of ids, so that a tick renders only the
 * unit it changes. The functions bound to the unit's id are made in here, because new ones from
 * the parent would defeat `memo`.
 */
const UnitCard = memo(({ unit, isSelected, fields, onOpen, onSelect, onSell }: UnitProps) => (
  <DeviceCard
    unit={unit}
    fields={fields}
    showsActions={isSelected === undefined}
    onOpen={() => onOpen(unit.id)}
    onSell={() => onSell(unit.id)}
    isSelected={isSelected}
    onSelect={isSelected === undefined ? undefined : () => onSelect(unit.id)}
  />
))

const StockGridView = ({ rows, selectedIds, ...controls }: ViewProps) => (
  <VirtualTiles rows={rows} keyOf={idOf} width={135} height={210} maxColumns={5}>
    {(unit) => <UnitTile unit={unit} isSelected={selectedIds?.includes(unit.id)} {...controls} />}
  </VirtualTiles>
)

const UnitTile = memo(({ unit, isSelected, fields, onOpen, onSelect }: UnitProps) => {
  const { cls } = useUiLanguage()
  const isSelecting = isSelected !== undefined
  // Makes the ids of the title and the facts unique on the page, so that the controls in the
  // corner are labelled by their own tile.
  const idPrefix = useId()
  // The corner sits beside the button and not in it, because HTML allows no button inside another.
  // While selecting, `pointer-events-none` lets a tap on the mark reach the button below. Price,
  // cost and status are excluded from the facts because they have their own places in the tile.
  // React omits `aria-pressed` when it is `undefined`, so the tile is announced as a toggle only
  // while selecting.
  return (
    <div className={`card relative h-full ${isSelected ? 'ring-2 ring-ink' : ''}`}>
      <button
        type="button"
        aria-pressed={isSelected}
        onClick={() => (isSelecting ? onSelect : onOpen)(unit.id)}
        className="flex size-full flex-col items-start gap-1.5 rounded-card p-3 text-start hover:bg-ground"
      >
        <BrandInitials name={unit.brand_name} />
        <span id={`${idPrefix}title`} className="line-clamp-2 text-sm font-bold wrap-anywhere">
          <bdi>{deviceTitle(unit)}</bdi>
        </span>
        <span id={`${idPrefix}facts`} className={`line-clamp-3 text-muted wrap-anywhere ${cls('sm')}`}>
          <UnitValues unit={unit} fields={fields} excludedKeys={['asking', 'cost', 'status']} />
        </span>
        <span className="mt-auto">
          {unit.asking_price != null && <MoneyAmount value={unit.asking_price} tone="ink" />}
          <CostLine unit={unit} fields={fields} />
        </span>
        {fields.includes('status') && <NotInStockBadge unit={unit} />}
      </button>
      <span className={`absolute end-1.5 top-2.5 ${isSelecting ? 'pointer-events-none p-2' : ''}`}>
        <LabelledByContext value={`${idPrefix}title ${idPrefix}facts`}>
          {isSelecting ? <SelectionMark isSelected={isSelected} /> : <DeviceRowActions unit={unit} small />}
        </LabelledByContext>
      </span>
    </div>
  )
})

const StockListView = ({ rows, selectedIds, ...controls }: ViewProps) => (
  <VirtualRows rows={rows} keyOf={idOf}>
    {(unit) => <UnitLine unit={unit} isSelected={selectedIds?.includes(unit.id)} {...controls} />}
  </VirtualRows>
)

/**
 * Status stays among the values here, since a line has no badge for it. `useIsWideScreen()` comes
 * first in its expression so that the hook runs on every render.
 */
const UnitLine = memo(({ unit, isSelected, fields, onOpen, onSelect }: UnitProps) => (
  <ListRow
    wrap={useIsWideScreen() || 'title'}
    title={deviceTitle(unit)}
    sub={<UnitValues unit={unit} fields={fields} excludedKeys={['asking', 'cost']} />}
    right={
      <span className="flex flex-col items-end">
        {unit.asking_price != null && <MoneyAmount value={unit.asking_price} tone="ink" />}
        <CostLine unit={unit} fields={fields} />
      </span>
    }
    {...(isSelected === undefined
      ? { onClick: () => onOpen(unit.id), actions: <DeviceRowActions unit={unit} small /> }
      : {
          onClick: () => onSelect(unit.id),
          isSelected,
          icon: <SelectionMark isSelected={isSelected} />,
          iconTone: '',
        })}
  />
))

/**
 * Empty values are dropped before the dots are set. A unit with a storage and a colour but no
 * battery figure shows two values and one dot.
 */
function UnitValues({
  unit,
  fields,
  excludedKeys,
}: Pick<UnitProps, 'unit' | 'fields'> & { excludedKeys: StockColumnKey[] }) {
  const { pick, ur } = useUiLanguage()
  return (
    <>
      {/* Set the direction of the line to that of the screen, whatever script its first value has. */}
      {ur && '\u200f'}
      <DotSeparated>{columnValues(unit, fields, pick, excludedKeys).map(({ value }) => value)}</DotSeparated>
    </>
  )
}

/**
 * Only draws the state. The button or row around it handles the tap.
 */
const SelectionMark = ({ isSelected }: { isSelected: boolean }) =>
  isSelected ? <SquareCheck /> : <Square className="text-muted" />

interface TableProps extends ViewProps {
  /** The order of the list. `rows` is already sorted by it. */
  columnSort: ColumnSort | null
  /**
   * Receives `null` when the list should return to the page's own order.
   */
  onSort: (columnSort: ColumnSort | null) => void
}

function StockTableView({ rows, fields, columnSort, onSort, onOpen, selectedIds, onSelect }: TableProps) {
  const { pick } = useUiLanguage()
  // The check for empty columns may have to read every row, so it is repeated only when the fields
  // or the rows change, not on each tick.
  const visibleColumns = useMemo(() => visibleTableColumns(fields, rows), [fields, rows])
  // The name column is there whatever `fields` holds. Totals cover all of `rows`, not just those
  // on the screen. A money column other than `cost` is summed from `asking_price`, so a new one
  // needs its own case here.
  const columns: TableColumn<Device>[] = [
    {
      key: 'name',
      heading: 'stock.col.device',
      sortable: true,
      total: fillIn(pick('stock.col.total'), { n: rows.length }),
      // Put the checkbox into the first column, which stays visible when a phone scrolls sideways.
      cell: (unit, index) => (
        <span className="flex items-center gap-2">
          {selectedIds && (
            <Checkbox
              hidesText
              text="label.pick"
              value={selectedIds.includes(unit.id)}
              onChange={() => onSelect(unit.id)}
            />
          )}
          <span className="number text-xs font-normal text-muted">{index + 1}</span>
          {deviceTitle(unit)}
        </span>
      ),
    },
    ...visibleColumns.map(
      ({ key, label, getValue, numeric, ltr, money }): TableColumn<Device> => ({
        key,
        heading: label,
        sortable: true,
        isNumeric: Boolean(numeric),
        total: money && formatMoney(sumPrices(rows, key === 'cost' ? 'cost_price' : 'asking_price')),
        // The test for empty values comes first and lets 0 through: a unit with 0 days shows 0,
        // and only a missing value becomes a dash. In the last case, "Space Gray" has 10
        // characters and stays on one line, while "Sierra Blue" has 11 and may wrap.
        cell(unit) {
          const cellValue = getValue(unit, pick)
          if (isEmptyValue(cellValue)) return '—'
          if (money) return formatMoney(cellValue)
          if (ltr) return <span className="number text-xs">{cellValue}</span>
          // Wrap only long texts, so that most rows need a single line.
          return String(cellValue).length > 10 ? (
            cellValue
          ) : (
            <span className="whitespace-nowrap">{cellValue}</span>
          )
        },
      }),
    ),
  ]
  // Added last and not marked as sortable, since `actions` is no key of `ColumnSort` and the cast
  // in `onSort` relies on that.
  if (!selectedIds)
    columns.push({
      key: 'actions',
      heading: 'del.rowEdit',
      cell: (unit) => <DeviceRowActions unit={unit} small />,
    })
  // `DataTable` takes the direction as `desc`, the reverse of `isAscending`. Three taps on the
  // days column give ascending, descending and then `null`, and a tap on another column starts
  // again with ascending. Units are picked through the checkbox, and `isPicked` only reports the
  // result to the table.
  return (
    <DataTable
      label="stock.title"
      columns={columns}
      rows={rows}
      keyOf={idOf}
      sort={columnSort && { key: columnSort.key, desc: !columnSort.isAscending }}
      onSort={(key) => onSort(nextColumnSort(columnSort, key as ColumnSort['key']))}
      onOpen={({ id }) => onOpen(id)}
      isPicked={({ id }) => Boolean(selectedIds?.includes(id))}
    />
  )
}
