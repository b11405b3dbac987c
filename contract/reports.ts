import type { Rupees } from './money.ts'

/** The figures of the home screen. Each subject adds its own; cash is null for those who may not see it. */
export interface DashboardFigures {
  /** All money accounts together. */
  cash_in_hand: Rupees | null
  /** What came in today less what went out: the drawers, and everything else. */
  today_cash: Rupees
  today_bank: Rupees
  /** What people owe the shop, and what the shop owes people: never netted against each other. */
  receivable: Rupees
  payable: Rupees
  /** People who are late in returning len-den. */
  lending_late: number
  /** Len-den that the shop must return within three days or should have returned. */
  lending_we_owe_due: number
}
