import type { Day } from '../../contract/days.ts'
import { type Paisa, sumOf } from '../../contract/money.ts'
import type { RepairStatus } from '../../contract/repairs/values.ts'
import { listAsJson, sql, type Transaction } from '../core/database/database.ts'
import { column, figure, figures, table } from '../core/documents/content.ts'
import { createPaper, type Paper, type Text, type Words } from '../core/documents/paper.ts'
import { exportReport } from '../core/documents/reports.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../core/http/requests.ts'
import { listInChunks } from '../core/pagination.ts'
import { within } from '../core/periods.ts'
import { jobsWithKhata, labCharges, labOfJob, ofJob, statusOn } from './job-sql.ts'
import { ownDevice, repairStatusWords } from './words.ts'

/** Exports the repairs that were taken in or closed in a period. Money counts on the day when a repair is closed. */
export const repairReport = defineRoutes((on) => {
  on.get('/repairs/report', { who: ownerOrManager, ofYears: true }, exportRepairs)
})

interface Row {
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
  counts: boolean
  /** What the customer is expected to pay: the bill or, until one is saved, the estimate. */
  expected: Paisa
  advance: Paisa
  bill: Paisa
  due: Paisa
  parts: Paisa
  lab: Paisa
}

const profitOf = (job: Row) => job.bill - job.parts - job.lab
const isEarning = (job: Row) => job.counts && job.party_id !== null
const summed = { total: 'sum' } as const
const amount = (en: string, ur: string, of: (job: Row) => Paisa) => column('money', en, ur, of, summed)

const whichJob = (paper: Paper) => [
  column('code', 'No.', 'نمبر', (job: Row) => job.no),
  column('day', 'Date in', 'آمد', (job: Row) => job.day),
  column('text', 'Customer', 'گاہک', (job: Row) => job.customer ?? ownDevice(paper)),
  column('text', 'Phone', 'موبائل', (job: Row) => job.device_desc),
  column('text', 'Repaired by', 'ٹیکنیشن', (job: Row) => job.repairer),
  column('text', 'Status', 'حالت', (job: Row) => repairStatusWords[job.status]),
]
const partsColumn = amount('Parts', 'پرزے', (job) => job.parts)
const labColumn = amount('Lab', 'لیب', (job) => job.lab)

