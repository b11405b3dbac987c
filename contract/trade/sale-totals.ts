import { type Paisa, type Rupees, splitByWeight, sumOf, toPaisa, toRupees } from '../money.ts'
import type { ShopSettings } from '../settings/settings.ts'
import type { DeviceCategory } from '../stock/values.ts'
import type { Sale, SaleLine } from './sales.ts'

/*
 * A sale's arithmetic, for the screen while the salesman types and for the server when it saves: both must come to the
 * same paisa. It is the one sum that is done in rupees, because its roundings are defined on them.
 */

export interface SaleSums {
  units: { device_id?: string; price: Rupees; category?: DeviceCategory | null | undefined }[]
  /** Items and typed lines. An item may bring a rate of its own, and then says itself whether its price holds the tax. */
  misc: {
    accessory_id?: string | null | undefined
    description?: string | undefined
    qty: number
    unit_price: Rupees
    tax_rate?: number | null | undefined
    tax_inclusive?: boolean | null | undefined
  }[]
  discount: Rupees
  /** 0: a bill without tax, whatever rates its items have. */
  tax_rate: number
  /** The saved bill whose place this one takes, without what came back of it. */
  edited?: EditedSale | undefined
}

export type EditedSale = Pick<Sale, 'tax_rate'> & {
  lines: (Goods & Pick<SaleLine, 'line_total' | 'discount' | 'tax_rate' | 'tax_inclusive' | 'net_total'>)[]
}

export type TaxSettings = Pick<ShopSettings, 'phones_tax_at_import' | 'tax_enabled' | 'tax_inclusive'>

interface Tax {
  rate: number
  /** The amount holds its tax. */
  inclusive: boolean
}

interface TaxedLine extends Tax {
  amount: Rupees
}

export interface LineTotals extends TaxedLine {
  discount: Rupees
  tax: Rupees
  /** What the customer pays for it. These add up to the total. */
  net_total: Rupees
}

export interface SaleTotals {
  subtotal: Rupees
  /** Never more than the subtotal. */
  discount: Rupees
  /** Also the tax that prices hold, which adds nothing to the total. */
  tax: Rupees
  total: Rupees
  /** Units first, then the others. */
  lines: LineTotals[]
}

/** What the customer pays for a line after its share of the discount: the price that the owner's rules judge. */
export const judgedPaisa = ({ amount, discount }: Pick<LineTotals, 'amount' | 'discount'>): Paisa =>
  toPaisa(amount) - toPaisa(discount)

export const roundTax = (amount: number) => Math.round((amount + Number.EPSILON) * 100) / 100

export function saleTotals(sale: SaleSums, shop: Partial<TaxSettings> = {}): SaleTotals {
  const taxed = listTaxedLines(sale, shop)
  const gross = sumOf(taxed, (line) => line.amount)
  const discount = Math.min(Math.max(0, sale.discount), gross)
  const shares = shareDiscount(discount, taxed, gross)
  const nets = taxed.map((line, index) => line.amount - shares[index]!)
  const taxes = taxed.every((line) => line.rate === sale.tax_rate && !line.inclusive)
    ? // One rate for all: the tax is that of the whole bill, and the lines only share it.
      splitByWeight(toPaisa(roundTax((roundTax(gross - discount) * sale.tax_rate) / 100)), nets).map(toRupees)
    : taxed.map(({ rate, inclusive }, index) =>
        roundTax((nets[index]! * rate) / (inclusive ? 100 + rate : 100)),
      )
  const lines = taxed.map((line, index) => ({
    ...line,
    discount: shares[index]!,
    tax: taxes[index]!,
    net_total: roundTax(nets[index]! + (line.inclusive ? 0 : taxes[index]!)),
  }))
  return keepSums(sale.edited, sumUpLines(lines))
}

/** Beside goods that came back, discount and tax would be rounded otherwise: an edit that touches no amount leaves each line its own. */
function keepSums(edited: EditedSale | undefined, totals: SaleTotals): SaleTotals {
  if (!edited) return totals
  // A unit whose return was undone after an edit stands behind the items.
  const unitsFirst = [...edited.lines].sort((one, other) => Number(isOther(one)) - Number(isOther(other)))
  const before = sumUpLines(
    unitsFirst.map(({ line_total: amount, tax_rate: rate, tax_inclusive: inclusive, ...line }) => ({
      ...{ amount, rate, inclusive, discount: line.discount, net_total: line.net_total },
      tax: inclusive
        ? roundTax(((amount - line.discount) * rate) / (100 + rate))
        : roundTax(line.net_total - amount + line.discount),
    })),
  )
  const amountsOf = ({ lines, discount }: SaleTotals) =>
    JSON.stringify([discount, ...lines.map(({ amount, rate, inclusive }) => [amount, rate, inclusive])])
  return amountsOf(before) === amountsOf(totals) ? before : totals
}

