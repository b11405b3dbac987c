import { z } from 'zod'
import { date, money, record, secret } from './answers.ts'
import { queryFlag, reason } from './fields.ts'

/** Whoever voids a record says why. */
export const VoidRequest = z.object({ reason })

/** The records that are deleted with a reason and kept as deleted. */
export type VoidableKind =
  | 'sale'
  | 'purchase'
  | 'repair'
  | 'payment'
  | 'lending'
  | 'expense'
  | 'exchange'
  | 'saleReturn'
  | 'purchaseReturn'

/** What stands in the way of a delete. */
const DeleteBlockerCode = z.enum([
  'in_repair',
  'on_loan',
  'on_approval',
  'sold',
  'returned_to_supplier',
  'in_branch',
  'not_in_shop',
  'reserved',
  'fitted',
  'went_out_and_back',
  'later_payment',
  'in_exchange',
  'has_return',
  'khata_adjusted',
  'has_installments',
  'moved_after_sale',
  'moved_after_return',
  'repair_given_back',
  'lab_charge_booked',
])

export const DeleteBlocker = record({
  code: DeleteBlockerCode,
  /** The device, by its label. */
  phone: z.string().nullish(),
  who: z.string().nullish(),
  /** The number of a bill, job or payment. */
  ref: z.string().nullish(),
  amount: money.nullish(),
  /** The client's screen on which it can be undone. */
  to: z.string().nullish(),
})
export type DeleteBlocker = z.output<typeof DeleteBlocker>

/** Asked before a delete is confirmed. The delete itself looks again. */
export const DeleteCheck = record({
  ok: z.boolean(),
  blockers: z.array(DeleteBlocker),
})

/** A sale or purchase may also be asked what stands in the way of an edit. */
export const EditCheckQuery = z.object({ to_edit: queryFlag })

/** What an undo or a replacement will do, worked out without doing it. */
export const ChangePreview = record({
  /** False: it can't be done, and only the blockers count. */
  ok: z.boolean().optional(),
  blockers: z.array(DeleteBlocker).optional(),
  /** Sent back with the confirmation, which is refused as `preview_stale` once the records have changed. */
  token: z.string().optional(),
  /** `sale`: a customer's bill. Anything else: a dealer's. */
  kind: z.string().optional(),
  /** A saved record is undone. */
  undo: z.boolean().optional(),
  /** A saved record is replaced by the one being confirmed. */
  replaces: z.boolean().optional(),
  original: record({
    no: z.string().optional(),
    bill_no: z.string().optional(),
    bill_date: date.nullish(),
    party_name: z.string().nullish(),
    items: z
      .array(
        record({
          label: z.string(),
          imei: z.string().nullish(),
          sold_for: money.nullish(),
          cost: secret(money.nullish()),
        }),
      )
      .optional(),
  }).optional(),
  /** The devices concerned, with their status before and after. */
  devices: z
    .array(
      record({
        device_id: z.string(),
        label: z.string(),
        imei: z.string().nullish(),
        before: z.string(),
        after: z.string(),
      }),
    )
    .optional(),
  /** Devices that come into stock, or below zero: that leave it. */
  stock_count: z.number().optional(),
  /** Money that moves now. */
  cash: z.array(record({ change: money, account: z.string() })).optional(),
  /** What the shop keeps; with a dealer, what he keeps. */
  kept: money.optional(),
  /** Above zero the party owes the shop. */
  khata: z.array(record({ party_id: z.string(), name: z.string(), before: money, after: money })).optional(),
  // For those who may see profit:
  profit: secret(money),
  stock_value: secret(money),
  sales_change: secret(money),
  cogs_reversed: secret(money),
  retained_income: secret(money),
  journal: secret(z.array(record({ account: z.string(), debit: money, credit: money }))),
  balanced: secret(z.boolean()),
})
export type ChangePreview = z.output<typeof ChangePreview>
