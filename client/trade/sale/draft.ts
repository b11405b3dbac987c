import { type Dispatch, useCallback } from 'react'
import type { ItemSalePrice } from '../../../contract/accessories/items.ts'
import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { EditedSale } from '../../../contract/trade/sale-totals.ts'
import { newUuid } from '../../foundation/connection/keys.ts'
import { useDraftFields } from '../../foundation/drafts.ts'
import { newPaymentDraft, type PaymentDraft } from '../../parties/payments/paymentDraft.ts'
import type { BoxItemChoices } from '../../stock/units/BoxItemsField.tsx'

/** A unit on the bill. */
export interface CartLine {
  device: Device
  price: string
  warranty_days: string
  /** The old asking price, if it was changed after the unit was added to the bill. The price on the bill has changed with it. */
  asked_before?: number | null
  /** Which items from the phone's box the customer gets now, and which later: the charger, for example. */
  acc: BoxItemChoices
  /** The sale also changes the unit's asking price. */
  revise?: boolean
  new_asking?: string
  asking_reason?: string
}

/** An item, or a typed line if `accessory_id` is absent. */
export interface CartItemLine extends Partial<Omit<ItemSalePrice, 'price' | 'qty'>> {
  key: string
  description: string
  qty: string
  unit_price: string
  accessory_id?: string
  /** The scanned code of several items. The line has no description until the user has picked one of them. */
  shared_code?: string
  /** Only in an edit: the line of the saved bill that this line continues. */
  sold_line_id?: string
  /** The pieces in stock when the line was added. */
  stock?: number
  /** The price wasn't typed. It changes with the customer, because dealers pay less. */
  auto?: boolean
  /** The customer whose price this is. `null`: the price without a customer. `undefined`: the price is still being looked up. */
  priced_for?: string | null
}

export interface InstallmentDraft {
  on: boolean
  months: string
  /** The amount of a monthly installment, as typed. Empty: all installments are equal. */
  monthly: string
  dueDay: string
  firstDue: string
  gName: string
  gPhone: string
  gCnic: string
}

/**
 * The sale that is being entered. Each field is stored as a draft named `sale.` plus the field's name, and other screens may
 * prefill them.
 */
export interface SaleDraft {
  /** The units on the bill. */
  lines: CartLine[]
  /** All other goods: items of the shop, and typed lines. */
  misc: CartItemLine[]
  /** Whether the discount field is shown. */
  more: boolean
  discount: string
  payment: PaymentDraft
  /** With udhaar: the method for the part that is paid now. */
  partPay: PaymentDraft
  party: Party | null
  paidNow: string
  cashGiven: string
  /** The customer leaves his change in the shop, to pay a part of his old udhaar. */
  toKhata: boolean
  /**
   * Whether free money on the customer's khata pays a part of the bill, so that he pays only the rest. `null`: the user hasn't
   * chosen yet.
   */
  fromKhata: boolean | null
  walkIn: boolean
  dueDate: string
  /** Why a unit is sold although its ID check is pending or flagged. */
  overrideReason: string
  lossOk: boolean
  inst: InstallmentDraft
  taxOn: boolean
  /** Empty: the shop's tax rate. */
  taxRate: string
  /** The held sale that was resumed with this bill. It stays in the list of held sales until this bill is saved. */
  heldSaleId: string | null
  /** Tells this bill from the one of another till that has resumed the same held sale. */
  resumptionId: string | null
  /** The saved sale that this bill replaces. `null` until it has been loaded completely. */
  replaces: SaleEdit | null
  /** The reason for the edit. */
  reason: string
}

export interface SaleEdit {
  id: string
  no: string
  bill_token: string
  seller: string
  /** The lines and the tax rate of the saved sale. */
  sold: EditedSale
  party_id: string | null
  /** What the customer had paid for goods that he has returned since. */
  paidForReturned: number
  /** What the customer's money on his khata has paid of the saved bill. */
  paidOnKhata: number
}

/**
 * Returns an empty bill. `inst`: the installments, with the name, phone and CNIC of the guarantor. `toKhata`: the change pays old
 * udhaar. `fromKhata`: free money pays a part of the bill, and `null` means that the user hasn't chosen yet.
 */
export const newSaleDraft = (): SaleDraft => ({
  lines: [],
  misc: [],
  more: false,
  discount: '',
  payment: newPaymentDraft(),
  partPay: newPaymentDraft(),
  party: null,
  paidNow: '',
  cashGiven: '',
  toKhata: false,
  fromKhata: null,
  walkIn: false,
  dueDate: '',
  overrideReason: '',
  lossOk: false,
  inst: { on: false, months: '6', monthly: '', dueDay: '', firstDue: '', gName: '', gPhone: '', gCnic: '' },
  taxOn: false,
  taxRate: '',
  heldSaleId: null,
  resumptionId: null,
  replaces: null,
  reason: '',
})

