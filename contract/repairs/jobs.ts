import { z } from 'zod'
import { date, file, money, record, timestamp } from '../answers.ts'
import { DeleteCheck, VoidRequest } from '../corrections.ts'
import { PeriodExportQuery, PrintQuery, StickerQuery } from '../documents.ts'
import {
  day,
  id,
  optionalText,
  PaginationQuery,
  pieces,
  queryFlag,
  rupees,
  stateToken,
  text,
} from '../fields.ts'
import { PublicBill } from '../trade/bills.ts'
import { CurrencySettings } from '../users/users.ts'
import { LabTrip } from './labs.ts'
import { receivedItems, repairStatuses } from './values.ts'

const word = z.string().nullable()
const status = z.enum(repairStatuses)

export const FaultCode = record({ code: z.string(), en: z.string(), ur: z.string() })
export type FaultCode = z.output<typeof FaultCode>

export const RepairRow = record({
  id: z.string(),
  no: z.string(),
  status,
  overdue: z.boolean(),
  /** It could not be fixed, and waits for its owner. */
  unfixed: z.boolean(),
  device_desc: z.string(),
  /** Null: the shop's own unit. */
  party_name: word,
  /** What tells him from his namesakes: his number, or else his place. */
  party_known_by: word,
  promised_at: date.nullable(),
  /** Parts and labour: 0 until a bill is saved. */
  total: money,
  estimate: money,
  at_lab: LabTrip.pick({ lab_name: true, late: true }).nullable(),
})
export type RepairRow = z.output<typeof RepairRow>

export const RepairPart = record({
  description: z.string(),
  accessory_id: word,
  qty: z.number(),
  unit_price: money,
})
export type RepairPart = z.output<typeof RepairPart>

export const RepairJob = RepairRow.extend({
  day: date,
  party_id: word,
  party_phone: word,
  device_id: word,
  imei: word,
  fault_codes: z.array(z.string()),
  fault_text: word,
  received_accessories: z.array(z.enum(receivedItems)),
  technician_id: word,
  parts: z.array(RepairPart),
  /** Sent back with the bill: parts that another has saved meanwhile are refused as `preview_stale`, not overwritten. */
  parts_token: z.string(),
  /** Sent back when the phone is given to its owner: he pays the bill that was on the screen. */
  bill_token: z.string(),
  labour: money,
  advance: money,
  /** All that was taken: the advance, at the giving back, and later on the khata. */
  paid: money,
  /** While the job is open: what lies on the customer's khata and pays it by itself. Below 0 he owes that much there already. */
  khata: money,
  /** What was taken at a giving back that was undone. */
  taken_before: money.nullable(),
  /** What the closed job still has on the khata, as far as that holds it: owed by the customer, and owed to him. */
  due: money,
  credit: money,
  /** What he has got in money of what was owed to him since the job closed. */
  handed_back: money,
  warranty_days: z.number().nullable(),
  trips: z.array(LabTrip),
  at_lab: LabTrip.nullable(),
  status_token: word,
  /** The address under which customers reach this server, where it has been told one. */
  public_url: word,
  /** Oldest first. `unfixed`: the work was given up, and the phone waits for its owner. */
  status_log: z.array(
    record({ to_status: status, unfixed: z.boolean(), note: word, at: timestamp, user_name: z.string() }),
  ),
})
export type RepairJob = z.output<typeof RepairJob>

/** A customer's phone, or with `device_id` a unit of the shop's own. */
export const NewRepair = z.object({
  device_id: id.nullish(),
  party_id: id.nullish(),
  device_desc: optionalText(150),
  imei: optionalText(64),
  advance: rupees.default(0),
  fault_codes: z.array(text(40)).max(40).default([]),
  fault_text: optionalText(500),
  received_accessories: z.array(z.enum(receivedItems)).max(20).default([]),
  estimate: rupees.default(0),
  promised_at: day.nullish(),
  technician_id: id.nullish(),
})
export type NewRepair = z.input<typeof NewRepair>

