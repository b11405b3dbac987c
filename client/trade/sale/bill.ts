import { type Dispatch, useCallback } from 'react'
import type { ItemSalePrice } from '../../../contract/accessories/items.ts'
import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { EditedSale } from '../../../contract/trade/sale-totals.ts'
import { newUuid } from '../../foundation/connection/keys.ts'
import { useDraftFields } from '../../foundation/drafts.ts'
import { newPaymentDraft, type PaymentDraft } from '../../parties/payments/paymentDraft.ts'
import type { AccessoryChoices } from '../../stock/units/AccessoriesWithDevice.tsx'

/** A unit on the bill. */
export interface CartLine {
  device: Device
  price: string
  warranty_days: string
  /** The asking price that it came with, where another one has taken its place in the field. */
  asked_before?: number | null
  /** What of its box goes with it now, and what the shop will give later. */
  acc: AccessoryChoices
  /** Its asking price is changed with this sale. */
  revise?: boolean
  new_asking?: string
  asking_reason?: string
}

/** An item, or without `accessory_id` a line typed by hand. */
export interface CartItemLine extends Partial<Omit<ItemSalePrice, 'price' | 'qty'>> {
  key: string
  description: string
  qty: string
  unit_price: string
  accessory_id?: string
  /** The pieces that were there when it was added. */
  stock?: number
  /** The price was not typed: it follows the customer. */
  auto?: boolean
  /** Whose price it is, null being nobody's. Until it has been looked up there is none. */
  priced_for?: string | null
}

export interface InstallmentForm {
  on: boolean
  months: string
  /** Empty: an even share. */
  monthly: string
  dueDay: string
  firstDue: string
  gName: string
  gPhone: string
  gCnic: string
}

/** The sale that is being made, as typed. Each field is a draft of its name under `sale.`, which other screens may preset. */
export interface Bill {
  lines: CartLine[]
  misc: CartItemLine[]
  /** The discount field is shown. */
  more: boolean
  discount: string
  payment: PaymentDraft
  /** With udhaar: how the part that is paid now was paid. */
  partPay: PaymentDraft
  party: Party | null
  paidNow: string
  cashGiven: string
  /** The change is kept against the customer's old udhaar. */
  toKhata: boolean
  /** The customer's money with the shop pays its part, and only the rest is taken. `null`: nobody has chosen yet. */
  fromKhata: boolean | null
  walkIn: boolean
  dueDate: string
  /** Why a unit is sold whose ID check is pending or flagged. */
  overrideReason: string
  lossOk: boolean
  inst: InstallmentForm
  taxOn: boolean
  /** Empty: the shop's. */
  taxRate: string
  /** The saved sale whose place this bill takes, once all of it has been loaded. */
  replaces: SaleEdit | null
  /** Why it is edited. */
  reason: string
}

export interface SaleEdit {
  id: string
  no: string
  bill_token: string
  seller: string
  sold: EditedSale
  /** Of his cash, what he was given back then. */
  gaveBack: number
  /** What the saved bill has added to the customer's khata. */
  addedToKhata: number
  /** As it was loaded: only what was changed since is the editor's. */
  loaded: Omit<Bill, 'replaces'>
}

export const newBill = (): Bill => ({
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
  replaces: null,
  reason: '',
})

/** Takes the fields that change. What comes late, as an answer does, works them out of the bill as it is by then. */
export type ChangeBill = Dispatch<Partial<Bill> | ((bill: Bill) => Partial<Bill>)>

export function useBill(): [Bill, ChangeBill] {
  const [bill, setBill] = useDraftFields('sale.', newBill)
  // Always the same one: a lot of fifty phones is fifty cards, and only those that change are drawn anew.
  const change: ChangeBill = useCallback(
    (changes) =>
      setBill((before) =>
        settle({ ...before, ...(changes instanceof Function ? changes(before) : changes) }, before),
      ),
    [setBill],
  )
  return [bill, change]
}

/** Changes these units of the bill. */
export const changeLines =
  (which: CartLine[], changes: Partial<CartLine>) =>
  ({ lines }: Bill): Partial<Bill> => {
    const ids = new Set(which.map(({ device }) => device.id))
    return { lines: lines.map((line) => (ids.has(line.device.id) ? { ...line, ...changes } : line)) }
  }

/** What must hold after every change, by whichever way a unit or a customer came. */
function settle(bill: Bill, before: Bill): Bill {
  const wasFlagged = new Set(before.lines.filter(isFlagged).map(({ device }) => device.id))
  const isNewlyFlagged = bill.lines.some((line) => isFlagged(line) && !wasFlagged.has(line.device.id))
  return {
    ...bill,
    // A reason that was given for another phone must not pass a stolen one.
    ...(isNewlyFlagged && { overrideReason: '' }),
    ...(bill.party ? { walkIn: false } : { toKhata: false }),
    ...(bill.party?.id !== before.party?.id && { fromKhata: null }),
    // Without a unit the tick is not shown, and nobody could take it off.
    ...(bill.inst.on && !bill.lines.length && { inst: { ...bill.inst, on: false } }),
  }
}

export const isFlagged = ({ device }: CartLine) => device.verification_status === 'flagged'
export const isPending = ({ device }: CartLine) => device.verification_status === 'pending'
export const hasLines = ({ lines, misc }: Bill) => lines.length + misc.length > 0

/** An amount as a field holds it: nothing for 0. */
export const amountText = (amount: number | null | undefined) => (amount ? String(amount) : '')

/** A unit as it enters a bill: at its asking price, with all that came in its box. */
export const saleLineOf = (device: Device): CartLine => ({
  device,
  price: amountText(device.asking_price),
  warranty_days: '0',
  acc: Object.fromEntries(
    device.accessories
      .filter(({ came_with, kind }) => came_with && kind !== 'other')
      .map(({ kind }) => [kind, { state: 'now', date: '' }]),
  ),
})

/** Its unit as the server has it now. A price that nobody has touched is the asking price, also when that has changed. */
export function refreshLineUnit(line: CartLine, device: Device): CartLine {
  const { asking_price } = line.device
  const follows =
    device.asking_price !== asking_price && line.price === amountText(asking_price) && !line.revise
  return {
    ...line,
    device,
    ...(follows && { price: amountText(device.asking_price), asked_before: asking_price }),
  }
}

export const newTypedLine = (): CartItemLine => ({
  key: newUuid(),
  description: '',
  qty: '1',
  unit_price: '',
})

export const newAskingOf = ({ revise, new_asking }: CartLine) =>
  revise && new_asking ? Number(new_asking) : undefined

export const isAboveStock = ({ stock, qty }: CartItemLine, sellsPastZero: boolean) =>
  !sellsPastZero && stock !== undefined && Number(qty) > stock
