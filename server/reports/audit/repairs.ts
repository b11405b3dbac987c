/*
 * Reads what a shop's repairs did in a period and serves it twice: as the answer of a staff route
 * and as a section of the printed audit. One reader runs its queries one after another in the
 * caller's transaction and gathers them in one object, which the route returns and the section
 * turns into figures and tables. Two clocks run side by side: jobs taken in, closed or back from a
 * lab count by the days of the period, while open, ready and late jobs are as of now, whatever
 * period was asked for. Sums arrive in paisa or already in rupees, depending on the query.
 */
import type { Day } from '../../../contract/days.ts'
import { sumOf, toRupees } from '../../../contract/money.ts'
import type { AuditRepairs } from '../../../contract/reports/audit-repairs.ts'
import { listViaJson, sql, type Transaction } from '../../core/database/database.ts'
import { column, figure, figures, section, table } from '../../core/documents/content.ts'
import { type Asker, defineRoutes, shopStaff } from '../../core/http/requests.ts'
import { listLabs } from '../../repairs/labs.ts'
import {
  belongsToRepairSql,
  isRepairOverdueSql,
  isTripLateSql,
  labChargesSql,
  repairsWithKhata,
  tripsWithLab,
} from '../../repairs/repair-sql.ts'
import { faultFromCode, ownDeviceWords } from '../../repairs/words.ts'
import { readProfit } from '../figures/by-book.ts'
import { bucketSql, chooseGranularity, dayInPeriodSql, fillBuckets, type Period } from '../figures/periods.ts'
import { sumClosedRepairs } from '../figures/repairs.ts'
import { type AuditSection, forAuditPeriod, listTitle, withTotal } from './section.ts'

export const auditRepairs = defineRoutes((on) => {
  on.get('/shop-audit/repairs', { who: shopStaff }, forAuditPeriod(readAuditRepairs))
})

/**
 * Takes the names of the counts from the contract, so that a rename there shows up here as a type
 * error. The SQL text is outside that check: an alias in the query has to be changed by hand
 * together with it.
 */
type Counts = AuditRepairs['counts']

/**
 * Collects the figures for both the route and the printed section, so a change here reaches both.
 * The late lists come back uncut, because their lengths serve as counts; whoever prints them does
 * the cutting.
 */
