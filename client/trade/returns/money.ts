import { type Rupees, rupeesToGive, sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import { toNumber } from '../../foundation/format/index.ts'

/* How the money of a return falls out, as the forms show it while they are filled. Null: the field is untouched. */

type Typed = string | null

/** In paisa: a taxed line is no whole number of rupees, and the server counts to the last one. */
const upTo = (most: number, typed: Typed) =>
  typed === null ? most : Math.min(most, Math.max(0, toPaisa(toNumber(typed))))

const inRupees = <Name extends string>(amounts: Record<Name, number>) =>
  Object.fromEntries(
    Object.entries<number>(amounts).map(([name, paisa]) => [name, toRupees(paisa)]),
  ) as Record<Name, Rupees>

interface FromCustomer {
  /** What was charged for each line that came back. */
  lines: Rupees[]
  /** What he still owes on the bill. */
  due: Rupees
  credit: Typed
  refund: Typed
  /** Where the money goes that he has paid and is not handed back. */
  rest: 'cut' | 'khata'
}

export function customerReturnMoney(terms: FromCustomer) {
  const value = sumOf(terms.lines, toPaisa)
  const due = toPaisa(terms.due)
  const credit = upTo(value, terms.credit)
  const paid = Math.max(0, credit - due)
  // Cash has no paisa: what the rounding leaves of a taxed line stays with the shop, and on nobody's khata.
  const refund = upTo(toPaisa(rupeesToGive(toRupees(paid))), terms.refund)
  const rest = refund > 0 && paid - refund < 100 ? 0 : paid - refund
  const owedToHim = terms.rest === 'khata' ? rest : 0
  return inRupees({
    value,
    credit,
    paid,
    refund,
    rest,
    kept: value - credit + paid - refund - owedToHim,
    /** Of this bill afterwards. Above 0 he owes the shop. */
    balance: Math.max(0, due - credit) - owedToHim,
  })
}

/** What the shop still owes on the bill is cancelled first. The rest comes back now, or stays on the seller's khata. */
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
