import { z } from 'zod'
import { date, money, secret, strictObject } from './answers.ts'
import { queryFlag, reason } from './fields.ts'

export const VoidRequest = z.object({ reason })

/** The kinds of records that are voided when a user deletes them: they stay in the database. */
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

export const DeleteBlocker = strictObject({
  code: DeleteBlockerCode,
  /** The name of the unit. */
  phone: z.string().nullish(),
  who: z.string().nullish(),
  /** The number of a bill, repair or payment. */
  ref: z.string().nullish(),
  amount: money.nullish(),
  /** The path of the screen on which the user can remove the blocker. */
  to: z.string().nullish(),
})
export type DeleteBlocker = z.output<typeof DeleteBlocker>

/** The reasons why a record can't be deleted. Screens show them before the user confirms. */
export const DeleteCheck = strictObject({
  ok: z.boolean(),
  blockers: z.array(DeleteBlocker),
})

/** With `to_edit`, the answer lists what prevents an edit instead of a deletion. */
export const EditCheckQuery = z.object({ to_edit: queryFlag })

/** What a return, an edit or a deletion would change, computed without saving anything. */
export const ChangePreview = strictObject({
  /** `false`: the change is not possible, and `blockers` says why. */
  ok: z.boolean().optional(),
  blockers: z.array(DeleteBlocker).optional(),
  /**
   * A state token. The user's confirmation sends it back, and is refused as `preview_stale` if the records have changed since.
   */
  token: z.string().optional(),
  /** `sale` for a customer's bill, anything else for a dealer's bill. */
  kind: z.string().optional(),
  /** The preview is about a return that will be deleted. */
  undo: z.boolean().optional(),
  replaces: z.boolean().optional(),
  original: strictObject({
    no: z.string().optional(),
    bill_no: z.string().optional(),
    bill_date: date.nullish(),
    party_name: z.string().nullish(),
    items: z
      .array(
        strictObject({
          label: z.string(),
          imei: z.string().nullish(),
          sold_for: money.nullish(),
          cost: secret(money.nullish()),
        }),
      )
      .optional(),
  }).optional(),
  /** The affected units, with their status before and after. */
  devices: z
    .array(
      strictObject({
        device_id: z.string(),
        label: z.string(),
        imei: z.string().nullish(),
        before: z.string(),
        after: z.string(),
      }),
    )
    .optional(),
  /** The number of units that come into stock. Negative: they leave it. */
  stock_count: z.number().optional(),
  /** How much money each account gains or, if negative, loses. */
  cash: z.array(strictObject({ change: money, account: z.string() })).optional(),
  /** The part of the price that isn't paid back for returned goods. */
  kept: money.optional(),
  /** Positive: the party owes the shop. */
  khata: z
    .array(strictObject({ party_id: z.string(), name: z.string(), before: money, after: money }))
    .optional(),
  // The following fields are only sent to users who may see the profit.
  profit: secret(money),
  stock_value: secret(money),
  sales_change: secret(money),
  cogs_reversed: secret(money),
  retained_income: secret(money),
  journal: secret(z.array(strictObject({ account: z.string(), debit: money, credit: money }))),
  balanced: secret(z.boolean()),
})
export type ChangePreview = z.output<typeof ChangePreview>
