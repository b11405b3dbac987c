import { type Rupees, roundDownRupees, sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import { toNumber } from '../../foundation/format/index.ts'

/* Calculates the money of a return for the forms. `null`: the field wasn't changed. */

type Typed = string | null

/** Calculate in paisa like the server, because a taxed line isn't a whole number of rupees. */
const upTo = (most: number, typed: Typed) =>
  typed === null ? most : Math.min(most, Math.max(0, toPaisa(toNumber(typed))))

const inRupees = <Name extends string>(amounts: Record<Name, number>) =>
  Object.fromEntries(
    Object.entries<number>(amounts).map(([name, paisa]) => [name, toRupees(paisa)]),
  ) as Record<Name, Rupees>

interface FromCustomer {
  /** The price of each returned line. */
  lines: Rupees[]
  /** What the customer still owes on the bill. */
  due: Rupees
  credit: Typed
  refund: Typed
  /** What happens with the part of his money that isn't paid out: the shop keeps it, or it is credited to his khata. */
  rest: 'cut' | 'khata'
}

export function customerReturnMoney(terms: FromCustomer) {
  const value = sumOf(terms.lines, toPaisa)
  const due = toPaisa(terms.due)
  const credit = upTo(value, terms.credit)
  const paid = Math.max(0, credit - due)
  // Cash is paid in whole rupees. The shop keeps a rest of less than a rupee.
  const refund = upTo(toPaisa(roundDownRupees(toRupees(paid))), terms.refund)
  const rest = refund > 0 && paid - refund < 100 ? 0 : paid - refund
  const owedToHim = terms.rest === 'khata' ? rest : 0
  return inRupees({
    value,
    credit,
    paid,
    refund,
    rest,
    kept: value - credit + paid - refund - owedToHim,
    /** The bill's balance after the return. Positive: the customer owes the shop. */
    balance: Math.max(0, due - credit) - owedToHim,
  })
}

/**
 * Calculates the money of a return to the seller. The shop first owes him less on the bill. He pays back the rest, or owes it on
 * his khata.
 */
export function sellerReturnMoney(terms: { lines: Rupees[]; due: Rupees; cut: string; received: Typed }) {
  const value = sumOf(terms.lines, toPaisa)
  const due = toPaisa(terms.due)
  const cut = upTo(value, terms.cut)
  const cancelled = Math.min(due, value - cut)
  const back = value - cut - cancelled
  const refund = upTo(back, terms.received)
  return inRupees({
    value,
    due,
    cut,
    cancelled,
    stillOwed: due - cancelled,
    back,
    refund,
    later: back - refund,
  })
}
export type SellerReturnMoney = ReturnType<typeof sellerReturnMoney>