async function readAuditRepairs(tx: Transaction, asker: Asker, period: Period): Promise<AuditRepairs> {
  const { shop, day } = asker
  // Shared by the series and the faults, so that both count the same jobs: those taken in during
  // the period and not voided. Its column names are unqualified, so it fits a query only where no
  // second table brings a column of the same name.
  const isTakenInSql = sql`shop_id = ${shop} and ${dayInPeriodSql(period)} and voided_at is null`
  // A job adds a row of 1 and 0 for the day it came and a row of 0 and 1 for the day it was given
  // back, and the outer query adds them up by bucket. With daily buckets, a phone taken in on
  // Monday and delivered on Wednesday counts as came on Monday and as given on Wednesday. It has
  // to be union all: a plain union would merge equal rows, and three phones of one day would count
  // as one. Jobs without a party are left out of given, but not out of came.
  const series = await tx.list<{ bucket: Day; came: number; given: number }>(sql`
    select bucket, sum(came) as came, sum(given) as given from (
      select ${bucketSql(period)} as bucket, 1 as came, 0 as given from repair_job where ${isTakenInSql}
      union all
      select ${bucketSql(period, 'closed_on')}, 0, 1 from repair_job
      where shop_id = ${shop} and ${dayInPeriodSql(period, 'closed_on')} and status = 'delivered' and party_id is not null
    ) job group by bucket`)
  // The number of bills and the income come from this one result, so the average below divides an
  // income by the bills that belong to it.
  const closedRepairs = await sumClosedRepairs(tx, shop, period)
  // The two lab sums are taken out of the row because they belong under money; what remains is
  // spread into the counts. The outer query looks at open jobs of whatever age, and
  // count(party_id) skips those without a customer. Only lab_stock follows the period, by the day
  // the trip came back. The coalesce turns the null that a sum gives over no rows into 0, and an
  // aggregate without group by returns its one row even for a shop with no open job. Both sums are
  // in rupees already and must not be converted again.
  const { lab_waiting, lab_stock, ...currentCounts } = await tx.one<
    Pick<Counts, 'open_now' | 'ready_now' | 'at_lab_now'> & Record<'lab_waiting' | 'lab_stock', number>
  >(sql`
    select count(*) as open_now, count(party_id) filter (where status in ('repaired', 'unclaimed')) as ready_now,
      (select count(*) from lab_trip where shop_id = ${shop} and status = 'at_lab') as at_lab_now,
      rupees(coalesce(sum(${labChargesSql}) filter (where party_id is not null), 0)) as lab_waiting, (
        select rupees(coalesce(sum(final_cost_paisa), 0)) from lab_trip trip join repair_job on ${belongsToRepairSql('trip')}
        where trip.shop_id = ${shop} and ${dayInPeriodSql(period, 'back_on')} and device_id is not null and voided_at is null
      ) as lab_stock
    from repair_job where shop_id = ${shop} and closed_on is null`)
  // Here days counts from the day the phone was sent, not from the day it was expected. Sent on
  // the 3rd, expected on the 7th and read on the 10th, it shows 7 days, though it is 3 days late.
  // The list has no limit because its length becomes a count.
  const late_at_lab = await listViaJson<AuditRepairs['late_at_lab'][number]>(
    tx,
    sql`
    select trip.id, job_id, device_desc, lab.name as lab_name, repair_job.no as job_no, expected_back, ${day}::date - sent_on as days
    from ${tripsWithLab} join repair_job on ${belongsToRepairSql('trip')}
    where trip.shop_id = ${shop} and trip.status = 'at_lab' and ${isTripLateSql(day)} order by expected_back, repair_job.no`,
  )
  // Unlike the days at a lab, days_late counts from the promise: promised on the 5th and read on
  // the 8th gives 3. The customer can be null, for which the printed table puts the words for an
  // own device.
  const late_jobs = await listViaJson<AuditRepairs['late_jobs'][number]>(
    tx,
    sql`
    select repair_job.id, device_desc, party.name as customer, no, ${day}::date - promised_at as days_late from ${repairsWithKhata}
    where repair_job.shop_id = ${shop} and closed_on is null and ${isRepairOverdueSql(day)} order by promised_at, no`,
  )
  // The unnest gives one row for each code of a job, so a phone with two faults counts under both,
  // and the counts can add up to more than the jobs taken in. A job without codes gives no row.
  // Ordering by code after the count keeps the ten the same between runs when counts are equal.
  const faults = await tx.list<{ code: string; count: number }>(sql`
    select code, count(*) as count from repair_job, unnest(fault_codes) code where ${isTakenInSql}
    group by code order by count desc, code limit 10`)
  const labs = await listLabs(tx, asker, period)
  // With no bills, avg_bill is 0 through the && and nothing is divided by zero. Otherwise the
  // division is rounded to a whole paisa first: 100000 paisa over 3 bills become 33333. A lab's
  // missing cost turns into null, so the key stays in the answer, and labs to which nothing was
  // sent in the period are dropped.
  return {
    counts: {
      ...currentCounts,
      came: sumOf(series, (row) => row.came),
      given: closedRepairs.bills,
      not_fixed: closedRepairs.not_fixed,
      late_now: late_jobs.length,
      late_at_lab: late_at_lab.length,
    },
    money: {
      income: toRupees(closedRepairs.income_paisa),
      parts: toRupees(closedRepairs.parts_paisa),
      lab_customer: toRupees(closedRepairs.labs_paisa),
      profit: toRupees((await readProfit(tx, shop, period)).repair_income_paisa),
      lab_stock,
      lab_waiting,
      avg_bill: closedRepairs.bills && toRupees(Math.round(closedRepairs.income_paisa / closedRepairs.bills)),
    },
    series: fillBuckets(period, series, { came: 0, given: 0 }),
    granularity: chooseGranularity(period),
    labs: labs
      .filter(({ sent }) => sent > 0)
      .map(({ party_id, name, sent, fixed, not_fixed, avg_days, at_lab, fix_rate, cost = null }) => ({
        party_id,
        name,
        sent,
        fixed,
        not_fixed,
        avg_days,
        at_lab,
        fix_rate,
        cost,
      })),
    late_at_lab,
    late_jobs,
    faults: faults.map(({ code, count }) => ({ ...faultFromCode(code), count })),
  }
}

/**
 * Only the two late lists are cut to maxRows; labs and faults are printed in full. The figures and
 * the titles use the uncut lengths, so with 14 late trips and a limit of 10 the count says 14 and
 * the title says 10 of 14.
 */
