import { type Paisa, sumOf, toPaisa } from '../../contract/money.ts'
import { type LineTotals, roundTax, type SaleTotals } from '../../contract/trade/sale-totals.ts'
import type { MovedItem } from '../accessories/plan-moves.ts'
import { credit, debit, type Line } from '../books/ledger.ts'
import type { AccountPayment } from './purchases/money.ts'

/*
 * The journal lines of each kind of document. `goods`: the lines for its units and items, at cost. Their amounts are positive for
 * goods that came in, and negative for goods that left.
 */

interface Document {
  party: string | null
  /** The cash account that receives or pays the money. */
  cash: string | null
  goods: Line[]
}

export const goodsLines = (
  way: 'in' | 'out',
  units: { id: string; cost_paisa: Paisa }[],
  moved: MovedItem[],
): Line[] => [
  ...units.map(({ id, cost_paisa }) => debit({ unit: id }, way === 'in' ? cost_paisa : -cost_paisa)),
  ...moved.map(({ item, value_paisa }) => debit({ item }, value_paisa)),
]

const worthOf = (goods: Line[]): Paisa => sumOf(goods, (line) => line.amount)

export function saleEntry(sale: Document & { totals: SaleTotals; paid: Paisa }): Line[] {
  const { party, cash, goods, totals, paid } = sale
  const [total, tax] = [toPaisa(totals.total), toPaisa(totals.tax)]
  const listed = sumOf(totals.lines, withoutTax)
  const khata = party && ({ party, movement: 'udhaar_given' } as const)
  return [
    ...(khata ? [debit(khata, total), credit(khata, paid)] : []),
    ...(cash ? [debit({ cash, reason: 'sales_now' }, paid)] : []),
    debit('discounts', listed - (total - tax)),
    credit('sales', listed),
    credit('tax_payable', tax),
    credit('cogs', worthOf(goods)),
    ...goods,
  ]
}

/** Returns the amount of a line without the tax that its price includes. Sales and discounts are posted without tax. */
const withoutTax = ({ amount, rate, inclusive }: LineTotals): Paisa =>
  toPaisa(amount) - (inclusive ? toPaisa(roundTax((amount * rate) / (100 + rate))) : 0)

/** Returns the lines of a purchase's journal entry. The purchase may be paid from several accounts. */
export function purchaseEntry(purchase: {
  party: string
  goods: Line[]
  payings: AccountPayment[]
  reason: 'stock_now' | 'refunds'
}): Line[] {
  const { party, goods, payings, reason } = purchase
  const khata = { party, movement: 'udhaar_taken' } as const
  return [
    ...goods,
    credit(khata, worthOf(goods)),
    ...payings.flatMap(({ cash, paisa }) => [debit(khata, paisa), credit({ cash, reason }, paisa)]),
  ]
}

/**
 * A return from a customer. Of the goods' value, `refund` is paid out and `kept` stays with the shop. The rest is credited to the
 * khata.
 */
export function saleReturnEntry(back: Document & Record<'value' | 'tax' | 'refund' | 'kept', Paisa>): Line[] {
  const { party, cash, goods, value, tax, refund, kept } = back
  const khata = party && ({ party, movement: 'sale_returns' } as const)
  return [
    debit('sales', value - tax),
    debit('tax_payable', tax),
    ...(khata ? [credit(khata, value), debit(khata, refund), debit(khata, kept)] : []),
    ...(cash ? [credit({ cash, reason: 'refunds' }, refund)] : []),
    credit('other_income', kept),
    ...goods,
    credit('cogs', worthOf(goods)),
  ]
}

/**
 * A return to the supplier. If he gives less than the goods' cost in the books, the difference is a loss. `cut`: the part of the
 * price that he keeps.
 */
export function purchaseReturnEntry(
  back: Document & { party: string } & Record<'value' | 'cut' | 'refund' | 'typed', Paisa>,
): Line[] {
  const { party, cash, goods, value, cut, refund, typed } = back
  const khata = { party, movement: 'purchase_returns' } as const
  return [
    debit(khata, value - cut),
    debit('expense:stock_loss', typed - worthOf(goods) - (value - cut)),
    ...goods,
    credit('purchases', typed),
    ...(cash ? [debit({ cash, reason: 'refund_from_supplier' }, refund), credit(khata, refund)] : []),
  ]
}