/** Changes some fields of the bill. Code that has waited for an answer passes a function, which receives the latest bill. */
export type ChangeSaleDraft = Dispatch<Partial<SaleDraft> | ((draft: SaleDraft) => Partial<SaleDraft>)>

export function useSaleDraft(): [SaleDraft, ChangeSaleDraft] {
  const [draft, setDraft] = useDraftFields('sale.', newSaleDraft)
  // Keep the same function between renders: a bill may have fifty cards, and only the changed ones should render again.
  const changeDraft: ChangeSaleDraft = useCallback(
    (changes) =>
      setDraft((previousDraft) =>
        resetStaleFields(
          { ...previousDraft, ...(changes instanceof Function ? changes(previousDraft) : changes) },
          previousDraft,
        ),
      ),
    [setDraft],
  )
  return [draft, changeDraft]
}

/** Returns a function that changes the given units of the bill. */
export const createLinesChange =
  (linesToChange: CartLine[], changes: Partial<CartLine>) =>
  ({ lines }: SaleDraft): Partial<SaleDraft> => {
    const ids = new Set(linesToChange.map(({ device }) => device.id))
    return { lines: lines.map((line) => (ids.has(line.device.id) ? { ...line, ...changes } : line)) }
  }

/**
 * Corrects fields that no longer fit after a change of the bill. For example, installments are switched off when the last unit is
 * removed.
 */
function resetStaleFields(draft: SaleDraft, previousDraft: SaleDraft): SaleDraft {
  const previouslyFlaggedIds = new Set(
    previousDraft.lines.filter(isIdCheckFlagged).map(({ device }) => device.id),
  )
  const hasNewlyFlaggedUnit = draft.lines.some(
    (line) => isIdCheckFlagged(line) && !previouslyFlaggedIds.has(line.device.id),
  )
  return {
    ...draft,
    // The reason for selling a phone that may be stolen was given for another phone, so clear it.
    ...(hasNewlyFlaggedUnit && { overrideReason: '' }),
    ...(draft.party ? { walkIn: false } : { toKhata: false }),
    ...(draft.party?.id !== previousDraft.party?.id && { fromKhata: null }),
    // Installments are only possible for units, so switch them off after the last unit is removed.
    ...(draft.inst.on && !draft.lines.length && { inst: { ...draft.inst, on: false } }),
  }
}

export const isIdCheckFlagged = ({ device }: CartLine) => device.verification_status === 'flagged'
export const isIdCheckPending = ({ device }: CartLine) => device.verification_status === 'pending'
export const hasLines = ({ lines, misc }: SaleDraft) => lines.length + misc.length > 0

/** The text of an amount field. `0` leaves it empty. */
export const toAmountFieldText = (amount: number | null | undefined) => (amount ? String(amount) : '')

/** Creates the line for a unit: at its asking price, with all items that came in its box. */
export const saleLineOf = (device: Device): CartLine => ({
  device,
  price: toAmountFieldText(device.asking_price),
  warranty_days: '0',
  acc: Object.fromEntries(
    device.accessories
      .filter(({ came_with, kind }) => came_with && kind !== 'other')
      .map(({ kind }) => [kind, { state: 'now', date: '' }]),
  ),
})

/**
 * Updates a line with the unit's present record. The price follows the asking price, unless the user has changed the price or
 * changes the asking price with this sale (`revise`).
 */
export function updateLineUnit(line: CartLine, device: Device): CartLine {
  const { asking_price: previousAskingPrice } = line.device
  const followsAskingPrice =
    device.asking_price !== previousAskingPrice &&
    line.price === toAmountFieldText(previousAskingPrice) &&
    !line.revise
  return {
    ...line,
    device,
    ...(followsAskingPrice && {
      price: toAmountFieldText(device.asking_price),
      asked_before: previousAskingPrice,
    }),
  }
}

export const newTypedLine = (): CartItemLine => ({
  key: newUuid(),
  description: '',
  qty: '1',
  unit_price: '',
})

export const revisedAskingPrice = ({ revise, new_asking }: CartLine) =>
  revise && new_asking ? Number(new_asking) : undefined

export const isAboveStock = ({ stock, qty }: CartItemLine, allowsNegativeStock: boolean) =>
  !allowsNegativeStock && stock !== undefined && Number(qty) > stock
