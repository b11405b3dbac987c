import { z } from 'zod'
import { date, money, noSecret, record, secret } from '../answers.ts'

/** The figures of the home screen, all as they stand now. */
export const DashboardFigures = record({
  /** Of the units on the shelf; in a shop without devices, of its counted items. */
  stock_value_cost: secret(money.nullable()),
  stock_value_asking: noSecret(money, 'asking prices stand on the stickers'),
  stock_count: z.number(),
  /** All money accounts together. */
  cash_in_hand: secret(money.nullable()),
  /** What came in today less what went out, in three parts: the drawers, the banks and wallets, and cheques and money from abroad that have not arrived. */
  today_cash: money,
  today_bank: money,
  today_on_its_way: money,
  /** What people owe the shop, and what the shop owes people: never netted against each other. */
  receivable: money,
  payable: money,
  /** Units that customers brought back; in a shop without devices, their returns. */
  returns_month: z.number(),
  returns_today: z.number(),
  /** Oldest first, today last. */
  sales_7d: z.array(record({ date, total: money })),
  /** Units on the shelf whose seller's ID check is unfinished or flagged. */
  pending_verification: z.number(),
  repairs_open: z.number(),
  low_stock_items: z.number(),
  /** Plans. One that is late is not counted again as due today. */
  installments_overdue: z.number(),
  installments_due_today: z.number(),
  /** People who are late in returning len-den. */
  lending_late: z.number(),
  /** Len-den that the shop must return within three days or should have returned. */
  lending_we_owe_due: z.number(),
  /** Nights since the last backup on which none could be made. Only the owner is told. */
  missing_backups: z.number(),
  /** Messages of the last seven days that did not go. Only the owner is told. */
  failed_messages: z.number(),
})
export type DashboardFigures = z.output<typeof DashboardFigures>

const Trend = record({
  sales: money,
  purchases: secret(money.nullable()),
  profit: secret(money.nullable()),
  /** All khatas at the end of the day. */
  to_get: money,
  to_give: money,
})

export const TrendSeries = record({
  /** Oldest first, today last. */
  rows: z.array(Trend.extend({ date })),
  /** Sums, but the khatas of the last day. */
  totals: Trend,
  show_cost: noSecret(z.boolean(), 'it only says whether the others are filled'),
})
export type TrendSeries = z.output<typeof TrendSeries>

export const dashboardApi = {
  'GET /reports/trends': {
    query: z.object({ days: z.enum(['7', '30']).default('7').transform(Number) }),
    answer: TrendSeries,
  },
  'GET /reports/dashboard': { answer: DashboardFigures },
} as const
