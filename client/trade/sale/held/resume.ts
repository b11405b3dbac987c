import { isOnShelf } from '../../../../contract/stock/values.ts'
import type { HeldSale, HoldRequest } from '../../../../contract/trade/held-sales.ts'
import { ApiError, apiGet } from '../../../foundation/connection/requests.ts'
import { type Bill, type CartLine, newBill, refreshLineUnit } from '../bill.ts'

/**
 * The fields of a bill that are saved with a held sale. Cash and approvals are left out, because the customer pays only when he
 * is back.
 */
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

/** Converts a bill into a held sale. Without a typed name, the held sale is named after the customer. */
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
  /** The number of units that can't be sold anymore. */
  gone: number
  /** `false`: some of these units are on amanat or being repaired. */
  areSold: boolean
}

/** Turns a held sale into a bill, without units that can't be sold anymore. Throws if the state of a unit can't be loaded. */
export async function resumeHeldSale(held: HeldSale): Promise<Resumed> {
  // Copy only the expected fields. Otherwise a salesman could give himself the permission to sell at a loss, by saving it with a
  // held sale.
  const fields = Object.entries(cartOf(newBill())).map(([name, blank]) => [name, held.cart[name] ?? blank])
  const { pay, ...cart } = Object.fromEntries(fields) as SaleCart
  // Load the party again for its present balance: the customer may have used his advance since.
  const party = cart.party && (await nullIfGone(apiGet(`/api/v1/parties/${cart.party.id}`)))
  const checked = await Promise.all(cart.lines.map(checkLine))
  const lines = checked.filter((line) => typeof line !== 'string')
  // Leave out `priced_for`, so that prices that weren't typed are looked up again.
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
  // Update only what decides whether the unit can be sold, and at what price.
  const { cost_price, verification_status, asking_price } = now
  return refreshLineUnit(line, { ...line.device, cost_price, verification_status, asking_price })
}
