import { z } from 'zod'
import { money, record, secret, timestamp } from '../answers.ts'
import { AuditQuery } from './periods.ts'

const count = z.number()

/** The ways in which a price or a rule can be bent, in the order in which they are listed. */
export const SecurityKind = z.enum([
  'asking_changed',
  'below_asking',
  'below_cost',
  'discount',
  'sent_back',
  'void',
  'reversal',
  'renamed',
  'dated_back',
  'stock_adjust',
  'opening_balance',
  'bypass',
  'pin_wrong',
  'price_refused',
  'delete',
  'security',
  'transfer',
  'drawer',
])
export type SecurityKind = z.output<typeof SecurityKind>

/** Without the kinds that have none. */
const KindCounts = z.partialRecord(SecurityKind, count)

/** One person's records by kind, and the kinds in which he reached the limit. */
const SecurityCounts = record({ flags: z.array(SecurityKind), kinds: KindCounts })
export type SecurityCounts = z.output<typeof SecurityCounts>

export const SecurityEvent = record({
  kind: SecurityKind,
  /** What it concerns: a unit, a bill, a person. */
  label: z.string(),
  ref: z.string().nullable(),
  user_name: z.string().nullable(),
  at: timestamp,
  /** Rupees; of a stock adjustment pieces. Words where a name, a khata or a day has changed. */
  before: z.union([z.number(), z.string()]).nullable(),
  after: z.union([z.number(), z.string()]).nullable(),
  reason: z.string().nullable(),
  approved_by: z.string().nullable(),
  /** Below 0: what the shop lost by it. */
  amount: money.nullable(),
  link: record({
    type: z.enum(['device', 'invoice', 'purchase', 'party', 'payment', 'expense', 'repair']),
    id: z.string(),
  }).nullable(),
  /** Where it comes from the activity log: that log's words for it. */
  logged: record({ action: z.string(), entity: z.string() }).nullable(),
})
export type SecurityEvent = z.output<typeof SecurityEvent>

export const AuditSecurity = record({
  total: count,
  kinds: z.array(SecurityKind),
  counts: KindCounts,
  by_user: z.array(SecurityCounts.extend({ user_id: z.string(), user_name: z.string() })),
  /** A person is flagged at this count, or above it. */
  flag_at: KindCounts,
  /** The newest, of the asked kind. */
  rows: z.array(SecurityEvent),
})
export type AuditSecurity = z.output<typeof AuditSecurity>

/** What one person entered in the period and is not deleted. A part of which he has nothing is missing. */
export const AuditStaffRow = record({
  user_id: z.string(),
  user_name: z.string(),
  sales: record({
    billed: money,
    bills: count,
    discount: money,
    profit: secret(money.nullable()),
    on_credit: money,
    returns: count,
  }).optional(),
  purchases: secret(record({ bills: count, total: money })),
  payments: record({ in_count: count, out_count: count }).optional(),
  expenses: record({ count, amount: money }).optional(),
  security: SecurityCounts.optional(),
})
export type AuditStaffRow = z.output<typeof AuditStaffRow>

export const AuditStaff = record({
  totals: record({ sales_billed: money, people: count, discount: money }),
  /** For the owner alone. */
  security_shown: z.boolean(),
  rows: z.array(AuditStaffRow),
})
export type AuditStaff = z.output<typeof AuditStaff>

export const auditStaffApi = {
  'GET /shop-audit/staff': { query: AuditQuery, answer: AuditStaff },
  'GET /shop-audit/security': {
    query: AuditQuery.extend({ kind: SecurityKind.optional() }),
    answer: AuditSecurity,
  },
} as const
