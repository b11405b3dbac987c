import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import { newPaymentDraft, type PaymentDraft } from '../../parties/payments/paymentDraft.ts'
import { blankDeviceLine, type DeviceFormLine } from '../../stock/form/line.ts'
import type { PurchaseDraft } from '../purchase/draft.ts'
import { type SaleDraft, saleLineOf } from '../sale/draft.ts'
import { calculateUnpaid, getAgreedAmount } from './message.ts'
import type { ParsedEntry } from './parse.ts'
import { detectPaymentWord, mentionsDebt } from './words.ts'

/* Turns a message into drafts for the form that opens. Nothing is saved until the user saves that form. */

/**
 * Whether no other line can change what was paid. Unread lines may contain a second payment or a discount: "Online: 40,000",
 * "Discount: 500". A note may do so too, unless the message also says how much is left as udhaar. If the amounts agree, only a line
 * about a way of payment or a debt counts.
 */
function isPaidAmountCertain(entry: ParsedEntry) {
  const { kind, unknown: unreadLines, note, paid, udhaar = 0 } = entry
  const otherTexts = note && !udhaar ? [...unreadLines, note] : unreadLines
  const doAmountsAgree = paid !== undefined && paid + udhaar === getAgreedAmount(kind, entry)
  return otherTexts.every((text) => doAmountsAgree && !detectPaymentWord(text) && !mentionsDebt(text))
}

/**
 * Whether nothing in the message suggests that a part is still unpaid. A due date suggests it, for example, and so do words that
 * weren't understood.
 */
const isFullyPaid = (entry: ParsedEntry) =>
  isPaidAmountCertain(entry) &&
  !entry.due &&
  !entry.udhaar &&
  (entry.paid !== undefined || !entry.hasUnreadWords)

/** Returns what was paid for the phone, and what is left as udhaar. */
export function calculatePaidAndUdhaar(entry: ParsedEntry) {
  const agreedAmount = getAgreedAmount(entry.kind, entry)
  // If the message says nothing about the payment, everything was paid.
  const paid = entry.paid ?? (isFullyPaid(entry) ? agreedAmount : undefined)
  return { paid, udhaar: isPaidAmountCertain(entry) ? calculateUnpaid(agreedAmount, paid) : entry.udhaar }
}

export type BillPayment = Pick<SaleDraft, 'payment'> &
  Partial<Pick<SaleDraft, 'paidNow' | 'partPay' | 'dueDate'>>

/** Returns how the bill was paid. `undefined`: the message leaves it open, so the user chooses. */
export function findPaymentMethod(entry: ParsedEntry, units: Device[]): PaymentDraft['method'] | undefined {
  if (!isPaidAmountCertain(entry)) return
  const { paid, udhaar } = calculatePaidAndUdhaar(entry)
  if (paid === 0 || udhaar) return 'udhaar'
  return isFullyPaid(entry) && paid === getBillTotal(entry, units) ? (entry.method ?? 'cash') : undefined
}

/** Returns the payment fields with which the form opens. With udhaar, they contain what was already paid. */
export function toBillPayment(
  entry: ParsedEntry,
  units: Device[],
  method: PaymentDraft['method'],
): BillPayment {
  const payment = newPaymentDraft(method)
  if (method !== 'udhaar') return { payment }
  const { paid } = calculatePaidAndUdhaar(entry)
  // If the user chooses udhaar although the message says that everything was paid, nothing was paid yet.
  const paidNow = paid === getBillTotal(entry, units) ? '' : String(paid ?? '')
  return { payment, paidNow, partPay: newPaymentDraft(entry.method), dueDate: entry.due ?? '' }
}

const getBillTotal = (entry: ParsedEntry, units: Device[]) =>
  entry.kind === 'sale' ? getPriceOfUnit(entry, units) : entry.cost

/** The message contains only one price, so several phones keep their asking prices. */
const getPriceOfUnit = ({ price }: ParsedEntry, units: Device[]) => (units.length === 1 ? price : undefined)

/** Returns the values with which the sale form opens. */
export function toSaleDrafts(
  entry: ParsedEntry,
  units: Device[],
  party: Party | null,
  payment: BillPayment,
): Partial<SaleDraft> & { step: number } {
  const price = getPriceOfUnit(entry, units)
  const lines = units.map((unit) => ({
    ...saleLineOf(unit),
    ...(price !== undefined && { price: String(price) }),
  }))
  return { lines, party, walkIn: false, step: 1, ...payment }
}

export function toPurchaseDrafts(
  entry: ParsedEntry,
  party: Party,
  catalogueFields: Partial<DeviceFormLine>,
  payment: BillPayment,
): Partial<PurchaseDraft> {
  const kind = party.kinds.includes('supplier') ? 'supplier' : 'walk_in'
  const emptyLine = blankDeviceLine(entry.imeis[0], kind)
  const openedLine: DeviceFormLine = {
    ...emptyLine,
    ...catalogueFields,
    condition: entry.condition ?? emptyLine.condition,
    pta_status: entry.pta ?? emptyLine.pta_status,
    battery_health: String(entry.battery ?? ''),
    ram_gb: String(entry.ram ?? ''),
    cost: String(entry.cost ?? ''),
    asking_price: String(entry.asking ?? ''),
  }
  return { kind, chosen: true, party, step: 1, editing: openedLine, ...payment }
}
