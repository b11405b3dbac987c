import { z } from 'zod'
import { date, file, money, record, secret, timestamp } from '../answers.ts'
import { ExportQuery, PrintQuery } from '../documents.ts'
import { entryTypes } from '../ledger/books.ts'
import { PaymentMethod } from '../ledger/payments.ts'
import { DeviceHistoryEntry } from './devices.ts'
import { deviceEventTypes } from './values.ts'

const word = z.string().nullable()

/** As much of a later payment as fell to this unit. */
const UnitPayment = record({
  payment_id: z.string(),
  no: z.string(),
  date,
  /** `other`: no payment, but the credit of a return on another bill, whose number it tells. */
  method: z.enum([...PaymentMethod.options, 'other']),
  amount: money,
})

const ofPurchase = ({ doc_type }: { doc_type: string }) => doc_type === 'purchase'
const dealFigure = secret(money.nullable(), ofPurchase)

/** The purchase or the sale of one unit. `paid` is `upfront` and the `payments`. */
export const UnitDealSide = record({
  /** Null: a walk-in. */
  party_id: word,
  party_name: word,
  party_phone: word,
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
  /** Of what remains: money that the khata holds already. */
  held: dealFigure,
  payments: secret(z.array(UnitPayment), ofPurchase),
})
export type UnitDealSide = z.output<typeof UnitDealSide>

/** What went between the shop and a buyer is for everybody. Every other amount tells what the unit cost. */
export const isOfSale = ({ kind }: { kind: string }) => ['sale', 'payment_in', 'return_sale'].includes(kind)
const entryFigure = secret(money.optional(), (entry) => !isOfSale(entry))

export const UnitTimelineEntry = record({
  kind: z.enum(['purchase', 'sale', 'payment_out', 'payment_in', 'return_sale', 'return_purchase', 'event']),
  event: z.enum(deviceEventTypes).optional(),
  no: word,
  /** The day of a bill, payment or return. */
  date: date.optional(),
  at: timestamp,
  party_id: word,
  party_name: word,
  amount: entryFigure,
  upfront: entryFigure,
  refund: entryFigure,
  payable_after: secret(money),
  receivable_after: money.optional(),
  doc_type: z.enum(entryTypes).nullable(),
  doc_id: word,
  payment_id: z.string().optional(),
  device_id: z.string(),
  /** The `at` of the ID check that it leads to. */
  check: z.number().optional(),
  reason: word.optional(),
  data: DeviceHistoryEntry.shape.data.optional(),
  user_name: z.string().optional(),
})
export type UnitTimelineEntry = z.output<typeof UnitTimelineEntry>

/** Summary, purchase and sale are those of the unit's present round; the timeline tells all of them, oldest first. */
export const UnitMoney = record({
  summary: record({
    source: z.enum(['purchase', 'opening_stock', 'branch', 'other']),
    asking_price: money.nullable(),
    original_asking: money.nullable(),
    cost: secret(money.nullable()),
    payable: secret(money.nullable()),
    /** After its share of the discount, without tax. Null while unsold, and after a return. */
    sold_for: money.nullable(),
    receivable: money.nullable(),
    margin: secret(money.nullable()),
  }),
  purchase: UnitDealSide.nullable(),
  sale: UnitDealSide.nullable(),
  timeline: z.array(UnitTimelineEntry),
})
export type UnitMoney = z.output<typeof UnitMoney>

/** The lines that this user may put on a device sheet, in the order in which they print. */
const DeviceSheetOptions = record({ fields: z.array(z.string()), default_fields: z.array(z.string()) })

export const unitPageApi = {
  'GET /devices/:id/money': { answer: UnitMoney },
  'GET /devices/sheet-options': { answer: DeviceSheetOptions },
  /** `fields` are joined by commas. Those that are not the user's to print are passed over. */
  'GET /devices/:id/sheet': {
    query: PrintQuery.extend({ fields: z.string().max(400).optional() }),
    answer: file,
  },
  'GET /exports/devices/:id/history': { query: ExportQuery, answer: file },
} as const
