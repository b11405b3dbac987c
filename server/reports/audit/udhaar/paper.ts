import type { AuditUdhaar, UdhaarMovement } from '../../../../contract/reports/audit-people.ts'
import { column, figure, figures, notes, section, table } from '../../../core/documents/content.ts'
import { type BilingualText, bilingualName } from '../../../core/documents/paper.ts'
import { type AuditSection, listTitle } from '../section.ts'
import { readUdhaar } from './udhaar.ts'

const movementWords: Record<UdhaarMovement, BilingualText> = {
  udhaar_given: { en: 'Udhaar given on sales', ur: 'بکری پر دیا ادھار' },
  received: { en: 'Received from people', ur: 'لوگوں سے وصول' },
  sale_returns: { en: 'Returns credited', ur: 'واپسی کریڈٹ' },
  udhaar_taken: { en: 'Udhaar taken on purchases', ur: 'خرید پر لیا ادھار' },
  paid: { en: 'Paid to people', ur: 'لوگوں کو ادا' },
  purchase_returns: { en: 'Returns to suppliers', ur: 'سپلائر کو واپسی' },
  lent: { en: 'Len-den given', ur: 'لین دین میں دی' },
  borrowed: { en: 'Len-den taken', ur: 'لین دین میں لی' },
  repairs: { en: 'Repair bills', ur: 'مرمت کے بل' },
  other: { en: 'Other / opening', ur: 'دیگر / ابتدائی' },
}
const purchaseMovements = ['udhaar_taken', 'paid', 'purchase_returns']

const bandWords: Record<string, BilingualText> = {
  no_bill: { en: 'No bill date', ur: 'بل کی تاریخ نہیں' },
  no_due_date: { en: 'No promise date', ur: 'وعدے کی تاریخ نہیں' },
  not_due: { en: 'Not yet due', ur: 'ابھی وقت نہیں آیا' },
}

const theyOweWords: BilingualText = { en: 'People owe us', ur: 'لینے ہیں' }
const weOweWords: BilingualText = { en: 'We owe people', ur: 'دینے ہیں' }

const explanation: BilingualText = {
  en: "A bill with several phones shows the bill's remaining amount on each phone. Len-den and installments are inside the khatas, not on top of them.",
  ur: 'کئی موبائلوں والے بل کی باقی رقم ہر موبائل کے سامنے لکھی ہے۔ لین دین اور قسطیں کھاتوں میں شامل ہیں، ان کے علاوہ نہیں۔',
}

export const udhaarSection: AuditSection = async (tx, asker, period, { paper, maxRows }) => {
  const udhaar = await readUdhaar(tx, asker, period)
  const { receivable, payable, lending, installments } = udhaar
  const { showsSecrets, tradeLines } = paper
  const hasPhones = tradeLines.devices || udhaar.phones.length > 0
  const sides = [
    { name: theyOweWords, ...receivable },
    ...(showsSecrets ? [{ name: weOweWords, ...payable }] : []),
  ]
  const shownMovements = (Object.keys(movementWords) as UdhaarMovement[]).filter(
    (name) => showsSecrets || !purchaseMovements.includes(name),
  )
  return section({ en: 'Udhaar', ur: 'ادھار' }, [
    table(
      sides,
      [
        column('text', 'Khatas', 'کھاتے', (side) => side.name),
        column('rupees', 'Start', 'شروع میں', (side) => side.opening),
        column('rupees', 'End', 'آخر میں', (side) => side.closing),
        period.as_of !== period.date_to &&
          column('rupees', 'On the chosen day', 'چنے ہوئے دن', (side) => side.as_of),
        column('count', 'People', 'لوگ', (side) => side.parties),
        column('rupees', 'Now', 'اب', (side) => side.current),
      ],
      { totals: [] },
    ),
    figures([
      figure('rupees', 'Overdue now', 'لیٹ (اب)', udhaar.receivable_overdue),
      figure('rupees', 'People owe us (len-den)', 'لوگوں نے دینے ہیں (لین دین)', lending.receivable),
      figure('rupees', 'We owe people (len-den)', 'ہم نے دینے ہیں (لین دین)', lending.payable, {
        secret: true,
      }),
    ]),
    table(
      shownMovements,
      [
        column('text', 'What moved', 'تفصیل', (name) => movementWords[name]),
        column('rupees', 'Amount', 'رقم', (name) => udhaar.movement[name]),
      ],
      { title: { en: 'In this period', ur: 'اس عرصے میں' } },
    ),
    bandsTable(
      { en: 'Age of the debt, now', ur: 'ادھار کی عمر (اب)' },
      udhaar.receivable_bands,
      udhaar.payable_bands,
    ),
    bandsTable(
      { en: 'Unpaid bills by days past the promised date, now', ur: 'باقی بل، وعدے کی تاریخ سے تاخیر (اب)' },
      udhaar.receivable_overdue_bands,
      udhaar.payable_overdue_bands,
    ),
    khatasTable({ en: 'People who owe us now', ur: 'جن پر ہمارا باقی ہے' }, udhaar.receivable_rows, maxRows),
    showsSecrets &&
      khatasTable({ en: 'People we owe now', ur: 'جنہیں ہم نے دینا ہے' }, udhaar.payable_rows, maxRows),
    hasPhones && phonesTable(udhaar.phones, maxRows),
    ...(installments.open ? installmentBlocks(installments, maxRows) : []),
    notes([explanation]),
  ])
}

