import type { BusinessOverview, OverviewPerson } from '../../../contract/reports/overview.ts'
import { column, figure, figures, type Section, section, table } from '../../core/documents/content.ts'
import { formatDay } from '../../core/documents/format.ts'
import type { Secrecy } from '../../core/documents/paper.ts'

const secret = { secret: true }
const titled = (en: string, ur: string, more: Secrecy = {}) => ({ title: { en, ur }, ...more })
const count = (en: string, ur: string, value: number, more?: Secrecy) => figure('count', en, ur, value, more)
const amount = (en: string, ur: string, rupees: number | null, more?: Secrecy) =>
  figure('rupees', en, ur, rupees, more)

/** The cards of the business overview, as sections of a paper. */
export const overviewSections = (overview: BusinessOverview, withDevices: boolean): Section[] => [
  tradeSection(overview, withDevices),
  moneySection(overview),
  shopSection(overview, withDevices),
]

function tradeSection(
  { sales, purchases, returns, month, top_sold }: BusinessOverview,
  withDevices: boolean,
) {
  const goodsColumns = <Row extends { name: string; qty: number; amount: number }>() => [
    column('text', 'Name', 'نام', (row: Row) => row.name),
    column('count', 'Qty', 'تعداد', (row: Row) => row.qty),
    column('rupees', 'Amount', 'رقم', (row: Row) => row.amount),
  ]
  return section({ en: 'Sales and purchases', ur: 'فروخت اور خریداری' }, [
    figures(
      [
        amount('Total', 'کل', sales.total),
        amount(
          'Profit on these bills, before expenses',
          'ان بلوں کا منافع، خرچوں سے پہلے',
          sales.profit,
          secret,
        ),
        amount(
          'Paid (cash / bank), with the bill or later',
          'ادا شدہ (نقد / بینک)، بل کے ساتھ یا بعد میں',
          sales.paid,
        ),
        sales.exchanged > 0 && amount('Exchanged goods', 'ایکسچینج میں مال', sales.exchanged),
        amount('On udhaar, still to come', 'ادھار پر، ابھی آنے ہیں', sales.credit),
        count('Bills', 'بل', sales.count),
        (withDevices || sales.phones > 0) && count('Phones sold', 'بکے فون', sales.phones),
      ],
      titled('Sales', 'فروخت'),
    ),
    figures(
      [
        amount('Total', 'کل', purchases.total, secret),
        amount(
          'Paid (cash / bank), with the bill or later',
          'ادا شدہ (نقد / بینک)، بل کے ساتھ یا بعد میں',
          purchases.paid,
          secret,
        ),
        !!purchases.exchanged && amount('Exchanged goods', 'ایکسچینج میں مال', purchases.exchanged, secret),
        amount('On udhaar, still to pay', 'ادھار پر، ابھی دینے ہیں', purchases.credit, secret),
        count('Bills', 'بل', purchases.count),
        (withDevices || purchases.phones > 0) && count('Phones bought', 'خریدے فون', purchases.phones),
      ],
      titled('Purchases', 'خریداری'),
    ),
    figures(
      [
        amount('From customers', 'گاہکوں سے واپس', returns.sale.amount),
        amount('Handed back', 'پیسے واپس دیے', returns.sale.refund),
        amount('Cut kept by the shop', 'دکان نے جو کٹوتی رکھی', returns.sale.kept),
        amount('To suppliers', 'سپلائر کو واپس', returns.purchase.amount, secret),
        count('Returns from customers', 'گاہکوں کی واپسیاں', returns.sale.count),
        count('Returns to suppliers', 'سپلائرز کو واپسیاں', returns.purchase.count),
      ],
      titled('Returns', 'واپسی'),
    ),
    figures(
      [
        amount('Sales', 'فروخت', month.sales),
        amount('Expenses', 'خرچے', month.expenses),
        amount('Real profit (after expenses)', 'اصل منافع (خرچوں کے بعد)', month.profit),
      ],
      titled(
        `The month, from ${formatDay(month.from)}`,
        `مہینہ، \u200e${formatDay(month.from)}\u200f سے`,
        secret,
      ),
    ),
    table(
      top_sold,
      [...goodsColumns(), column('rupees', 'Profit', 'منافع', (row) => row.profit ?? 0, secret)],
      titled('Top sold', 'سب سے زیادہ بکے'),
    ),
    table(purchases.top, goodsColumns(), titled('Top bought', 'سب سے زیادہ خریدے', secret)),
  ])
}