const PartRequest = z.object({
  description: text(200),
  accessory_id: id.nullish(),
  qty: pieces.min(1),
  unit_price: rupees,
})

/** What anybody may see who holds the link: nothing of the customer, the lab or the shop's costs. */
export const PublicRepairStatus = record({
  shop: PublicBill.shape.shop,
  currency: CurrencySettings,
  status,
  /** It could not be fixed, and waits to be fetched. */
  unfixed: z.boolean(),
  device: z.string(),
  imei_last4: word,
  no: z.string(),
  at_workshop: z.boolean(),
  closed: z.boolean(),
  steps: z.array(record({ status, at: date.nullable() })),
  faults: z.array(FaultCode),
  fault_text: word,
  promised_at: date.nullable(),
  /** Else `bill` is the estimate. */
  final: z.boolean(),
  bill: money,
  paid: money,
  left: money,
  /** Of what he has paid above the bill, what the shop owes him. The rest is for his khata. */
  owed: money,
  to_khata: money,
  warranty_days: z.number().nullable(),
  /** Once it is given back: the first day and the last. */
  warranty: record({ from: date, until: date }).nullable(),
})
export type PublicRepairStatus = z.output<typeof PublicRepairStatus>

export const repairsApi = {
  /** The open ones come at once, all of them as a long list. */
  'GET /repairs': {
    query: PaginationQuery.extend({ open_only: queryFlag, q: optionalText(100), party_id: id.optional() }),
    answer: z.array(RepairRow),
  },
  'GET /repairs/fault-codes': { answer: z.array(FaultCode) },
  'GET /repairs/technicians': { answer: z.array(record({ id: z.string(), name: z.string() })) },
  'GET /repairs/report': { query: PeriodExportQuery, answer: file },
  'GET /repairs/:id': { answer: RepairJob },
  'POST /repairs': { body: NewRepair, answer: record({ id: z.string(), no: z.string() }) },
  /** Without a token nothing is compared. */
  'PUT /repairs/:id/parts': {
    query: z.object({ parts_token: z.string().optional() }),
    body: z
      .array(PartRequest)
      .max(100)
      .transform((parts) => ({ parts })),
  },
  /** What is named changes, all of it or nothing. */
  'PATCH /repairs/:id': {
    body: z.object({
      parts: z.array(PartRequest).max(100).optional(),
      /** Of the parts as the user found them. Once they are others, his are refused as `preview_stale`. */
      parts_token: z.string().optional(),
      status: status.extract(['repaired']).optional(),
      labour: rupees.optional(),
      /** As the user found it. When it is another by now, the new one is refused as `preview_stale`. */
      labour_before: rupees.optional(),
      technician_id: id.nullish(),
    }),
  },
  'POST /repairs/:id/status': {
    body: z.object({
      status: status.extract(['in_progress', 'waiting_parts', 'repaired', 'returned_unrepaired']),
      /** With `returned_unrepaired`: the phone is not handed back yet. The job stays open until its owner fetches it. */
      still_here: z.boolean().default(false),
    }),
  },
  'POST /repairs/:id/deliver': {
    body: z.object({
      paid: rupees.default(0),
      warranty_days: z.number().int().min(0).max(3650).nullish(),
      outside_cost: rupees.nullish(),
      bill_token: stateToken,
      /** The owner's, where the bill is lower than a salesman may make it. */
      approval_pin: optionalText(20),
    }),
  },
  /** The giving back is undone: the job is open again, and its bill can be corrected. */
  'POST /repairs/:id/reopen': { body: VoidRequest },
  'GET /delete-check/repair/:id': { answer: DeleteCheck },
  'POST /repairs/:id/cancel': { body: VoidRequest },
  'GET /repairs/:id/job-sheet': {
    query: PrintQuery.extend({ format: z.enum(['thermal', 'a4']).default('a4') }),
    answer: file,
  },
  'GET /labels/repairs': { query: StickerQuery, answer: file },
  'GET /public/repair/:token': { answer: PublicRepairStatus },
} as const
