import { z } from 'zod'
import { packUnits } from '../accessories/values.ts'
import { date, file, money, revealSecretsIf, secret, strictObject, successor, timestamp } from '../answers.ts'
import { DeleteCheck, EditCheckQuery, VoidRequest } from '../corrections.ts'
import { PeriodExportQuery } from '../documents.ts'
import { day, earliestDay, id, optionalText, PaginationQuery, pieces, rupees, text } from '../fields.ts'
import { PaymentDetails } from '../money/payments.ts'
import { DeviceLine } from '../stock/devices.ts'
import { verificationStatuses } from '../stock/values.ts'
import { purchaseKinds } from './values.ts'

const textOrNull = z.string().nullable()

/**
 * Pieces of an item or, without `accessory_id`, something that doesn't go into stock. `unit` applies to `qty` and `unit_cost`:
 * two boxes, and the price of one box.
 */
export const PurchaseMiscLine = z.object({
  description: text(300),
  qty: pieces.min(1),
  unit_cost: rupees,
  accessory_id: id.nullish(),
  unit: z.enum(packUnits).default('piece'),
})
export type PurchaseMiscLine = z.input<typeof PurchaseMiscLine>

// Accept a time that is up to ten minutes in the future, because the clock of a device can be ahead of the server's.
const isPast = (instant: string) => Date.parse(instant) <= Date.now() + 10 * 60_000

export const PurchaseRequest = z.object({
  kind: z.enum(purchaseKinds).exclude(['trade_in']),
  party_id: id,
  devices: z.array(DeviceLine).max(2000).default([]),
  misc: z.array(PurchaseMiscLine).max(500).default([]),
  discount: rupees.default(0),
  /** Freight and loading. They are added to the cost of the bought goods. */
  extra_costs: rupees.default(0),
  extra_costs_note: optionalText(120),
  paid: rupees,
  /** Default: cash. */
  payment: PaymentDetails.nullish(),
  reference: optionalText(120),
  supplier_invoice_no: optionalText(40),
  due_date: day.nullish(),
  /** Default: now. */
  purchased_at: z.iso
    .datetime({ offset: true })
    .refine((instant) => instant >= earliestDay, 'tooEarly')
    .refine(isPast, 'future')
    .nullish(),
})
export type PurchaseRequest = z.input<typeof PurchaseRequest>

export const PurchaseLine = strictObject({
  id: z.string(),
  device_id: textOrNull,
  accessory_id: textOrNull,
  /** Units have a `device_label`, everything else has a `description`. */
  device_label: textOrNull,
  description: textOrNull,
  imei1: textOrNull,
  /** The present status of the unit's ID check. */
  verification_status: z.enum(verificationStatuses).nullable(),
  unit: z.enum(packUnits),
  qty: z.number(),
  pieces: z.number(),
  unit_cost: secret(money),
  /** The line's cost minus its share of the discount. The seller pays back this amount for returned goods. */
  net_cost: secret(money),
  /** `net_cost` with the line's share of the freight. */
  landed_cost: secret(money),
  returned_at: timestamp.nullable(),
  /** Why the goods can't go back to the seller now. `null`: they can, or they are back already. */
  return_blocker: z.enum(['sold', 'partly_sold', 'reserved', 'not_in_shop']).nullable(),
})
export type PurchaseLine = z.output<typeof PurchaseLine>

const isPricedBy = (purchase: { priced_by: string }, user: string) => purchase.priced_by === user

const purchaseRow = strictObject({
  id: z.string(),
  no: z.string(),
  date,
  party_id: z.string(),
  party_name: z.string(),
  kind: z.enum(purchaseKinds),
  status: z.enum(['posted', 'voided']),
  priced_by: z.string(),
  total: secret(money),
  balance_due: secret(money),
  /** The part of `balance_due` that is paid by money that the seller owes the shop. */
  held: secret(money),
  exchange_id: textOrNull,
})
/**
 * A salesman sees the amounts of a purchase only if he entered it himself and nobody has edited it. Otherwise the total or the
 * unpaid amount could tell him the cost of a phone.
 */
export const PurchaseRow = revealSecretsIf(purchaseRow, isPricedBy)
export type PurchaseRow = z.output<typeof PurchaseRow>

export const Purchase = revealSecretsIf(
  purchaseRow.extend({
    /** The state token, sent back with an edit. */
    bill_token: z.string(),
    purchased_at: timestamp,
    created_by_name: z.string(),
    lines: z.array(PurchaseLine),
    discount: secret(money),
    extra_costs: secret(money),
    extra_costs_note: secret(textOrNull),
    /** Everything that was paid for the purchase, immediately and later. */
    paid: secret(money),
    /** The cost of the goods that were returned to the seller. */
    returned_total: secret(money),
    /** What was paid with the purchase, without the part for returned goods. The edit form starts with this amount. */
    paid_for_rest: secret(money),
    payment: PaymentDetails.nullable(),
    reference: textOrNull,
    supplier_invoice_no: textOrNull,
    due_date: date.nullable(),
    /** The bill that replaced this one in an edit. */
    replaced_by: successor,
  }),
  isPricedBy,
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