function moneySection({ payments, dues, ...overview }: BusinessOverview) {
  const peopleTable = (rows: OverviewPerson[], options: ReturnType<typeof titled>) =>
    table(
      rows,
      [
        column('text', 'Name', 'نام', (row) => row.name ?? { en: 'Walk-in customers', ur: 'عام گاہک' }),
        column('call', 'Phone', 'فون', (row) => row.phone),
        column('rupees', 'Amount', 'رقم', (row) => row.amount),
      ],
      options,
    )
  return section({ en: 'Money and people', ur: 'رقم اور لوگ' }, [
    figures(
      [
        amount(
          'Received for sales, repairs and on khatas',
          'فروخت، مرمت اور کھاتوں کے وصول ہوئے',
          payments.in.total,
        ),
        amount(
          'Paid out for goods, labs and on khatas',
          'مال، لیبز اور کھاتوں کے ادا کیے',
          payments.out.total,
          secret,
        ),
        amount('Udhaar given', 'ادھار دیا', overview.udhaar_given),
        amount('Udhaar collected', 'ادھار وصول', overview.udhaar_collected),
        amount('Expenses', 'خرچے', overview.expenses),
      ],
      titled('Money in and out', 'پیسہ آیا اور گیا'),
    ),
    peopleTable(payments.in.people, titled('Most received from', 'سب سے زیادہ کس سے ملے')),
    peopleTable(payments.out.people, titled('Most paid to', 'سب سے زیادہ کس کو دیے', secret)),
    figures(
      [
        amount('To get now', 'اب لینا ہے', dues.to_get),
        amount('To give now', 'اب دینا ہے', dues.to_give),
        count('Customers', 'گاہک', overview.people.customers),
        count('New customers', 'نئے گاہک', overview.people.new_customers),
        count('Dealers', 'ڈیلر', overview.people.dealers),
        count('New dealers', 'نئے ڈیلر', overview.people.new_dealers),
      ],
      titled('Customers and dealers', 'گاہک اور ڈیلر'),
    ),
    peopleTable(dues.to_get_list, titled('Most to get from', 'سب سے زیادہ کس سے لینا ہے')),
    peopleTable(dues.to_give_list, titled('Most to give to', 'سب سے زیادہ کس کو دینا ہے')),
  ])
}

const shopSection = ({ repairs, alerts, counts }: BusinessOverview, withDevices: boolean) =>
  section({ en: 'The shop', ur: 'دکان' }, [
    !!repairs &&
      figures(
        [
          count('Taken in', 'آئے', repairs.came),
          count('Given back repaired', 'ٹھیک کر کے واپس دیے', repairs.delivered),
          count('Open now', 'ابھی جاری', repairs.open),
          count('At a lab', 'لیب میں', repairs.at_lab),
          amount('Repair bills', 'مرمت کے بل', repairs.income),
          amount('Repair profit', 'مرمت کا منافع', repairs.profit, secret),
        ],
        titled('Repairs', 'مرمت'),
      ),
    figures(
      [
        count('On hand', 'کل اسٹاک', alerts.on_hand),
        ...(withDevices
          ? [
              count('For sale', 'بیچنے کے لیے', alerts.available),
              count('Faulty', 'خراب', alerts.faulty),
              count('Inspection', 'چیک باقی', alerts.inspection),
              count('In repair', 'مرمت میں', alerts.in_repair),
              count('Older than 60 days', '60 دن سے پرانے', alerts.old_60d),
              count('Reserved', 'ریزرو', alerts.reserved),
            ]
          : []),
        alerts.locked > 0 && count('iCloud / FRP locked', 'iCloud / FRP لاک', alerts.locked),
        count('Items running low', 'کم رہ گئے آئٹم', alerts.items_low),
        count('Items finished', 'ختم ہو چکے آئٹم', alerts.items_out),
      ],
      titled('Stock now', 'اسٹاک اس وقت'),
    ),
    figures(
      [
        count('Sales', 'فروخت', counts.sales),
        count('Purchases', 'خریداری', counts.purchases),
        count('Returns', 'واپسیاں', counts.returns),
        count('Transfers', 'برانچ ٹرانسفر', counts.transfers),
        count('Payments', 'ادائیگیاں', counts.payments),
      ],
      titled('Totals by module (all time)', 'ہر حصے کی کل تعداد'),
    ),
  ])
