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
  cashAccountId: string | null
  goodsLines: JournalLine[]
}

/** Journal lines for goods that come in or go out. `value_paisa` needs no `direction`: it is negative if the pieces have left. */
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
  const { party, cashAccountId, goodsLines, totals, paid } = sale
  const [total, tax] = [toPaisa(totals.total), toPaisa(totals.tax)]
  const grossSales = sumOf(totals.lines, amountWithoutTax)
  const khataAccount = party && ({ party, movement: 'udhaar_given' } as const)
  return [
    ...(khataAccount ? [debit(khataAccount, total), credit(khataAccount, paid)] : []),
    ...(cashAccountId ? [debit({ cash: cashAccountId, reason: 'sales_now' }, paid)] : []),
    debit('discounts', grossSales - (total - tax)),
    credit('sales', grossSales),
    credit('tax_payable', tax),
    credit('cogs', sumAmounts(goodsLines)),
    ...goodsLines,
  ]
}

/** Returns the amount of a line without the tax that its price includes. Sales and discounts are posted without tax. */
const amountWithoutTax = ({ amount, rate, inclusive }: LineTotals): Paisa =>
  toPaisa(amount) - (inclusive ? toPaisa(roundTax((amount * rate) / (100 + rate))) : 0)

/**
 * Returns the lines of a purchase's journal entry. The purchase may be paid from several accounts. `reason`: why money left them.
 * In an exchange, it is a refund to the customer, whose old phone was worth more than the new one.
 */
export function purchaseEntryLines(purchase: {
  party: string
  goodsLines: JournalLine[]
  accountPayments: AccountPayment[]
  reason: 'stock_now' | 'refunds'
}): JournalLine[] {
  const { party, goodsLines, accountPayments, reason } = purchase
  const khataAccount = { party, movement: 'udhaar_taken' } as const
  return [
    ...goodsLines,
    credit(khataAccount, sumAmounts(goodsLines)),
    ...accountPayments.flatMap(({ cash, paisa }) => [
      debit(khataAccount, paisa),
      credit({ cash, reason }, paisa),
    ]),
  ]
}

/**
 * A return from a customer. Of the goods' value, `refund` is paid out and `kept` stays with the shop. The rest is credited to the
 * khata.
 */
export function saleReturnEntryLines(
  saleReturn: EntryInput & Record<'value' | 'tax' | 'refund' | 'kept', Paisa>,
): JournalLine[] {
  const { party, cashAccountId, goodsLines, value, tax, refund, kept: cutAmount } = saleReturn
  const khataAccount = party && ({ party, movement: 'sale_returns' } as const)
  return [
    debit('sales', value - tax),
    debit('tax_payable', tax),
    ...(khataAccount
      ? [credit(khataAccount, value), debit(khataAccount, refund), debit(khataAccount, cutAmount)]
      : []),
    ...(cashAccountId ? [credit({ cash: cashAccountId, reason: 'refunds' }, refund)] : []),
    credit('other_income', cutAmount),
    ...goodsLines,
    credit('cogs', sumAmounts(goodsLines)),
  ]
}

/**
 * A return to the supplier. If he gives less than the goods' cost in the books, the difference is a loss. `cut`: the part of the
 * price that he keeps. `typed`: the cost of goods that were only typed by name, and are neither a unit nor an item.
 */
export function purchaseReturnEntryLines(
  purchaseReturn: EntryInput & { party: string } & Record<'value' | 'cut' | 'refund' | 'typed', Paisa>,
): JournalLine[] {
  const { party, cashAccountId, goodsLines, value, cut, refund, typed: typedGoodsCost } = purchaseReturn
  const khataAccount = { party, movement: 'purchase_returns' } as const
  return [
    debit(khataAccount, value - cut),
    debit('expense:stock_loss', typedGoodsCost - sumAmounts(goodsLines) - (value - cut)),
    ...goodsLines,
    credit('purchases', typedGoodsCost),
    ...(cashAccountId
      ? [debit({ cash: cashAccountId, reason: 'refund_from_supplier' }, refund), credit(khataAccount, refund)]
      : []),
  ]
}
