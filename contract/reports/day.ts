import { z } from 'zod'
import { file, money, record, secret } from '../answers.ts'
import { ExportQuery } from '../documents.ts'
import { cashAccountKinds } from '../ledger/books.ts'
import { PeriodQuery } from './periods.ts'

/** One line of a bill, or as many as are alike: fifty phones of one model at one price. */
export const DayItem = record({
  invoice_id: z.string(),
  name: z.string(),
  qty: z.number(),
  /** Null: a walk-in customer. */
  party_name: z.string().nullable(),
  sold_by: z.string().nullable(),
  /** How its bill was paid at the counter. `exchange`: with an old phone alone. */
  how: z.enum([...cashAccountKinds, 'udhaar', 'part', 'exchange']),
  /** After its share of the discount, with tax. */
  amount: money,
  returned: z.boolean(),
})
export type DayItem = z.output<typeof DayItem>

/** The hisaab of a day or a period. Salesmen and technicians get today's, whatever they ask. */
export const DayReport = record({
  phones_sold: z.number(),
  /** The period's bills, less what came back of them on any day. */
  sales_total: money,
  /** The same bills as written: what was `received`, `exchanged` and given on udhaar make it up. */
  billed: money,
  /** Paid with an old phone. */
  exchanged: money,
  /** Moves between the shop's own accounts stand on both sides. */
  money_in: money,
  came_in: record({
    sales: money,
    udhaar_back: money,
    repairs: money,
    lending: money,
    transfer: money,
    other: money,
  }),
  money_out: money,
  went_out: record({
    stock: money,
    returns: money,
    expenses: money,
    paid_out: money,
    lending: money,
    transfer: money,
    other: money,
  }),
  cash_net: money,
  /** Paid with the bills. A cheque, or money from abroad, is in no bank before it has arrived. */
  received: record({
    cash: money,
    easypaisa: money,
    jazzcash: money,
    bank: money,
    cheque: money,
    remittance: money,
  }),
  udhaar_given: money,
  udhaar_received: money,
  /** As in profit and loss: without what the owner took. */
  expenses: money,
  /** Of them lost stock and the like: "went out" has the others alone. */
  expenses_in_goods: money,
  returns_refunded: money,
  returns_kept: money,
  profit: secret(money.nullable()),
  /** Newest first. */
  items: z.array(DayItem),
})
export type DayReport = z.output<typeof DayReport>

export const dayApi = {
  'GET /reports/day': { query: PeriodQuery, answer: DayReport },
  'GET /exports/day': { query: ExportQuery.extend(PeriodQuery.shape), answer: file },
} as const
