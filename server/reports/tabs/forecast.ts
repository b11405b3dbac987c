/*
 * Predicts a week of sales per weekday and estimates how long the stock of each model lasts.
 * readForecast does the work for both routes: it counts the trading days, loads 28 days of bill
 * totals, averages matching weekdays and passes the trading days on to listModels. The export
 * turns the same result into blocks, so the screen and the document use one calculation. The
 * trading days limit both estimates, which keeps a new shop's averages from being diluted by days
 * before its first sale.
 */
import { addDays, daysBetween } from '../../../contract/days.ts'
import { type Paisa, sumOf, toRupees } from '../../../contract/money.ts'
import type { Forecast } from '../../../contract/reports/tabs.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { type Block, column, figure, figures, notes, table } from '../../core/documents/content.ts'
import { createPaper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { type Asker, defineRoutes, ownerOrManager } from '../../core/http/requests.ts'
import { isOnShelfSql } from '../../stock/unit-sql.ts'
import { isUnreturnedLineSql } from '../../trade/bill-sql.ts'
import { listBillTotals } from '../figures/by-bill.ts'
import { dayInPeriodSql, lastDays } from '../figures/periods.ts'
import { modelNameSql, modelOrLabelSql } from './top-sellers.ts'

/** Estimates the sales of the next seven days from the last four weeks, and shows which models will run out. */
export const forecast = defineRoutes((on) => {
  on.get('/reports/forecast', { who: ownerOrManager }, readForecast)
  on.get('/exports/forecast', { who: ownerOrManager }, async (tx, asker, query) =>
    exportReport(await createPaper(tx, asker, query), {
      title: { en: 'Estimate', ur: 'اندازہ' },
      period: { as_of: asker.day },
      content: await forecastBlocks(tx, asker),
    }),
  )
})

async function readForecast(tx: Transaction, asker: Asker): Promise<Forecast> {
  const tradingDays = await countTradingDays(tx, asker)
  // The slices below count entries, not dates. They need one entry per day, oldest first,
  // including days without sales.
  const recentDays = await listBillTotals(tx, 'sale', asker.shop, lastDays(28, asker.day))
  const sumSales = (days: typeof recentDays): Paisa => sumOf(days, (day) => day.total_paisa)
  // Starts tomorrow, as index 0 gives one day after today. A past day matches if its distance is a
  // multiple of 7. With only three trading days, tomorrow has no matching weekday, so the sum is 0
  // and the fallback divisor 1 prevents 0 / 0. A sum of 10001 rupees over four matching days gives
  // 2500.25, rounded to 2500.
  const nextDays = Array.from({ length: 7 }, (_, index) => {
    const date = addDays(asker.day, index + 1)
    const sameWeekdays = recentDays
      .slice(-tradingDays)
      .filter(({ bucket }) => daysBetween(bucket, date) % 7 === 0)
    // Round to whole rupees, so that the days add up to the total on the screen.
    return { date, expected: Math.round(toRupees(sumSales(sameWeekdays)) / (sameWeekdays.length || 1)) }
  })
  // The total adds the rounded days, not the raw averages. The models get at most 30 days, because
  // their sales are counted over 30 days; a shop that is 10 days old divides by 10 instead.
  return {
    next_7_total: sumOf(nextDays, (day) => day.expected),
    last_7_days: toRupees(sumSales(recentDays.slice(-7))),
    previous_7_days: toRupees(sumSales(recentDays.slice(-14, -7))),
    next_7_days: nextDays,
    models: await listModels(tx, asker, Math.min(30, tradingDays)),
  }
}

/** Counts the days since the shop's first sale. The averages of a new shop don't include the weeks before it opened. */
async function countTradingDays(tx: Transaction, { shop, day }: Asker) {
  // Both ends count: a first sale on the 1st gives 10 days on the 10th. Without any sale, coalesce
  // makes the result 1. It must not become 0, because slice(-0) in readForecast would return the
  // whole list. Voided sales don't start the count.
  const { days } = await tx.one<{ days: number }>(sql`
    select ${day}::date - coalesce(min(day), ${day}::date) + 1 as days from sale where shop_id = ${shop} and voided_at is null`)
  return days
}

/** Models that run out soonest come first. Models that don't sell come last. */
const listModels = (tx: Transaction, { shop, day }: Asker, tradingDays: number) =>
  tx.list<Forecast['models'][number]>(sql`
    with counted as (
      select model_id, count(*) filter (where is_sold) as sold_30_days, count(*) filter (where not is_sold) as in_stock from (
        select model_id, true as is_sold from (
          select ${modelOrLabelSql} from sale_line line
          where shop_id = ${shop} and ${dayInPeriodSql(lastDays(30, day))} and ${isUnreturnedLineSql} and device_id is not null
        ) sold
        union all
        select model_id, false from device where shop_id = ${shop} and ${isOnShelfSql}
      ) unit group by model_id
    ),
    lasting as (select *, ceil(in_stock * ${tradingDays}::numeric / nullif(sold_30_days, 0))::int as days_left from counted)
    select *, ${modelNameSql} as name, case when days_left is null then 'slow' when days_left <= 7 then 'buy_more' else 'ok' end as advice
    from lasting order by days_left, sold_30_days desc, in_stock desc, name`)

/**
 * The keys are the advice values that listModels assigns. With 4 units in stock and 6 sold in 30
 * days, the stock lasts 4 * 30 / 6 = 20 days, which is ok. In a shop 10 days old the same numbers
 * give 6.67, rounded up to 7, which is buy_more. Without sales, nullif makes days_left null, which
 * means slow and sorts last.
 */
const adviceWords = {
  buy_more: { en: 'Buy more', ur: 'اور منگوائیں' },
  slow: { en: 'Not selling', ur: 'نہیں بک رہا' },
  ok: { en: 'OK', ur: 'ٹھیک' },
}

function describeWeekday(day: string) {
  // A date-only string is parsed as midnight UTC. Formatting in UTC keeps the weekday right on a
  // server whose time zone is behind UTC.
  const formatWeekday = (locale: string) =>
    new Date(day).toLocaleDateString(locale, { weekday: 'long', timeZone: 'UTC' })
  return { en: formatWeekday('en-GB'), ur: formatWeekday('ur-PK') }
}

/**
 * The last table is spread from an array of one or none, so leaving it out adds no empty block.
 */
async function forecastBlocks(tx: Transaction, asker: Asker): Promise<Block[]> {
  const estimate = await readForecast(tx, asker)
  return [
    figures([
      figure('rupees', 'Next 7 days (estimate)', 'اگلے 7 دن (اندازہ)', estimate.next_7_total, {
        strong: true,
      }),
      figure('rupees', 'Last 7 days', 'پچھلے 7 دن', estimate.last_7_days),
      figure('rupees', '7 days before', 'اس سے پہلے کے 7 دن', estimate.previous_7_days),
    ]),
    table(
      estimate.next_7_days,
      [
        column('day', 'Date', 'تاریخ', (day) => day.date),
        column('text', 'Day', 'دن', (day) => describeWeekday(day.date)),
        column('rupees', 'Expected sales', 'متوقع فروخت', (day) => day.expected, { total: 'sum' }),
      ],
      { title: { en: 'Next 7 days', ur: 'اگلے 7 دن' } },
    ),
    notes([
      {
        en: 'Worked out from your last 4 weeks of sales. It is a guess, not a promise.',
        ur: 'پچھلے 4 ہفتوں کی فروخت سے نکالا گیا۔ یہ اندازہ ہے، وعدہ نہیں۔',
      },
    ]),
    // Leave the table out if there are no models: the shop sells only accessories.
    ...(estimate.models.length
      ? [
          table(
            estimate.models,
            [
              column('text', 'Model', 'ماڈل', (model) => model.name),
              column('count', 'Sold in 30 days', 'بکے 30 دن میں', (model) => model.sold_30_days, {
                total: 'sum',
              }),
              column('count', 'In stock', 'اسٹاک میں', (model) => model.in_stock, { total: 'sum' }),
              column('count', 'Days left', 'دن باقی', (model) => model.days_left),
              column('text', 'Advice', 'مشورہ', (model) => adviceWords[model.advice]),
            ],
            { title: { en: 'Which phone will run out', ur: 'کون سا فون ختم ہونے والا ہے' } },
          ),
        ]
      : []),
  ]
}
