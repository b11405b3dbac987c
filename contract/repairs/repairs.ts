import { z } from 'zod'
import { date, file, money, strictObject, timestamp } from '../answers.ts'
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
import { LabTrip } from './labs.ts'
import { receivedItems, repairStatuses } from './values.ts'

const textOrNull = z.string().nullable()
const status = z.enum(repairStatuses)

export const FaultCode = strictObject({ code: z.string(), en: z.string(), ur: z.string() })
export type FaultCode = z.output<typeof FaultCode>

export const RepairRow = strictObject({
  id: z.string(),
  no: z.string(),
  status,
  overdue: z.boolean(),
  device_desc: z.string(),
  /** `null`: the phone belongs to the shop. */
  party_name: textOrNull,
  /** Screens show this text, because several parties can have the same name. */
  party_phone_or_city: textOrNull,
  promised_at: date.nullable(),
  /** Parts and labour. 0 until a bill is saved. */
  total: money,
  estimate: money,
  at_lab: LabTrip.pick({ lab_name: true, late: true }).nullable(),
})
export type RepairRow = z.output<typeof RepairRow>

export const RepairPart = strictObject({
  description: z.string(),
  accessory_id: textOrNull,
  qty: z.number(),
  unit_price: money,
})
export type RepairPart = z.output<typeof RepairPart>

export const RepairJob = RepairRow.extend({
  day: date,
  party_id: textOrNull,
  party_phone: textOrNull,
  device_id: textOrNull,
  imei: textOrNull,
  fault_codes: z.array(z.string()),
  fault_text: textOrNull,
  received_accessories: z.array(z.enum(receivedItems)),
  technician_id: textOrNull,
  parts: z.array(RepairPart),
  /**
   * A state token for the parts. The client sends it back with the bill, which is refused as `preview_stale` if somebody else has
   * saved parts since.
   */
  parts_token: z.string(),
  /**
   * The bill's state token. It is sent back when the customer fetches his phone. The server refuses if the bill has changed since
   * the user saw it.
   */
  bill_token: z.string(),
  labour: money,
  advance: money,
  /** Everything that was paid: the advance, the payment when the phone was given back, and later payments on the khata. */
  paid: money,
  /**
   * Only for an open repair: the free money on the customer's khata, which will pay the repair. Negative: he owes the shop money.
   */
  khata: money,
  /** Only for a reopened repair: what the customer had paid when he fetched the phone. */
  taken_before: money.nullable(),
  /**
   * Only for a closed repair. `due`: the customer still owes this amount. `credit`: he paid too much, and the shop owes him this
   * amount.
   */
  due: money,
  credit: money,
  warranty_days: z.number().nullable(),
  trips: z.array(LabTrip),
  at_lab: LabTrip.nullable(),
  status_token: textOrNull,
  /** The URL by which customers reach this server, if one is set. */
  public_url: textOrNull,
  /** Oldest first. */
  status_log: z.array(
    strictObject({
      to_status: status,
      note: textOrNull,
      at: timestamp,
      user_name: z.string(),
    }),
  ),
})
export type RepairJob = z.output<typeof RepairJob>

/** A new repair of a customer's phone or, with `device_id`, of one of the shop's own units. */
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

/** The page for everybody who has the repair's link. It contains nothing about the customer, the lab or the shop's costs. */
export const PublicRepairStatus = strictObject({
  shop: PublicBill.shape.shop,
  status,
  device: z.string(),
  imei_last4: textOrNull,
  no: z.string(),
  at_workshop: z.boolean(),
  closed: z.boolean(),
  steps: z.array(strictObject({ status, at: date.nullable() })),
  faults: z.array(FaultCode),
  fault_text: textOrNull,
  promised_at: date.nullable(),
  /** `false`: `bill` is only the estimate. */
  final: z.boolean(),
  bill: money,
  paid: money,
  left: money,
  warranty_days: z.number().nullable(),
})
export type PublicRepairStatus = z.output<typeof PublicRepairStatus>

export const repairsApi = {
  /** With `open_only`, the answer contains all open repairs, not only the first page. */
  'GET /repairs': {
    query: PaginationQuery.extend({ open_only: queryFlag, q: optionalText(100) }),
    answer: z.array(RepairRow),
  },
  'GET /repairs/fault-codes': { answer: z.array(FaultCode) },
  'GET /repairs/technicians': { answer: z.array(strictObject({ id: z.string(), name: z.string() })) },
  'GET /repairs/report': { query: PeriodExportQuery, answer: file },
  'GET /repairs/:id': { answer: RepairJob },
  'POST /repairs': { body: NewRepair, answer: strictObject({ id: z.string(), no: z.string() }) },
  /** With `parts_token`, the server refuses the write if somebody else has changed the parts meanwhile. */
  'PUT /repairs/:id/parts': {
    query: z.object({ parts_token: z.string().optional() }),
    body: z
      .array(PartRequest)
      .max(100)
      .transform((parts) => ({ parts })),
  },
  /** Changes all sent fields or, if one of them is refused, none. */
  'PATCH /repairs/:id': {
    body: z.object({
      parts: z.array(PartRequest).max(100).optional(),
      /** Tells which parts the user has seen. If the parts have changed since, the write is refused as `preview_stale`. */
      parts_token: z.string().optional(),
      status: status.extract(['repaired']).optional(),
      labour: rupees.optional(),
      /** The labour charge that the user has seen. If it has changed, the write is refused as `preview_stale`. */
      labour_before: rupees.optional(),
      technician_id: id.nullish(),
    }),
  },
  'POST /repairs/:id/status': {
    body: z.object({
      status: status.extract(['in_progress', 'waiting_parts', 'repaired', 'returned_unrepaired']),
    }),
  },
  'POST /repairs/:id/deliver': {
    body: z.object({
      paid: rupees.default(0),
      warranty_days: z.number().int().min(0).max(3650).nullish(),
      outside_cost: rupees.nullish(),
      bill_token: stateToken,
      /**
       * The part of the bill that the customer's money on his khata pays, as the screen has shown it. If he has less, the server
       * refuses, because the user would take too little from him.
       */
      from_khata: rupees.nullish(),
      /**
       * The owner's PIN. It is needed if the bill is lower than the cost of its parts. The shop's rules can also require it for a
       * bill below the parts' lowest selling prices.
       */
      approval_pin: optionalText(20),
    }),
  },
  /** Opens the repair of a phone that was given back by mistake, so that its bill can be corrected. */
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
