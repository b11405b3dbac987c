import { sumOf, toPaisa } from '../../contract/money.ts'
import type { TripOfLab } from '../../contract/repairs/labs.ts'
import type { Transaction } from '../core/database/database.ts'
import { column, table } from '../core/documents/content.ts'
import { type BilingualText, createPaper } from '../core/documents/paper.ts'
import { exportReport } from '../core/documents/reports.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { listLabs, listTrips } from './labs.ts'
import { ownDeviceWords } from './words.ts'

/** Exports the phones that were sent to labs in a period. The khata balance is today's. */
export const labsReport = defineRoutes((on) => {
  on.get('/repairs/labs/report', { who: shopStaff }, exportLabs)
})

const withTotal = { total: 'sum' } as const

async function exportLabs(tx: Transaction, asker: Asker, query: RequestTo<'GET /repairs/labs/report'>) {
  const paper = await createPaper(tx, asker, query)
  const labs = await listLabs(tx, asker, query)
  const [firstLab] = labs
  if (query.lab_id && !firstLab) throw new Refusal('not_found')
  const trips = (await listTrips(tx, asker, query)).reverse()
  const owedText = paper.formatPaisa(sumOf(labs, (lab) => Math.max(0, -toPaisa(lab.balance))))
  return exportReport(paper, {
    title: { en: 'Outside labs', ur: 'باہر کی لیبز' },
    period: query,
    ...(query.lab_id &&
      firstLab && { person: { name: firstLab.name, details: [firstLab.phone, firstLab.address] } }),
    content: [
      table(
        labs,
        [
          column('text', 'Lab', 'لیب', (lab) => lab.name),
          column('count', 'Sent', 'بھیجے', (lab) => lab.sent, withTotal),
          column('count', 'Fixed', 'ٹھیک ہوئے', (lab) => lab.fixed, withTotal),
          column('count', 'Not fixed', 'ٹھیک نہیں ہوئے', (lab) => lab.not_fixed, withTotal),
          column('count', 'Still there', 'ابھی لیب میں', (lab) => lab.at_lab, withTotal),
          column('rupees', 'Charges', 'کل پیسے', (lab) => lab.cost, withTotal),
          column('rupees', 'Paid on the spot', 'موقع پر دیے', (lab) => lab.paid_now, withTotal),
          column('rupees', 'Shop owes today', 'آج دینے ہیں', (lab) => 0 - lab.balance, withTotal),
        ],
        { title: { en: 'Labs', ur: 'لیبز' } },
      ),
      table(
        trips,
        [
          column('code', 'Job', 'نمبر', (trip) => trip.job_no),
          column('text', 'Phone', 'موبائل', (trip) => trip.device_desc),
          column('text', 'Customer', 'گاہک', (trip) => trip.customer_name ?? ownDeviceWords),
          column('text', 'Task', 'کام', (trip) => trip.problem),
          column('day', 'Sent', 'بھیجا', (trip) => trip.sent_on),
          column('day', 'Back', 'واپس', (trip) => trip.back_on),
          column('text', 'Result', 'نتیجہ', describeResult),
          column('rupees', 'Quote', 'طے شدہ', (trip) => trip.quoted_cost),
          column('rupees', 'Charge', 'خرچ', (trip) => trip.final_cost, withTotal),
        ],
        {
          title: { en: 'Phones sent', ur: 'بھیجے گئے موبائل' },
          rowStyle: (trip) => trip.status === 'cancelled' && 'gone',
          ...(!query.lab_id && { groupBy: (trip: TripOfLab) => trip.lab_name }),
        },
      ),
    ],
    result: { en: `The shop owes ${owedText} today.`, ur: `آج دکان نے ${owedText} دینے ہیں۔` },
  })
}

function describeResult({ status, outcome, late }: TripOfLab): BilingualText {
  if (status === 'cancelled') return { en: 'Cancelled', ur: 'منسوخ' }
  if (status === 'at_lab')
    return late ? { en: 'At lab, late', ur: 'لیب میں، دیر سے' } : { en: 'At lab', ur: 'لیب میں' }
  return outcome === 'fixed' ? { en: 'Fixed', ur: 'ٹھیک ہو گیا' } : { en: 'Not fixed', ur: 'ٹھیک نہیں ہوا' }
}
