import { z } from 'zod'
import { date, money, noSecret, secret, strictObject } from '../answers.ts'

/** The figures of the home screen. They show the present. */
export const DashboardFigures = strictObject({
  /** The value of all goods that the shop owns. */
  stock_value_cost: secret(money.nullable()),
  stock_value_asking: noSecret(money, 'asking prices stand on the stickers'),
  /** The number of units on the shelf. */
  stock_count: z.number(),
  /** The value of the units on the shelf or, in a shop that sells no units, of its items: at cost only for managers. */
  stock_worth: money,
  /** The balance of all money accounts together. */
  cash_in_hand: secret(money.nullable()),
  /** Money in minus money out. `today_bank`: all accounts except cash. */
  today_cash: money,
  today_bank: money,
  /** What parties owe the shop, and what the shop owes parties. */
  receivable: money,
  payable: money,
  /** The number of returned units. In a shop that sells no units: the number of returns. */
  returns_month: z.number(),
  returns_today: z.number(),
  /** Oldest first, today last. */
  sales_7d: z.array(strictObject({ date, total: money })),
  /** Units on the shelf whose ID check is incomplete or flagged. */
  pending_verification: z.number(),
  repairs_open: z.number(),
  low_stock_items: z.number(),
  /** The number of installment plans that are overdue, and of those with an installment due today. No plan is in both numbers. */
  installments_overdue: z.number(),
  installments_due_today: z.number(),
  /** The number of parties who are late in repaying len-den. */
  lending_late: z.number(),
  /** Len-den that the shop must repay within three days, or should have repaid. */
  lending_we_owe_due: z.number(),
  /** On how many nights the backup has failed since the last good one. Only for the owner. */
  missing_backups: z.number(),
  /** Messages of the last seven days that could not be sent. Only for the owner. */
  failed_messages: z.number(),
  /** Bills of the last 30 days that the tax authority has not accepted. Only for the owner. */
  rejected_tax_bills: z.number(),
})
export type DashboardFigures = z.output<typeof DashboardFigures>

const Trend = strictObject({
  sales: money,
  purchases: secret(money.nullable()),
  profit: secret(money.nullable()),
  /** The khata totals at the end of the day. */
  to_get: money,
  to_give: money,
})

export const TrendSeries = strictObject({
  /** Oldest first, today last. */
  rows: z.array(Trend.extend({ date })),
  /** The sums of all days. `to_get` and `to_give` are no sums: they are the khata totals on the last day. */
  totals: Trend,
  show_cost: noSecret(z.boolean(), 'it only says whether the answer contains purchases and profits'),
})
export type TrendSeries = z.output<typeof TrendSeries>

export const dashboardApi = {
  'GET /reports/trends': {
    query: z.object({ days: z.enum(['7', '30']).default('7').transform(Number) }),
    answer: TrendSeries,
  },
  'GET /reports/dashboard': { answer: DashboardFigures },
} as const
