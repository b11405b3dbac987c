import { type Paisa, type Rupees, spread, sumOf, toPaisa, toRupees } from '../money.ts'
import type { ShopSettings } from '../settings/settings.ts'
import type { DeviceCategory } from '../stock/values.ts'

/*
 * A sale's arithmetic, for the screen while the salesman types and for the server when it saves: both must come to the
 * same paisa. It is the one sum that is done in rupees, because its roundings are defined on them.
 */

export interface SaleSums {
  units: { price: Rupees; category?: DeviceCategory | null | undefined }[]
  /** Items and typed lines. An item may bring a rate of its own, and then says itself whether its price holds the tax. */
  misc: {
    qty: number
    unit_price: Rupees
    tax_rate?: number | null | undefined
    tax_inclusive?: boolean | null | undefined
  }[]
  discount: Rupees
  /** 0: a bill without tax, whatever rates its items have. */
  tax_rate: number
}

export type TaxSettings = Pick<ShopSettings, 'phones_tax_at_import' | 'tax_enabled' | 'tax_inclusive'>

interface TaxedLine {
  amount: Rupees
  rate: number
  /** The amount holds its tax. */
  inclusive: boolean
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
      spread(toPaisa(roundTax((roundTax(gross - discount) * sale.tax_rate) / 100)), nets).map(toRupees)
    : taxed.map(({ rate, inclusive }, index) =>
        roundTax((nets[index]! * rate) / (inclusive ? 100 + rate : 100)),
      )
  const lines = taxed.map((line, index) => ({
    ...line,
    discount: shares[index]!,
    tax: taxes[index]!,
    net_total: roundTax(nets[index]! + (line.inclusive ? 0 : taxes[index]!)),
  }))
  return sumUpLines(lines)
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

function listTaxedLines({ units, misc, tax_rate }: SaleSums, shop: Partial<TaxSettings>): TaxedLine[] {
  const pricesHoldTax = Boolean(shop.tax_enabled && shop.tax_inclusive)
  const taxed = (amount: Rupees, rate: number, inclusive: boolean): TaxedLine =>
    tax_rate > 0 && rate > 0 ? { amount, rate, inclusive } : { amount, rate: 0, inclusive: false }
  return [
    ...units.map(({ price, category }) =>
      taxed(
        price,
        shop.phones_tax_at_import && (category ?? 'phone') === 'phone' ? 0 : tax_rate,
        pricesHoldTax,
      ),
    ),
    ...misc.map((line) =>
      taxed(
        roundTax(line.qty * line.unit_price),
        line.tax_rate ?? tax_rate,
        line.tax_rate == null ? pricesHoldTax : Boolean(line.tax_inclusive),
      ),
    ),
  ]
}

/** In proportion to the amounts; the last line takes what the rounding leaves. */
function shareDiscount(discount: Rupees, lines: TaxedLine[], gross: Rupees): Rupees[] {
  if (discount <= 0) return lines.map(() => 0)
  const shares = lines.map((line) => roundTax((discount * line.amount) / gross))
  const rest = roundTax(discount - sumOf(shares, (share) => share))
  return shares.map((share, index) => (index === shares.length - 1 ? roundTax(share + rest) : share))
}
