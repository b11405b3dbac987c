import type { AuditPayStatus, AuditSales } from '../../../../contract/reports/audit-trade.ts'
import { type Column, column, figure, figures, section, table } from '../../../core/documents/content.ts'
import type { BilingualText } from '../../../core/documents/paper.ts'
import { canManage } from '../../../core/http/requests.ts'
import { walkInWords } from '../../../trade/paper/receipt.ts'
import { type AuditSection, listTitle, withTotal } from '../section.ts'
import { readAuditPurchases, readAuditSales } from './trade.ts'

export const salesSection: AuditSection = async (tx, asker, period, { maxRows }) => {
  const { totals, by_status, by_user, by_party, rows, rows_total } = await readAuditSales(
    tx,
    asker,
    period,
    {},
  )
  const billedColumn = column(
    'rupees',
    'Billed',
    'بل کی رقم',
    (row: { billed: number }) => row.billed,
    withTotal,
  )
  const dueColumn = column('rupees', 'Due', 'باقی', (row: { due: number }) => row.due, withTotal)
  return section({ en: 'Sales', ur: 'فروخت' }, [
    figures([
      figure('rupees', 'Billed', 'بل کی رقم', totals.billed, { strong: true }),
      figure('count', 'Bills', 'بل', totals.bills),
      figure('count', 'Items sold', 'چیزیں بکیں', totals.units),
      figure('rupees', 'Profit on sales', 'فروخت پر منافع', totals.profit, { secret: true }),
      figure('rupees', 'Paid at the counter', 'کاؤنٹر پر وصول', totals.at_counter),
      figure('rupees', 'On credit', 'ادھار پر', totals.on_credit),
      figure('rupees', 'Still due', 'ابھی باقی', totals.due),
      figure('rupees', 'Discounts given', 'دی گئی رعایت', totals.discount),
      figure('rupees', 'Tax', 'ٹیکس', totals.tax),
      figure('rupees', 'Returned by customers', 'گاہکوں کی واپسی', totals.returned),
      figure('rupees', 'Average bill', 'اوسط بل', totals.avg_bill),
    ]),
    statusTable(by_status),
    table(
      by_user,
      [
        employeeColumn,
        billsColumn,
        billedColumn,
        column('rupees', 'Discounts', 'رعایت', (row) => row.discount, withTotal),
        column('rupees', 'On credit', 'ادھار پر', (row) => row.on_credit, withTotal),
        column('rupees', 'Profit', 'منافع', (row) => row.profit, { ...withTotal, secret: true }),
      ],
      { title: byEmployeeTitle },
    ),
    table(
      by_party.slice(0, maxRows),
      [
        column('text', 'Customer', 'گاہک', (row) => row.name ?? walkInWords),
        billsColumn,
        billedColumn,
        dueColumn,
      ],
      {
        title: listTitle('By customer', 'گاہک کے حساب سے', maxRows, by_party.length),
      },
    ),
    table(
      rows.slice(0, maxRows),
      [
        ...dayAndNumberColumns,
        column('text', 'Customer', 'گاہک', (row) => row.party_name ?? walkInWords),
        employeeColumn,
        statusColumn,
        billedColumn,
        dueColumn,
      ],
      { title: listTitle('Latest bills', 'تازہ بل', maxRows, rows_total) },
    ),
  ])
}

export const purchasesSection: AuditSection = async (tx, asker, period, { maxRows }) => {
  if (!canManage(asker)) return false
  const { totals, by_status, by_user, by_party, rows, rows_total } = await readAuditPurchases(
    tx,
    asker,
    period,
    {},
  )
  const totalColumn = column('rupees', 'Bought', 'خرید', (row: { total: number }) => row.total, withTotal)
  const owedColumn = column(
    'rupees',
    'Still owed',
    'ابھی دینا ہے',
    (row: { owed: number }) => row.owed,
    withTotal,
  )
  const phonesColumn = column('count', 'Phones', 'موبائل', (row: { phones: number }) => row.phones, {
    ...withTotal,
  })
  return section({ en: 'Purchases', ur: 'خریداری' }, [
    figures([
      figure('rupees', 'Bought', 'خرید', totals.total, { strong: true }),
      figure('count', 'Bills', 'بل', totals.bills),
      figure('count', 'Phones', 'موبائل', totals.phones),
      figure('count', 'Other items', 'دیگر چیزیں', totals.items),
      figure('rupees', 'Paid at purchase', 'خرید پر ادا', totals.at_counter),
      figure('rupees', 'On credit', 'ادھار پر', totals.on_credit),
      figure('rupees', 'Still owed', 'ابھی دینا ہے', totals.owed),
      figure('rupees', 'Returned to suppliers', 'سپلائر کو واپس', totals.returns_amount),
    ]),
    statusTable(by_status),
    table(
      by_party.slice(0, maxRows),
      [
        column('text', 'Supplier', 'سپلائر', (row) => row.name),
        billsColumn,
        phonesColumn,
        totalColumn,
        owedColumn,
      ],
      {
        title: listTitle('By supplier', 'سپلائر کے حساب سے', maxRows, by_party.length),
      },
    ),
    table(by_user, [employeeColumn, billsColumn, phonesColumn, totalColumn], { title: byEmployeeTitle }),
    table(
      rows.slice(0, maxRows),
      [
        ...dayAndNumberColumns,
        column('text', 'Supplier', 'سپلائر', (row) => row.party_name),
        column('text', 'Their bill no.', 'ان کا بل نمبر', (row) => row.supplier_invoice_no),
        statusColumn,
        totalColumn,
        owedColumn,
      ],
      { title: listTitle('Latest bills', 'تازہ بل', maxRows, rows_total) },
    ),
  ])
}

const statusWords: Record<AuditPayStatus, BilingualText> = {
  paid: { en: 'Fully paid', ur: 'پورا ادا' },
  partial: { en: 'Part paid', ur: 'کچھ ادا' },
  unpaid: { en: 'Not paid', ur: 'ادا نہیں' },
  returned: { en: 'Returned', ur: 'واپس' },
}

type Bill = Pick<AuditSales['rows'][number], 'date' | 'no' | 'pay_status'>

const byEmployeeTitle = { en: 'By employee', ur: 'ملازم کے حساب سے' }
const employeeColumn = column(
  'text',
  'Employee',
  'ملازم',
  (row: { user_name: string | null }) => row.user_name,
)
const billsColumn = column('count', 'Bills', 'بل', (row: { bills: number }) => row.bills, withTotal)
const statusColumn = column('text', 'Status', 'حالت', (row: Bill) => statusWords[row.pay_status])
const dayAndNumberColumns: Column<Bill>[] = [
  column('day', 'Date', 'تاریخ', (row) => row.date),
  column('code', 'No.', 'نمبر', (row) => row.no),
]

const statusTable = (rows: AuditSales['by_status']) =>
  table(
    rows.filter((row) => row.count > 0),
    [
      column('text', 'Status', 'حالت', (row) => statusWords[row.status]),
      column('count', 'Bills', 'بل', (row) => row.count, withTotal),
      column('rupees', 'Amount', 'رقم', (row) => row.amount, withTotal),
      column('rupees', 'Due', 'باقی', (row) => row.due, withTotal),
    ],
    { title: { en: 'How the bills stand today', ur: 'بلوں کی آج کی حالت' } },
  )