export const sumUpLines = (lines: LineTotals[]): SaleTotals => ({
  subtotal: roundTax(sumOf(lines, (line) => line.amount)),
  discount: roundTax(sumOf(lines, (line) => line.discount)),
  tax: roundTax(sumOf(lines, (line) => line.tax)),
  total: roundTax(sumOf(lines, (line) => line.net_total)),
  lines,
})

/** False where prices hold tax: listed between subtotal and total, it would not add up. */
export const isTaxOnTop = ({ subtotal, discount, tax, total }: Omit<SaleTotals, 'lines'>) =>
  toPaisa(subtotal) - toPaisa(discount) + toPaisa(tax) === toPaisa(total)

function listTaxedLines(sale: SaleSums, shop: Partial<TaxSettings>): TaxedLine[] {
  const { units, misc, tax_rate } = sale
  const pricesHoldTax = Boolean(shop.tax_enabled && shop.tax_inclusive)
  const taxed = (line: Goods, amount: Rupees, today: Tax): TaxedLine => {
    const { rate, inclusive } = findSoldTax(sale, line) ?? (tax_rate > 0 ? today : noTax)
    return { amount, ...(rate > 0 ? { rate, inclusive } : noTax) }
  }
  return [
    ...units.map((line) =>
      taxed(line, line.price, {
        rate: shop.phones_tax_at_import && (line.category ?? 'phone') === 'phone' ? 0 : tax_rate,
        inclusive: pricesHoldTax,
      }),
    ),
    ...misc.map((line) =>
      taxed(line, roundTax(line.qty * line.unit_price), {
        rate: line.tax_rate ?? tax_rate,
        inclusive: line.tax_rate == null ? pricesHoldTax : Boolean(line.tax_inclusive),
      }),
    ),
  ]
}

const noTax: Tax = { rate: 0, inclusive: false }

/** What an edit takes over keeps the tax that it was sold with. The shop's settings and an item's rate are for what is new on it. */
function findSoldTax({ misc, tax_rate, edited }: SaleSums, line: Goods): Tax | undefined {
  const sold = edited && (edited.lines.find((sold) => isSame(line, sold)) ?? findRenamed(line, misc, edited))
  // Without tax it says nothing of what its lines would have had. But one that was returned before the tax was taken off, and is on
  // the bill again, has its own.
  if (!sold || !(edited.tax_rate || sold.tax_rate)) return
  if (edited.tax_rate && !tax_rate) return noTax
  // With the bill's rate changes that of every line that had it.
  const rate = sold.tax_rate === edited.tax_rate ? tax_rate : sold.tax_rate
  return { rate, inclusive: sold.tax_inclusive }
}

type Goods = Partial<Pick<SaleLine, 'device_id' | 'accessory_id' | 'description'>>

const isOther = (line: Goods) => !line.device_id
const isTyped = (line: Goods) => isOther(line) && !line.accessory_id
const isSame = (line: Goods, sold: Goods) =>
  isTyped(line)
    ? isTyped(sold) && line.description?.trim() === sold.description
    : (line.device_id ?? line.accessory_id) === (sold.device_id ?? sold.accessory_id)

/** Typed lines whose words were put right are still the same, in their order. What is left over is new. */
function findRenamed(line: Goods, misc: Goods[], { lines }: EditedSale) {
  const left = lines.filter(isTyped)
  const renamed = misc.filter(isTyped).filter((one) => {
    const at = left.findIndex((sold) => isSame(one, sold))
    if (at >= 0) left.splice(at, 1)
    return !lines.some((sold) => isSame(one, sold))
  })
  return left[renamed.indexOf(line)]
}

/** In proportion to the amounts; the last line takes what the rounding leaves. */
function shareDiscount(discount: Rupees, lines: TaxedLine[], gross: Rupees): Rupees[] {
  if (discount <= 0) return lines.map(() => 0)
  const shares = lines.map((line) => roundTax((discount * line.amount) / gross))
  const rest = roundTax(discount - sumOf(shares, (share) => share))
  return shares.map((share, index) => (index === shares.length - 1 ? roundTax(share + rest) : share))
}
