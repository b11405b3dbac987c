import { isOnShelf } from '../../../../contract/stock/values.ts'
import type { HeldSale, HoldRequest } from '../../../../contract/trade/held-sales.ts'
import { ApiError, apiGet } from '../../../foundation/connection/requests.ts'
import { newPaymentDraft, type PaymentDraft } from '../../../parties/payments/paymentDraft.ts'
import { type Bill, type CartLine, newBill, refreshLineUnit } from '../bill.ts'

/** A bill without what is settled when the customer is back: the cash he gives, and what has to be allowed. */
type SaleCart = Omit<
  Bill,
  'payment' | 'cashGiven' | 'toKhata' | 'overrideReason' | 'lossOk' | 'replaces' | 'reason'
> & { pay: PaymentDraft }

export const maxNameLength = 80

/** Under the name that was typed, or the customer's. */
export function heldSaleOf(bill: Bill, total: number, name = ''): HoldRequest {
  const { payment: pay, cashGiven, toKhata, overrideReason, lossOk, replaces, reason, ...kept } = bill
  const { lines, misc, party } = kept
  return {
    label: name.trim() || party?.name.slice(0, maxNameLength) || null,
    total,
    items: lines.length + misc.length,
    cart: { ...kept, pay, lines: lines.map((line) => ({ ...line })) } satisfies SaleCart,
  }
}

export interface Resumed {
  bill: Bill
  /** How many units are no longer to be had. */
  gone: number
  /** Each of them by a sale. One may also be lent or at repair. */
  areSold: boolean
}

/** A held cart as a bill, without the units that are gone. It fails while that can't be told of one. */
export async function resumeHeldSale(held: HeldSale): Promise<Resumed> {
  const { pay = newPaymentDraft(), ...cart } = held.cart as unknown as Partial<SaleCart>
  const checked = await Promise.all((cart.lines ?? []).map(checkLine))
  const lines = checked.filter((line) => typeof line !== 'string')
  // What an item costs is looked up anew, unless its price was typed.
  const misc = (cart.misc ?? []).map(({ priced_for, ...line }) => line)
  return {
    gone: checked.length - lines.length,
    areSold: !checked.includes('away'),
    bill: { ...newBill(), ...cart, lines, misc, payment: pay },
  }
}

async function checkLine(line: CartLine): Promise<CartLine | 'sold' | 'away'> {
  const now = await apiGet(`/api/v1/devices/${line.device.id}`).catch((error) => {
    if (error instanceof ApiError && error.status === 404) return undefined
    throw error
  })
  if (!now || !isOnShelf(now.status)) return now?.status === 'sold' ? 'sold' : 'away'
  // These as they are now, and for this user: the server will ask by them, and the form must have a place to answer.
  const { cost_price, verification_status, asking_price } = now
  return refreshLineUnit(line, { ...line.device, cost_price, verification_status, asking_price })
}
