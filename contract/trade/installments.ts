import { z } from 'zod'
import { date, money, strictObject } from '../answers.ts'
import { VoidRequest } from '../corrections.ts'
import { optionalText, rupeesAboveZero } from '../fields.ts'
import { PaymentDetails } from '../money/payments.ts'
import { NotificationMessage } from '../settings/messages.ts'
import { installmentViews } from './values.ts'

const textOrNull = z.string().nullable()

export const InstallmentRow = strictObject({
  id: z.string(),
  party_name: z.string(),
  /** Screens show this text, because several parties can have the same name. */
  party_phone_or_city: textOrNull,
  item: z.string(),
  invoice_no: z.string(),
  /** `closed`: everything is paid. `void`: the bill was deleted, or all of its goods were returned. */
  status: z.enum(['active', 'closed', 'void', 'cancelled']),
  months: z.number(),
  paid_count: z.number(),
  monthly: money,
  remaining: money,
  /** Only for an active plan: the next installment that isn't fully paid, and what is missing. */
  next_due: date.nullable(),
  next_amount: money.nullable(),
  overdue_count: z.number(),
  days_late: z.number(),
})
export type InstallmentRow = z.output<typeof InstallmentRow>

export const InstallmentPlan = InstallmentRow.extend({
  party_id: z.string(),
  party_phone: textOrNull,
  invoice_id: z.string(),
  total: money,
  /** Includes the down payment (`advance`). Refunds are subtracted. */
  paid: money,
  advance: money,
  due_day: z.number(),
  schedule: z.array(
    strictObject({
      seq: z.number(),
      due_date: date,
      amount: money,
      paid: money,
      status: z.enum(['paid', 'partial', 'today', 'late', 'due']),
    }),
  ),
  guarantor_name: textOrNull,
  guarantor_phone: textOrNull,
  guarantor_cnic: textOrNull,
  notes: textOrNull,
})
export type InstallmentPlan = z.output<typeof InstallmentPlan>

export const installmentsApi = {
  'GET /installments': {
    query: z.object({ view: z.enum(installmentViews).default('active'), q: optionalText(200) }),
    answer: z.array(InstallmentRow),
  },
  'GET /installments/:id': { answer: InstallmentPlan },
  'POST /installments/:id/collect': {
    body: z.object({ amount: rupeesAboveZero, payment: PaymentDetails.nullish() }),
    answer: strictObject({ payment_no: z.string() }),
  },
  'POST /installments/:id/remind': { answer: NotificationMessage },
  'POST /installments/:id/cancel': { body: VoidRequest },
} as const
