import { addDays, type Day, daysBetween, shopOffsetMinutes } from '../../contract/days.ts'
import type { PeriodQuery } from '../../contract/reports/periods.ts'
import { rawSql, type Sql, sql } from './database/database.ts'
import { Refusal } from './http/refusal.ts'
import type { Asker } from './http/requests.ts'

/** Days of the shop, the first and the last included. */
export interface Period {
  date_from: Day
  date_to: Day
}

export const countDays = ({ date_from, date_to }: Period) => daysBetween(date_from, date_to) + 1

export const firstOfMonth = (day: Day): Day => `${day.slice(0, 8)}01`

/** The period cut into stretches of so many days, the latest first. */
export const splitPeriod = (period: Period, days: number): Period[] =>
  Array.from({ length: Math.ceil(countDays(period) / days) }, (_, index) => {
    const date_to = addDays(period.date_to, -index * days)
    const length = Math.min(days, countDays({ ...period, date_to }))
    return { date_from: addDays(date_to, 1 - length), date_to }
  })

/**
 * What adds up over the days, read a stretch at a time, the latest first. The embedded database lets the tills in between two
 * statements, never within one, and so no statement goes through all the years. But each costs something by itself: it begins
 * with half a year, and while one is read at once, the next is twice as long.
 */
export async function readInChunks<Part>(
  period: Period,
  read: (stretch: Period) => Promise<Part>,
): Promise<Part[]> {
  const parts: Part[] = []
  let days = halfYear
  let { date_to } = period
  while (date_to >= period.date_from) {
    const date_from = addDays(date_to, 1 - Math.min(days, countDays({ ...period, date_to })))
    const start = performance.now()
    parts.push(await read({ date_from, date_to }))
    const took = performance.now() - start
    if (took < 25) days *= 2
    else if (took > 100) days = halfYear
    date_to = addDays(date_from, -1)
  }
  return parts
}
const halfYear = 183

/** The shop's day of a moment in the database, as `shopDay` tells it of a `Date`. */
export const shopDaySql = (moment: Sql) =>
  sql`(${moment} at time zone 'UTC' + ${rawSql(`interval '${shopOffsetMinutes} minutes'`)})::date`

/** All rows of a list in the order of its days, the latest first: a statement for each month, with the tills in between. */
export async function listMonthByMonth<Row>(
  period: Period,
  list: (stretch: Period) => Promise<Row[]>,
): Promise<Row[]> {
  const rows: Row[] = []
  for (const stretch of splitPeriod(period, 31)) rows.push(...(await list(stretch)))
  return rows
}

/**
 * `within(period, 'sale.day')`, also of asked days with an open end. The column is the caller's own text, never a request's.
 */
export const within = (
  { date_from = '-infinity', date_to = 'infinity' }: { [Name in keyof Period]?: Day | undefined },
  column = 'day',
) => sql`${rawSql(column)} between ${date_from} and ${date_to}`

/** Without a last day up to today, without a first one from the 1st of the last day's month. */
export function readPeriod({ day: today }: Pick<Asker, 'day'>, query: PeriodQuery): Period {
  const date_to = query.date_to ?? today
  const period = { date_from: query.date_from ?? firstOfMonth(date_to), date_to }
  if (period.date_from > date_to) throw new Refusal('invalid_period')
  // A slip in the year would ask for a chart of ten thousand months.
  if (countDays(period) > 36_600) throw new Refusal('period_too_long')
  return period
}
