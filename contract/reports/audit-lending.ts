import { z } from 'zod'
import { date, money, strictObject } from '../answers.ts'
import { CashAccountKind } from '../money/accounts.ts'
import { Direction } from '../money/payments.ts'
import { AuditQuery, Granularity } from './periods.ts'

const count = z.number()
const lentAndBorrowed = { lent: money, borrowed: money }
const openSide = strictObject({ amount: money, people: count })

const OpenLending = strictObject({ owed_to_shop: openSide, shop_owes: openSide })
export type OpenLending = z.output<typeof OpenLending>

/** Money lent and borrowed without a bill. Open amounts and due dates are those of today. */
export const AuditLending = OpenLending.extend({
  /** The open len-den at the end of the day `as_of`, if the request has one. */
  as_of: OpenLending.optional(),
  totals: strictObject({
    ...lentAndBorrowed,
    lent_count: count,
    previous_lent: money,
    borrowed_count: count,
    previous_borrowed: money,
    /** The len-den money that has ever been used to pay bills. */
    adjusted_on_bills: money,
    voided: count,
  }),
  series: z.array(strictObject({ bucket: date, ...lentAndBorrowed })),
  granularity: Granularity,
  by_method: z.array(strictObject({ method: CashAccountKind, ...lentAndBorrowed })),
  /** Len-den with a due date, the longest overdue first. */
  due: z.array(
    strictObject({
      party_id: z.string(),
      name: z.string(),
      status: z.enum(['late', 'today', 'soon', 'later']),
      side: z.enum(['we_owe', 'they_owe']),
      due_date: date,
      days_late: count,
      amount: money,
    }),
  ),
  /** The parties that have open len-den, or had any in the period. */
  people: z.array(
    strictObject({
      party_id: z.string(),
      name: z.string(),
      ...lentAndBorrowed,
      khata: money,
      last_date: date.nullable(),
      open: money,
    }),
  ),
  /** The newest entries of the period. */
  entries: z.array(
    strictObject({
      id: z.string(),
      party_id: z.string(),
      party_name: z.string(),
      direction: Direction,
      no: z.string(),
      date,
      by: z.string().nullable(),
      notes: z.string().nullable(),
      amount: money,
    }),
  ),
})
export type AuditLending = z.output<typeof AuditLending>

export const auditLendingApi = {
  'GET /shop-audit/lending': { query: AuditQuery, answer: AuditLending },
} as const
