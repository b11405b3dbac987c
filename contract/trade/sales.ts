import { z } from 'zod'
import { date, money, secret, strictObject, successor, timestamp } from '../answers.ts'
import { DeleteCheck, EditCheckQuery, VoidRequest } from '../corrections.ts'
import {
  day,
  id,
  optionalText,
  PaginationQuery,
  pieces,
  reason,
  rupees,
  rupeesAboveZero,
  stateToken,
  text,
} from '../fields.ts'
import { PaymentDetails } from '../money/payments.ts'
import { boxItemKinds } from '../stock/values.ts'
import { installmentMonths, saleStatuses } from './values.ts'

const textOrNull = z.string().nullable()
const boxItemKind = z.enum(boxItemKinds)

/** The tax that the screen has shown for a line. A sale that waited on a device is booked with this tax. */
const seenTax = z.object({ rate: z.number().min(0).max(100), inclusive: z.boolean() }).nullish()

export const SaleDeviceLine = z.object({
  device_id: id,
  price: rupeesAboveZero,
  seen_tax: seenTax,
  /** The asking price that the screen has shown (0: none). The server refuses the sale if it has changed since. */
  seen_asking_price: rupees.nullish(),
  warranty_days: z.number().int().min(0).max(3650).default(0),
  /** A new asking price that is saved with the sale. */
  new_asking_price: rupees.nullish(),
  asking_reason: optionalText(300),
  accessories_given: z.array(boxItemKind).max(20).default([]),
  accessories_pending: z
    .array(z.object({ kind: boxItemKind, promised_at: day.nullish() }))
    .max(20)
    .default([]),
})
export type SaleDeviceLine = z.input<typeof SaleDeviceLine>

/** Pieces of an item. Without `accessory_id`: something that isn't in stock. */
const SaleMiscLine = z.object({
  description: text(300),
  qty: pieces.min(1),
  unit_price: rupeesAboveZero,
  accessory_id: id.nullish(),
  seen_tax: seenTax,
  /** Only in an edit: the line of the saved bill that this line continues. It keeps the tax of that line. */
  sold_line_id: id.nullish(),
})

export const InstallmentTerms = z.object({
  months: z.number().refine((months) => installmentMonths.some((offered) => offered === months)),
  /** The amount of a monthly installment. Default: all installments are equal. */
  monthly: rupeesAboveZero.nullish(),
  /** Default: the day of the first installment, or else the 10th. */
  due_day: z.number().int().min(1).max(31).nullish(),
  /** Default: `due_day` of the next month. */
  first_due: day.nullish(),
  guarantor_name: optionalText(120),
  guarantor_phone: optionalText(30),
  guarantor_cnic: optionalText(30),
})
export type InstallmentTerms = z.input<typeof InstallmentTerms>

export const SaleRequest = z.object({
  /** The resumed held sale that this sale completes. */
  held_sale_id: id.nullish(),
  /**
   * Each time a held sale is resumed, it gets another one. So only a repeated request gets the saved answer, and not another till that
   * sells the same held sale under the same idempotency key.
   */
  resumption_id: id.nullish(),
  /** `null`: a walk-in customer. */
  party_id: id.nullish(),
  devices: z.array(SaleDeviceLine).max(500).default([]),
  misc: z.array(SaleMiscLine).max(500).default([]),
  discount: rupees.default(0),
  tax_rate: z.number().min(0).max(100).default(0),
  /**
   * The total on the screen. The server refuses the sale if it calculates another one: the user may already have taken this amount
   * from the customer. A sale that waited on a device isn't refused for it, because the customer has left with the goods.
   */
  total: rupees.nullish(),
  paid: rupees,
  /** Default: cash. */
  payment: PaymentDetails.nullish(),
  /**
   * The cash that the customer handed over. Missing in an edit: the saved amount stays, unless the edit changes the payment.
   */
  cash_tendered: rupees.nullish(),
  /** The part of the customer's change (money to give back) that pays his old udhaar instead. */
  khata_adjust: rupees.nullish(),
  /**
   * The part of the bill that the customer's money on his khata pays, as the screen has shown it. If he has less, the server
   * refuses the sale, because the user would take too little from him.
   */
  from_khata: rupees.nullish(),
  due_date: day.nullish(),
  installments: InstallmentTerms.nullish(),
  /** The reason for selling a unit whose ID check is pending or flagged. */
  override_reason: optionalText(500),
  below_cost_ok: z.boolean().default(false),
  approval_pin: optionalText(20),
})
export type SaleRequest = z.input<typeof SaleRequest>

