import { addDays, type Day, startOfDay } from '../../../contract/days.ts'
import { changePct } from '../../../contract/reports/change.ts'
import type { AuditQuery, Granularity } from '../../../contract/reports/periods.ts'
import { rawSql, type Sql, sql, type Transaction } from '../../core/database/database.ts'
import { type Asker, canManage } from '../../core/http/requests.ts'
import {
  countDays,
  dayInPeriodSql,
  firstOfMonth,
  type Period,
  readInChunks,
  readPeriod,
} from '../../core/periods.ts'

// These functions are defined in `core`, because other subjects use them, too.
export { changePct, countDays, dayInPeriodSql, type Period, readInChunks, readPeriod }

export const oneDay = (day: Day): Period => ({ date_from: day, date_to: day })
export const monthUpTo = (day: Day): Period => ({ date_from: firstOfMonth(day), date_to: day })
export const lastDays = (dayCount: number, lastDay: Day): Period => ({
  date_from: addDays(lastDay, 1 - dayCount),
  date_to: lastDay,
})
/** The day before the period. Its closing balance is the period's opening balance. */
export const dayBefore = (period: Period) => addDays(period.date_from, -1)

const startOfNextDay = (day: Day) => startOfDay(addDays(day, 1))

/** SQL for whether a column with a timestamp is in the period. For a column with a day, use `dayInPeriodSql`. */
export const timestampInPeriodSql = ({ date_from, date_to }: Period, column: string) =>
  sql`${rawSql(column)} >= ${startOfDay(date_from)} and ${rawSql(column)} < ${startOfNextDay(date_to)}`

/** The day on which a balance is calculated: never after today. Salesmen and technicians always get today's balance. */
export const allowedAsOfDay = (asker: Pick<Asker, 'day' | 'user'>, requestedDay: Day = asker.day) =>
  requestedDay < asker.day && canManage(asker) ? requestedDay : asker.day

export interface AuditPeriod extends Period {
  days: number
  /** The day on which balances are calculated. Default: the last day of the period. */
  as_of: Day
  /** The requested `as_of`. `undefined`: the request has none. */
  requested_as_of: Day | undefined
  /** The days immediately before the period, as many as the period has. */
  previous: Period
}

/** Reads the period of the audit. Salesmen and technicians always get today, because past days are hidden from them. */
export async function readAuditPeriod(
  tx: Transaction,
  asker: Pick<Asker, 'shop' | 'day' | 'user'>,
  query: AuditQuery,
): Promise<AuditPeriod> {
  const {
    preset = 'custom',
    as_of,
    ...requestedPeriod
  }: AuditQuery = canManage(asker) ? query : { preset: 'today' }
  const today = asker.day
  const period =
    preset === 'custom'
      ? readPeriod(asker, requestedPeriod)
      : preset === 'all_time'
        ? { date_from: (await findFirstDay(tx, asker.shop)) ?? today, date_to: today }
        : periodPresets[preset](today)
  const days = countDays(period)
  return {
    ...period,
    days,
    as_of: allowedAsOfDay(asker, as_of ?? period.date_to),
    requested_as_of: as_of && allowedAsOfDay(asker, as_of),
    previous: lastDays(days, dayBefore(period)),
  }
}

const periodPresets = {
  today: oneDay,
  yesterday: (today) => oneDay(addDays(today, -1)),
  this_week: (today) => ({ date_from: mondayOf(today), date_to: today }),
  last_week: (today) => lastDays(7, addDays(mondayOf(today), -1)),
  this_month: monthUpTo,
  last_month: (today) => monthUpTo(addDays(firstOfMonth(today), -1)),
  this_year: (today) => ({ date_from: `${today.slice(0, 4)}-01-01`, date_to: today }),
} satisfies Record<string, (today: Day) => Period>

/** Finds the first day with any record. Some repairs and units have no entry in the ledger, so search them, too. */
export async function findFirstDay(tx: Transaction, shop: string): Promise<Day | null> {
  const { first } = await tx.one<{ first: Day | null }>(sql`
    select least(
      (select min(day) from ledger_day where shop_id = ${shop}),
      (select min(day) from repair_job where shop_id = ${shop}),
      (select min(day) from device_event where shop_id = ${shop} and from_status <> to_status)
    ) as first`)
  return first
}

const mondayOf = (day: Day): Day => addDays(day, -((new Date(day).getUTCDay() + 6) % 7))

export const chooseGranularity = (period: Period): Granularity =>
  countDays(period) <= 31 ? 'day' : countDays(period) <= 180 ? 'week' : 'month'

/**
 * Lists the first day of each bucket. A bucket is one bar of a chart: a day, a week from Monday, or a month. The first bucket
 * never begins before the period.
 */
export function listBuckets(period: Period): Day[] {
  const startsBucket = {
    day: () => true,
    week: (day: Day) => day === mondayOf(day),
    month: (day: Day) => day.endsWith('-01'),
  }[chooseGranularity(period)]
  const days = Array.from({ length: countDays(period) }, (_, index) => addDays(period.date_from, index))
  return days.filter((day, index) => index === 0 || startsBucket(day))
}

/** SQL for the bucket to which a day belongs: `select ${bucketSql(period, 'sale.day')} as bucket, … group by 1`. */
export const bucketSql = (period: Period, column = 'day'): Sql =>
  chooseGranularity(period) === 'day'
    ? rawSql(column)
    : sql`greatest(date_trunc(${chooseGranularity(period)}, ${rawSql(column)}::timestamp)::date, ${period.date_from}::date)`

/** Returns one row for each bucket, the oldest first. Buckets without a row get the values of `emptyRow`. */
export function fillBuckets<Row extends { bucket: Day }>(
  period: Period,
  rows: Row[],
  emptyRow: NoInfer<Omit<Row, 'bucket'>>,
): Row[] {
  const rowByBucket = new Map(rows.map((row) => [row.bucket, row]))
  return listBuckets(period).map((bucket) => rowByBucket.get(bucket) ?? ({ bucket, ...emptyRow } as Row))
}

/** Calculates a figure for each named day: `{ opening: day, closing: day }` becomes `{ opening: figure, closing: figure }`. */
export const mapDays = <Name extends string, Figure>(
  days: Record<Name, Day>,
  toFigure: (day: Day) => Figure,
) =>
  Object.fromEntries(Object.entries<Day>(days).map(([name, day]) => [name, toFigure(day)])) as Record<
    Name,
    Figure
  >

/** The four days for which the audit shows balances. */
export const balanceDays = (period: AuditPeriod, today: Day) => ({
  opening: dayBefore(period),
  closing: period.date_to,
  as_of: period.as_of,
  current: today,
})
export type BalanceDayName = keyof ReturnType<typeof balanceDays>
