import { z } from 'zod'
import { packUnits } from '../accessories/values.ts'
import { date, file, money, openTo, record, secret, successor, timestamp } from '../answers.ts'
import { DeleteCheck, EditCheckQuery, VoidRequest } from '../corrections.ts'
import { PeriodExportQuery } from '../documents.ts'
import { day, earliestDay, id, optionalText, PaginationQuery, pieces, rupees, text } from '../fields.ts'
import { PaymentDetails } from '../ledger/payments.ts'
import { DeviceLine } from '../stock/devices.ts'
import { deviceCategories, verificationStatuses } from '../stock/values.ts'
import { purchaseKinds } from './values.ts'

const word = z.string().nullable()

/** An item, or without `accessory_id` a typed line, which never enters stock. Quantity and price count the `unit`. */
export const PurchaseMiscLine = z.object({
  description: text(300),
  qty: pieces.min(1),
  unit_cost: rupees,
  accessory_id: id.nullish(),
  unit: z.enum(packUnits).default('piece'),
})
export type PurchaseMiscLine = z.input<typeof PurchaseMiscLine>

// A phone's clock may run a little ahead of the server's.
const isPast = (instant: string) => Date.parse(instant) <= Date.now() + 10 * 60_000

export const PurchaseRequest = z.object({
  kind: z.enum(purchaseKinds).exclude(['trade_in']),
  party_id: id,
  devices: z.array(DeviceLine).max(2000).default([]),
  misc: z.array(PurchaseMiscLine).max(500).default([]),
  discount: rupees.default(0),
  /** Freight and loading: spread over the lines, into their cost. */
  extra_costs: rupees.default(0),
  extra_costs_note: optionalText(120),
  paid: rupees,
  /** Absent: cash. */
  payment: PaymentDetails.nullish(),
  reference: optionalText(120),
  supplier_invoice_no: optionalText(40),
  due_date: day.nullish(),
  /** Absent: now. */
  purchased_at: z.iso
    .datetime({ offset: true })
    .refine((instant) => instant >= earliestDay, 'tooEarly')
    .refine(isPast, 'future')
    .nullish(),
})
export type PurchaseRequest = z.input<typeof PurchaseRequest>

export const PurchaseLine = record({
  id: z.string(),
  device_id: word,
  accessory_id: word,
  /** Of a unit; every other line has a description. */
  device_label: word,
  description: word,
  imei1: word,
  /** How the unit's ID check stands now. */
  verification_status: z.enum(verificationStatuses).nullable(),
  unit: z.enum(packUnits),
  qty: z.number(),
  pieces: z.number(),
  unit_cost: secret(money),
  /** Less its share of the discount: what a return to the seller counts. */
  net_cost: secret(money),
  /** With its share of the freight. */
  landed_cost: secret(money),
  returned_at: timestamp.nullable(),
})
export type PurchaseLine = z.output<typeof PurchaseLine>

/** A row of the purchases list, newest first. */
export const PurchaseRow = record({
  id: z.string(),
  no: z.string(),
  date,
  party_id: z.string(),
  party_name: z.string(),
  kind: z.enum(purchaseKinds),
  status: z.enum(['posted', 'voided']),
  total: money,
  balance_due: money,
  exchange_id: word,
  /** What was bought, by kind. Whatever is no unit counts in pieces. */
  goods: z.array(record({ category: z.enum(deviceCategories).nullable(), count: z.number() })),
})
export type PurchaseRow = z.output<typeof PurchaseRow>

/** A salesman sees the prices of a purchase that he entered himself; of the others only what moved a khata. */
export const Purchase = openTo(
  PurchaseRow.extend({
    /** Sent back with an edit: what has changed since is not undone by it. */
    bill_token: z.string(),
    purchased_at: timestamp,
    created_by: z.string(),
    created_by_name: z.string(),
    edited_by_name: word,
    /** Who sent it where it had waited on a device and its maker was not signed in. */
    sent_by_name: word,
    lines: z.array(PurchaseLine),
    discount: secret(money),
    extra_costs: secret(money),
    extra_costs_note: secret(word),
    /** At the purchase and afterwards. */
    paid: money,
    /** What goods that went back were bought for. */
    returned_total: secret(money),
    /** Of the money that left with it, what paid the lines that did not go back: with that an edit begins. */
    paid_for_rest: secret(money),
    payment: PaymentDetails.nullable(),
    reference: word,
    supplier_invoice_no: word,
    due_date: date.nullable(),
    /** Of what is due: what the seller owes the shop himself, and is told to be set against it. */
    held: money,
    void_reason: word,
    /** The bill that took its place when it was edited. */
    replaced_by: successor,
  }),
  (purchase, user) => purchase.created_by === user,
)
export type Purchase = z.output<typeof Purchase>

export const purchasesApi = {
  'GET /purchases': { query: PaginationQuery, answer: z.array(PurchaseRow) },
  'GET /purchases/:id': { answer: Purchase },
  'POST /purchases': { body: PurchaseRequest, answer: Purchase },
  'POST /purchases/:id/void': { body: VoidRequest },
  'GET /exports/purchases': { query: PeriodExportQuery, answer: file },
  'GET /delete-check/purchase/:id': { query: EditCheckQuery, answer: DeleteCheck },
} as const
