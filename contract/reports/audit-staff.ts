import { z } from 'zod'
import { money, secret, strictObject, timestamp } from '../answers.ts'
import { AuditQuery } from './periods.ts'

const count = z.number()

/** The kinds of entries in the owner's security list, in the order in which they are shown. */
export const SecurityKind = z.enum([
  'asking_changed',
  'below_asking',
  'below_cost',
  'discount',
  'void',
  'reversal',
  'dated_back',
  'stock_adjust',
  'opening_balance',
  'bypass',
  'pin_wrong',
  'delete',
  'security',
  'transfer',
  'drawer',
])
export type SecurityKind = z.output<typeof SecurityKind>

/** The number of entries of each kind. Kinds without entries are left out. */
const KindCounts = z.partialRecord(SecurityKind, count)

/** How many entries of each kind one user has. `flags`: the kinds of which he has too many. */
const SecurityCounts = strictObject({ flags: z.array(SecurityKind), kinds: KindCounts })
export type SecurityCounts = z.output<typeof SecurityCounts>

export const SecurityEvent = strictObject({
  kind: SecurityKind,
  /** The unit, bill or person that the entry is about. */
  label: z.string(),
  ref: z.string().nullable(),
  user_name: z.string().nullable(),
  at: timestamp,
  /** The old and the new value: an amount in rupees, a number of pieces, or a text such as a name. */
  before: z.union([z.number(), z.string()]).nullable(),
  after: z.union([z.number(), z.string()]).nullable(),
  reason: z.string().nullable(),
  approved_by: z.string().nullable(),
  /** Negative: the shop lost this amount. */
  amount: money.nullable(),
  link: strictObject({
    type: z.enum(['device', 'invoice', 'purchase', 'party', 'payment', 'expense', 'repair']),
    id: z.string(),
  }).nullable(),
  /** The action and entity, if the entry comes from the activity log. */
  log_entry: strictObject({ action: z.string(), entity: z.string() }).nullable(),
})
export type SecurityEvent = z.output<typeof SecurityEvent>

export const AuditSecurity = strictObject({
  total: count,
  kinds: z.array(SecurityKind),
  counts: KindCounts,
  by_user: z.array(SecurityCounts.extend({ user_id: z.string(), user_name: z.string() })),
  /** The limits by kind: a user with this many entries of a kind is flagged. */
  flag_at: KindCounts,
  /** The newest entries of the requested kind. */
  rows: z.array(SecurityEvent),
})
export type AuditSecurity = z.output<typeof AuditSecurity>

/** What one user entered in the period, without deleted records. Fields such as `sales` are missing if he entered none. */
export const AuditStaffRow = strictObject({
  user_id: z.string(),
  user_name: z.string(),
  sales: strictObject({
    billed: money,
    bills: count,
    discount: money,
    profit: secret(money.nullable()),
    on_credit: money,
    returns: count,
  }).optional(),
  purchases: secret(strictObject({ bills: count, total: money })),
  payments: strictObject({ in_count: count, out_count: count }).optional(),
  expenses: strictObject({ count, amount: money }).optional(),
  security: SecurityCounts.optional(),
})
export type AuditStaffRow = z.output<typeof AuditStaffRow>

export const AuditStaff = strictObject({
  totals: strictObject({ sales_billed: money, people: count, discount: money }),
  /** Whether the user may see the security list. Only the owner may. */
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
