import { z } from 'zod'
import { date, record } from '../answers.ts'
import { day } from '../fields.ts'
import { auditPresets } from './values.ts'

/* What reports are asked for. The server makes periods of them: `server/reports/figures/periods.ts`. */

/** Without days: this month so far. */
export const PeriodQuery = z.object({ date_from: day.optional(), date_to: day.optional() })
export type PeriodQuery = z.output<typeof PeriodQuery>

/** Without a day: today. */
export const AsOfQuery = z.object({ as_of: day.optional() })

/** Asked of every answer of the shop audit. Days count with `custom`, or without a preset. */
export const AuditQuery = PeriodQuery.extend({
  preset: z.enum(auditPresets).optional(),
  as_of: day.optional(),
})
export type AuditQuery = z.output<typeof AuditQuery>

export const Granularity = z.enum(['day', 'week', 'month'])
export type Granularity = z.output<typeof Granularity>

export const periodsApi = {
  'GET /shop-audit/period': {
    query: AuditQuery,
    answer: record({ date_from: date, date_to: date, days: z.number(), as_of: date }),
  },
} as const
