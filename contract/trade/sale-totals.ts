import {
  type Paisa,
  type Rupees,
  splitByWeight,
  splitInWholeRupees,
  sumOf,
  toPaisa,
  toRupees,
} from '../money.ts'
import type { ShopSettings } from '../settings/settings.ts'
import type { DeviceCategory } from '../stock/values.ts'
import type { Sale, SaleLine } from './sales.ts'

/*
 * Calculates a sale, for the screen while the salesman types, and for the server when it saves: both must get the same result.
 * Uses rupees instead of paisa, because the rounding of the tax is defined in rupees.
 */

export interface SaleTotalsInput {
  units: (SeenTax & { device_id?: string; price: Rupees; category?: DeviceCategory | null | undefined })[]
  /** Everything except units. An item can have its own tax rate, and `tax_inclusive` says whether its price includes that tax. */
  misc: (SeenTax & {
    accessory_id?: string | null | undefined
    qty: number
    unit_price: Rupees
    tax_rate?: number | null | undefined
    tax_inclusive?: boolean | null | undefined
    sold_line_id?: string | null | undefined
  })[]
  /** For a late write: the customer has already paid the tax that the screen has shown, whatever the settings are now. */
  usesSeenTax?: boolean
  discount: Rupees
  /** 0: no tax on the whole bill, even on items with their own rate. */
  tax_rate: number
  /** Only in an edit: the saved bill, without returned goods. */
  edited?: EditedSale | undefined
}

export type EditedSale = Pick<Sale, 'tax_rate'> & {
  lines: (SavedLineIdentity &
    Pick<SaleLine, 'line_total' | 'discount' | 'tax_rate' | 'tax_inclusive' | 'net_total'>)[]
}

export type TaxSettings = Pick<ShopSettings, 'phones_tax_at_import' | 'tax_enabled' | 'tax_inclusive'>

interface Tax {
  rate: number
  /** The price includes the tax. */
  inclusive: boolean
}

interface SeenTax {
  seen_tax?: Tax | null | undefined
}

interface TaxedLine extends Tax {
  amount: Rupees
}

export interface LineTotals extends TaxedLine {
  discount: Rupees
  tax: Rupees
  /** What the customer pays for the line. These amounts add up to the total. */
  net_total: Rupees
}

export interface SaleTotals {
  subtotal: Rupees
  /** Never more than the subtotal. */
  discount: Rupees
  /** Includes the tax that is already part of the prices. */
  tax: Rupees
  total: Rupees
  /** Units first, then everything else. */
  lines: LineTotals[]
}

/** The price of a line minus its share of the discount. It must not be below the lowest price that the owner allows. */
export const discountedPaisa = ({ amount, discount }: Pick<LineTotals, 'amount' | 'discount'>): Paisa =>
  toPaisa(amount) - toPaisa(discount)

export const roundTax = (amount: number) => Math.round((amount + Number.EPSILON) * 100) / 100

export function calculateSaleTotals(sale: SaleTotalsInput, shop: Partial<TaxSettings> = {}): SaleTotals {
  const taxedLines = listTaxedLines(sale, shop)
  const grossTotal = sumOf(taxedLines, (line) => line.amount)
  const discount = Math.min(Math.max(0, sale.discount), grossTotal)
  const discountShares = splitDiscount(discount, taxedLines, grossTotal)
  const netAmounts = taxedLines.map((line, index) => line.amount - discountShares[index]!)
  const taxAmounts = taxedLines.every((line) => line.rate === sale.tax_rate && !line.inclusive)
    ? // If all lines have the same rate and no price includes tax, calculate the tax on the whole bill, then split it.
      splitByWeight(
        toPaisa(roundTax((roundTax(grossTotal - discount) * sale.tax_rate) / 100)),
        netAmounts,
      ).map(toRupees)
    : taxedLines.map(({ rate, inclusive }, index) =>
        roundTax((netAmounts[index]! * rate) / (inclusive ? 100 + rate : 100)),
      )
  const lines = taxedLines.map((line, index) => ({
    ...line,
    discount: discountShares[index]!,
    tax: taxAmounts[index]!,
    net_total: roundTax(netAmounts[index]! + (line.inclusive ? 0 : taxAmounts[index]!)),
  }))
  return keepSavedAmounts(sale.edited, sumUpLines(lines))
}

/** If an edit changes no amount, each line keeps its saved amounts. A new calculation could round them differently. */
function keepSavedAmounts(edited: EditedSale | undefined, totals: SaleTotals): SaleTotals {
  if (!edited) return totals
  // Put units first, as on the new bill.
  const sortedLines = [...edited.lines].sort((a, b) => Number(!a.device_id) - Number(!b.device_id))
  const savedTotals = sumUpLines(
    sortedLines.map(({ line_total: amount, tax_rate: rate, tax_inclusive: inclusive, ...line }) => ({
      ...{ amount, rate, inclusive, discount: line.discount, net_total: line.net_total },
      tax: inclusive
        ? roundTax(((amount - line.discount) * rate) / (100 + rate))
        : roundTax(line.net_total - amount + line.discount),
    })),
  )
  const serializeAmounts = ({ lines, discount }: SaleTotals) =>
    JSON.stringify([discount, ...lines.map(({ amount, rate, inclusive }) => [amount, rate, inclusive])])
  return serializeAmounts(savedTotals) === serializeAmounts(totals) ? savedTotals : totals
}

