import { type Paisa, sumOf, toPaisa } from '../../contract/money.ts'
import { type LineTotals, roundTax, type SaleTotals } from '../../contract/trade/sale-totals.ts'
import type { MovedItem } from '../accessories/plan-moves.ts'
import { credit, debit, type JournalLine } from '../books/ledger.ts'
import type { AccountPayment } from './purchases/money.ts'

/*
 * The journal lines of each kind of document. `goods`: the lines for its units and items, at cost. Their amounts are positive for
 * goods that came in, and negative for goods that left.
 */

interface EntryInput {
  party: string | null
  /** The cash account that receives or pays the money. */
  cash: string | null
  goods: JournalLine[]
}

export const goodsEntryLines = (
  direction: 'in' | 'out',
  units: { id: string; cost_paisa: Paisa }[],
  itemMoves: MovedItem[],
): JournalLine[] => [
  ...units.map(({ id, cost_paisa }) => debit({ unit: id }, direction === 'in' ? cost_paisa : -cost_paisa)),
  ...itemMoves.map(({ item, value_paisa }) => debit({ item }, value_paisa)),
]

const sumAmounts = (goods: JournalLine[]): Paisa => sumOf(goods, (line) => line.amount)

export function saleEntryLines(sale: EntryInput & { totals: SaleTotals; paid: Paisa }): JournalLine[] {
  const { party, cash, goods, totals, paid } = sale
  const [total, tax] = [toPaisa(totals.total), toPaisa(totals.tax)]
  const grossSales = sumOf(totals.lines, amountWithoutTax)
  const khata = party && ({ party, movement: 'udhaar_given' } as const)
  return [
    ...(khata ? [debit(khata, total), credit(khata, paid)] : []),
    ...(cash ? [debit({ cash, reason: 'sales_now' }, paid)] : []),
    debit('discounts', grossSales - (total - tax)),
    credit('sales', grossSales),
    credit('tax_payable', tax),
    credit('cogs', sumAmounts(goods)),
    ...goods,
  ]
}

/** Returns the amount of a line without the tax that its price includes. Sales and discounts are posted without tax. */
const amountWithoutTax = ({ amount, rate, inclusive }: LineTotals): Paisa =>
  toPaisa(amount) - (inclusive ? toPaisa(roundTax((amount * rate) / (100 + rate))) : 0)

/** Returns the lines of a purchase's journal entry. The purchase may be paid from several accounts. */
export function purchaseEntryLines(purchase: {
  party: string
  goods: JournalLine[]
  accountPayments: AccountPayment[]
  reason: 'stock_now' | 'refunds'
}): JournalLine[] {
  const { party, goods, accountPayments, reason } = purchase
  const khata = { party, movement: 'udhaar_taken' } as const
  return [
    ...goods,
    credit(khata, sumAmounts(goods)),
    ...accountPayments.flatMap(({ cash, paisa }) => [debit(khata, paisa), credit({ cash, reason }, paisa)]),
  ]
}

/**
 * A return from a customer. Of the goods' value, `refund` is paid out and `kept` stays with the shop. The rest is credited to the
 * khata.
 */
export function saleReturnEntryLines(
  saleReturn: EntryInput & Record<'value' | 'tax' | 'refund' | 'kept', Paisa>,
): JournalLine[] {
  const { party, cash, goods, value, tax, refund, kept: keptAmount } = saleReturn
  const khata = party && ({ party, movement: 'sale_returns' } as const)
  return [
    debit('sales', value - tax),
    debit('tax_payable', tax),
    ...(khata ? [credit(khata, value), debit(khata, refund), debit(khata, keptAmount)] : []),
    ...(cash ? [credit({ cash, reason: 'refunds' }, refund)] : []),
    credit('other_income', keptAmount),
    ...goods,
    credit('cogs', sumAmounts(goods)),
  ]
}

/**
 * A return to the supplier. If he gives less than the goods' cost in the books, the difference is a loss. `cut`: the part of the
 * price that he keeps. `typed`: the cost of goods that were only typed by name, and are neither a unit nor an item.
 */
export function purchaseReturnEntryLines(
  purchaseReturn: EntryInput & { party: string } & Record<'value' | 'cut' | 'refund' | 'typed', Paisa>,
): JournalLine[] {
  const { party, cash, goods, value, cut, refund, typed: typedGoodsCost } = purchaseReturn
  const khata = { party, movement: 'purchase_returns' } as const
  return [
    debit(khata, value - cut),
    debit('expense:stock_loss', typedGoodsCost - sumAmounts(goods) - (value - cut)),
    ...goods,
    credit('purchases', typedGoodsCost),
    ...(cash ? [debit({ cash, reason: 'refund_from_supplier' }, refund), credit(khata, refund)] : []),
  ]
}
