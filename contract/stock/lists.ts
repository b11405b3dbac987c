import { daysBetween, shopDay } from '../days.ts'

/* What the stock page and its exports must say alike. No schemas here: screens load this file. */

/** The details that a list of units can show, in the order in which they always stand. */
export const stockColumnKeys = [
  'storage',
  'colour',
  'condition',
  'pta',
  'sim_time',
  'battery',
  'cycles',
  'region',
  'sim',
  'simlock',
  'grade',
  'ram',
  'imei',
  'imei2',
  'serial',
  'barcode',
  'days',
  'source',
  'shelf',
  'reserved',
  'cost',
  'asking',
  'status',
  'verification',
] as const
export type StockColumnKey = (typeof stockColumnKeys)[number]

export const defaultStockFields: StockColumnKey[] = [
  'storage',
  'colour',
  'condition',
  'pta',
  'battery',
  'cycles',
  'region',
  'sim',
  'imei',
  'days',
  'cost',
  'asking',
  'status',
]

/** From the day on which it last came in, up to today or the day on which it left. */
export const daysInStock = (unit: { first_seen_at: string; left_at: string | null }, now = new Date()) =>
  Math.max(
    0,
    daysBetween(shopDay(new Date(unit.first_seen_at)), shopDay(unit.left_at ? new Date(unit.left_at) : now)),
  )

/** 8 GB before 12 GB. */
const compareTexts = new Intl.Collator(undefined, { numeric: true }).compare

/** A new list. Equal rows keep their order, and those without a value come last in either direction. */
export function sortRowsBy<Row>(
  rows: readonly Row[],
  valueIn: (row: Row) => string | number | null | undefined,
  up: boolean,
): Row[] {
  return rows
    .map((row) => ({ row, value: valueIn(row) }))
    .sort(({ value: one }, { value: other }) => {
      if (one == null || other == null) return Number(one == null) - Number(other == null)
      const order =
        typeof one === 'number' && typeof other === 'number'
          ? one - other
          : compareTexts(`${one}`, `${other}`)
      return up ? order : -order
    })
    .map(({ row }) => row)
}

/** What a sticker is printed on, in millimetres, or a whole sheet of them. */
export const stickerSizes = ['38x25', '40x30', '50x25', '50x30', '58x40', '60x40', '70x40', 'a4'] as const

/** So many units or items get their stickers at once: their ids travel in the address. */
export const maxStickers = 500

/** By price: on the screen, in its table and in the download. A unit without one has no place among them, and stands last. */
export const priceSortKey = (unit: { asking_price: number | null }) => unit.asking_price || null

/** The kinds that a unit can be changed into. */
export const retypeTargets = ['phone', 'tablet', 'watch'] as const
export type RetypeTarget = (typeof retypeTargets)[number]
