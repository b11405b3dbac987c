import { isOnShelf } from '../../../../contract/stock/values.ts'
import type { HeldSale, HoldRequest } from '../../../../contract/trade/held-sales.ts'
import { ApiError, apiGet } from '../../../foundation/connection/requests.ts'
import { newPaymentDraft, type PaymentDraft } from '../../../parties/payments/paymentDraft.ts'
import { type Bill, type CartLine, newBill } from '../bill.ts'

/** What is held of a bill. The rest is decided when the customer is back. */
type SaleCart = Pick<
  Bill,
  'lines' | 'misc' | 'discount' | 'party' | 'paidNow' | 'taxOn' | 'taxRate' | 'more'
> & {
  pay: PaymentDraft
}

export const longestName = 80

/** Under the name that was typed, or the customer's. */
export function heldSaleOf(bill: Bill, total: number, name = ''): HoldRequest {
  const { lines, misc, discount, payment, party, paidNow, taxOn, taxRate, more } = bill
  const cart = { misc, discount, pay: payment, party, paidNow, taxOn, taxRate, more }
  return {
    label: name.trim() || party?.name.slice(0, longestName) || null,
    total,
    items: lines.length + misc.length,
    cart: { ...cart, lines: lines.map((line) => ({ ...line })) } satisfies SaleCart,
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
  const cart = held.cart as unknown as Partial<SaleCart>
  const checked = await Promise.all((cart.lines ?? []).map(checkLine))
  const lines = checked.filter((line) => typeof line !== 'string')
  return {
    gone: checked.length - lines.length,
    areSold: !checked.includes('away'),
    bill: {
      ...newBill(),
      lines,
      misc: cart.misc ?? [],
      discount: cart.discount ?? '',
      payment: cart.pay ?? newPaymentDraft(),
      party: cart.party ?? null,
      paidNow: cart.paidNow ?? '',
      taxOn: Boolean(cart.taxOn),
      taxRate: cart.taxRate ?? '',
      more: Boolean(cart.more),
    },
  }
}

async function checkLine(line: CartLine): Promise<CartLine | 'sold' | 'away'> {
  const now = await apiGet(`/api/v1/devices/${line.device.id}`).catch((error) => {
    if (error instanceof ApiError && error.status === 404) return undefined
    throw error
  })
  if (!now || !isOnShelf(now.status)) return now?.status === 'sold' ? 'sold' : 'away'
  // These two as they are now, and for this user: the server will ask by them, and the form must have a place to answer.
  const { cost_price, verification_status } = now
  return { ...line, device: { ...line.device, cost_price, verification_status } }
}
