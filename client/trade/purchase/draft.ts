import type { PackUnit } from '../../../contract/accessories/values.ts'
import { shopDay, shopTimeOfDay, shopTimestamp } from '../../../contract/days.ts'
import type { Party } from '../../../contract/parties.ts'
import type { Purchase, PurchaseRequest } from '../../../contract/trade/purchases.ts'
import { useDraftFields } from '../../foundation/drafts.ts'
import { newPaymentDraft, type PaymentDraft } from '../../parties/payments/paymentDraft.ts'
import type { DeviceFormLine } from '../../stock/form/line.ts'

/**
 * An item on a purchase or, without `accessory_id`, other goods that the user has typed. If they are bought in packs, `qty` is
 * the number of packs, and `unit_cost` the cost of one pack.
 */
export interface MiscLine {
  key: string
  description: string
  qty: string
  unit_cost: string
  /** The cost of one piece from which `unit_cost` was filled in. Absent once the user has typed a cost. */
  filledPieceCost?: number | undefined
  accessory_id?: string
  unit?: PackUnit
  /** The number of pieces in each kind of pack. */
  sizes?: Partial<Record<PackUnit, number>>
}

/**
 * A purchase that is being entered. Each field is stored as a draft named `purchase.` plus the field's name, and other screens
 * may prefill them.
 */
export interface PurchaseDraft {
  step: number
  kind: PurchaseRequest['kind']
  /** The user has chosen the kind. Until then, `kind` is a guess. */
  chosen: boolean
  party: Party | null
  devices: DeviceFormLine[]
  /** All goods that aren't units: items of the shop, and typed lines. */
  misc: MiscLine[]
  /** The line whose form is open. */
  editing: DeviceFormLine | null
  /** Scanned codes that haven't been added to the goods yet. */
  scanned: string[]
  payment: PaymentDraft
  /** Only for a purchase on udhaar: the money that is paid now. `partPay`: how it is paid. */
  paidNow: string
  partPay: PaymentDraft
  dueDate: string
  skipCheck: boolean
  /** The units whose ID check was skipped after saving. */
  skipped: Record<string, true>
  /** The goods were bought some time ago, and not just now. `when`: the day and time, as typed. */
  earlier: boolean
  when: string
  /** Whether the user has opened the section that contains the following fields. */
  more: boolean
  discount: string
  reference: string
  supplierBill: string
  extraCosts: string
  extraNote: string
  /** The saved bill that is being edited. `null` until it has been loaded completely. */
  replaces: Pick<Purchase, 'id' | 'no' | 'purchased_at' | 'bill_token'> | null
  reason: string
}

export interface DraftProps {
  draft: PurchaseDraft
  changeDraft: (
    changes: Partial<PurchaseDraft> | ((previousDraft: PurchaseDraft) => Partial<PurchaseDraft>),
  ) => void
}

/** The format of a date-and-time field: 2026-03-07T15:05. */
export const formatLocalDateTime = (moment: Date) => `${shopDay(moment)}T${shopTimeOfDay(moment)}`
export const parseLocalDateTime = (when: string) => shopTimestamp(when.slice(0, 10), when.slice(11, 16))
export const nowLocalDateTime = () => formatLocalDateTime(new Date())

/**
 * Returns an empty purchase. With a scanned IMEI, assumes that a customer sells a single phone, so the kind is already `chosen`.
 * `earlier`: the goods were bought at the time `when`, and not just now. `more`: the section with the fields from
 * `discount` to `extraNote` is open.
 */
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
    changeDraft: (changes) =>
      setDraft((previousDraft) => ({
        ...previousDraft,
        ...(typeof changes === 'function' ? changes(previousDraft) : changes),
      })),
  }
}
