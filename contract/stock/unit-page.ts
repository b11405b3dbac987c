import { z } from 'zod'
import { date, file, money, secret, strictObject, timestamp } from '../answers.ts'
import { ExportQuery, PrintQuery } from '../documents.ts'
import { entryTypes } from '../money/books.ts'
import { PaymentMethod } from '../money/payments.ts'
import { DeviceHistoryEntry } from './devices.ts'
import { deviceEventTypes } from './values.ts'

const textOrNull = z.string().nullable()

/** The part of a later payment that paid for this unit. */
const UnitPayment = strictObject({
  payment_id: z.string(),
  no: z.string(),
  date,
  /** `other`: another document's credit paid this part. `no` is the number of that document. */
  method: z.enum([...PaymentMethod.options, 'other']),
  amount: money,
})

const isOfPurchase = ({ doc_type }: { doc_type: string }) => doc_type === 'purchase'
const dealFigure = secret(money.nullable(), isOfPurchase)

/** The purchase or sale of one unit. `paid` is the sum of `upfront` and `payments`. */
export const UnitDealSide = strictObject({
  /** `null`: a walk-in customer. */
  party_id: textOrNull,
  party_name: textOrNull,
  party_phone: textOrNull,
  no: z.string(),
  date,
  doc_type: z.enum(['purchase', 'invoice']),
  doc_id: z.string(),
  shared_bill: z.boolean(),
  doc_total: dealFigure,
  asking_at_sale: money.nullable(),
  returned_at: date.nullable(),
  line_total: dealFigure,
  upfront: dealFigure,
  paid: dealFigure,
  remaining: dealFigure,
  /** The part of `remaining` that free money on the khata covers. The party isn't asked for it. */
  held: dealFigure,
  payments: secret(z.array(UnitPayment), isOfPurchase),
})
export type UnitDealSide = z.output<typeof UnitDealSide>

/**
 * Whether an entry is about the sale of the unit. All users may see the amounts of such entries. The amounts of all other entries
 * reveal the unit's cost.
 */
export const isAboutSale = ({ kind }: { kind: string }) =>
  ['sale', 'payment_in', 'return_sale'].includes(kind)
const entryFigure = secret(money.optional(), (entry) => !isAboutSale(entry))

export const UnitTimelineEntry = strictObject({
  kind: z.enum(['purchase', 'sale', 'payment_out', 'payment_in', 'return_sale', 'return_purchase', 'event']),
  event: z.enum(deviceEventTypes).optional(),
  no: textOrNull,
  /** The day of a bill, payment or return. */
  date: date.optional(),
  at: timestamp,
  party_id: textOrNull,
  party_name: textOrNull,
  amount: entryFigure,
  upfront: entryFigure,
  refund: entryFigure,
  payable_after: secret(money),
  receivable_after: money.optional(),
  doc_type: z.enum(entryTypes).nullable(),
  doc_id: textOrNull,
  payment_id: z.string().optional(),
  device_id: z.string(),
  /** The `at` parameter with which `GET /devices/:id/verification` returns the ID check of that time. */
  check: z.number().optional(),
  reason: textOrNull.optional(),
  data: DeviceHistoryEntry.shape.data.optional(),
  user_name: z.string().optional(),
})
export type UnitTimelineEntry = z.output<typeof UnitTimelineEntry>

/** Summary, purchase and sale belong to the unit's present round. The timeline shows all rounds. */
export const UnitMoney = strictObject({
  summary: strictObject({
    source: z.enum(['purchase', 'opening_stock', 'branch', 'other']),
    asking_price: money.nullable(),
    original_asking: money.nullable(),
    cost: secret(money.nullable()),
    payable: secret(money.nullable()),
    /** The price after discount, without tax. `null` if the unit isn't sold, or was returned. */
    sold_for: money.nullable(),
    receivable: money.nullable(),
    margin: secret(money.nullable()),
  }),
  purchase: UnitDealSide.nullable(),
  sale: UnitDealSide.nullable(),
  timeline: z.array(UnitTimelineEntry),
})
export type UnitMoney = z.output<typeof UnitMoney>

/** The fields that this user can print on a device sheet, in their printed order. */
const DeviceSheetOptions = strictObject({ fields: z.array(z.string()), default_fields: z.array(z.string()) })

export const unitPageApi = {
  'GET /devices/:id/money': { answer: UnitMoney },
  'GET /devices/sheet-options': { answer: DeviceSheetOptions },
  /** `fields` are joined with commas. Fields that the user may not print are ignored. */
  'GET /devices/:id/sheet': {
    query: PrintQuery.extend({ fields: z.string().max(400).optional() }),
    answer: file,
  },
  'GET /exports/devices/:id/history': { query: ExportQuery, answer: file },
} as const
