import type { Day } from '../../../../contract/days.ts'
import type { Granularity } from '../../../../contract/reports/periods.ts'
import { formatWhole, isNegative } from '../../../foundation/format/index.ts'

export { formatReportMoney, formatReportNumber } from '../../../foundation/format/index.ts'

type Maybe = number | null | undefined

/** What is taken off: − 1,235. Taking off less than nothing adds, and says so. */
export const formatDeduction = (value: Maybe) =>
  value == null ? '—' : `${isNegative(value) ? '+' : '−'} ${formatWhole(value)}`

/** What is added: + 1,235. A loss never reads as income. */
export const formatAddition = (value: Maybe) =>
  value == null ? '—' : `${isNegative(value) ? '−' : '+'} ${formatWhole(value)}`

/** 31-12 of a day, 12-2026 of a month. */
export function bucketLabel(bucket: Day, granularity: Granularity) {
  const [year, month, day] = bucket.split('-')
  return granularity === 'month' ? `${month}-${year}` : `${day}-${month}`
}

/** "61+" or "≤15" for a chart's label, which is plain text: beside an Urdu word its signs would turn round. */
export const isolateLtr = (range: string) => `\u2066${range}\u2069`