type Bands = AuditUdhaar['receivable_bands']

const bandsTable = (title: BilingualText, toGetBands: Bands, toGiveBands: Bands) =>
  table(
    toGetBands.map((band, index) => ({ ...band, payable: toGiveBands[index]! })),
    [
      column('text', 'Days', 'دن', ({ band }) => bandWords[band] ?? { en: band, ur: `\u200e${band}\u200e` }),
      column('count', 'People who owe', 'مقروض لوگ', (row) => row.parties),
      column('rupees', theyOweWords.en, theyOweWords.ur, (row) => row.amount, { total: 'sum' }),
      column('count', 'People owed', 'قرض خواہ', (row) => row.payable.parties, { secret: true }),
      column('rupees', weOweWords.en, weOweWords.ur, (row) => row.payable.amount, {
        total: 'sum',
        secret: true,
      }),
    ],
    { title },
  )

const khatasTable = ({ en, ur }: BilingualText, rows: AuditUdhaar['receivable_rows'], maxRows: number) =>
  table(
    rows.slice(0, maxRows),
    [
      column('text', 'Name', 'نام', (row) => bilingualName(row.name, row.name_ur)),
      column('count', 'Age in days', 'عمر (دن)', (row) => row.age_days),
      column('day', 'Promised', 'وعدہ', (row) => row.due_date),
      column('count', 'Days overdue', 'دن لیٹ', (row) => row.overdue_days || null),
      column('day', 'Last paid', 'آخری ادائیگی', (row) => row.last_payment),
      column('rupees', 'Amount', 'رقم', (row) => row.amount, { total: 'sum' }),
    ],
    { title: listTitle(en, ur, maxRows, rows.length) },
  )

const phonesTable = (phones: AuditUdhaar['phones'], maxRows: number) =>
  table(
    phones.slice(0, maxRows),
    [
      column('text', 'Phone', 'موبائل', (row) => row.label),
      column('code', 'IMEI', 'IMEI', (row) => row.imei1),
      column('text', 'Party', 'پارٹی', (row) => row.party_name),
      column('code', 'Bill', 'بل', (row) => row.no),
      column('day', 'Date', 'تاریخ', (row) => row.date),
      column('rupees', 'They owe', 'ان پر باقی', (row) =>
        row.side === 'receivable' ? row.doc_remaining : null,
      ),
      column('rupees', 'We owe', 'ہم نے دینا', (row) => (row.side === 'payable' ? row.doc_remaining : null), {
        secret: true,
      }),
    ],
    {
      title: listTitle(
        'Phones on unpaid bills',
        'جن موبائلوں کے بل کے پیسے باقی ہیں',
        maxRows,
        phones.length,
      ),
      totals: [],
    },
  )

const installmentBlocks = (plans: AuditUdhaar['installments'], maxRows: number) => [
  figures([
    figure('count', 'Open plans', 'جاری پلان', plans.open),
    figure('rupees', 'Still to come', 'ابھی آنا ہے', plans.remaining),
    figure('count', 'Late plans', 'لیٹ پلان', plans.late_plans),
    figure('rupees', 'Late amount', 'لیٹ رقم', plans.late_amount),
  ]),
  table(
    plans.rows.slice(0, maxRows),
    [
      column('text', 'Name', 'نام', (plan) => plan.party_name),
      column('code', 'Bill', 'بل', (plan) => plan.invoice_no),
      column('text', 'Goods', 'سامان', (plan) => plan.item),
      column('day', 'Next due', 'اگلی قسط', (plan) => plan.next_due),
      column('count', 'Days overdue', 'دن لیٹ', (plan) => plan.days_late || null),
      column('rupees', 'Still to come', 'ابھی آنا ہے', (plan) => plan.remaining, { total: 'sum' }),
    ],
    { title: listTitle('Installments', 'قسطیں', maxRows, plans.open) },
  ),
]
