import { Square, SquareCheck } from 'lucide-react'
import { memo, useDeferredValue, useId, useMemo } from 'react'
import type { Device } from '../../../contract/stock/devices.ts'
import type { StockColumnKey } from '../../../contract/stock/lists.ts'
import { formatMoney } from '../../foundation/format/index.ts'
import {
  Checkbox,
  DataTable,
  Facts,
  LabelledByContext,
  ListRow,
  MoneyAmount,
  type TableColumn,
  VirtualRows,
  VirtualTiles,
} from '../../foundation/kit/index.ts'
import { fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { deviceTitle } from '../units/labels.ts'
import {
  type ColumnSort,
  columnValues,
  isEmptyValue,
  nextColumnSort,
  totalOf,
  visibleTableColumns,
} from './columns.ts'
import { CostLine, DeviceCard, DeviceRowActions } from './DeviceCard.tsx'
import { BrandMark, NotInStockBadge } from './DeviceRow.tsx'
import type { StockView } from './viewChoices.tsx'

/* The four ways to show the list. For speed, each renders only the units near the visible part of the screen. */

interface UnitControls {
  fields: StockColumnKey[]
  onOpen: (id: string) => void
  onPick: (id: string) => void
  onSell: (id: string) => void
}

interface ViewProps extends UnitControls {
  rows: Device[]
  /** The ids of the selected units. `undefined`: the user isn't selecting any. */
  picked: string[] | undefined
}

interface UnitProps extends UnitControls {
  d: Device
  /** `undefined`: the user isn't selecting units. */
  isPicked: boolean | undefined
}

type UnitsProps = TableProps & { view: StockView }

/** Shows the units. `useDeferredValue` lets the buttons react before the long list is rendered. */
export function StockUnits({ view, rows, by, ...rest }: UnitsProps) {
  return (
    <ChosenView
      view={useDeferredValue(view)}
      rows={useDeferredValue(rows)}
      by={useDeferredValue(by)}
      {...rest}
    />
  )
}

const ChosenView = memo(({ view, by, onSort, ...list }: UnitsProps) => {
  if (view === 'table') return <StockTableView by={by} onSort={onSort} {...list} />
  const View = { cards: StockCardsView, grid: StockGridView, list: StockListView }[view]
  return <View {...list} />
})

const idOf = ({ id }: Device) => id

const StockCardsView = ({ rows, picked, ...controls }: ViewProps) => (
  <VirtualTiles rows={rows} keyOf={idOf} width={360} height={210} mostAcross={2}>
    {(d) => <UnitCard d={d} isPicked={picked?.includes(d.id)} {...controls} />}
  </VirtualTiles>
)

const UnitCard = memo(({ d, isPicked, fields, onOpen, onPick, onSell }: UnitProps) => (
  <DeviceCard
    d={d}
    fields={fields}
    actions={isPicked === undefined}
    onOpen={() => onOpen(d.id)}
    onSell={() => onSell(d.id)}
    selected={isPicked}
    onSelect={isPicked === undefined ? undefined : () => onPick(d.id)}
  />
))

const StockGridView = ({ rows, picked, ...controls }: ViewProps) => (
  <VirtualTiles rows={rows} keyOf={idOf} width={135} height={210} mostAcross={5}>
    {(d) => <UnitTile d={d} isPicked={picked?.includes(d.id)} {...controls} />}
  </VirtualTiles>
)

const UnitTile = memo(({ d, isPicked, fields, onOpen, onPick }: UnitProps) => {
  const { cls } = useUiLanguage()
  const isPicking = isPicked !== undefined
  const name = useId()
  return (
    <div className={`card relative h-full ${isPicked ? 'ring-2 ring-ink' : ''}`}>
      <button
        type="button"
        aria-pressed={isPicked}
        onClick={() => (isPicking ? onPick : onOpen)(d.id)}
        className="flex size-full flex-col items-start gap-1.5 rounded-card p-3 text-start hover:bg-ground"
      >
        <BrandMark name={d.brand_name} />
        <span id={`${name}title`} className="line-clamp-2 text-sm font-bold wrap-anywhere">
          <bdi>{deviceTitle(d)}</bdi>
        </span>
        <span id={`${name}facts`} className={`line-clamp-3 text-muted wrap-anywhere ${cls('sm')}`}>
          <Values d={d} fields={fields} without={['asking', 'cost', 'status']} />
        </span>
        <span className="mt-auto">
          {d.asking_price != null && <MoneyAmount value={d.asking_price} tone="ink" />}
          <CostLine d={d} fields={fields} />
        </span>
        {fields.includes('status') && <NotInStockBadge unit={d} />}
      </button>
      <span className={`absolute end-1.5 top-2.5 ${isPicking ? 'pointer-events-none p-2' : ''}`}>
        <LabelledByContext value={`${name}title ${name}facts`}>
          {isPicking ? <PickMark on={isPicked} /> : <DeviceRowActions d={d} small />}
        </LabelledByContext>
      </span>
    </div>
  )
})

const StockListView = ({ rows, picked, ...controls }: ViewProps) => (
  <VirtualRows rows={rows} keyOf={idOf}>
    {(d) => <UnitLine d={d} isPicked={picked?.includes(d.id)} {...controls} />}
  </VirtualRows>
)

const UnitLine = memo(({ d, isPicked, fields, onOpen, onPick }: UnitProps) => (
  <ListRow
    wrap="title"
    title={deviceTitle(d)}
    sub={<Values d={d} fields={fields} without={['asking', 'cost']} />}
    right={
      <span className="flex flex-col items-end">
        {d.asking_price != null && <MoneyAmount value={d.asking_price} tone="ink" />}
        <CostLine d={d} fields={fields} />
      </span>
    }
    {...(isPicked === undefined
      ? { onClick: () => onOpen(d.id), actions: <DeviceRowActions d={d} small /> }
      : { onClick: () => onPick(d.id), pressed: isPicked, icon: <PickMark on={isPicked} />, iconTone: '' })}
  />
))

function Values({ d, fields, without }: Pick<UnitProps, 'd' | 'fields'> & { without: StockColumnKey[] }) {
  const { pick, ur } = useUiLanguage()
  return (
    <>
      {/* Set the direction of the line to that of the screen, whatever script its first value has. */}
      {ur && '\u200f'}
      <Facts>
        {columnValues(d, fields, pick, without).map(({ column, value }) =>
          column.numeric ? `${pick(column.label)} ${value}` : value,
        )}
      </Facts>
    </>
  )
}

const PickMark = ({ on }: { on: boolean }) => (on ? <SquareCheck /> : <Square className="text-muted" />)

interface TableProps extends ViewProps {
  /** The order of the list. `rows` is already sorted by it. */
  by: ColumnSort | null
  onSort: (by: ColumnSort | null) => void
}

function StockTableView({ rows, fields, by, onSort, onOpen, picked, onPick }: TableProps) {
  const { pick } = useUiLanguage()
  const visible = useMemo(() => visibleTableColumns(fields, rows), [fields, rows])
  const columns: TableColumn<Device>[] = [
    {
      key: 'name',
      head: 'stock.col.device',
      sortable: true,
      total: fillIn(pick('stock.col.total'), { n: rows.length }),
      // Put the checkbox into the first column, which stays visible when a phone scrolls sideways.
      cell: (d, index) => (
        <span className="flex items-center gap-2">
          {picked && (
            <Checkbox bare text="label.pick" value={picked.includes(d.id)} onChange={() => onPick(d.id)} />
          )}
          <span className="number text-xs font-normal text-muted">{index + 1}</span>
          {deviceTitle(d)}
        </span>
      ),
    },
    ...visible.map(
      ({ key, label, value, numeric, ltr, money }): TableColumn<Device> => ({
        key,
        head: label,
        sortable: true,
        figure: Boolean(numeric),
        total: money && formatMoney(totalOf(rows, key === 'cost' ? 'cost_price' : 'asking_price')),
        cell(d) {
          const shown = value(d, pick)
          if (isEmptyValue(shown)) return '—'
          if (money) return formatMoney(shown)
          if (ltr) return <span className="number text-xs">{shown}</span>
          // Wrap only long texts, so that most rows need a single line.
          return String(shown).length > 10 ? shown : <span className="whitespace-nowrap">{shown}</span>
        },
      }),
    ),
  ]
  if (!picked)
    columns.push({ key: 'actions', head: 'del.rowEdit', cell: (d) => <DeviceRowActions d={d} small /> })
  return (
    <DataTable
      label="stock.title"
      columns={columns}
      rows={rows}
      keyOf={idOf}
      sort={by && { key: by.key, desc: !by.up }}
      onSort={(key) => onSort(nextColumnSort(by, key as ColumnSort['key']))}
      onOpen={({ id }) => onOpen(id)}
      isPicked={({ id }) => Boolean(picked?.includes(id))}
    />
  )
}
