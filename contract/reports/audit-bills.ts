import { z } from 'zod'
import { date, money, secret, strictObject } from '../answers.ts'
import { AuditQuery } from './periods.ts'

const count = z.number()
const textOrNull = z.string().nullable()

export const AuditDocKind = z.enum([
  'sale',
  'purchase',
  'payment_in',
  'payment_out',
  'sale_return',
  'purchase_return',
])
export type AuditDocKind = z.output<typeof AuditDocKind>

const amount = secret(money.nullable(), ({ kind }) =>
  ['purchase', 'purchase_return', 'payment_out'].includes(kind),
)

/** The documents dated in the period. Payments that were entered together with a bill are left out. */
export const AuditInvoices = strictObject({
  totals: strictObject({ documents: count, voided: count }),
  by_kind: z.array(strictObject({ kind: AuditDocKind, count, amount, voided: count })),
  /** Sales by their present status, including voided ones. */
  by_status: z.array(
    strictObject({
      status: z.enum(['open', 'partially_paid', 'paid', 'returned', 'void']),
      count,
      amount: money,
      due: money,
    }),
  ),
  /** `voids`: how many of this user's documents were deleted, by himself or by somebody else. */
  by_user: z.array(
    strictObject({
      user_name: z.string(),
      sales: count,
      sales_amount: money,
      purchases: count,
      payments: count,
      voids: count,
    }),
  ),
  /** Newest first. `bill_id` is only for returns: the bill of the returned goods. */
  voided: z.array(
    strictObject({
      kind: AuditDocKind,
      id: z.string(),
      bill_id: textOrNull,
      no: z.string(),
      date,
      by: textOrNull,
      reason: textOrNull,
      amount,
    }),
  ),
})
export type AuditInvoices = z.output<typeof AuditInvoices>

export const auditBillsApi = {
  'GET /shop-audit/invoices': { query: AuditQuery, answer: AuditInvoices },
} as const
