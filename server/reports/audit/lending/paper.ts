import type { AuditLending } from '../../../../contract/reports/audit-lending.ts'
import { paymentMethodWords } from '../../../books/entry-words.ts'
import { column, figure, figures, notes, section, table } from '../../../core/documents/content.ts'
import { formatDay } from '../../../core/documents/format.ts'
import { type AuditSection, listTitle, withTotal } from '../section.ts'
import { readAuditLending } from './lending.ts'
import { sumOpenLendingOn } from './open-lending.ts'

type Row<List extends 'by_method' | 'due' | 'people' | 'entries'> = AuditLending[List][number]

const lentAndBorrowedColumns = [
  column('rupees', 'Given', 'دے دیے', (row: { lent: number }) => row.lent, withTotal),
  column('rupees', 'Taken', 'لے لیے', (row: { borrowed: number }) => row.borrowed, withTotal),
]
const nameColumn = column('text', 'Name', 'نام', (row: { name: string }) => row.name)

export const lendingSection: AuditSection = async (tx, asker, period, { maxRows }) => {
  const { totals, by_method, due, people, entries, ...openNow } = await readAuditLending(
    tx,
    asker,
    period,
    maxRows,
  )
  const openOnDay = period.as_of < asker.day && (await sumOpenLendingOn(tx, asker.shop, period.as_of))
  const dayText = formatDay(period.as_of)
  const entryCount = totals.lent_count + totals.borrowed_count
  return section({ en: 'Len-den', ur: 'لین دین' }, [
    figures([
      figure('rupees', 'People owe us now', 'اب لینے ہیں', openNow.owed_to_shop.amount, { strong: true }),
      figure('rupees', 'We owe people now', 'اب دینے ہیں', openNow.shop_owes.amount, { strong: true }),
      openOnDay &&
        figure(
          'rupees',
          `People owed us on ${dayText}`,
          `${dayText} کو لینے تھے`,
          openOnDay.owed_to_shop.amount,
        ),
      openOnDay &&
        figure(
          'rupees',
          `We owed people on ${dayText}`,
          `${dayText} کو دینے تھے`,
          openOnDay.shop_owes.amount,
        ),
      figure('rupees', 'Given in the period', 'اس عرصے میں دی', totals.lent),
      figure('rupees', 'Taken in the period', 'اس عرصے میں لی', totals.borrowed),
      figure('rupees', 'Adjusted against bills, all time', 'اب تک بلوں میں ایڈجسٹ', totals.adjusted_on_bills),
      figure('count', 'Cancelled entries', 'منسوخ اندراج', totals.voided),
    ]),
    by_method.length > 0 &&
      table(
        by_method,
        [
          column('text', 'Way', 'طریقہ', (row: Row<'by_method'>) => paymentMethodWords[row.method]),
          ...lentAndBorrowedColumns,
        ],
        { title: { en: 'How it moved', ur: 'رقم کیسے دی / لی' } },
      ),
    due.length > 0 &&
      table(
        due.slice(0, maxRows),
        [
          nameColumn,
          column('day', 'Return date', 'واپسی کی تاریخ', (row: Row<'due'>) => row.due_date),
          column('count', 'Days late', 'دن کی دیر', (row: Row<'due'>) => row.days_late || null),
          column(
            'rupees',
            'To get',
            'لینے ہیں',
            (row: Row<'due'>) => (row.side === 'they_owe' ? row.amount : null),
            withTotal,
          ),
          column(
            'rupees',
            'To give',
            'دینے ہیں',
            (row: Row<'due'>) => (row.side === 'we_owe' ? row.amount : null),
            withTotal,
          ),
        ],
        { title: listTitle('Return dates', 'واپسی کی تاریخیں', maxRows, due.length) },
      ),
    people.length > 0 &&
      table(
        people.slice(0, maxRows),
        [
          nameColumn,
          ...lentAndBorrowedColumns,
          column(
            'rupees',
            'To get',
            'لینے ہیں',
            (row: Row<'people'>) => (row.open > 0 ? row.open : null),
            withTotal,
          ),
          column(
            'rupees',
            'To give',
            'دینے ہیں',
            (row: Row<'people'>) => (row.open < 0 ? -row.open : null),
            withTotal,
          ),
          column('rupees', 'Whole khata', 'پورا کھاتہ', (row: Row<'people'>) => row.khata),
        ],
        { title: listTitle('Len-den by person', 'شخص وار لین دین', maxRows, people.length) },
      ),
    entries.length > 0 &&
      table(
        entries,
        [
          column('day', 'Date', 'تاریخ', (row: Row<'entries'>) => row.date),
          column('code', 'No.', 'نمبر', (row: Row<'entries'>) => row.no),
          column('text', 'Name', 'نام', (row: Row<'entries'>) => row.party_name),
          column('text', 'Note', 'نوٹ', (row: Row<'entries'>) => row.notes),
          column('text', 'Entered by', 'درج کیا', (row: Row<'entries'>) => row.by),
          column(
            'rupees',
            'Given',
            'دے دیے',
            (row: Row<'entries'>) => (row.direction === 'out' ? row.amount : null),
            withTotal,
          ),
          column(
            'rupees',
            'Taken',
            'لے لیے',
            (row: Row<'entries'>) => (row.direction === 'in' ? row.amount : null),
            withTotal,
          ),
        ],
        { title: listTitle('Entries', 'اندراج', maxRows, entryCount) },
      ),
    notes([
      {
        en: 'Len-den is money given or taken without a bill. It is a part of the udhaar, not extra to it.',
        ur: 'لین دین بل کے بغیر دی یا لی گئی رقم ہے۔ یہ ادھار ہی کا حصہ ہے، اس سے الگ نہیں۔',
      },
    ]),
  ])
}