export const SaleLine = strictObject({
  id: z.string(),
  device_id: textOrNull,
  accessory_id: textOrNull,
  /** Units have a `device_label`, everything else has a `description`. */
  device_label: textOrNull,
  description: textOrNull,
  imei1: textOrNull,
  qty: z.number(),
  unit_price: money,
  line_total: money,
  tax_rate: z.number(),
  tax_inclusive: z.boolean(),
  /** The line's share of the bill's discount. */
  discount: money,
  /** What the customer paid for the line, with tax and after the discount. If he returns the goods, he gets back this amount. */
  net_total: money,
  profit: secret(money.nullable()),
  warranty_days: z.number(),
  accessories_given: z.array(boxItemKind),
  accessories_pending: z.array(strictObject({ kind: boxItemKind, promised_at: date.nullable() })),
  returned_at: timestamp.nullable(),
})
export type SaleLine = z.output<typeof SaleLine>

export const SaleRow = strictObject({
  id: z.string(),
  no: z.string(),
  date,
  party_id: textOrNull,
  party_name: textOrNull,
  /** Screens show this text, because several parties can have the same name. */
  party_phone_or_city: textOrNull,
  status: z.enum(saleStatuses),
  total: money,
  balance_due: money,
  /** The part of `balance_due` that the customer's free money pays. The printed bill asks only for the rest. */
  held: money,
  exchange_id: textOrNull,
  /** What was sold. Equal lines are listed once. */
  lines: z.array(SaleLine.pick({ device_label: true, description: true })),
})
export type SaleRow = z.output<typeof SaleRow>

export const Sale = SaleRow.extend({
  /** The state token, sent back with an edit. */
  bill_token: z.string(),
  at: timestamp,
  /** The user who sold the goods, also if somebody else has edited the bill since. */
  created_by_name: z.string(),
  payment: PaymentDetails.nullable(),
  lines: z.array(SaleLine),
  subtotal: money,
  discount: money,
  tax_rate: z.number(),
  tax_amount: money,
  /** Everything that the customer has paid for the sale, immediately and later. */
  paid: money,
  returned_total: money,
  /** What was paid with the sale for the goods that the customer has kept. The edit form begins with this amount. */
  paid_for_rest: money,
  /** What was paid with the sale for goods that came back. For money from abroad, the edit form needs the whole amount. */
  paid_for_returned: money,
  due_date: date.nullable(),
  cash_tendered: money.nullable(),
  khata_adjust: money,
  installment_plan_id: textOrNull,
  /** The reason for selling a unit whose ID check was pending or flagged. */
  override_reason: textOrNull,
  void_reason: textOrNull,
  /** The bill that replaced this one in an edit. */
  replaced_by: successor,
  profit: secret(money.nullable()),
})
export type Sale = z.output<typeof Sale>

/**
 * A saved sale, with the balance of the customer's khata after it. Positive: the customer owes the shop. 0 for a walk-in
 * customer.
 */
export const SavedSale = Sale.extend({ party_balance_after: money })
export type SavedSale = z.output<typeof SavedSale>

export const salesApi = {
  'GET /sales': {
    query: PaginationQuery.extend({ status: z.enum(saleStatuses).optional() }),
    answer: z.array(SaleRow),
  },
  'GET /sales/:id': { answer: Sale },
  'POST /sales': { body: SaleRequest, answer: SavedSale },
  'POST /sales/:id/replace': {
    body: SaleRequest.extend({
      reason,
      bill_token: stateToken,
    }),
    answer: SavedSale,
  },
  'POST /sales/:id/void': { body: VoidRequest },
  'GET /delete-check/sale/:id': { query: EditCheckQuery, answer: DeleteCheck },
} as const
