import type { PackUnit } from '../../../contract/accessories/values.ts'
import { shopClock, shopDay, shopMoment } from '../../../contract/days.ts'
import type { Party } from '../../../contract/parties.ts'
import type { Purchase, PurchaseRequest } from '../../../contract/trade/purchases.ts'
import { useDraftFields } from '../../foundation/drafts.ts'
import { newPaymentDraft, type PaymentDraft } from '../../parties/payments/paymentDraft.ts'
import type { DeviceFormLine } from '../../stock/form/line.ts'

/** An item, or without `accessory_id` a typed line. Quantity and cost count its `unit`. */
export interface MiscLine {
  key: string
  description: string
  qty: string
  unit_cost: string
  accessory_id?: string
  unit?: PackUnit
  /** The pieces in each unit that it may be bought by. */
  sizes?: Partial<Record<PackUnit, number>>
}

/** A purchase as it is typed. Each field is a draft of its own, `purchase.` and its name, which other screens may preset. */
export interface PurchaseDraft {
  step: number
  kind: PurchaseRequest['kind']
  /** A card was tapped: until then `kind` is only a guess. */
  chosen: boolean
  party: Party | null
  devices: DeviceFormLine[]
  misc: MiscLine[]
  /** The line whose form is open. */
  editing: DeviceFormLine | null
  /** Codes that wait until they can join the goods. */
  scanned: string[]
  payment: PaymentDraft
  /** With udhaar: what is paid now, and how. */
  paidNow: string
  partPay: PaymentDraft
  dueDate: string
  skipCheck: boolean
  /** The units whose ID check was skipped after saving. */
  skipped: Record<string, true>
  earlier: boolean
  when: string
  /** The fields below are open. */
  more: boolean
  discount: string
  reference: string
  supplierBill: string
  extraCosts: string
  extraNote: string
  /** The saved bill that is being edited, once all of it has been loaded. */
  replaces: PurchaseEdit | null
  reason: string
}

export interface PurchaseEdit extends Pick<Purchase, 'id' | 'no' | 'purchased_at' | 'bill_token'> {
  /** As it was loaded: only what was changed since is the editor's. */
  loaded: Omit<PurchaseDraft, 'replaces'>
}

export interface DraftProps {
  draft: PurchaseDraft
  set: (changes: Partial<PurchaseDraft> | ((before: PurchaseDraft) => Partial<PurchaseDraft>)) => void
}

/** As a date-and-time field has it: 2026-03-07T15:05. */
export const localDateTime = (moment: Date) => `${shopDay(moment)}T${shopClock(moment)}`
export const parseLocalDateTime = (when: string) => shopMoment(when.slice(0, 10), when.slice(11, 16))
export const nowLocalDateTime = () => localDateTime(new Date())

/** Somebody who comes with an IMEI has one phone in his hand: a customer's. */
export const newPurchaseDraft = (hasImei = false): PurchaseDraft => ({
  step: 0,
  kind: hasImei ? 'walk_in' : 'supplier',
  chosen: hasImei,
  party: null,
  devices: [],
  misc: [],
  editing: null,
  scanned: [],
  payment: newPaymentDraft(),
  paidNow: '',
  partPay: newPaymentDraft(),
  dueDate: '',
  skipCheck: false,
  skipped: {},
  earlier: false,
  when: nowLocalDateTime(),
  more: false,
  discount: '',
  reference: '',
  supplierBill: '',
  extraCosts: '',
  extraNote: '',
  replaces: null,
  reason: '',
})

export function usePurchaseDraft(hasImei: boolean): DraftProps {
  const [draft, setDraft] = useDraftFields('purchase.', () => newPurchaseDraft(hasImei))
  return {
    draft,
    set: (changes) =>
      setDraft((before) => ({ ...before, ...(typeof changes === 'function' ? changes(before) : changes) })),
  }
}
