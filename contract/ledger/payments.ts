import { z } from 'zod'
import { date, file, money, record, successor, timestamp } from '../answers.ts'
import { DeleteCheck, VoidRequest } from '../corrections.ts'
import { PrintQuery } from '../documents.ts'
import {
  DatedListQuery,
  day,
  id,
  optionalText,
  pastDay,
  reason,
  rupeesAboveZero,
  stateToken,
  text,
} from '../fields.ts'
import { NotificationMessage } from '../settings/messages.ts'
import { entryTypes, remittanceStatuses } from './books.ts'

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
    status: z.enum(remittanceStatuses).nullish(),
  }),
])
export type PaymentDetails = z.input<typeof PaymentDetails>
export const PaymentMethod = z.enum(['cash', 'online', 'cheque', 'remittance'])
export type PaymentMethod = z.output<typeof PaymentMethod>

/** `in`: received from the party, `out`: paid to it. */
export const Direction = z.enum(['in', 'out'])
export type Direction = z.output<typeof Direction>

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
  direction: Direction,
  amount: rupeesAboveZero,
  /** Absent: cash. */
  payment: PaymentDetails.nullish(),
  notes: optionalText(1000),
  /** Absent: the oldest open debts are paid first. An empty list: the money is set against nothing. */
  allocations: z.array(Allocation).max(1000).optional(),
  /** `lending`: money given or taken without a bill. */
  purpose: z.literal('lending').nullish(),
  /** Len-den only: when it is to come back. */
  due_date: day.nullish(),
})
export type PaymentRequest = z.input<typeof PaymentRequest>

/** What the server did with the money. */
export const PaymentResult = record({
  id: z.string(),
  no: z.string(),
  amount: money,
  allocations: z.array(record({ document_id: z.string(), document_no: z.string(), amount: money })),
  /** Left over, kept as the party's advance. */
  unallocated: money,
  party_balance_after: money,
})
export type PaymentResult = z.output<typeof PaymentResult>

/** A correction: the old entry stays as deleted and a new one takes its place. */
export const PaymentCorrection = z.object({
  amount: rupeesAboveZero,
  date: pastDay.nullish(),
  notes: optionalText(1000),
  due_date: day.nullish(),
  reason,
  payment_token: stateToken,
})
export type PaymentCorrection = z.input<typeof PaymentCorrection>

const DueDateRequest = z.object({ due_date: day.nullable() })

/** A row of the payments list, newest first. */
export const Payment = record({
  id: z.string(),
  no: z.string(),
  party_id: z.string(),
  party_name: z.string(),
  /** What tells him from his namesakes: his number, or else his place. */
  party_known_by: z.string().nullable(),
  date,
  method: PaymentMethod,
  status: z.enum(['posted', 'voided']),
  direction: Direction,
  amount: money,
  purpose: z.literal('lending').nullable(),
  notes: z.string().nullable(),
  due_date: date.nullable(),
  /** Of an edited one: what took its place. */
  replaced_by: successor,
  /** Sent back with a correction. */
  payment_token: z.string(),
})
export type Payment = z.output<typeof Payment>

export const LendingEntry = record({
  id: z.string(),
  no: z.string(),
  date,
  notes: z.string().nullable(),
  /** `out`: given, `in`: taken. */
  direction: Direction,
  amount: money,
  status: z.enum(['posted', 'voided']),
  /** What has neither come back nor been set against a bill. */
  open: money,
  due_date: date.nullable(),
  payment_token: z.string(),
})
export type LendingEntry = z.output<typeof LendingEntry>

export const LendingDue = record({
  status: z.enum(['late', 'today', 'later']),
  due_date: date,
  days_late: z.number(),
  side: z.enum(['we_owe', 'they_owe']),
  reminded_at: timestamp.nullable(),
})
export type LendingDue = z.output<typeof LendingDue>

export const LendingSummary = record({
  /** Open len-den: above 0 the party owes the shop. */
  lending: money,
  lent: money,
  borrowed: money,
  /** The rest of the khata: bills, payments, old balances. */
  bills: money,
  /** Money already given that can pay what is open: `in` the party's, `out` the shop's. */
  settle: record({ in: record({ amount: money }), out: record({ amount: money }) }),
  due: LendingDue.nullable(),
  entries: z.array(LendingEntry),
})
export type LendingSummary = z.output<typeof LendingSummary>

export const SettleResult = record({
  total: money,
})
export type SettleResult = z.output<typeof SettleResult>

export const paymentsApi = {
  'GET /payments': {
    query: DatedListQuery,
    answer: z.array(Payment),
  },
  'POST /payments': { body: PaymentRequest, answer: PaymentResult },
  'PUT /payments/:id': { body: PaymentCorrection, answer: Payment },
  'POST /payments/:id/void': { body: VoidRequest },
  'GET /payments/:id/receipt': { query: PrintQuery, answer: file },
  'GET /delete-check/payment/:id': { answer: DeleteCheck },
  'GET /delete-check/lending/:id': { answer: DeleteCheck },

  'GET /payments/lending/:party_id': { answer: LendingSummary },
  'POST /payments/lending/:party_id/remind': { answer: NotificationMessage },
  'POST /payments/settle/:party_id': { answer: SettleResult },
  'PATCH /payments/:id/due-date': { body: DueDateRequest },
} as const
