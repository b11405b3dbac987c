import { z } from 'zod'
import { id, optionalText, rupees, rupeesAboveZero, text } from './fields.ts'
import type { Rupees } from './money.ts'

/** Where the shop's money is. `cheque` and `remittance` hold what is on its way; only the server opens those. */
const openedKinds = ['cash', 'bank', 'easypaisa', 'jazzcash'] as const
export type CashAccountKind = (typeof openedKinds)[number] | 'cheque' | 'remittance'

export interface CashAccount {
  id: string
  name: string
  name_ur: string | null
  kind: CashAccountKind
  balance: Rupees
  opening_balance: Rupees
  /** The shop's main drawer. */
  is_default: boolean
  account_no: string | null
}

export const CashAccountRequest = z.object({
  kind: z.enum(openedKinds),
  name: text(80),
  name_ur: optionalText(80),
  account_no: optionalText(60),
  opening_balance: rupees.default(0),
})
export type CashAccountRequest = z.input<typeof CashAccountRequest>

export const CashAccountChanges = z.object({ name: text(80), opening_balance: rupees }).partial()
export type CashAccountChanges = z.input<typeof CashAccountChanges>

export interface BookRow {
  entry_id: string
  memo: string | null
  at: string
  in: Rupees
  out: Rupees
  balance: Rupees
  reversed: boolean
}

/** An account's latest entries, newest first. */
export interface AccountBook {
  rows: BookRow[]
}

export const TransferRequest = z.object({
  from_account_id: id,
  to_account_id: id,
  amount: rupeesAboveZero,
  note: optionalText(300),
})
export type TransferRequest = z.input<typeof TransferRequest>

export const TransferFilter = z.object({ limit: z.coerce.number().int().min(1).max(200).default(20) })

/** Money moved between two accounts of the shop: neither income nor expense. */
export interface AccountTransfer {
  id: string
  from_name: string
  from_name_ur: string | null
  to_name: string
  to_name_ur: string | null
  at: string
  posted_by_name: string | null
  memo: string | null
  amount: Rupees
  reversed: boolean
}
