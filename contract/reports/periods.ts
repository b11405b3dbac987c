import { z } from 'zod'
import { date, strictObject } from '../answers.ts'
import { day } from '../fields.ts'
import { auditPresets } from './values.ts'

/* The days in the query of a report. `server/reports/figures/periods.ts` turns them into a period. */

/** Default: the current month until today. */
export const PeriodQuery = z.object({ date_from: day.optional(), date_to: day.optional() })
export type PeriodQuery = z.output<typeof PeriodQuery>

/** Default: today. */
export const AsOfQuery = z.object({ as_of: day.optional() })

/** The query parameters of all audit reports. If `preset` is a fixed period such as `this_month`, the two dates are ignored. */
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
    answer: strictObject({ date_from: date, date_to: date, days: z.number(), as_of: date }),
  },
} as const
