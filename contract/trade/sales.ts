import { z } from 'zod'
import { date, money, record, secret, successor, timestamp } from '../answers.ts'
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
import { PaymentDetails } from '../ledger/payments.ts'
import { accessoryKinds } from '../stock/values.ts'
import { installmentMonths, saleStatuses } from './values.ts'

const word = z.string().nullable()
const accessoryKind = z.enum(accessoryKinds)

export const SaleDeviceLine = z.object({
  device_id: id,
  price: rupeesAboveZero,
  warranty_days: z.number().int().min(0).max(3650).default(0),
  /** The asking price is changed with this sale. */
  new_asking_price: rupees.nullish(),
  asking_reason: optionalText(300),
  accessories_given: z.array(accessoryKind).max(20).default([]),
  accessories_pending: z
    .array(z.object({ kind: accessoryKind, promised_at: day.nullish() }))
    .max(20)
    .default([]),
})
export type SaleDeviceLine = z.input<typeof SaleDeviceLine>

/** An item, or without `accessory_id` a typed line, which touches no stock. */
const SaleMiscLine = z.object({
  description: text(300),
  qty: pieces.min(1),
  unit_price: rupeesAboveZero,
  accessory_id: id.nullish(),
})

export const InstallmentTerms = z.object({
  months: z.number().refine((months) => installmentMonths.some((offered) => offered === months)),
  /** Null: an even share. */
  monthly: rupeesAboveZero.nullish(),
  /** Null: the day of the first due, else the 10th. */
  due_day: z.number().int().min(1).max(31).nullish(),
  /** Null: next month, on `due_day`. */
  first_due: day.nullish(),
  guarantor_name: optionalText(120),
  guarantor_phone: optionalText(30),
  guarantor_cnic: optionalText(30),
})
export type InstallmentTerms = z.input<typeof InstallmentTerms>

export const SaleRequest = z.object({
  /** Null: a walk-in customer. */
  party_id: id.nullish(),
  devices: z.array(SaleDeviceLine).max(500).default([]),
  misc: z.array(SaleMiscLine).max(500).default([]),
  discount: rupees.default(0),
  /** 0: no tax. */
  tax_rate: z.number().min(0).max(100).default(0),
  paid: rupees,
  /** Absent: cash. */
  payment: PaymentDetails.nullish(),
  /** In an edit, absent: as the bill has it. */
  cash_tendered: rupees.nullish(),
  /** The part of the change that is kept against the customer's old udhaar. */
  khata_adjust: rupees.nullish(),
  due_date: day.nullish(),
  installments: InstallmentTerms.nullish(),
  /** Why a unit is sold whose ID check is pending or flagged. */
  override_reason: optionalText(500),
  below_cost_ok: z.boolean().default(false),
  approval_pin: optionalText(20),
})
export type SaleRequest = z.input<typeof SaleRequest>

export const SaleLine = record({
  id: z.string(),
  device_id: word,
  accessory_id: word,
  /** Of a unit; every other line has a description. */
  device_label: word,
  description: word,
  imei1: word,
  qty: z.number(),
  unit_price: money,
  line_total: money,
  tax_rate: z.number(),
  tax_inclusive: z.boolean(),
  /** Its share of the bill's. */
  discount: money,
  /** What the customer paid for it, after the discount and with tax: what a return gives back. */
  net_total: money,
  profit: secret(money.nullable()),
  warranty_days: z.number(),
  accessories_given: z.array(accessoryKind),
  accessories_pending: z.array(record({ kind: accessoryKind, promised_at: date.nullable() })),
  returned_at: timestamp.nullable(),
})
export type SaleLine = z.output<typeof SaleLine>

/** A row of the sales list, newest first. */
export const SaleRow = record({
  id: z.string(),
  no: z.string(),
  date,
  party_id: word,
  party_name: word,
  /** What tells him from his namesakes: his number, or else his place. */
  party_known_by: word,
  status: z.enum(saleStatuses),
  total: money,
  balance_due: money,
  exchange_id: word,
  /** What was sold, each thing once. */
  lines: z.array(SaleLine.pick({ device_label: true, description: true })),
})
export type SaleRow = z.output<typeof SaleRow>

export const Sale = SaleRow.extend({
  /** Sent back with an edit: what has changed since is not undone by it. */
  bill_token: z.string(),
  at: timestamp,
  /** Who sold. An edit leaves him, and names who edited it last. */
  created_by_name: z.string(),
  edited_by_name: word,
  /** Who sent it where it had waited on a device and its maker was not signed in. */
  sent_by_name: word,
  payment: PaymentDetails.nullable(),
  lines: z.array(SaleLine),
  subtotal: money,
  discount: money,
  tax_rate: z.number(),
  tax_amount: money,
  /** At the counter and afterwards. */
  paid: money,
  returned_total: money,
  /** Of the money that came with it, what paid the lines that did not come back: with that an edit begins. */
  paid_for_rest: money,
  due_date: date.nullable(),
  /** Of what is due: his money that the shop holds and that has paid no bill yet. His paper asks only for the rest. */
  held: money,
  cash_tendered: money.nullable(),
  khata_adjust: money,
  installment_plan_id: word,
  /** Why a unit was sold whose ID check was pending or flagged. */
  override_reason: word,
  void_reason: word,
  /** Of an edited bill: the one that took its place. */
  replaced_by: successor,
  profit: secret(money.nullable()),
})
export type Sale = z.output<typeof Sale>

/** Above 0 the customer owes the shop; 0 for a walk-in. */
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
      /** As the screen shows it. Absent: a page of an earlier release, which taxes everything by today's settings. */
      total: rupees.nullish(),
    }),
    answer: SavedSale,
  },
  'POST /sales/:id/void': { body: VoidRequest },
  'GET /delete-check/sale/:id': { query: EditCheckQuery, answer: DeleteCheck },
} as const
