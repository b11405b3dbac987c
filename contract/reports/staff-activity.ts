import { z } from 'zod'
import { money, strictObject, timestamp } from '../answers.ts'
import { PaginationQuery } from '../fields.ts'
import { AttendanceStatus } from '../users/attendance.ts'
import { Role } from '../users/users.ts'
import { PeriodQuery } from './periods.ts'

/** What one user entered in a period, without records that were deleted since. */
export const StaffActivityRow = strictObject({
  user_id: z.string(),
  user_name: z.string(),
  role: Role,
  /** The user belongs to the provider and visited the shop. */
  is_provider: z.boolean(),
  is_active: z.boolean(),
  last_login_at: timestamp.nullable(),
  today: AttendanceStatus.nullable(),
  sales_count: z.number(),
  sales_total: money,
  /** The payments that the user received, including those with his sales and for repairs. */
  received: money,
  purchases_count: z.number(),
  purchases_total: money,
  expenses_total: money,
  repairs_count: z.number(),
  actions: z.number(),
})
export type StaffActivityRow = z.output<typeof StaffActivityRow>

/** One entry of the activity log: the user did `action` to an `entity`. `ref` is the record's number or name. */
export const ActivityEntry = strictObject({
  id: z.string(),
  action: z.string(),
  entity: z.string(),
  ref: z.string().nullable(),
  at: timestamp,
  amount: money.nullable(),
})
export type ActivityEntry = z.output<typeof ActivityEntry>

/** One entry of the whole shop's activity log. `who` is the user's name. */
export const ShopActivityEntry = ActivityEntry.omit({ id: true, amount: true }).extend({ who: z.string() })
export type ShopActivityEntry = z.output<typeof ShopActivityEntry>

export const staffActivityApi = {
  'GET /staff-activity': { query: PeriodQuery, answer: z.array(StaffActivityRow) },
  'GET /staff-activity/:user_id/log': {
    query: PeriodQuery.extend(PaginationQuery.shape),
    answer: z.array(ActivityEntry),
  },
} as const
