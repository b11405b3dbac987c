/*
 * Defines the answer of the shop audit's repairs route and binds it to its query. `AuditRepairs`
 * is both the zod schema and, through `z.output`, the type of the same name, so editing a field
 * changes both at once. The cost figures share one schema that is secret and may be null.
 */
import { z } from 'zod'
import { date, money, secret, strictObject } from '../answers.ts'
import { AuditQuery, Granularity } from './periods.ts'

const count = z.number()
/**
 * `profit` has to be as secret as the costs, because `income` is plain. With an income of 5000 and
 * a profit of 3000, a subtraction reveals 2000 for parts and lab.
 */
const secretMoney = secret(money.nullable())

/**
 * `late_at_lab` occurs twice: inside `counts` it is a number, at the top level a list of jobs.
 */
export const AuditRepairs = strictObject({
  /** The first three counts belong to the period, the others show the present. */
  counts: strictObject({
    came: count,
    given: count,
    not_fixed: count,
    open_now: count,
    ready_now: count,
    late_now: count,
    at_lab_now: count,
    late_at_lab: count,
  }),
  /**
   * `profit` is `income` minus `parts` and `lab_customer`. The profit and loss report shows the same amount as "Repair profit".
   */
  money: strictObject({
    income: money,
    parts: secretMoney,
    lab_customer: secretMoney,
    profit: secretMoney,
    lab_stock: secretMoney,
    lab_waiting: secretMoney,
    avg_bill: money,
  }),
  series: z.array(strictObject({ bucket: date, came: count, given: count })),
  granularity: Granularity,
  labs: z.array(
    strictObject({
      party_id: z.string(),
      name: z.string(),
      sent: count,
      fixed: count,
      not_fixed: count,
      avg_days: z.number().nullable(),
      at_lab: count,
      fix_rate: z.number().nullable(),
      cost: secretMoney,
    }),
  ),
  late_at_lab: z.array(
    strictObject({
      id: z.string(),
      job_id: z.string(),
      device_desc: z.string(),
      lab_name: z.string(),
      job_no: z.string(),
      expected_back: date.nullable(),
      days: count,
    }),
  ),
  late_jobs: z.array(
    strictObject({
      id: z.string(),
      device_desc: z.string(),
      customer: z.string().nullable(),
      no: z.string(),
      days_late: count,
    }),
  ),
  faults: z.array(strictObject({ code: z.string(), en: z.string(), ur: z.string(), count })),
})
export type AuditRepairs = z.output<typeof AuditRepairs>

export const auditRepairsApi = {
  'GET /shop-audit/repairs': { query: AuditQuery, answer: AuditRepairs },
} as const
