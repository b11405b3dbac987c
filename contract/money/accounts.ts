import { z } from 'zod'
import { money, strictObject, timestamp } from '../answers.ts'
import { VoidRequest } from '../corrections.ts'
import { id, optionalText, PaginationQuery, rupees, rupeesAboveZero, text } from '../fields.ts'
import { cashAccountKinds, openableAccountKinds } from './books.ts'

export const CashAccountKind = z.enum(cashAccountKinds)
export type CashAccountKind = z.output<typeof CashAccountKind>

export const CashAccount = strictObject({
  id: z.string(),
  name: z.string(),
  name_ur: z.string().nullable(),
  kind: CashAccountKind,
  balance: money,
  opening_balance: money,
  /** The shop's main cash drawer. */
  is_default: z.boolean(),
  account_no: z.string().nullable(),
})
export type CashAccount = z.output<typeof CashAccount>

export const CashAccountRequest = z.object({
  kind: z.enum(openableAccountKinds),
  name: text(80),
  name_ur: optionalText(80),
  account_no: optionalText(60),
  opening_balance: rupees.default(0),
})
export type CashAccountRequest = z.input<typeof CashAccountRequest>

const CashAccountChanges = z.object({ name: text(80), opening_balance: rupees }).partial()

export const BookRow = strictObject({
  entry_id: z.string(),
  memo: z.string().nullable(),
  memo_ur: z.string().nullable(),
  at: timestamp,
  in: money,
  out: money,
  balance: money,
  reversed: z.boolean(),
})
export type BookRow = z.output<typeof BookRow>

/** The entries of one account, newest first. */
export const AccountBook = strictObject({
  rows: z.array(BookRow),
})
export type AccountBook = z.output<typeof AccountBook>

export const TransferRequest = z.object({
  from_account_id: id,
  to_account_id: id,
  amount: rupeesAboveZero,
  note: optionalText(300),
})
export type TransferRequest = z.input<typeof TransferRequest>

const TransferFilter = z.object({ limit: z.coerce.number().int().min(1).max(200).default(20) })

/** Money that moved between two accounts of the shop. It is neither income nor expense. */
export const AccountTransfer = strictObject({
  id: z.string(),
  from_name: z.string(),
  from_name_ur: z.string().nullable(),
  to_name: z.string(),
  to_name_ur: z.string().nullable(),
  at: timestamp,
  posted_by_name: z.string().nullable(),
  memo: z.string().nullable(),
  amount: money,
  reversed: z.boolean(),
})
export type AccountTransfer = z.output<typeof AccountTransfer>

export const accountsApi = {
  'GET /ledger/accounts': { answer: z.array(CashAccount) },
  'POST /ledger/accounts': { body: CashAccountRequest, answer: CashAccount },
  'PATCH /ledger/accounts/:id': { body: CashAccountChanges, answer: CashAccount },
  'DELETE /ledger/accounts/:id': {},
  'GET /ledger/accounts/:id/book': { query: PaginationQuery, answer: AccountBook },
  'GET /ledger/transfers': { query: TransferFilter, answer: z.array(AccountTransfer) },
  'POST /ledger/transfers': { body: TransferRequest, answer: strictObject({ id: z.string() }) },
  'POST /ledger/groups/:id/reverse': { body: VoidRequest },
} as const
