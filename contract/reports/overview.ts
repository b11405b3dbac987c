import { z } from 'zod'
import { date, file, money, noSecret, secret, strictObject } from '../answers.ts'
import { PeriodQuery } from './periods.ts'
import { ShopActivityEntry } from './staff-activity.ts'
import { ReportExportQuery, TopSeller } from './tabs.ts'

const count = z.number()
const secretMoney = secret(money.nullable())

/** All walk-in customers together are one row without id and name. `count`: the number of payments. */
export const OverviewPerson = strictObject({
  party_id: z.string().nullable(),
  name: z.string().nullable(),
  phone: z.string().nullable(),
  count,
  amount: money,
})
export type OverviewPerson = z.output<typeof OverviewPerson>

const people = z.array(OverviewPerson)
const returnCounts = { count, phones: count }

/** The most important figures on one screen. Salesmen and technicians get only today's, without costs. */
export const BusinessOverview = strictObject({
  show_cost: noSecret(z.boolean(), 'it only says whether the answer contains costs'),
  /**
   * The sales of the period without returned goods: `paid` with money, `exchanged` for another phone, and `credit`, which is
   * still owed.
   */
  sales: strictObject({
    total: money,
    count,
    phones: count,
    profit: secretMoney,
    paid: money,
    exchanged: money,
    credit: money,
  }),
  purchases: strictObject({
    total: secretMoney,
    count,
    phones: count,
    paid: secretMoney,
    exchanged: secretMoney,
    credit: secretMoney,
    top: z.array(strictObject({ name: z.string(), qty: count, amount: money })),
  }),
  payments: strictObject({
    in: strictObject({ total: money, people_count: count, people }),
    out: strictObject({ total: secretMoney, people_count: count, people }),
  }),
  udhaar_given: money,
  udhaar_collected: money,
  expenses: money,
  returns: strictObject({
    sale: strictObject({ ...returnCounts, amount: money, refund: money, kept: money }),
    purchase: strictObject({ ...returnCounts, amount: secretMoney }),
  }),
  /** From the first day of the month in which the period ends, until the end of the period. */
  month: strictObject({ from: date, sales: secretMoney, expenses: secretMoney, profit: secretMoney }),
  /** Left out in a shop that never had a repair. */
  repairs: strictObject({
    came: count,
    customer: count,
    own: count,
    delivered: count,
    open: count,
    at_lab: count,
    income: money,
    profit: secretMoney,
  }).optional(),
  people: strictObject({ customers: count, new_customers: count, dealers: count, new_dealers: count }),
  /** What is owed now, whatever the period. */
  dues: strictObject({
    to_get: money,
    to_get_count: count,
    to_give: money,
    to_give_count: count,
    to_get_list: people,
    to_give_list: people,
  }),
  alerts: strictObject({
    on_hand: count,
    available: count,
    faulty: count,
    inspection: count,
    in_repair: count,
    old_60d: count,
    reserved: count,
    locked: count,
    items_low: count,
    items_out: count,
  }),
  top_sold: z.array(TopSeller),
  recent: z.array(ShopActivityEntry),
  /** The number of documents since the shop began. */
  counts: strictObject({ sales: count, purchases: count, returns: count, transfers: count, payments: count }),
})
export type BusinessOverview = z.output<typeof BusinessOverview>

export const overviewApi = {
  'GET /reports/overview': { query: PeriodQuery, answer: BusinessOverview },
  'GET /reports/overview/export': { query: ReportExportQuery, answer: file },
} as const
