import type { Device } from '../../../contract/stock/devices.ts'
import {
  daysInStock,
  priceSortKey,
  type StockColumnKey,
  sortRowsBy,
  stockColumnKeys,
} from '../../../contract/stock/lists.ts'
import { takesImei } from '../../../contract/stock/values.ts'
import type { TextKey } from '../../texts/index.ts'
import { deviceStatusLabel, deviceTitle, gradeLabel, simLockLabel, simTypeLabel } from '../units/labels.ts'
import type { TextLookup } from './specLine.ts'

type Value = string | number | null | undefined

export interface StockColumn {
  key: StockColumnKey
  label: TextKey
  value: (d: Device, pick: TextLookup) => Value
  numeric?: true
  /** A code, or a figure with its unit. It is written from left to right in every language. */
  ltr?: true
  money?: true
}

const columns: Record<StockColumnKey, Omit<StockColumn, 'key'>> = {
  storage: {
    label: 'stock.storageShort',
    value: (d) => (d.category !== 'watch' ? d.storage_name : d.size_mm ? `${d.size_mm}mm` : null),
  },
  colour: { label: 'stock.col.colour', value: (d) => d.colour_name },
  condition: { label: 'stock.conditionShort', value: (d, pick) => pick(`stock.condition.${d.condition}`) },
  pta: {
    label: 'stock.ptaShort',
    value: (d, pick) => (takesImei(d) ? pick(`stock.pta.${d.pta_status}`) : null),
  },
  sim_time: { label: 'stock.col.simTime', value: (d) => d.sim_time_months, numeric: true },
  battery: {
    label: 'stock.col.battery',
    value: (d) => (d.battery_health ? `${d.battery_health}%` : null),
    ltr: true,
  },
  cycles: { label: 'stock.col.cycles', value: (d) => d.battery_cycles, numeric: true },
  region: { label: 'devx.region', value: (d) => d.region_code, ltr: true },
  sim: {
    label: 'devx.simTypeLabel',
    value: (d) => d.sim_type && simTypeLabel(d.sim_type),
  },
  simlock: { label: 'simlock.label', value: (d) => simLockLabel(d) || null },
  grade: { label: 'devx.grade', value: (d) => d.grade && gradeLabel(d.grade) },
  ram: { label: 'devx.ram', value: (d) => (d.ram_gb ? `${d.ram_gb} GB` : null), ltr: true },
  imei: { label: 'stock.col.imei', value: (d) => d.imei1, ltr: true },
  imei2: { label: 'stock.col.imei2', value: (d) => d.imei2, ltr: true },
  serial: { label: 'stock.col.serial', value: (d) => d.serial, ltr: true },
  barcode: { label: 'stock.col.barcode', value: (d) => d.barcode, ltr: true },
  days: { label: 'stock.daysIn', value: (d) => daysInStock(d), numeric: true },
  source: { label: 'stock.col.source', value: (d) => d.source_party_name },
  shelf: { label: 'stock.shelf', value: (d) => d.location },
  reserved: { label: 'stock.card.reserved', value: (d) => d.reserved_party_name },
  cost: { label: 'stock.col.cost', value: (d) => d.cost_price, numeric: true, money: true },
  asking: { label: 'stock.col.asking', value: (d) => d.asking_price, numeric: true, money: true },
  status: { label: 'stock.col.status', value: (d, pick) => pick(deviceStatusLabel(d)) },
  verification: {
    label: 'stock.col.verification',
    value: ({ verification_status: check }, pick) =>
      check === 'not_required' ? null : pick(`stock.verification.${check}`),
  },
}

export const stockColumns: StockColumn[] = stockColumnKeys.map((key) => ({ key, ...columns[key] }))

export const isEmptyValue = (value: Value): value is null | undefined | '' => value == null || value === ''

/** Returns the values of a unit for the chosen columns, without the empty ones. */
export const columnValues = (
  d: Device,
  fields: StockColumnKey[],
  pick: TextLookup,
  without: StockColumnKey[] = [],
) =>
  stockColumns.flatMap((column) => {
    const value = fields.includes(column.key) && !without.includes(column.key) ? column.value(d, pick) : null
    return isEmptyValue(value) ? [] : { column, value }
  })

/** Returns the chosen columns, without those that are empty for all listed units. */
export const visibleTableColumns = (fields: StockColumnKey[], rows: Device[]) =>
  stockColumns.filter(
    ({ key, value }) => fields.includes(key) && rows.some((d) => !isEmptyValue(value(d, String))),
  )

export interface ColumnSort {
  key: StockColumnKey | 'name'
  up: boolean
}

/** Returns the order after a tap on a column title: first ascending, then descending, then the page's own order. */
export const nextColumnSort = (by: ColumnSort | null, key: ColumnSort['key']): ColumnSort | null =>
  by?.key !== key ? { key, up: true } : by.up ? { key, up: false } : null

export function inColumnOrder(rows: Device[], by: ColumnSort | null, pick: TextLookup): Device[] {
  if (!by) return rows
  const { key, up } = by
  if (key === 'asking') return sortRowsBy(rows, priceSortKey, up)
  return sortRowsBy(rows, (d) => (key === 'name' ? deviceTitle(d) : columns[key].value(d, pick)), up)
}

/** Returns the total in rupees. The prices are added up in paisa, to avoid rounding errors. */
export const totalOf = (rows: Device[], price: 'asking_price' | 'cost_price') =>
  rows.reduce((paisa, d) => paisa + Math.round((d[price] ?? 0) * 100), 0) / 100
