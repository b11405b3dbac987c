import { z } from 'zod'
import { date, strictObject, timestamp } from '../answers.ts'
import { VoidRequest } from '../corrections.ts'
import { day, id, optionalText, rupees, rupeesAboveZero } from '../fields.ts'
import { loanViews, verificationStatuses } from './values.ts'

/** A unit on amanat. It belongs to the shop until the party buys it. */
export const Loan = strictObject({
  id: z.string(),
  device_id: z.string(),
  device_label: z.string(),
  imei1: z.string(),
  verification_status: z.enum(verificationStatuses),
  party_id: z.string(),
  party_name: z.string(),
  /** Screens show this text, because several parties can have the same name. */
  party_phone_or_city: z.string().nullable(),
  status: z.enum(['out', 'returned', 'sold', 'cancelled']),
  overdue: z.boolean(),
  out_at: timestamp,
  expected_back_at: date.nullable(),
  settled_at: timestamp.nullable(),
  /** The sale, if the party bought the unit. */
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
      /** The reason for selling a unit whose ID check is pending or flagged. */
      override_reason: optionalText(500),
    }),
    answer: Loan,
  },
  'POST /loans/:id/cancel': { body: VoidRequest, answer: Loan },
} as const
