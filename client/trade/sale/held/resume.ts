import { isOnShelf } from '../../../../contract/stock/values.ts'
import type { HeldSale, HoldRequest } from '../../../../contract/trade/held-sales.ts'
import { ApiError, apiGet } from '../../../foundation/connection/requests.ts'
import { type Bill, type CartLine, newBill, refreshLineUnit } from '../bill.ts'

/** What of a bill is held. The cash that the customer gives, and what has to be allowed, are settled when he is back. */
const cartOf = ({
  payment: pay,
  cashGiven,
  toKhata,
  fromKhata,
  overrideReason,
  lossOk,
  replaces,
  reason,
  ...kept
}: Bill) => ({ ...kept, pay })
type SaleCart = ReturnType<typeof cartOf>

export const maxNameLength = 80

/** Under the name that was typed, or the customer's. */
export function heldSaleOf(bill: Bill, total: number, name = ''): HoldRequest {
  const { lines, misc, party } = bill
  return {
    label: name.trim() || party?.name.slice(0, maxNameLength) || null,
    total,
    items: lines.length + misc.length,
    cart: { ...cartOf(bill), lines: lines.map((line) => ({ ...line })) },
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
  // Nothing else that the cart may hold: a salesman could have sent the owner's leave to sell at a loss along.
  const fields = Object.entries(cartOf(newBill())).map(([name, blank]) => [name, held.cart[name] ?? blank])
  const { pay, ...cart } = Object.fromEntries(fields) as SaleCart
  // With the balance of now: the customer may have used his advance since.
  const party = cart.party && (await nullIfGone(apiGet(`/api/v1/parties/${cart.party.id}`)))
  const checked = await Promise.all(cart.lines.map(checkLine))
  const lines = checked.filter((line) => typeof line !== 'string')
  // What an item costs is looked up anew, unless its price was typed.
  const misc = cart.misc.map(({ priced_for, ...line }) => line)
  return {
    gone: checked.length - lines.length,
    areSold: !checked.includes('away'),
    bill: { ...newBill(), ...cart, party, lines, misc, payment: pay },
  }
}

const nullIfGone = <Answer>(reading: Promise<Answer>) =>
  reading.catch((error) => {
    if (error instanceof ApiError && error.status === 404) return null
    throw error
  })

async function checkLine(line: CartLine): Promise<CartLine | 'sold' | 'away'> {
  const now = await nullIfGone(apiGet(`/api/v1/devices/${line.device.id}`))
  if (!now || !isOnShelf(now.status)) return now?.status === 'sold' ? 'sold' : 'away'
  // These as they are now, and for this user: the server will ask by them, and the form must have a place to answer.
  const { cost_price, verification_status, asking_price } = now
  return refreshLineUnit(line, { ...line.device, cost_price, verification_status, asking_price })
}
