import { isOnShelf } from '../../../../contract/stock/values.ts'
import type { HeldSale, HoldRequest } from '../../../../contract/trade/held-sales.ts'
import type { Entry } from '../../../foundation/connection/entries.ts'
import { newUuid } from '../../../foundation/connection/keys.ts'
import { ApiError, apiGet } from '../../../foundation/connection/requests.ts'
import { type CartItemLine, type CartLine, newSaleDraft, type SaleDraft } from '../draft.ts'

/**
 * The fields of a bill that are saved with a held sale. Cash and approvals are left out, because the customer pays only when he
 * is back. In held sales, the field `payment` is called `pay`.
 */
const cartFromDraft = ({
  payment: pay,
  cashGiven,
  toKhata,
  fromKhata,
  overrideReason,
  lossOk,
  heldSaleId,
  resumptionId,
  replaces,
  reason,
  ...savedFields
}: SaleDraft) => ({ ...savedFields, pay })
type SaleCart = ReturnType<typeof cartFromDraft>

export const maxNameLength = 80

const toCart = (draft: SaleDraft) => ({
  ...cartFromDraft(draft),
  lines: draft.lines.map((line) => ({ ...line })),
})

/** Converts a bill into a held sale. Without a typed name, the held sale is named after the customer. */
export function toHoldRequest(draft: SaleDraft, total: number, { key }: Entry, name = ''): HoldRequest {
  const { lines, misc, party } = draft
  return {
    held_sale_id: draft.heldSaleId,
    label: name.trim() || party?.name.slice(0, maxNameLength) || null,
    total,
    items: lines.length + misc.length,
    cart: { ...toCart(draft), sale_key: key },
  }
}

/**
 * The idempotency key of a held sale. Every till that resumes it uses the same key, so that only one of them can book it. Up to
 * release 2.0.3, held sales had no key of their own.
 */
export const saleKeyOf = ({ id, cart }: HeldSale) => cart.sale_key ?? id

export interface ResumedSale {
  draft: SaleDraft
  /** The number of units that can't be sold anymore. */
  unavailableCount: number
}

/** Turns a held sale into a bill, without units that can't be sold anymore. Throws if the state of a unit can't be loaded. */
export async function resumeHeldSale(heldSale: {
  id: string | null
  cart: HeldSale['cart']
}): Promise<ResumedSale> {
  // Copy only the expected fields. Otherwise a salesman could give himself the permission to sell at a loss, by saving it with a
  // held sale.
  const fields = Object.entries(cartFromDraft(newSaleDraft())).map(([name, emptyValue]) => [
    name,
    heldSale.cart[name] ?? emptyValue,
  ])
  const { pay, ...cart } = Object.fromEntries(fields) as SaleCart
  // Load the party again for its present balance: the customer may have used his advance since.
  const party = cart.party && (await nullIfNotFound(apiGet(`/api/v1/parties/${cart.party.id}`)))
  const lines = (await Promise.all(cart.lines.map(refreshSellableLine))).filter((line) => line !== undefined)
  const misc = await Promise.all(cart.misc.map(refreshItemLine))
  return {
    unavailableCount: cart.lines.length - lines.length,
    draft: {
      ...newSaleDraft(),
      ...cart,
      party,
      lines,
      misc,
      payment: pay,
      heldSaleId: heldSale.id,
      resumptionId: newUuid(),
    },
  }
}

/**
 * What a waiting sale needs so that it can be opened again. It stays on the device after the user has signed out, so it contains no
 * costs and no details of the customer: these are loaded again. The prices stay, because the customer has left with the goods.
 */
export const toWaitingSaleForm = ({ party, lines, misc, ...fields }: SaleDraft) => ({
  ...fields,
  party: party && { id: party.id, name: party.name },
  lines: lines.map((line) => ({ ...line, device: { id: line.device.id } })),
  misc: misc.map((line) => ({ ...line, auto: false })),
})

/**
 * Opens a sale that has waited in the outbox and was refused. The customer has left with the goods, so this keeps the cash that
 * he has given, and the reason why a phone was sold without its ID check.
 */
export async function reopenWaitingSale(waitingSale: SaleDraft): Promise<ResumedSale> {
  const { draft, ...availability } = await resumeHeldSale({
    id: waitingSale.heldSaleId,
    cart: toCart(waitingSale),
  })
  const { cashGiven, toKhata, overrideReason } = waitingSale
  return { ...availability, draft: { ...draft, cashGiven, toKhata, overrideReason } }
}

const nullIfNotFound = <Answer>(request: Promise<Answer>) =>
  request.catch((error) => {
    if (error instanceof ApiError && error.status === 404) return null
    throw error
  })

/** Updates the item's tax. Leaves out `priced_for`, so that a price that wasn't typed is looked up again. */
async function refreshItemLine({ priced_for, ...line }: CartItemLine): Promise<CartItemLine> {
  const item = line.accessory_id && (await nullIfNotFound(apiGet(`/api/v1/accessories/${line.accessory_id}`)))
  return item ? { ...line, tax_rate: item.tax_rate, tax_inclusive: item.tax_inclusive } : line
}

/** Updates the unit of a held line, but not its price. Returns nothing if the unit can't be sold anymore. */
async function refreshSellableLine(line: CartLine): Promise<CartLine | undefined> {
  const latestUnit = await nullIfNotFound(apiGet(`/api/v1/devices/${line.device.id}`))
  if (latestUnit && isOnShelf(latestUnit.status)) return { ...line, device: latestUnit }
}
