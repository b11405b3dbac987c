import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import { newPaymentDraft, type PaymentDraft } from '../../parties/payments/paymentDraft.ts'
import { blankDeviceLine, type DeviceFormLine } from '../../stock/form/line.ts'
import type { PurchaseDraft } from '../purchase/draft.ts'
import { type SaleDraft, saleLineOf } from '../sale/draft.ts'
import { calculateUnpaid, getAgreedAmount } from './message.ts'
import type { ParsedEntry } from './parse.ts'
import { parseDueDay } from './values.ts'
import { detectPaymentWord, mayChangePayment, mentionsDebt } from './words.ts'

/* Turns a message into drafts for the form that opens. Nothing is saved until the user saves that form. */

/**
 * Returns what was paid for the phone, and what is left as udhaar. `isCertain`: nothing else in the message can change these amounts.
 * Unread lines and notes may contain a second payment, a discount or a promise: "Online: 40,000", "paise kal" (money tomorrow).
 */
export function findPaidAndUdhaar(entry: ParsedEntry) {
  const { kind, unknown: unreadLines, note, paid, udhaar = 0, due, hasUnreadWords } = entry
  const total = getAgreedAmount(kind, entry)
  const otherTexts = note && !udhaar && mayChangePayment(note) ? [...unreadLines, note] : unreadLines
  const isCertain =
    paid === undefined
      ? !otherTexts.length && !udhaar && !due && !hasUnreadWords
      : otherTexts.every((text) => paid + udhaar === total && !detectPaymentWord(text) && !mentionsDebt(text))
  // If the message says nothing about the payment, everything was paid.
  const paidNow = isCertain ? (paid ?? total) : paid
  return { isCertain, paid: paidNow, udhaar: isCertain ? calculateUnpaid(total, paidNow) : entry.udhaar }
}

export type BillPayment = Pick<SaleDraft, 'payment'> &
  Partial<Pick<SaleDraft, 'paidNow' | 'partPay' | 'dueDate'>>

/** Returns how the bill was paid. `undefined`: the message leaves it open, so the user chooses. */
export function findPaymentMethod(entry: ParsedEntry, units: Device[]): PaymentDraft['method'] | undefined {
  const { isCertain, paid, udhaar } = findPaidAndUdhaar(entry)
  if (!isCertain) return
  if (paid === 0 || udhaar) return 'udhaar'
  return paid === getBillTotal(entry, units) ? (entry.method ?? 'cash') : undefined
}

/** Returns the payment fields with which the form opens. With udhaar, they contain what was already paid. */
export function toBillPayment(
  entry: ParsedEntry,
  units: Device[],
  method: PaymentDraft['method'],
): BillPayment {
  const payment = newPaymentDraft(method)
  if (method !== 'udhaar') return { payment }
  const { paid } = findPaidAndUdhaar(entry)
  // If the user chooses udhaar although the message says that everything was paid, nothing was paid yet.
  const paidNow = paid === getBillTotal(entry, units) ? '' : String(paid ?? '')
  return { payment, paidNow, partPay: newPaymentDraft(entry.method), dueDate: parseDueDay(entry.due) ?? '' }
}

/** A sale message contains only one price, so several phones keep their asking prices. */
const getBillTotal = ({ kind, price, cost }: ParsedEntry, units: Device[]) =>
  kind === 'purchase' ? cost : units.length === 1 ? price : undefined

/** Returns the values with which the sale form opens. */
export function toSaleDrafts(
  entry: ParsedEntry,
  units: Device[],
  party: Party | null,
  payment: BillPayment,
): Partial<SaleDraft> & { step: number } {
  const price = getBillTotal(entry, units)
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
