import { z } from 'zod'
import { date, record, timestamp } from '../answers.ts'
import { VoidRequest } from '../corrections.ts'
import { day, id, optionalText, rupees, rupeesAboveZero } from '../fields.ts'
import { loanViews, verificationStatuses } from './values.ts'

/** A unit on amanat: it stays the shop's own until it comes back or its holder keeps it. */
export const Loan = record({
  id: z.string(),
  device_id: z.string(),
  device_label: z.string(),
  imei1: z.string(),
  verification_status: z.enum(verificationStatuses),
  party_id: z.string(),
  party_name: z.string(),
  /** What tells him from his namesakes: his number, or else his place. */
  party_known_by: z.string().nullable(),
  status: z.enum(['out', 'returned', 'sold', 'cancelled']),
  overdue: z.boolean(),
  out_at: timestamp,
  expected_back_at: date.nullable(),
  settled_at: timestamp.nullable(),
  /** The sale to its holder. */
  invoice_id: z.string().nullable(),
})
export type Loan = z.output<typeof Loan>

const LoanFilter = z.object({ status: z.enum(loanViews).optional() })

export const loansApi = {
  'GET /loans': { query: LoanFilter, answer: z.array(Loan) },
  'POST /loans': {
    body: z.object({
      device_id: id,
      party_id: id,
      expected_back_at: day.nullish(),
      notes: optionalText(1000),
    }),
    answer: Loan,
  },
  'POST /loans/:id/return': { answer: Loan },
  'POST /loans/:id/sell': {
    body: z.object({
      price: rupeesAboveZero,
      paid: rupees,
      /** As of any sale: why a unit is sold whose ID check is pending or flagged. */
      override_reason: optionalText(500),
    }),
    answer: Loan,
  },
  'POST /loans/:id/cancel': { body: VoidRequest, answer: Loan },
} as const
