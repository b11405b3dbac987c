import type { Day } from '../../../../contract/days.ts'
import type { Granularity } from '../../../../contract/reports/periods.ts'
import { formatWhole, isNegativeAfterRounding } from '../../../foundation/format/index.ts'

export { formatReportMoney, formatReportNumber } from '../../../foundation/format/index.ts'

type MaybeNumber = number | null | undefined

/** Formats an amount that is subtracted: − 1,235. A negative amount raises the result, so it gets a plus sign. */
export const formatDeduction = (value: MaybeNumber) =>
  value == null ? '—' : `${isNegativeAfterRounding(value) ? '+' : '−'} ${formatWhole(value)}`

/** Formats an amount that is added: + 1,235. A negative amount, such as a loss, gets a minus sign. */
export const formatAddition = (value: MaybeNumber) =>
  value == null ? '—' : `${isNegativeAfterRounding(value) ? '−' : '+'} ${formatWhole(value)}`

/** Returns a short label: 12-31 for a day, 2026-12 for a month. */
export const bucketLabel = (firstDay: Day, granularity: Granularity) =>
  granularity === 'month' ? firstDay.slice(0, 7) : firstDay.slice(5)

/**
 * Isolates a range such as "61+" or "≤15" in the label of a chart. Beside an Urdu word, its sign would otherwise move to the
 * other side.
 */
export const isolateLtr = (range: string) => `\u2066${range}\u2069`
