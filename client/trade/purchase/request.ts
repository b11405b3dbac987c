import { type Rupees, toPaisa, toRupees } from '../../../contract/money.ts'
import { minReasonLength } from '../../../contract/reasons.ts'
import type { PurchaseReplacement } from '../../../contract/trade/purchase-corrections.ts'
import { calculatePurchaseTotals } from '../../../contract/trade/purchase-totals.ts'
import type { PurchaseMiscLine, PurchaseRequest } from '../../../contract/trade/purchases.ts'
import { billPaymentComplete, billPaymentDetails } from '../../parties/payments/paymentDraft.ts'
import { deviceLinePayload } from '../../stock/form/line.ts'
import type { TextKey } from '../../texts/index.ts'
import {
  formatLocalDateTime,
  type MiscLine,
  nowLocalDateTime,
  type PurchaseDraft,
  parseLocalDateTime,
} from './draft.ts'

const parsePaisa = (amount: string) => toPaisa(Number(amount) || 0)

/** Returns the quantity of a line. An empty field means one piece, in totals and on the bill. */
export const lineQuantity = ({ qty }: MiscLine) => (qty === '' ? 1 : Number(qty))
export const packSize = ({ unit = 'piece', sizes }: MiscLine) => sizes?.[unit] ?? 1
export const lineTotalPaisa = (line: MiscLine) => lineQuantity(line) * parsePaisa(line.unit_cost)

/** Typed lines without a description are ignored. */
export const billedMiscLines = ({ misc }: PurchaseDraft) => misc.filter((line) => line.description.trim())

/** Calculates the totals in rupees, in the same way as the server. */
export function calculateTotals(draft: PurchaseDraft) {
  const lineValues = [
    ...draft.devices.map((line) => parsePaisa(line.cost)),
    ...billedMiscLines(draft).map(lineTotalPaisa),
  ]
  const { total, discount } = calculatePurchaseTotals(
    lineValues,
    parsePaisa(draft.discount),
    parsePaisa(draft.extraCosts),
  )
  const paid = draft.payment.method === 'udhaar' ? Math.min(parsePaisa(draft.paidNow), total) : total
  return {
    discount: toRupees(discount),
    extraCosts: toRupees(parsePaisa(draft.extraCosts)),
    total: toRupees(total),
    paid: toRupees(paid),
    unpaid: toRupees(total - paid),
  }
}

export const isOverpaid = ({ payment, paidNow }: PurchaseDraft, total: Rupees) =>
  payment.method === 'udhaar' && Number(paidNow) > total

export const isPurchaseTimeInFuture = ({ earlier, when }: PurchaseDraft) =>
  earlier && when > nowLocalDateTime()

/** Lists the labels of the fields that prevent saving. */
export function listInvalidFields(draft: PurchaseDraft): TextKey[] {
  const { total, paid } = calculateTotals(draft)
  const fieldChecks: [TextKey, boolean][] = [
    ['common.reason', draft.replaces !== null && draft.reason.trim().length < minReasonLength],
    ['counter.fromWhom', !draft.party],
    // A line with a price but no description would be ignored and missing in the total.
    ['purchase.miscDesc', draft.misc.some((line) => !line.description.trim() && lineTotalPaisa(line) > 0)],
    ['purchase.qty', billedMiscLines(draft).some((line) => !(lineQuantity(line) >= 1))],
    ['counter.paidNowBuy', isOverpaid(draft, total)],
    ['counter.paidHowBuy', !billPaymentComplete(draft.payment, draft.partPay, paid)],
    ['common.date', (draft.earlier && !draft.when) || isPurchaseTimeInFuture(draft)],
    ['common.total', !(total > 0)],
  ]
  return fieldChecks.flatMap(([label, isInvalid]) => (isInvalid ? [label] : []))
}

export function toPurchaseRequest(draft: PurchaseDraft): PurchaseRequest {
  const { paid, extraCosts } = calculateTotals(draft)
  const optionalFields = {
    supplier_invoice_no: draft.kind === 'supplier' && draft.supplierBill.trim(),
    extra_costs_note: draft.extraNote.trim(),
    reference: draft.reference.trim(),
    payment: billPaymentDetails(draft.payment, draft.partPay, paid),
    due_date: draft.payment.method === 'udhaar' && draft.dueDate,
    purchased_at: draft.earlier && parseLocalDateTime(draft.when).toISOString(),
  }
  return {
    kind: draft.kind,
    party_id: draft.party!.id,
    devices: draft.devices.map(deviceLinePayload),
    misc: billedMiscLines(draft).map(toMiscLinePayload),
    discount: toRupees(parsePaisa(draft.discount)),
    extra_costs: extraCosts,
    paid,
    ...Object.fromEntries(Object.entries(optionalFields).filter(([, value]) => value)),
  }
}

const toMiscLinePayload = (line: MiscLine): PurchaseMiscLine => ({
  description: line.description.trim(),
  qty: lineQuantity(line),
  unit_cost: toRupees(parsePaisa(line.unit_cost)),
  ...(line.accessory_id && { accessory_id: line.accessory_id }),
  unit: line.unit ?? 'piece',
})

/** The request for an edit. The server doesn't change fields that are absent, so emptied fields are sent as `null`. */
export function toReplacementRequest(draft: PurchaseDraft): PurchaseReplacement {
  // Send the time that is saved in the draft, even for "just now". With the present time, a repeated request would have other
  // content, and the server would refuse it.
  const { purchased_at = parseLocalDateTime(draft.when).toISOString(), ...request } = toPurchaseRequest(draft)
  const isSameTime =
    draft.earlier && draft.when === formatLocalDateTime(new Date(draft.replaces!.purchased_at))
  return {
    reference: null,
    supplier_invoice_no: null,
    extra_costs_note: null,
    due_date: null,
    ...request,
    ...(!isSameTime && { purchased_at }),
    reason: draft.reason.trim(),
    bill_token: draft.replaces!.bill_token,
  }
}
