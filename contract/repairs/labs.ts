import { z } from 'zod'
import { date, file, money, noSecret, strictObject } from '../answers.ts'
import { VoidRequest } from '../corrections.ts'
import { PeriodExportQuery } from '../documents.ts'
import { day, id, optionalText, rupees } from '../fields.ts'

const textOrNull = z.string().nullable()
const labPrice = noSecret(money, 'Whoever carries a phone to a lab agrees its price and pays it.')
const Outcome = z.enum(['fixed', 'not_fixed'])

export const LabTrip = strictObject({
  id: z.string(),
  lab_party_id: z.string(),
  lab_name: z.string(),
  lab_phone: textOrNull,
  status: z.enum(['at_lab', 'back', 'cancelled']),
  outcome: Outcome.nullable(),
  sent_on: date,
  back_on: date.nullable(),
  expected_back: date.nullable(),
  /** How many days the phone was at the lab, or has been there until now. */
  days: z.number(),
  late: z.boolean(),
  quoted_cost: labPrice,
  final_cost: labPrice,
  problem: textOrNull,
})
export type LabTrip = z.output<typeof LabTrip>

/** A lab, with statistics about its repairs. Cancelled trips to the lab are left out. */
export const RepairLab = strictObject({
  party_id: z.string(),
  name: z.string(),
  phone: textOrNull,
  address: textOrNull,
  sent: z.number(),
  at_lab: z.number(),
  late: z.number(),
  fixed: z.number(),
  not_fixed: z.number(),
  /** `fix_rate` (in percent) and `avg_days` are calculated from the phones that are back. */
  fix_rate: z.number().nullable(),
  avg_days: z.number().nullable(),
  cost: labPrice,
  paid_now: money,
  /** The lab's khata. Negative: the shop owes the lab. */
  balance: money,
})
export type RepairLab = z.output<typeof RepairLab>

export const TripOfLab = LabTrip.extend({
  job_id: z.string(),
  job_no: z.string(),
  device_desc: z.string(),
  customer_name: textOrNull,
})
export type TripOfLab = z.output<typeof TripOfLab>

export const LabSending = z.object({
  lab_party_id: id,
  problem: optionalText(1000),
  quoted_cost: rupees.default(0),
  expected_back: day.nullish(),
  notes: optionalText(500),
})
export type LabSending = z.input<typeof LabSending>

export const labsApi = {
  'GET /repairs/labs': { answer: z.array(RepairLab) },
  'GET /repairs/labs/report': {
    query: PeriodExportQuery.safeExtend({ lab_id: id.optional() }),
    answer: file,
  },
  'GET /repairs/labs/:id': { answer: RepairLab.extend({ trips: z.array(TripOfLab) }) },
  'POST /repairs/:id/lab': { body: LabSending, answer: strictObject({ id: z.string() }) },
  'POST /repairs/:id/lab/:trip_id/back': {
    body: z.object({
      outcome: Outcome,
      final_cost: rupees.default(0),
      paid_now: rupees.default(0),
      note: optionalText(500),
    }),
  },
  'POST /repairs/:id/lab/:trip_id/cancel': { body: VoidRequest },
} as const
