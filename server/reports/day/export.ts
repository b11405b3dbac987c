import type { Rupees } from '../../../contract/money.ts'
import type { DayItem, DayReport } from '../../../contract/reports/day.ts'
import { paymentMethodWords } from '../../books/entry-words.ts'
import { column, figure, figures, table } from '../../core/documents/content.ts'
import type { BilingualText, Paper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import type { Period } from '../figures/periods.ts'

export function exportDay(paper: Paper, period: Period, dayReport: DayReport) {
  const isOneDay = period.date_from === period.date_to
  const amountFigure = (
    en: string,
    ur: string,
    rupees: Rupees | null,
    options: { secret?: true; strong?: true } = {},
  ) => figure('rupees', en, ur, rupees ?? 0, options)
  const hasReturns = dayReport.returns_refunded > 0 || dayReport.returns_kept > 0
  const [soldText, netText] = [dayReport.sales_total, Math.abs(dayReport.cash_net)].map(paper.formatRupees)
  const unreturnedItems = dayReport.items.filter((item) => !item.returned)
  const returnedItems = dayReport.items.filter((item) => item.returned)
  return exportReport(paper, {
    title: isOneDay ? { en: "Day's hisaab", ur: 'دن کا حساب' } : { en: 'Hisaab', ur: 'حساب' },
    period,
    content: [
      figures([
        amountFigure('Sold', 'فروخت', dayReport.sales_total, { strong: true }),
        (paper.tradeLines.devices || dayReport.phones_sold > 0) &&
          figure('count', 'Phones sold', 'بکے فون', dayReport.phones_sold),
        amountFigure('Left in hand', 'ہاتھ میں بچا', dayReport.cash_net),
        amountFigure('Profit', 'منافع', dayReport.profit, { secret: true }),
        amountFigure('Given on udhaar', 'ادھار دیا', dayReport.udhaar_given),
        amountFigure('Udhaar received', 'ادھار واپس ملا', dayReport.udhaar_received),
        amountFigure('Expenses', 'خرچے', dayReport.expenses),
        hasReturns && amountFigure('Given back on returns', 'واپسی پر دیے', dayReport.returns_refunded),
        hasReturns && amountFigure('Cut on returns', 'واپسی پر کاٹے', dayReport.returns_kept),
      ]),
      amountsTable({ en: 'Came in', ur: 'پیسے آئے' }, reasonHeading, dayReport.came_in, moneyInWords),
      amountsTable({ en: 'Went out', ur: 'پیسے گئے' }, reasonHeading, dayReport.went_out, moneyOutWords),
      amountsTable(
        { en: 'Paid with the bills', ur: 'بل کے ساتھ ملے' },
        { en: 'How', ur: 'کیسے' },
        dayReport.received,
        paymentWords,
      ),
      table(
        dayReport.items,
        [
          column('count', 'Qty', 'تعداد', (item) => item.qty),
          column('text', 'Item', 'چیز', (item) => item.name),
          column('text', 'Buyer', 'خریدار', (item) => item.party_name ?? { en: 'Customer', ur: 'گاہک' }),
          column('text', 'Sold by', 'کس نے بیچا', (item) => item.sold_by),
          column('text', 'How paid', 'ادائیگی', (item) => paymentWords[item.how]),
          column('rupees', 'Amount', 'رقم', (item) => item.amount, { total: 'sum' }),
          column('text', 'Returned', 'واپسی', (item) =>
            item.returned ? { en: 'Returned', ur: 'واپس آیا' } : null,
          ),
        ],
        {
          title: { en: 'What was sold', ur: 'کیا کیا بکا' },
          rowStyle: (item) => item.returned && 'gone',
          totals: [
            { name: { en: 'Total', ur: 'کل' }, rows: unreturnedItems },
            ...(returnedItems.length
              ? [{ name: { en: 'Came back', ur: 'واپس آیا' }, rows: returnedItems }]
              : []),
          ],
        },
      ),
    ],
    result:
      dayReport.cash_net < 0
        ? {
            en: `The shop sold for ${soldText}. ${netText} more went out than came in.`,
            ur: `${soldText} کی سیل ہوئی۔ جتنے پیسے آئے ان سے ${netText} زیادہ گئے۔`,
          }
        : {
            en: `The shop sold for ${soldText}, and ${netText} is left in hand.`,
            ur: `${soldText} کی سیل ہوئی، اور ${netText} ہاتھ میں بچے۔`,
          },
  })
}

/** A table with one row for each amount. Returns `false` if all amounts are 0. */
function amountsTable<Key extends string>(
  title: BilingualText,
  heading: BilingualText,
  amounts: Record<Key, Rupees>,
  rowLabels: Record<NoInfer<Key>, BilingualText>,
) {
  const keys = (Object.keys(amounts) as Key[]).filter((key) => amounts[key] !== 0)
  return (
    keys.length > 0 &&
    table(
      keys,
      [
        column('text', heading.en, heading.ur, (key) => rowLabels[key]),
        column('rupees', 'Amount', 'رقم', (key) => amounts[key], { total: 'sum' }),
      ],
      { title },
    )
  )
}

const reasonHeading = { en: 'Why', ur: 'وجہ' }
const otherWords = { en: 'Other', ur: 'دیگر' }
const moneyInWords = {
  sales: { en: 'Sales', ur: 'سیل' },
  udhaar_back: { en: 'Udhaar received', ur: 'ادھار واپس ملا' },
  repairs: { en: 'Repairs', ur: 'مرمت' },
  lending: { en: 'Len-den taken', ur: 'لین دین: لے لیے' },
  transfer: { en: 'Moved in from own account', ur: 'اپنے اکاؤنٹ سے آیا' },
  other: otherWords,
}
const moneyOutWords = {
  stock: { en: 'Stock bought', ur: 'اسٹاک خریدا' },
  returns: { en: 'Returns', ur: 'واپسی' },
  expenses: { en: 'Expenses', ur: 'خرچے' },
  paid_out: { en: 'Paid to people', ur: 'لوگوں کو دیے' },
  lending: { en: 'Len-den given', ur: 'لین دین: دے دیے' },
  transfer: { en: 'Moved to own account', ur: 'اپنے اکاؤنٹ میں گیا' },
  other: otherWords,
}
const paymentWords: Record<DayItem['how'], BilingualText> = {
  ...paymentMethodWords,
  udhaar: { en: 'Udhaar', ur: 'ادھار' },
  part: { en: 'Part udhaar', ur: 'کچھ اُدھار' },
  exchange: { en: 'Exchange', ur: 'ایکسچینج' },
}
