import { type Rupees, roundDownRupees, sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import { toNumber } from '../../foundation/format/index.ts'

/* Calculates the money of a return for the forms. `null`: the field wasn't changed. */

type TypedAmount = string | null

/** Calculate in paisa like the server, because a taxed line isn't a whole number of rupees. */
const typedPaisaOrMax = (max: number, typedAmount: TypedAmount) =>
  typedAmount === null ? max : Math.min(max, Math.max(0, toPaisa(toNumber(typedAmount))))

const convertToRupees = <Name extends string>(amounts: Record<Name, number>) =>
  Object.fromEntries(
    Object.entries<number>(amounts).map(([name, paisa]) => [name, toRupees(paisa)]),
  ) as Record<Name, Rupees>

interface CustomerReturnInput {
  /** The price of each returned line. */
  linePrices: Rupees[]
  /** What the customer still owes on the bill. */
  due: Rupees
  credit: TypedAmount
  refund: TypedAmount
  /** What happens with the customer's money that isn't paid out: the shop keeps it (`cut`), or it is credited to his khata. */
  remainderTo: 'cut' | 'khata'
}

/**
 * Calculates the money of a customer's return. `credit` is the part of the price that he gets back: it first pays what he still
 * owes on the bill, and the rest is refunded, credited to his khata or kept by the shop.
 */
export function calculateCustomerReturnMoney(input: CustomerReturnInput) {
  const returnedValue = sumOf(input.linePrices, toPaisa)
  const due = toPaisa(input.due)
  const credit = typedPaisaOrMax(returnedValue, input.credit)
  const maxRefund = Math.max(0, credit - due)
  // Cash is paid in whole rupees. The shop keeps a rest of less than a rupee.
  const refund = typedPaisaOrMax(toPaisa(roundDownRupees(toRupees(maxRefund))), input.refund)
  const isRestBelowOneRupee = refund > 0 && maxRefund - refund < 100
  const remainder = isRestBelowOneRupee ? 0 : maxRefund - refund
  const creditedToKhata = input.remainderTo === 'khata' ? remainder : 0
  return convertToRupees({
    value: returnedValue,
    credit,
    maxRefund,
    refund,
    remainder,
    kept: returnedValue - credit + maxRefund - refund - creditedToKhata,
    /** The bill's balance after the return. Positive: the customer owes the shop. */
    balance: Math.max(0, due - credit) - creditedToKhata,
  })
}

/**
 * Calculates the money of a return to the seller. The shop first owes him less on the bill. He pays back the rest, or owes it on
 * his khata.
 */
export function calculateSellerReturnMoney(input: {
  linePrices: Rupees[]
  due: Rupees
  cut: string
  typedRefund: TypedAmount
}) {
  const returnedValue = sumOf(input.linePrices, toPaisa)
  const due = toPaisa(input.due)
  const cut = typedPaisaOrMax(returnedValue, input.cut)
  const cancelledDebt = Math.min(due, returnedValue - cut)
  const maxRefund = returnedValue - cut - cancelledDebt
  const refund = typedPaisaOrMax(maxRefund, input.typedRefund)
  return convertToRupees({
    value: returnedValue,
    due,
    cut,
    cancelledDebt,
    unpaid: due - cancelledDebt,
    maxRefund,
    refund,
    remainder: maxRefund - refund,
  })
}
export type SellerReturnMoney = ReturnType<typeof calculateSellerReturnMoney>
