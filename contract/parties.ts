import { z } from 'zod'
import { file, money, strictObject, timestamp } from './answers.ts'
import { VoidRequest } from './corrections.ts'
import { ExportQuery, PeriodExportQuery } from './documents.ts'
import {
  maxRupees,
  optionalText,
  pastDay,
  pieces,
  queryFlag,
  rupees,
  rupeesAboveZero,
  text,
} from './fields.ts'
import { entryTypes, partyKinds } from './money/books.ts'
import { sumOf } from './money.ts'
import { phoneForApi } from './typed/phones.ts'

export type PartyKind = (typeof partyKinds)[number]

export const Party = strictObject({
  id: z.string(),
  name: z.string(),
  name_ur: z.string().nullable(),
  phone: z.string().nullable(),
  whatsapp: z.string().nullable(),
  cnic: z.string().nullable(),
  city: z.string().nullable(),
  address: z.string().nullable(),
  notes: z.string().nullable(),
  kinds: z.array(z.enum(partyKinds)),
  /** The party pays wholesale prices for items. */
  wholesale: z.boolean(),
  /** Positive: the party owes the shop. Negative: the shop owes the party. */
  balance: money,
  /**
   * The balance without money that the shop has borrowed from the party (len-den). Negative: the shop holds this amount for the
   * party, and can use it for the party's next bill.
   */
  bills_balance: money,
})
export type Party = z.output<typeof Party>

/** Saves every phone number in the same format. Otherwise one person could get two khatas. */
const phoneNumber = optionalText(30).transform((text) => text && phoneForApi(text))

export const PartyRequest = z.object({
  name: text(120, 2),
  name_ur: optionalText(120),
  // Accept numbers of any length, because old paper khatas contain wrong ones.
  phone: phoneNumber,
  whatsapp: phoneNumber,
  cnic: optionalText(30),
  city: optionalText(80),
  address: optionalText(300),
  notes: optionalText(2000),
  kinds: z.array(z.enum(partyKinds)).min(1).max(partyKinds.length),
  wholesale: z.boolean().default(false),
})
export type PartyRequest = z.input<typeof PartyRequest>

/** An edit. Missing fields keep their values. */
const PartyChanges = PartyRequest.extend({ wholesale: z.boolean() }).partial()

export const PartyFilter = z.object({
  q: optionalText(200),
  kind: z.enum(partyKinds).optional(),
  /** Sort the parties of this kind first. */
  first: z.enum(partyKinds).optional(),
  with_balance: queryFlag,
  /** Don't search for names that sound like the text: a search for "iphone" must not find a party called Affan. */
  as_written: queryFlag,
})
export interface PartyFilter {
  q?: string
  kind?: PartyKind
  first?: PartyKind
  with_balance?: boolean
  as_written?: boolean
}

/** One row of a khata, oldest first. */
export const StatementEntry = strictObject({
  entry_id: z.string(),
  at: timestamp,
  /** A description of the row in each language. */
  memo: z.string(),
  memo_roman: z.string(),
  memo_ur: z.string(),
  document_type: z.enum(entryTypes),
  document_id: z.string().nullable(),
  /** Increases what the party owes. */
  debit: money,
  credit: money,
  /** The balance after this row. Left out if the user may not see the amounts of this row. */
  balance: money.optional(),
  /** True for a row that was reversed, and for the row that reverses it. */
  reversed: z.boolean(),
})
export type StatementEntry = z.output<typeof StatementEntry>

export const Statement = strictObject({
  rows: z.array(StatementEntry),
})
export type Statement = z.output<typeof Statement>

/** An old balance from the paper khata. */
export const OpeningBalanceEntry = strictObject({
  group_id: z.string(),
  party_owes: z.boolean(),
  amount: money,
  memo: z.string().nullable(),
  at: timestamp,
  deleted: z.boolean(),
})
export type OpeningBalanceEntry = z.output<typeof OpeningBalanceEntry>

const OpeningBalanceItem = z.object({
  description: text(120),
  qty: pieces.min(1),
  rate: rupees,
})
export type OpeningBalanceItem = z.input<typeof OpeningBalanceItem>

/** An old balance: either one `amount`, or the goods that were sold (`items`) and what was already paid for them (`settled`). */
export const OpeningBalanceRequest = z
  .object({
    party_owes: z.boolean(),
    amount: rupeesAboveZero.optional(),
    items: z.array(OpeningBalanceItem).min(1).max(200).optional(),
    settled: rupees.default(0),
    memo: optionalText(200),
    as_of: pastDay.nullish(),
  })
  .superRefine(({ amount, items }, context) => {
    if (amount === undefined && !items)
      context.addIssue({ code: 'invalid_type', expected: 'number', input: undefined, path: ['amount'] })
    const total = sumOf(items ?? [], ({ qty, rate }) => qty * rate)
    if (total > maxRupees)
      context.addIssue({
        code: 'too_big',
        maximum: maxRupees,
        origin: 'number',
        input: total,
        path: ['amount'],
      })
  })
export type OpeningBalanceRequest = z.input<typeof OpeningBalanceRequest>

export const partiesApi = {
  'GET /parties': { query: PartyFilter, answer: z.array(Party) },
  'GET /parties/by-phone/:phone': { answer: Party },
  'GET /parties/:id': { answer: Party },
  'POST /parties': { body: PartyRequest, answer: Party },
  'PATCH /parties/:id': { body: PartyChanges, answer: Party },
  'DELETE /parties/:id': {},

  'GET /ledger/parties/:id/statement': { answer: Statement },
  'GET /exports/khata': { query: ExportQuery, answer: file },
  'GET /exports/parties/:id/statement': { query: ExportQuery, answer: file },
  'GET /exports/parties/:id/ledger': { query: PeriodExportQuery, answer: file },

  'GET /ledger/parties/:id/opening-balances': { answer: z.array(OpeningBalanceEntry) },
  'POST /ledger/parties/:id/opening-balance': {
    body: OpeningBalanceRequest,
    answer: strictObject({ group_id: z.string() }),
  },
  'POST /ledger/opening-balances/:id/undo': { body: VoidRequest },
} as const
