import type { Device } from '../../../contract/stock/devices.ts'
import {
  daysInStock,
  type StockColumnKey,
  sortRowsBy,
  stockColumnKeys,
} from '../../../contract/stock/lists.ts'
import { takesImei } from '../../../contract/stock/values.ts'
import type { TextKey } from '../../texts/index.ts'
import { deviceStatusLabel, deviceTitle, gradeLabel, simLockLabel, simTypeLabel } from '../units/labels.ts'
import type { TextLookup } from './specLine.ts'

type ColumnValue = string | number | null | undefined

interface StockColumn {
  key: StockColumnKey
  label: TextKey
  getValue: (unit: Device, pick: TextLookup) => ColumnValue
  numeric?: true
  /** A code, or a figure with its unit. It is written from left to right in every language. */
  ltr?: true
  money?: true
}

const columns: Record<StockColumnKey, Omit<StockColumn, 'key'>> = {
  storage: {
    label: 'stock.storageShort',
    getValue: (unit) =>
      unit.category !== 'watch' ? unit.storage_name : unit.size_mm ? `${unit.size_mm}mm` : null,
  },
  colour: { label: 'stock.col.colour', getValue: (unit) => unit.colour_name },
  condition: {
    label: 'stock.conditionShort',
    getValue: (unit, pick) => pick(`stock.condition.${unit.condition}`),
  },
  pta: {
    label: 'stock.ptaShort',
    getValue: (unit, pick) => (takesImei(unit) ? pick(`stock.pta.${unit.pta_status}`) : null),
  },
  sim_time: { label: 'stock.col.simTime', getValue: (unit) => unit.sim_time_months, numeric: true },
  battery: {
    label: 'stock.col.battery',
    getValue: (unit) => (unit.battery_health ? `${unit.battery_health}%` : null),
    ltr: true,
  },
  cycles: { label: 'stock.col.cycles', getValue: (unit) => unit.battery_cycles, numeric: true },
  region: { label: 'devx.region', getValue: (unit) => unit.region_code, ltr: true },
  sim: {
    label: 'devx.simTypeLabel',
    getValue: (unit) => unit.sim_type && simTypeLabel(unit.sim_type),
  },
  simlock: { label: 'simlock.label', getValue: (unit) => simLockLabel(unit) || null },
  grade: { label: 'devx.grade', getValue: (unit) => unit.grade && gradeLabel(unit.grade) },
  ram: { label: 'devx.ram', getValue: (unit) => (unit.ram_gb ? `${unit.ram_gb} GB` : null), ltr: true },
  imei: { label: 'stock.col.imei', getValue: (unit) => unit.imei1, ltr: true },
  imei2: { label: 'stock.col.imei2', getValue: (unit) => unit.imei2, ltr: true },
  serial: { label: 'stock.col.serial', getValue: (unit) => unit.serial, ltr: true },
  barcode: { label: 'stock.col.barcode', getValue: (unit) => unit.barcode, ltr: true },
  days: { label: 'stock.daysIn', getValue: (unit) => daysInStock(unit), numeric: true },
  source: { label: 'stock.col.source', getValue: (unit) => unit.source_party_name },
  shelf: { label: 'stock.shelf', getValue: (unit) => unit.location },
  reserved: { label: 'stock.card.reserved', getValue: (unit) => unit.reserved_party_name },
  cost: { label: 'stock.col.cost', getValue: (unit) => unit.cost_price, numeric: true, money: true },
  asking: { label: 'stock.col.asking', getValue: (unit) => unit.asking_price, numeric: true, money: true },
  status: { label: 'stock.col.status', getValue: (unit, pick) => pick(deviceStatusLabel(unit)) },
  verification: {
    label: 'stock.col.verification',
    getValue: ({ verification_status: idCheckStatus }, pick) =>
      idCheckStatus === 'not_required' ? null : pick(`stock.verification.${idCheckStatus}`),
  },
}

export const stockColumns: StockColumn[] = stockColumnKeys.map((key) => ({ key, ...columns[key] }))

export const isEmptyValue = (value: ColumnValue): value is null | undefined | '' =>
  value == null || value === ''

/** Returns the values of a unit for the chosen columns, without the empty ones. */
export const columnValues = (
  unit: Device,
  fields: StockColumnKey[],
  pick: TextLookup,
  excludedKeys: StockColumnKey[] = [],
) =>
  stockColumns.flatMap((column) => {
    const value =
      fields.includes(column.key) && !excludedKeys.includes(column.key) ? column.getValue(unit, pick) : null
    return isEmptyValue(value) ? [] : { column, value }
  })

/** Columns that are hidden while no listed unit has a value: salesmen see no cost, and the others are only for Apple devices. */
const columnsHiddenIfEmpty: StockColumnKey[] = ['cost', 'cycles', 'region', 'sim']

/** Returns the chosen columns of the table. `String` replaces `pick`, because this check needs no translated texts. */
export const visibleTableColumns = (fields: StockColumnKey[], rows: Device[]) =>
  stockColumns.filter(
    ({ key, getValue }) =>
      fields.includes(key) &&
      (!columnsHiddenIfEmpty.includes(key) || rows.some((unit) => !isEmptyValue(getValue(unit, String)))),
  )

export interface ColumnSort {
  key: StockColumnKey | 'name'
  isAscending: boolean
}

/** Returns the order after a tap on a column title: first ascending, then descending, then the page's own order. */
export const nextColumnSort = (columnSort: ColumnSort | null, key: ColumnSort['key']): ColumnSort | null =>
  columnSort?.key !== key
    ? { key, isAscending: true }
    : columnSort.isAscending
      ? { key, isAscending: false }
      : null

export function sortByColumn(rows: Device[], columnSort: ColumnSort | null, pick: TextLookup): Device[] {
  if (!columnSort) return rows
  const { key, isAscending } = columnSort
  return sortRowsBy(
    rows,
    (unit) => (key === 'name' ? deviceTitle(unit) : columns[key].getValue(unit, pick)),
    isAscending,
  )
}

/** Returns the total in rupees. The prices are added up in paisa, to avoid rounding errors. */
export const sumPrices = (rows: Device[], priceField: 'asking_price' | 'cost_price') =>
  rows.reduce((paisa, unit) => paisa + Math.round((unit[priceField] ?? 0) * 100), 0) / 100
