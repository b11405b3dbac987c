import type { Paisa } from '../../../contract/money.ts'

/** A part of a whole in percent, without decimals. `null`: the whole is 0. */
export const sharePct = (part: number, whole: number) =>
  whole > 0 ? Math.round((part / whole) * 100) || 0 : null

/** A profit in percent of the cost, with one decimal. `null`: the cost is 0. */
export const marginPct = (margin: Paisa, cost: Paisa) =>
  cost > 0 ? Math.round((margin / cost) * 1000) / 10 || 0 : null
