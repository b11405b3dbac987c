import { z } from 'zod'
import { date, file, money, strictObject, successor, timestamp } from '../answers.ts'
import { DeleteCheck, VoidRequest } from '../corrections.ts'
import { PrintQuery } from '../documents.ts'
import {
  day,
  id,
  optionalText,
  PaginationQuery,
  pastDay,
  reason,
  rupeesAboveZero,
  stateToken,
  text,
} from '../fields.ts'
import { NotificationMessage } from '../settings/messages.ts'
import { entryTypes, remittanceStatuses } from './books.ts'

/** The details of a payment that wasn't made in cash, such as the bank and the number of the cheque. */
export const PaymentDetails = z.discriminatedUnion('method', [
  z.object({ method: z.literal('online'), bank: text(80), reference: optionalText(80) }),
  z.object({
    method: z.literal('cheque'),
    bank: text(80),
    reference: optionalText(30),
    // The date on the cheque, which is often in the future.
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
    /** The fee of the transfer service, only for information. It doesn't change the booked amount. */
    fee: rupeesAboveZero.nullish(),
    status: z.enum(remittanceStatuses).nullish(),
  }),
])
export type PaymentDetails = z.input<typeof PaymentDetails>
export const PaymentMethod = z.enum(['cash', 'online', 'cheque', 'remittance'])
export type PaymentMethod = z.output<typeof PaymentMethod>

/** `in`: received from the party. `out`: paid to the party. */
export const Direction = z.enum(['in', 'out'])
export type Direction = z.output<typeof Direction>

/** The part of a payment that pays one document, or one phone on that document. */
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
  /** Default: cash. */
  payment: PaymentDetails.nullish(),
  notes: optionalText(1000),
  /** Default: the payment pays the party's oldest debts first. An empty list: it pays no bill. */
  allocations: z.array(Allocation).max(1000).optional(),
  /** `lending`: money lent or borrowed without a bill. */
  purpose: z.literal('lending').nullish(),
  /** Only for len-den: when the money is due back. */
  due_date: day.nullish(),
})
export type PaymentRequest = z.input<typeof PaymentRequest>

export const PaymentResult = strictObject({
  id: z.string(),
  no: z.string(),
  amount: money,
  allocations: z.array(strictObject({ document_id: z.string(), document_no: z.string(), amount: money })),
  /** The part of the payment that has paid no document. This part stays on the khata as an advance. */
  unallocated: money,
  party_balance_after: money,
})
export type PaymentResult = z.output<typeof PaymentResult>

/** A correction voids the old payment and saves a new one. */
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

export const Payment = strictObject({
  id: z.string(),
  no: z.string(),
  party_id: z.string(),
  party_name: z.string(),
  /** Screens show this text, because several parties can have the same name. */
  party_phone_or_city: z.string().nullable(),
  date,
  method: PaymentMethod,
  status: z.enum(['posted', 'voided']),
  direction: Direction,
  amount: money,
  purpose: z.literal('lending').nullable(),
  notes: z.string().nullable(),
  due_date: date.nullable(),
  /** The payment that replaced this one in a correction. */
  replaced_by: successor,
  /** The state token, sent back with a correction. */
  payment_token: z.string(),
})
export type Payment = z.output<typeof Payment>

export const LendingEntry = strictObject({
  id: z.string(),
  no: z.string(),
  date,
  notes: z.string().nullable(),
  /** `out`: lent to the party. `in`: borrowed from the party. */
  direction: Direction,
  amount: money,
  status: z.enum(['posted', 'voided']),
  /** The part of the money that is still owed. */
  open: money,
  due_date: date.nullable(),
  payment_token: z.string(),
})
export type LendingEntry = z.output<typeof LendingEntry>

export const LendingDue = strictObject({
  status: z.enum(['late', 'today', 'later']),
  due_date: date,
  days_late: z.number(),
  side: z.enum(['we_owe', 'they_owe']),
  reminded_at: timestamp.nullable(),
})
export type LendingDue = z.output<typeof LendingDue>

export const LendingSummary = strictObject({
  /** The open len-den. Positive: the party owes the shop. */
  lending: money,
  lent: money,
  borrowed: money,
  /** The part of the khata that isn't len-den: bills, payments and old balances. */
  bills: money,
  /**
   * The amounts that could pay open bills. `in`: free money that the party has paid. `out`: free money that the shop has paid.
   * `both`: debts of the party and debts of the shop that could be set against each other.
   */
  settle: strictObject({
    in: strictObject({ amount: money }),
    out: strictObject({ amount: money }),
    both: strictObject({ amount: money }),
  }),
  due: LendingDue.nullable(),
  entries: z.array(LendingEntry),
})
export type LendingSummary = z.output<typeof LendingSummary>

export const SettleResult = strictObject({
  total: money,
})
export type SettleResult = z.output<typeof SettleResult>

export const paymentsApi = {
  'GET /payments': {
    /** `id` returns only this payment. */
    query: PaginationQuery.extend({ id: id.optional() }),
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
