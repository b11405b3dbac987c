import { z } from 'zod'
import { date, money, record, secret } from '../answers.ts'
import { AuditQuery } from './periods.ts'

const count = z.number()
const text = z.string().nullable()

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

/** The documents that are dated in the period. Money paid with a bill is no payment of its own. */
export const AuditInvoices = record({
  totals: record({ documents: count, voided: count }),
  by_kind: z.array(record({ kind: AuditDocKind, count, amount, voided: count })),
  /** Sale bills as they stand today, the voided ones too. */
  by_status: z.array(
    record({
      status: z.enum(['open', 'partially_paid', 'paid', 'returned', 'void']),
      count,
      amount: money,
      due: money,
    }),
  ),
  /** `voids`: what he made and is voided now, by whomever. */
  by_user: z.array(
    record({
      user_name: z.string(),
      sales: count,
      sales_amount: money,
      purchases: count,
      payments: count,
      voids: count,
    }),
  ),
  /** The newest first. `bill_id`: of a return, the bill whose goods it took. */
  voided: z.array(
    record({
      kind: AuditDocKind,
      id: z.string(),
      bill_id: text,
      no: z.string(),
      date,
      by: text,
      reason: text,
      amount,
    }),
  ),
})
export type AuditInvoices = z.output<typeof AuditInvoices>

export const auditBillsApi = {
  'GET /shop-audit/invoices': { query: AuditQuery, answer: AuditInvoices },
} as const
