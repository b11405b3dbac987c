import { z } from 'zod'
import { money, record, secret } from '../answers.ts'

/** The figures of the home screen. Each subject adds its own; cash is null for those who may not see it. */
export const DashboardFigures = record({
  /** All money accounts together. */
  cash_in_hand: secret(money.nullable()),
  /** What came in today less what went out: the drawers, and everything else. */
  today_cash: money,
  today_bank: money,
  /** What people owe the shop, and what the shop owes people: never netted against each other. */
  receivable: money,
  payable: money,
  /** People who are late in returning len-den. */
  lending_late: z.number(),
  /** Len-den that the shop must return within three days or should have returned. */
  lending_we_owe_due: z.number(),
})
export type DashboardFigures = z.output<typeof DashboardFigures>

export const dashboardApi = {
  'GET /reports/dashboard': { answer: DashboardFigures },
} as const
