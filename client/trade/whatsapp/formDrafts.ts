import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import { newPaymentDraft } from '../../parties/payments/paymentDraft.ts'
import { blankDeviceLine, type DeviceFormLine } from '../../stock/form/line.ts'
import type { PurchaseDraft } from '../purchase/draft.ts'
import { type SaleDraft, saleLineOf } from '../sale/draft.ts'
import { calculateUnpaid, getAgreedAmount } from './message.ts'
import type { ParsedEntry } from './parse.ts'

/* Turns a message into drafts for the form that opens. Nothing is saved until the user saves that form. */

/** Returns what was paid and what is left as udhaar. If the message says nothing about the payment, everything was paid. */
export function calculatePaidAndUdhaar(entry: ParsedEntry) {
  const agreedAmount = getAgreedAmount(entry.kind, entry)
  const paid = entry.paid ?? agreedAmount
  return { paid, udhaar: calculateUnpaid(agreedAmount, paid) }
}

/** Returns the drafts for the payment. If only a part was paid, the rest is udhaar. */
function paymentDrafts({ paid, method, due = '' }: ParsedEntry, total: number | undefined) {
  const paymentDraft = newPaymentDraft(method)
  return paid === undefined || paid === total
    ? { payment: paymentDraft }
    : { payment: newPaymentDraft('udhaar'), paidNow: String(paid), partPay: paymentDraft, dueDate: due }
}

/**
 * Returns the values with which the sale form opens. For several phones, these are their asking prices, because the message
 * contains only one price.
 */
export function saleDrafts(
  entry: ParsedEntry,
  units: Device[],
  party: Party | null,
): Partial<SaleDraft> & { step: number } {
  const price = units.length === 1 ? entry.price : undefined
  const lines = units.map((unit) => ({
    ...saleLineOf(unit),
    ...(price !== undefined && { price: String(price) }),
  }))
  return { lines, party, walkIn: false, step: 1, ...paymentDrafts(entry, price) }
}

export function purchaseDrafts(
  entry: ParsedEntry,
  party: Party,
  catalogueFields: Partial<DeviceFormLine>,
): Partial<PurchaseDraft> {
  const kind = party.kinds.includes('supplier') ? 'supplier' : 'walk_in'
  const emptyLine = blankDeviceLine(entry.imeis[0], kind)
  const editing: DeviceFormLine = {
    ...emptyLine,
    ...catalogueFields,
    condition: entry.condition ?? emptyLine.condition,
    pta_status: entry.pta ?? emptyLine.pta_status,
    battery_health: String(entry.battery ?? ''),
    ram_gb: String(entry.ram ?? ''),
    cost: String(entry.cost ?? ''),
    asking_price: String(entry.asking ?? ''),
  }
  return {
    kind,
    chosen: true,
    party,
    step: 1,
    editing,
    ...paymentDrafts(entry, entry.imeis.length > 1 ? undefined : entry.cost),
  }
}
