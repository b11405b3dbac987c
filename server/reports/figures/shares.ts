import type { Paisa } from '../../../contract/money.ts'

/** A part of a whole, in whole percent. Of nothing there is no share. */
export const sharePct = (part: number, whole: number) =>
  whole > 0 ? Math.round((part / whole) * 100) || 0 : null

/** What goods earn above their cost, in percent of it and with one decimal. */
export const marginPct = (margin: Paisa, cost: Paisa) =>
  cost > 0 ? Math.round((margin / cost) * 1000) / 10 || 0 : null
