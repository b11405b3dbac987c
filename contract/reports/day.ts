import { z } from 'zod'
import { file, money, secret, strictObject } from '../answers.ts'
import { ExportQuery } from '../documents.ts'
import { cashAccountKinds } from '../money/books.ts'
import { PeriodQuery } from './periods.ts'

/** A line of a bill. Equal lines are one row, for example fifty phones of one model at one price. */
export const DayItem = strictObject({
  invoice_id: z.string(),
  name: z.string(),
  qty: z.number(),
  /** `null`: a walk-in customer. */
  party_name: z.string().nullable(),
  sold_by: z.string().nullable(),
  /** How the bill was paid at the counter. `exchange`: only with an old phone. `udhaar`: nothing was paid. */
  how: z.enum([...cashAccountKinds, 'udhaar', 'part', 'exchange']),
  /** The price with tax, minus the line's share of the bill's discount. */
  amount: money,
  returned: z.boolean(),
})
export type DayItem = z.output<typeof DayItem>

/** The hisaab of a day or period. Salesmen and technicians always get today's. */
export const DayReport = strictObject({
  phones_sold: z.number(),
  /** The bills of the period, minus everything that was returned from them until now. */
  sales_total: money,
  /** A transfer between the shop's own accounts counts as money in and as money out. */
  money_in: money,
  came_in: strictObject({
    sales: money,
    udhaar_back: money,
    repairs: money,
    lending: money,
    transfer: money,
    other: money,
  }),
  money_out: money,
  went_out: strictObject({
    stock: money,
    returns: money,
    expenses: money,
    paid_out: money,
    lending: money,
    transfer: money,
    other: money,
  }),
  cash_net: money,
  /** The money that was paid with the bills, by method. */
  received: strictObject({
    cash: money,
    easypaisa: money,
    jazzcash: money,
    bank: money,
    cheque: money,
    remittance: money,
  }),
  udhaar_given: money,
  udhaar_received: money,
  /** The expenses as in profit and loss, without the owner's drawings. */
  expenses: money,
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
