import { z } from 'zod'
import type { EntryType } from './books.ts'
import { dayNotAfterToday, mostRupees, optionalText, rupees, rupeesAboveZero, text } from './fields.ts'
import type { Rupees } from './money.ts'

/** Everyone the shop deals with on khata, in the order in which the screens offer the kinds. */
const partyKinds = ['customer', 'supplier', 'shop', 'technician'] as const
export type PartyKind = (typeof partyKinds)[number]

export interface Party {
  id: string
  name: string
  name_ur: string | null
  phone: string | null
  whatsapp: string | null
  cnic: string | null
  city: string | null
  address: string | null
  notes: string | null
  kinds: PartyKind[]
  /** Gets the wholesale price of items. */
  wholesale: boolean
  /** Above 0 the party owes the shop, below 0 the shop owes the party. */
  balance: Rupees
}

export const PartyRequest = z.object({
  name: text(120, 2),
  name_ur: optionalText(120),
  // Numbers of an odd length are only warned about on the form: old paper khatas hold them.
  phone: optionalText(30),
  whatsapp: optionalText(30),
  cnic: optionalText(30),
  city: optionalText(80),
  address: optionalText(300),
  notes: optionalText(2000),
  kinds: z.array(z.enum(partyKinds)).min(1).max(partyKinds.length),
  wholesale: z.boolean().default(false),
})
export type PartyRequest = z.input<typeof PartyRequest>

/** An edit: what is not sent keeps its value. */
export const PartyChanges = PartyRequest.extend({ wholesale: z.boolean() }).partial()
export type PartyChanges = z.input<typeof PartyChanges>

export const PartyFilter = z.object({
  q: optionalText(200),
  kind: z.enum(partyKinds).optional(),
  with_balance: z.enum(['true', 'false']).optional(),
})
export interface PartyFilter {
  q?: string
  kind?: PartyKind
  with_balance?: boolean
}

/** One row of a party's khata, oldest first. */
export interface StatementEntry {
  entry_id: string
  at: string
  memo: string | null
  document_type: EntryType
  document_id: string | null
  /** Adds to what the party owes. */
  debit: Rupees
  credit: Rupees
  /** The khata after this row. */
  balance: Rupees
  /** Undone, or undoing: the row stays so that the running balance adds up. */
  reversed: boolean
}

export interface Statement {
  rows: StatementEntry[]
}

/** An old balance, brought in from the paper khata. */
export interface OpeningBalanceEntry {
  group_id: string
  party_owes: boolean
  amount: Rupees
  memo: string | null
  at: string
  deleted: boolean
}

const OpeningBalanceItem = z.object({
  description: text(120),
  qty: z.number().int().min(1).max(1_000_000),
  rate: rupees,
})
export type OpeningBalanceItem = z.input<typeof OpeningBalanceItem>

/** Either the `amount` still open, or the `items` that went and what was `settled` of them already. */
export const OpeningBalanceRequest = z
  .object({
    party_owes: z.boolean(),
    amount: rupeesAboveZero.optional(),
    items: z.array(OpeningBalanceItem).min(1).max(200).optional(),
    settled: rupees.default(0),
    memo: optionalText(200),
    as_of: dayNotAfterToday.nullish(),
  })
  .superRefine(({ amount, items }, context) => {
    if (amount === undefined && !items)
      context.addIssue({ code: 'invalid_type', expected: 'number', input: undefined, path: ['amount'] })
    const total = (items ?? []).reduce((sum, { qty, rate }) => sum + qty * rate, 0)
    if (total > mostRupees)
      context.addIssue({
        code: 'too_big',
        maximum: mostRupees,
        origin: 'number',
        input: total,
        path: ['amount'],
      })
  })
export type OpeningBalanceRequest = z.input<typeof OpeningBalanceRequest>
