import type { Day } from '../../contract/days.ts'
import { type Paisa, sumOf } from '../../contract/money.ts'
import type { RepairStatus } from '../../contract/repairs/values.ts'
import { listViaJson, sql, type Transaction } from '../core/database/database.ts'
import { column, figure, figures, table } from '../core/documents/content.ts'
import { type BilingualText, createPaper, type Text } from '../core/documents/paper.ts'
import { exportReport } from '../core/documents/reports.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../core/http/requests.ts'
import { listInChunks } from '../core/pagination.ts'
import { dayInPeriodSql } from '../core/periods.ts'
import {
  belongsToRepairSql,
  labChargesSql,
  repairingLabNameSql,
  repairStatusSql,
  repairsWithKhata,
} from './repair-sql.ts'
import { ownDeviceWords, repairStatusWords } from './words.ts'

/** Exports the repairs that were taken in or closed in a period. The amounts of a repair belong to the day when it was closed. */
export const repairReport = defineRoutes((on) => {
  on.get('/repairs/report', { who: ownerOrManager, toleratesChanges: true }, exportRepairs)
})

interface RepairReportRow {
  no: string
  day: Day
  closed_on: Day | null
  status: RepairStatus
  party_id: string | null
  customer: string | null
  phone: string | null
  device_desc: string
  repairer: string | null
  /** Whether the repair is included in the sums: it was closed in this period, and not cancelled. */
  is_counted: boolean
  /** What the customer is expected to pay: the bill or, until one is saved, the estimate. */
  expected: Paisa
  advance: Paisa
  bill: Paisa
  due: Paisa
  parts: Paisa
  lab: Paisa
}

const profitOf = (row: RepairReportRow) => row.bill - row.parts - row.lab
const isBilled = (row: RepairReportRow) => row.is_counted && row.party_id !== null
const withTotal = { total: 'sum' } as const
const moneyColumn = (en: string, ur: string, amountOf: (row: RepairReportRow) => Paisa) =>
  column('money', en, ur, amountOf, withTotal)

const repairColumns = [
  column('code', 'No.', 'نمبر', (row: RepairReportRow) => row.no),
  column('day', 'Date in', 'آمد', (row: RepairReportRow) => row.day),
  column('text', 'Customer', 'گاہک', (row: RepairReportRow) => row.customer ?? ownDeviceWords),
  column('text', 'Phone', 'موبائل', (row: RepairReportRow) => row.device_desc),
  column('text', 'Repaired by', 'ٹیکنیشن', (row: RepairReportRow) => row.repairer),
  column('text', 'Status', 'حالت', (row: RepairReportRow) => repairStatusWords[row.status]),
]
const partsColumn = moneyColumn('Parts', 'پرزے', (row) => row.parts)
const labColumn = moneyColumn('Lab', 'لیب', (row) => row.lab)