export const repairsSection: AuditSection = async (tx, asker, period, { maxRows }) => {
  const { counts, money, labs, late_at_lab, late_jobs, faults } = await readAuditRepairs(tx, asker, period)
  // Asks of a row no more than a device_desc, which lets two tables with different rows share it.
  const deviceColumn = column('text', 'Phone', 'موبائل', (row: { device_desc: string }) => row.device_desc)
  // An empty list gives false in place of a table, so no heading stands over nothing. The fix rate
  // has no total, because a sum of percentages would mean nothing.
  return section({ en: 'Repairs & labs', ur: 'ریپئر اور لیب' }, [
    figures([
      figure('rupees', 'Repair income', 'مرمت کی آمدنی', money.income, { strong: true }),
      figure('rupees', 'Average bill', 'اوسط بل', money.avg_bill),
      figure('count', 'Taken in', 'آئے', counts.came),
      figure('count', 'Given back repaired', 'ٹھیک کر کے واپس دیے', counts.given),
      figure('count', 'Could not fix', 'ٹھیک نہ ہوئے', counts.not_fixed),
      figure('count', 'Open now', 'ابھی جاری', counts.open_now),
      figure('count', 'Ready, not collected', 'تیار، لینے نہیں آئے', counts.ready_now),
      figure('count', 'Late now', 'ابھی لیٹ', counts.late_now),
      figure('count', 'At a lab now', 'ابھی لیب میں', counts.at_lab_now),
      figure('count', 'Late at a lab', 'لیب میں لیٹ', counts.late_at_lab),
    ]),
    figures(
      [
        figure('rupees', 'Parts cost', 'پرزوں کی لاگت', money.parts),
        figure(
          'rupees',
          'Lab charges on phones given back',
          'واپس دیے گئے موبائلوں پر لیب کے پیسے',
          money.lab_customer,
        ),
        figure('rupees', 'Repair profit', 'مرمت کا منافع', money.profit, { strong: true }),
        figure('rupees', 'Lab charges on own phones', 'اپنے موبائلوں پر لیب کے پیسے', money.lab_stock),
        figure(
          'rupees',
          'Lab charges on jobs not given back',
          'جو موبائل ابھی واپس نہیں دیے، ان پر لیب کے پیسے',
          money.lab_waiting,
        ),
      ],
      { secret: true },
    ),
    labs.length > 0 &&
      table(
        labs,
        [
          column('text', 'Lab', 'لیب', (row) => row.name),
          column('count', 'Sent', 'بھیجے', (row) => row.sent, withTotal),
          column('count', 'Fixed', 'ٹھیک', (row) => row.fixed, withTotal),
          column('count', 'Not fixed', 'ٹھیک نہیں', (row) => row.not_fixed, withTotal),
          column('count', 'At lab', 'لیب میں', (row) => row.at_lab, withTotal),
          column('percent', 'Fix rate', 'کامیابی', (row) => row.fix_rate),
          column('rupees', 'Charges', 'خرچہ', (row) => row.cost, { ...withTotal, secret: true }),
        ],
        {
          title: {
            en: 'Repair labs, by phones sent in these days',
            ur: 'ریپئر لیبز، ان دنوں بھیجے گئے موبائلوں کے حساب سے',
          },
        },
      ),
    late_at_lab.length > 0 &&
      table(
        late_at_lab.slice(0, maxRows),
        [
          column('code', 'No.', 'نمبر', (row) => row.job_no),
          deviceColumn,
          column('text', 'Lab', 'لیب', (row) => row.lab_name),
          column('day', 'Expected back', 'واپسی کی تاریخ', (row) => row.expected_back),
          column('count', 'Days at the lab', 'لیب میں دن', (row) => row.days),
        ],
        { title: listTitle('Late at a lab', 'لیب میں لیٹ', maxRows, late_at_lab.length) },
      ),
    late_jobs.length > 0 &&
      table(
        late_jobs.slice(0, maxRows),
        [
          column('code', 'No.', 'نمبر', (row) => row.no),
          deviceColumn,
          column('text', 'Customer', 'گاہک', (row) => row.customer ?? ownDeviceWords),
          column('count', 'Days late', 'دن لیٹ', (row) => row.days_late),
        ],
        { title: listTitle('Past the promised day', 'وعدے کا دن گزر گیا', maxRows, late_jobs.length) },
      ),
    faults.length > 0 &&
      table(
        faults,
        [
          column('text', 'Problem', 'خرابی', ({ en, ur }) => ({ en, ur })),
          column('count', 'Jobs', 'کام', (row) => row.count),
        ],
        { title: { en: 'Most common problems', ur: 'سب سے عام خرابیاں' } },
      ),
  ])
}