export const sumUpLines = (lines: LineTotals[]): SaleTotals => ({
  subtotal: roundTax(sumOf(lines, (line) => line.amount)),
  discount: roundTax(sumOf(lines, (line) => line.discount)),
  tax: roundTax(sumOf(lines, (line) => line.tax)),
  total: roundTax(sumOf(lines, (line) => line.net_total)),
  lines,
})

/** Whether the bill can show the tax as a row between subtotal and total. It can't if some prices include the tax. */
export const isTaxOnTop = ({ subtotal, discount, tax, total }: Omit<SaleTotals, 'lines'>) =>
  toPaisa(subtotal) - toPaisa(discount) + toPaisa(tax) === toPaisa(total)

function listTaxedLines(sale: SaleTotalsInput, shop: Partial<TaxSettings>): TaxedLine[] {
  const { units, misc, tax_rate } = sale
  const pricesIncludeTax = Boolean(shop.tax_enabled && shop.tax_inclusive)
  const toTaxedLine = (line: LineIdentity & SeenTax, amount: Rupees, currentTax: Tax): TaxedLine => {
    // A late write keeps the tax that the screen has shown, because the customer has already paid this amount.
    const seenTax = sale.usesSeenTax ? line.seen_tax : null
    const { rate, inclusive } = seenTax ?? findSavedTax(sale, line) ?? (tax_rate > 0 ? currentTax : noTax)
    return { amount, ...(rate > 0 ? { rate, inclusive } : noTax) }
  }
  return [
    ...units.map((line) =>
      toTaxedLine(line, line.price, {
        rate: shop.phones_tax_at_import && (line.category ?? 'phone') === 'phone' ? 0 : tax_rate,
        inclusive: pricesIncludeTax,
      }),
    ),
    ...misc.map((line) =>
      toTaxedLine(line, roundTax(line.qty * line.unit_price), {
        rate: line.tax_rate ?? tax_rate,
        inclusive: line.tax_rate == null ? pricesIncludeTax : Boolean(line.tax_inclusive),
      }),
    ),
  ]
}

const noTax: Tax = { rate: 0, inclusive: false }

/** Finds the tax with which a line of the edited bill was sold. Today's tax settings apply only to new lines. */
function findSavedTax({ tax_rate, edited }: SaleTotalsInput, line: LineIdentity): Tax | undefined {
  if (!edited) return
  const savedLine = findSavedLine(edited.lines, line)
  // Today's tax settings apply to a new line, and to every line of a bill that was sold without tax.
  if (!savedLine || !(edited.tax_rate || savedLine.tax_rate)) return
  if (edited.tax_rate && !tax_rate) return noTax
  // If the user has changed the bill's tax rate, lines that had the old rate get the new one.
  const rate = savedLine.tax_rate === edited.tax_rate ? tax_rate : savedLine.tax_rate
  return { rate, inclusive: savedLine.tax_inclusive }
}

type LineIdentity = Partial<Pick<SaleLine, 'device_id' | 'accessory_id'>> & {
  sold_line_id?: string | null | undefined
}
type SavedLineIdentity = Omit<LineIdentity, 'sold_line_id'> & { id?: string }

/**
 * Finds the line of the edited bill that a line continues: a unit's own line, or else the one that `sold_line_id` names. A line
 * must not take over the tax and the lowest price of another item.
 */
export const findSavedLine = <Saved extends SavedLineIdentity>(
  savedLines: Saved[],
  line: LineIdentity,
): Saved | undefined =>
  savedLines.find(
    ({ id, device_id, accessory_id }) =>
      (device_id ?? null) === (line.device_id ?? null) &&
      (accessory_id ?? null) === (line.accessory_id ?? null) &&
      (device_id || (id && id === line.sold_line_id)),
  )

/** Splits the discount in proportion to the amounts. The last line gets the rounding difference. */
function splitDiscount(discount: Rupees, lines: TaxedLine[], grossTotal: Rupees): Rupees[] {
  if (discount <= 0) return lines.map(() => 0)
  // Without tax, split the discount into whole rupees. Otherwise the refund for a returned line could contain paisa, which nobody
  // has in cash.
  if (lines.every(({ rate }) => rate === 0))
    return splitInWholeRupees(
      toPaisa(discount),
      lines.map(({ amount }) => toPaisa(amount)),
    ).map(toRupees)
  const shares = lines.map((line) => roundTax((discount * line.amount) / grossTotal))
  const roundingDifference = roundTax(discount - sumOf(shares, (share) => share))
  return shares.map((share, index) =>
    index === shares.length - 1 ? roundTax(share + roundingDifference) : share,
  )
}