async function exportRepairs(tx: Transaction, asker: Asker, query: RequestTo<'GET /repairs/report'>) {
  const paper = await createPaper(tx, asker, query)
  const closedInPeriodSql = dayInPeriodSql(query, 'closed_on')
  const idsSql = sql`
    select id from repair_job
    where shop_id = ${asker.shop} and (${dayInPeriodSql(query)} or ${closedInPeriodSql}) order by day, no`
  const rows = await listInChunks(tx, idsSql, (ids) =>
    listViaJson<RepairReportRow>(
      tx,
      sql`
    select repair_job.no, repair_job.day, closed_on, ${repairStatusSql(asker.day)} as status, repair_job.party_id,
      party.name as customer, party.phone, device_desc,
      coalesce(${repairingLabNameSql}, (select name from app_user where id = technician_id)) as repairer,
      coalesce(${closedInPeriodSql} and status <> 'cancelled', false) as is_counted,
      case when status = 'cancelled' then 0 else coalesce(nullif(total_paisa, 0), estimate_paisa) end as expected,
      case when status = 'cancelled' then 0 else advance_paisa end as advance,
      case when status = 'delivered' then total_paisa else 0 end as bill,
      coalesce(due_paisa, 0) as due, parts_cost_paisa as parts, ${labChargesSql} + outside_cost_paisa as lab
    from ${repairsWithKhata}
    where repair_job.shop_id = ${asker.shop} and repair_job.id = any(${ids}::uuid[])
    order by repair_job.day, repair_job.no`,
    ),
  )
  const usedParts = await tx.list<{ description: string; qty: number; billed: Paisa; cost: Paisa }>(sql`
    select description, sum(qty) as qty, coalesce(sum(cost_paisa), 0)::bigint as cost,
      coalesce(sum(qty * unit_price_paisa) filter (where party_id is not null), 0)::bigint as billed
    from repair_job join repair_part part on ${belongsToRepairSql('part')}
    where repair_job.shop_id = ${asker.shop} and status = 'delivered' and ${closedInPeriodSql}
    group by description order by qty desc, description`)

  const billedRepairs = rows.filter(isBilled)
  const ownRepairs = rows.filter((row) => row.is_counted && !row.party_id)
  const repairsNotClosedInPeriod = rows.filter((row) => !row.is_counted)
  // Cancelled repairs are listed with a line through them, and left out of the totals.
  const liveRepairs = rows.filter((row) => row.status !== 'cancelled')
  const unpaidRepairs = billedRepairs.filter((row) => row.due > 0)
  const profit = sumOf(billedRepairs, profitOf)
  const totalFigure = (en: string, ur: string, amountOf: (row: RepairReportRow) => Paisa) =>
    figure('money', en, ur, sumOf(billedRepairs, amountOf))
  return exportReport(paper, {
    title: { en: 'Shop repairs', ur: 'دکان کی مرمت' },
    secret: true,
    period: query,
    content: [
      figures([
        figure('count', 'Jobs', 'کام', liveRepairs.length),
        totalFigure('Bills', 'بل', (row) => row.bill),
        totalFigure('Parts', 'پرزے', (row) => row.parts),
        totalFigure('Lab charges', 'لیب کا خرچ', (row) => row.lab),
        totalFigure('Profit', 'منافع', profitOf),
        totalFigure('Udhaar', 'ادھار', (row) => row.due),
      ]),
      table(
        billedRepairs,
        [
          ...repairColumns,
          moneyColumn('Bill', 'بل', (row) => row.bill),
          // Leave out the part of an advance that the customer gets back.
          moneyColumn('Paid', 'ادا', (row) => row.bill - row.due),
          moneyColumn('Udhaar', 'ادھار', (row) => row.due),
          partsColumn,
          labColumn,
          moneyColumn('Profit', 'منافع', profitOf),
        ],
        { title: { en: 'Given back', ur: 'واپس دیے' } },
      ),
      repairsNotClosedInPeriod.length > 0 &&
        table(
          repairsNotClosedInPeriod,
          [
            ...repairColumns,
            moneyColumn('Bill or estimate', 'بل یا اندازہ', (row) => row.expected),
            moneyColumn('Advance', 'ایڈوانس', (row) => row.advance),
            labColumn,
          ],
          {
            title: { en: 'Not given back in these days', ur: 'ان دنوں میں واپس نہیں ہوئے' },
            rowStyle: (row) => row.status === 'cancelled' && 'gone',
          },
        ),
      ownRepairs.length > 0 &&
        table(
          ownRepairs,
          [
            ...repairColumns,
            partsColumn,
            labColumn,
            moneyColumn('Added to its cost', 'لاگت میں شامل', (row) => row.parts + row.lab),
          ],
          { title: { en: "The shop's own devices", ur: 'دکان کے اپنے موبائل' } },
        ),
      breakdownTable(
        liveRepairs,
        { en: 'By status', ur: 'حالت کے حساب سے' },
        (row) => repairStatusWords[row.status],
      ),
      breakdownTable(
        liveRepairs,
        { en: 'By technician or lab', ur: 'ٹیکنیشن یا لیب کے حساب سے' },
        (row) => row.repairer ?? inShopWords,
      ),
      unpaidRepairs.length > 0 &&
        table(
          groupBy(unpaidRepairs, (row) => row.party_id),
          [
            column('text', 'Customer', 'گاہک', ([row]) => row!.customer),
            column('code', 'Mobile', 'موبائل نمبر', ([row]) => row!.phone),
            column('text', 'Jobs', 'کام', (rows) => rows.map((row) => row.no).join(', ')),
            column('money', 'Udhaar', 'ادھار', (rows) => sumOf(rows, (row) => row.due), withTotal),
          ],
          { title: { en: 'Customers still owing', ur: 'جن گاہکوں پر باقی ہے' } },
        ),
      usedParts.length > 0 &&
        table(
          usedParts,
          [
            column('text', 'Part', 'پرزہ', (part) => part.description),
            column('count', 'Qty', 'تعداد', (part) => part.qty, withTotal),
            column('money', 'Billed', 'بل میں', (part) => part.billed, withTotal),
            column('money', 'Cost', 'لاگت', (part) => part.cost, withTotal),
          ],
          { title: { en: 'Parts used', ur: 'لگے ہوئے پرزے' } },
        ),
    ],
    result:
      profit < 0
        ? {
            en: `Repairs lost ${paper.formatPaisa(-profit)}.`,
            ur: `مرمت میں ${paper.formatPaisa(-profit)} کا نقصان ہوا۔`,
          }
        : {
            en: `Repairs earned ${paper.formatPaisa(profit)}.`,
            ur: `مرمت سے ${paper.formatPaisa(profit)} کا منافع ہوا۔`,
          },
  })
}

const inShopWords: BilingualText = { en: 'In the shop', ur: 'دکان میں' }

function breakdownTable(
  rows: RepairReportRow[],
  title: BilingualText,
  nameOf: (row: RepairReportRow) => Text,
) {
  const sumBilledRepairs = (amountOf: (row: RepairReportRow) => Paisa) => (rows: RepairReportRow[]) =>
    sumOf(rows.filter(isBilled), amountOf)
  return (
    rows.length > 0 &&
    table(
      groupBy(rows, nameOf),
      [
        column('text', 'Name', 'نام', ([row]) => nameOf(row!)),
        column('count', 'Jobs', 'کام', (rows) => rows.length, withTotal),
        column(
          'money',
          'Bills',
          'بل',
          sumBilledRepairs((row) => row.bill),
          withTotal,
        ),
        column('money', 'Profit', 'منافع', sumBilledRepairs(profitOf), withTotal),
      ],
      { title },
    )
  )
}

function groupBy(rows: RepairReportRow[], keyOf: (row: RepairReportRow) => unknown): RepairReportRow[][] {
  const rowsByKey = new Map<unknown, RepairReportRow[]>()
  for (const row of rows) rowsByKey.get(keyOf(row))?.push(row) ?? rowsByKey.set(keyOf(row), [row])
  return [...rowsByKey.values()]
}
