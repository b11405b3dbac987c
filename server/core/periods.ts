import { addDays, type Day, daysBetween, shopOffsetMinutes } from '../../contract/days.ts'
import type { PeriodQuery } from '../../contract/reports/periods.ts'
import { rawSql, type Sql, sql } from './database/database.ts'
import { Refusal } from './http/refusal.ts'
import type { Asker } from './http/requests.ts'

/** A period of days, including the first and the last. */
export interface Period {
  date_from: Day
  date_to: Day
}

export const countDays = ({ date_from, date_to }: Period) => daysBetween(date_from, date_to) + 1

export const firstOfMonth = (day: Day): Day => `${day.slice(0, 8)}01`

/** Splits a period into parts of at most `maxDays` days, the latest first. */
export const splitPeriod = (period: Period, maxDays: number): Period[] =>
  Array.from({ length: Math.ceil(countDays(period) / maxDays) }, (_, index) => {
    const date_to = addDays(period.date_to, -index * maxDays)
    const length = Math.min(maxDays, countDays({ ...period, date_to }))
    return { date_from: addDays(date_to, 1 - length), date_to }
  })

/** Reads sums over a long period in parts, so that tills can work in between. After a fast part, the next one is longer. */
export async function readInChunks<Part>(
  period: Period,
  read: (part: Period) => Promise<Part>,
): Promise<Part[]> {
  const parts: Part[] = []
  let daysPerChunk = halfYearDays
  let { date_to } = period
  while (date_to >= period.date_from) {
    const date_from = addDays(date_to, 1 - Math.min(daysPerChunk, countDays({ ...period, date_to })))
    const start = performance.now()
    parts.push(await read({ date_from, date_to }))
    const duration = performance.now() - start
    if (duration < fastPartMs) daysPerChunk *= 2
    else if (duration > slowPartMs) daysPerChunk = halfYearDays
    date_to = addDays(date_from, -1)
  }
  return parts
}
const halfYearDays = 183
const fastPartMs = 25
const slowPartMs = 100

/** SQL for the shop's day of a timestamp in the database. `shopDay` does the same for a `Date`. */
export const shopDaySql = (moment: Sql) =>
  sql`(${moment} at time zone 'UTC' + ${rawSql(`interval '${shopOffsetMinutes} minutes'`)})::date`

/** Reads all rows of a list with one statement per month, the latest first. Tills can work in between. */
export async function listMonthByMonth<Row>(
  period: Period,
  list: (part: Period) => Promise<Row[]>,
): Promise<Row[]> {
  const rows: Row[] = []
  for (const part of splitPeriod(period, 31)) rows.push(...(await list(part)))
  return rows
}

/** SQL for a column within a period: `dayInPeriodSql(period, 'sale.day')`. The column name must never come from a request. */
export const dayInPeriodSql = (
  { date_from = '-infinity', date_to = 'infinity' }: { [Name in keyof Period]?: Day | undefined },
  column = 'day',
) => sql`${rawSql(column)} between ${date_from} and ${date_to}`

/** Reads the period of a query. Default: from the first of the month until today. */
export function readPeriod({ day: today }: Pick<Asker, 'day'>, query: PeriodQuery): Period {
  const date_to = query.date_to ?? today
  const period = { date_from: query.date_from ?? firstOfMonth(date_to), date_to }
  if (period.date_from > date_to) throw new Refusal('invalid_period')
  // Refuse more than a hundred years. After a typing error in the year, a chart could have ten thousand months.
  if (countDays(period) > 36_600) throw new Refusal('period_too_long')
  return period
}
