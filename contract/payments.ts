import { z } from 'zod'
import { entryTypes } from './books.ts'
import type { Day } from './days.ts'
import { day, dayNotAfterToday, id, optionalText, reason, rupeesAboveZero, text } from './fields.ts'
import type { Rupees } from './money.ts'

/** How money that is not cash moved. Cash carries no details. */
export const PaymentDetails = z.discriminatedUnion('method', [
  z.object({ method: z.literal('online'), bank: text(80), reference: optionalText(80) }),
  z.object({
    method: z.literal('cheque'),
    bank: text(80),
    reference: optionalText(30),
    // Cheques are often dated ahead.
    cheque_date: day.nullish(),
  }),
  z.object({
    method: z.literal('remittance'),
    currency: z.string().regex(/^[A-Z]{3}$/),
    country: text(60),
    foreign_amount: z.number().positive().max(1e12),
    rate: z.number().positive().max(1e9),
    sender_name: text(120),
    service: optionalText(60),
    reference: optionalText(80),
    /** What the transfer service kept. Only recorded: khata and account take the full rupee amount. */
    fee: rupeesAboveZero.nullish(),
    status: z.enum(['pending', 'received', 'settled']).nullish(),
  }),
])
export type PaymentDetails = z.input<typeof PaymentDetails>
export type PaymentMethod = 'cash' | PaymentDetails['method']

/** `in`: received from the party, `out`: paid to it. */
export type Direction = 'in' | 'out'

/** The part of a payment that is meant for one document, or for one phone of it. */
export const Allocation = z.object({
  document_type: z.enum(entryTypes),
  document_id: id,
  device_id: id.nullish(),
  amount: rupeesAboveZero,
})
export type Allocation = z.input<typeof Allocation>

export const PaymentRequest = z.object({
  party_id: id,
  direction: z.enum(['in', 'out']),
  amount: rupeesAboveZero,
  /** Absent: cash. */
  payment: PaymentDetails.nullish(),
  notes: optionalText(1000),
  /** Absent: the oldest open debts are paid first. An empty list: the money is set against nothing. */
  allocations: z.array(Allocation).max(200).optional(),
  /** `lending`: money given or taken without a bill. */
  purpose: z.literal('lending').nullish(),
  /** Len-den only: when it is to come back. */
  due_date: day.nullish(),
})
export type PaymentRequest = z.input<typeof PaymentRequest>

/** What the server did with the money. */
export interface PaymentResult {
  id: string
  no: string
  amount: Rupees
  allocations: { document_id: string; document_no: string; amount: Rupees }[]
  /** Left over, kept as the party's advance. */
  unallocated: Rupees
  party_balance_after: Rupees
}

/** A correction: the old entry stays as deleted and a new one takes its place. */
export const PaymentCorrection = z.object({
  amount: rupeesAboveZero,
  date: dayNotAfterToday.nullish(),
  notes: optionalText(1000),
  due_date: day.nullish(),
  reason,
})
export type PaymentCorrection = z.input<typeof PaymentCorrection>

export const DueDateRequest = z.object({ due_date: day.nullable() })
export type DueDateRequest = z.input<typeof DueDateRequest>

/** A row of the payments list, newest first. */
export interface Payment {
  id: string
  no: string
  party_id: string
  party_name: string
  date: Day
  method: PaymentMethod
  status: 'posted' | 'voided'
  direction: Direction
  amount: Rupees
  purpose: 'lending' | null
  notes: string | null
  due_date: Day | null
}

export interface LendingEntry {
  id: string
  no: string
  date: Day
  notes: string | null
  /** `out`: given, `in`: taken. */
  direction: Direction
  amount: Rupees
  status: 'posted' | 'voided'
  /** What has neither come back nor been set against a bill. */
  open: Rupees
  due_date: Day | null
}

export interface LendingDue {
  status: 'late' | 'today' | 'later'
  due_date: Day
  days_late: number
  side: 'we_owe' | 'they_owe'
  reminded_at: string | null
}

export interface LendingSummary {
  /** Open len-den: above 0 the party owes the shop. */
  lending: Rupees
  lent: Rupees
  borrowed: Rupees
  /** The rest of the khata: bills, payments, old balances. */
  bills: Rupees
  /** Money already given that can pay what is open: `in` the party's, `out` the shop's. */
  settle: { in: { amount: Rupees }; out: { amount: Rupees } }
  due: LendingDue | null
  entries: LendingEntry[]
}

export interface SettleResult {
  total: Rupees
}
