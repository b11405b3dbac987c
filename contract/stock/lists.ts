import { daysBetween, shopDay } from '../days.ts'

/*
 * What the stock page and its exports have in common. Don't import schemas here, so that screens don't have to load the schema
 * library.
 */

/** The columns that a list of units can have, in their order. */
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

/** The number of days since the unit last came in (`first_seen_at`), until today or until it left. */
export const daysInStock = (unit: { first_seen_at: string; left_at: string | null }, now = new Date()) =>
  Math.max(
    0,
    daysBetween(shopDay(new Date(unit.first_seen_at)), shopDay(unit.left_at ? new Date(unit.left_at) : now)),
  )

/** Sorts numbers in texts by value: 8 GB before 12 GB. */
const compareTexts = new Intl.Collator(undefined, { numeric: true }).compare

/** Returns a sorted copy. Equal rows keep their order. Rows without a value are last in both directions. */
export function sortRowsBy<Row>(
  rows: readonly Row[],
  sortValueOf: (row: Row) => string | number | null | undefined,
  isAscending: boolean,
): Row[] {
  return rows
    .map((row) => ({ row, value: sortValueOf(row) }))
    .sort(({ value: a }, { value: b }) => {
      if (a == null || b == null) return Number(a == null) - Number(b == null)
      const order = typeof a === 'number' && typeof b === 'number' ? a - b : compareTexts(`${a}`, `${b}`)
      return isAscending ? order : -order
    })
    .map(({ row }) => row)
}

/** The sizes of stickers in millimetres, or a whole A4 sheet. */
export const stickerSizes = ['38x25', '40x30', '50x25', '50x30', '58x40', '60x40', '70x40', 'a4'] as const

/** The maximum number of units or items in one print. Their ids are in the URL, which can't be longer. */
export const maxStickers = 500

/** The categories into which a unit can be changed. */
export const reclassifyTargets = ['phone', 'tablet', 'watch'] as const
export type ReclassifyTarget = (typeof reclassifyTargets)[number]