async function exportRepairs(tx: Transaction, asker: Asker, query: RequestTo<'GET /repairs/report'>) {
  const paper = await createPaper(tx, asker, query)
  const isClosedThen = within(query, 'closed_on')
  const which = sql`
    select id from repair_job
    where shop_id = ${asker.shop} and (${within(query)} or ${isClosedThen}) order by day, no`
  const jobs = await listInChunks(tx, which, (ids) =>
    listAsJson<Row>(
      tx,
      sql`
    select repair_job.no, repair_job.day, closed_on, ${statusOn(asker.day)} as status, repair_job.party_id,
      party.name as customer, party.phone, device_desc,
      coalesce(${labOfJob}, (select name from app_user where id = technician_id)) as repairer,
      coalesce(${isClosedThen} and status <> 'cancelled', false) as counts,
      case when status = 'cancelled' then 0 else coalesce(nullif(total_paisa, 0), estimate_paisa) end as expected,
      case when status = 'cancelled' then 0 else advance_paisa end as advance,
      case when status = 'delivered' then total_paisa else 0 end as bill,
      coalesce(due_paisa, 0) as due, parts_cost_paisa as parts, ${labCharges} + outside_cost_paisa as lab
    from ${jobsWithKhata}
    where repair_job.shop_id = ${asker.shop} and repair_job.id = any(${ids}::uuid[])
    order by repair_job.day, repair_job.no`,
    ),
  )
  const parts = await tx.list<{ description: string; qty: number; billed: Paisa; cost: Paisa }>(sql`
    select description, sum(qty) as qty, coalesce(sum(cost_paisa), 0)::bigint as cost,
      coalesce(sum(qty * unit_price_paisa) filter (where party_id is not null), 0)::bigint as billed
    from repair_job join repair_part part on ${ofJob('part')}
    where repair_job.shop_id = ${asker.shop} and status = 'delivered' and ${isClosedThen}
    group by description order by qty desc, description`)

  const closed = jobs.filter(isEarning)
  const own = jobs.filter((job) => job.counts && !job.party_id)
  const others = jobs.filter((job) => !job.counts)
  // Cancelled repairs are listed with a line through them, and left out of the totals.
  const kept = jobs.filter((job) => job.status !== 'cancelled')
  const owing = closed.filter((job) => job.due > 0)
  const profit = sumOf(closed, profitOf)
  const inAll = (en: string, ur: string, of: (job: Row) => Paisa) =>
    figure('money', en, ur, sumOf(closed, of))
  return exportReport(paper, {
    file: 'repairs',
    title: { en: 'Shop repairs', ur: 'دکان کی مرمت' },
    secret: true,
    period: query,
    content: [
      figures([
        figure('count', 'Jobs', 'کام', kept.length),
        inAll('Bills', 'بل', (job) => job.bill),
        inAll('Parts', 'پرزے', (job) => job.parts),
        inAll('Lab charges', 'لیب کا خرچ', (job) => job.lab),
        inAll('Profit', 'منافع', profitOf),
        inAll('Udhaar', 'ادھار', (job) => job.due),
      ]),
      table(
        closed,
        [
          ...whichJob(paper),
          amount('Bill', 'بل', (job) => job.bill),
          // Leave out the part of an advance that the customer gets back.
          amount('Paid', 'ادا', (job) => job.bill - job.due),
          amount('Udhaar', 'ادھار', (job) => job.due),
          partsColumn,
          labColumn,
          amount('Profit', 'منافع', profitOf),
        ],
        { title: { en: 'Given back', ur: 'واپس دیے' } },
      ),
      others.length > 0 &&
        table(
          others,
          [
            ...whichJob(paper),
            amount('Bill or estimate', 'بل یا اندازہ', (job) => job.expected),
            amount('Advance', 'ایڈوانس', (job) => job.advance),
            labColumn,
          ],
          {
            title: { en: 'Not given back in these days', ur: 'ان دنوں میں واپس نہیں ہوئے' },
            look: (job) => job.status === 'cancelled' && 'gone',
          },
        ),
      own.length > 0 &&
        table(
          own,
          [
            ...whichJob(paper),
            partsColumn,
            labColumn,
            amount('Added to its cost', 'لاگت میں شامل', (job) => job.parts + job.lab),
          ],
          { title: { en: "The shop's own devices", ur: 'دکان کے اپنے موبائل' } },
        ),
      splitBy(kept, { en: 'By status', ur: 'حالت کے حساب سے' }, (job) => repairStatusWords[job.status]),
      splitBy(
        kept,
        { en: 'By technician or lab', ur: 'ٹیکنیشن یا لیب کے حساب سے' },
        (job) => job.repairer ?? inTheShop,
      ),
      owing.length > 0 &&
        table(
          groups(owing, (job) => job.party_id),
          [
            column('text', 'Customer', 'گاہک', ([job]) => job!.customer),
            column('call', 'Mobile', 'موبائل نمبر', ([job]) => job!.phone),
            column('text', 'Jobs', 'کام', (his) => his.map((job) => job.no).join(', ')),
            column('money', 'Udhaar', 'ادھار', (his) => sumOf(his, (job) => job.due), summed),
          ],
          { title: { en: 'Customers still owing', ur: 'جن گاہکوں پر باقی ہے' } },
        ),
      parts.length > 0 &&
        table(
          parts,
          [
            column('text', 'Part', 'پرزہ', (part) => part.description),
            column('count', 'Qty', 'تعداد', (part) => part.qty, summed),
            column('money', 'Billed', 'بل میں', (part) => part.billed, summed),
            column('money', 'Cost', 'لاگت', (part) => part.cost, summed),
          ],
          { title: { en: 'Parts used', ur: 'لگے ہوئے پرزے' } },
        ),
    ],
    result:
      profit < 0
        ? {
            en: `Repairs lost ${paper.money(-profit)}.`,
            ur: `مرمت میں ${paper.money(-profit)} کا نقصان ہوا۔`,
          }
        : {
            en: `Repairs earned ${paper.money(profit)}.`,
            ur: `مرمت سے ${paper.money(profit)} کا منافع ہوا۔`,
          },
  })
}

const inTheShop: Words = { en: 'In the shop', ur: 'دکان میں' }

function splitBy(jobs: Row[], title: Words, nameOf: (job: Row) => Text) {
  const earned = (of: (job: Row) => Paisa) => (some: Row[]) => sumOf(some.filter(isEarning), of)
  return (
    jobs.length > 0 &&
    table(
      groups(jobs, nameOf),
      [
        column('text', 'Name', 'نام', ([job]) => nameOf(job!)),
        column('count', 'Jobs', 'کام', (some) => some.length, summed),
        column(
          'money',
          'Bills',
          'بل',
          earned((job) => job.bill),
          summed,
        ),
        column('money', 'Profit', 'منافع', earned(profitOf), summed),
      ],
      { title },
    )
  )
}

function groups(jobs: Row[], keyOf: (job: Row) => unknown): Row[][] {
  const found = new Map<unknown, Row[]>()
  for (const job of jobs) found.get(keyOf(job))?.push(job) ?? found.set(keyOf(job), [job])
  return [...found.values()]
}
