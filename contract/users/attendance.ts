import { z } from 'zod'
import { date, strictObject, timestamp } from '../answers.ts'
import { id, optionalText } from '../fields.ts'
import { PeriodQuery } from '../reports/periods.ts'
import { Role } from './users.ts'

export const AttendanceStatus = z.enum(['present', 'half', 'leave', 'absent'])
export type AttendanceStatus = z.output<typeof AttendanceStatus>

/** The attendance of one user on one day. `in_at` and `out_at` are `null` if the day was marked by hand. */
export const AttendanceDay = strictObject({
  id: z.string(),
  day: date,
  in_at: timestamp.nullable(),
  out_at: timestamp.nullable(),
  /** The hours between check-in and check-out, with one decimal. */
  hours: z.number().nullable(),
  note: z.string().nullable(),
  status: AttendanceStatus,
})
export type AttendanceDay = z.output<typeof AttendanceDay>

/** The attendance of one user in a period, in numbers of days. */
export const AttendanceSummaryRow = strictObject({
  user_id: z.string(),
  user_name: z.string(),
  role: Role,
  hours: z.number(),
  today: AttendanceStatus.nullable(),
  present: z.number(),
  half: z.number(),
  leave: z.number(),
  absent: z.number(),
  /** Days without a record since the user was added. */
  missing: z.number(),
})
export type AttendanceSummaryRow = z.output<typeof AttendanceSummaryRow>

export const attendanceApi = {
  'GET /attendance/today': {
    answer: strictObject({
      record: strictObject({
        in_at: timestamp,
        out_at: timestamp.nullable(),
        hours: z.number().nullable(),
      }).nullable(),
    }),
  },
  'POST /attendance/check-in': { body: z.object({}) },
  'POST /attendance/check-out': { body: z.object({}) },
  'GET /attendance/summary': { query: PeriodQuery, answer: z.array(AttendanceSummaryRow) },
  'GET /attendance': { query: PeriodQuery.extend({ user_id: id }), answer: z.array(AttendanceDay) },
  'PUT /attendance/:user_id/:day': { body: z.object({ status: AttendanceStatus, note: optionalText(300) }) },
} as const
