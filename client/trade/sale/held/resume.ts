import { isOnShelf } from '../../../../contract/stock/values.ts'
import type { HeldSale } from '../../../../contract/trade/held-sales.ts'
import { ApiError, apiGet } from '../../../foundation/connection/requests.ts'
import { newPaymentDraft, type PaymentDraft } from '../../../parties/payments/paymentDraft.ts'
import type { Bill, CartLine } from '../bill.ts'

/** What is held of a bill. The rest is decided when the customer is back. */
type SaleCart = Pick<
  Bill,
  'lines' | 'misc' | 'discount' | 'party' | 'paidNow' | 'taxOn' | 'taxRate' | 'more'
> & {
  pay: PaymentDraft
}

export function cartOf({ lines, misc, discount, payment, party, paidNow, taxOn, taxRate, more }: Bill) {
  const cart = { misc, discount, pay: payment, party, paidNow, taxOn, taxRate, more }
  return { ...cart, lines: lines.map((line) => ({ ...line })) } satisfies SaleCart
}

export interface Resumed {
  fields: Partial<Bill>
  /** How many units were sold meanwhile. */
  gone: number
}

/** A held cart as fields of the bill, without the units that are gone. It fails while that can't be told of one. */
export async function resumeHeldSale(held: HeldSale): Promise<Resumed> {
  const cart = held.cart as unknown as Partial<SaleCart>
  const checked = await Promise.all((cart.lines ?? []).map(checkLine))
  const lines = checked.filter((line) => line !== undefined)
  return {
    gone: checked.length - lines.length,
    fields: {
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

async function checkLine(line: CartLine): Promise<CartLine | undefined> {
  const now = await apiGet(`/api/v1/devices/${line.device.id}`).catch((error) => {
    if (error instanceof ApiError && error.status === 404) return undefined
    throw error
  })
  if (!now || !isOnShelf(now.status)) return
  // These two as they are now, and for this user: the server will ask by them, and the form must have a place to answer.
  const { cost_price, verification_status } = now
  return { ...line, device: { ...line.device, cost_price, verification_status } }
}
