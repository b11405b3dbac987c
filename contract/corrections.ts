import { z } from 'zod'
import type { Day } from './days.ts'
import { reason } from './fields.ts'
import type { Rupees } from './money.ts'

/** Whoever voids a record says why. */
export const ReasonRequest = z.object({ reason })
export type ReasonRequest = z.input<typeof ReasonRequest>

/** The records that are deleted with a reason and kept as deleted. */
export type BillKind =
  | 'sale'
  | 'purchase'
  | 'repair'
  | 'payment'
  | 'lending'
  | 'expense'
  | 'exchange'
  | 'saleReturn'
  | 'purchaseReturn'

/** What stands in the way of a delete. */
type DeleteBlockerCode =
  | 'in_repair'
  | 'on_loan'
  | 'on_approval'
  | 'sold'
  | 'returned_to_supplier'
  | 'not_in_shop'
  | 'reserved'
  | 'went_out_and_back'
  | 'later_payment'
  | 'in_exchange'
  | 'has_return'
  | 'khata_adjusted'
  | 'has_installments'
  | 'moved_after_sale'
  | 'moved_after_return'
  | 'repair_given_back'
  | 'lab_charge_booked'

export interface DeleteBlocker {
  code: DeleteBlockerCode
  /** The device, by its label. */
  phone?: string | null
  who?: string | null
  /** The number of a bill, job or payment. */
  ref?: string | null
  amount?: Rupees | null
  /** The client's screen on which it can be undone. */
  to?: string | null
}

/** Asked before a delete is confirmed. The delete itself looks again. */
export interface DeleteCheck {
  ok: boolean
  blockers: DeleteBlocker[]
}

/** What an undo or a replacement will do, worked out without doing it. */
export interface ChangePreview {
  /** False: it can't be done, and only the blockers count. */
  ok: boolean
  blockers?: DeleteBlocker[]
  /** Sent back with the confirmation, which is refused as `preview_stale` once the records have changed. */
  token?: string
  /** `sale`: a customer's bill. Anything else: a dealer's. */
  kind?: string
  /** A saved record is undone. */
  undo?: boolean
  /** A saved record is replaced by the one being confirmed. */
  replaces?: boolean
  original?: {
    no?: string
    bill_no?: string
    bill_date?: Day | null
    party_name?: string | null
    items?: { label: string; imei?: string | null; sold_for?: Rupees | null; cost?: Rupees | null }[]
  }
  /** The devices concerned, with their status before and after. */
  devices?: { device_id: string; label: string; imei?: string | null; before: string; after: string }[]
  /** Devices that come into stock, or below zero: that leave it. */
  stock_count?: number
  /** Money that moves now. */
  cash?: { change: Rupees; account: string }[]
  /** What the shop keeps; with a dealer, what he keeps. */
  kept?: Rupees
  /** Above zero the party owes the shop. */
  khata?: { party_id: string; name: string; before: Rupees; after: Rupees }[]

  // For those who may see profit:
  profit?: Rupees
  stock_value?: Rupees
  sales_change?: Rupees
  cogs_reversed?: Rupees
  retained_income?: Rupees
  journal?: { account: string; debit: Rupees; credit: Rupees }[]
  balanced?: boolean
}
