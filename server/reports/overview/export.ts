/*
 * Turns the figures of the business overview into titled sections in English and Urdu, ready to be
 * put on a paper. It reads nothing itself: `overviewSections` passes the same overview to three
 * builders, for trade, for money and people, and for the shop. Small helpers make the figures and
 * titles, so that a label in both languages, a unit and a secrecy mark always go together. Secret
 * entries are only marked here and stay in the list, whoever asks. Entries that do not apply to
 * the shop are replaced by `false`.
 */
import type { BusinessOverview, OverviewPerson } from '../../../contract/reports/overview.ts'
import { column, figure, figures, type Section, section, table } from '../../core/documents/content.ts'
import { formatDay } from '../../core/documents/format.ts'
import type { Secrecy } from '../../core/documents/paper.ts'

/**
 * The one mark for everything secret. It can be given to a single figure, to a column or, through
 * `titleOptions`, to a whole block.
 */
const secret = { secret: true }
/**
 * The secrecy is spread beside the title, so it covers the block and not just its heading. Without
 * the third argument nothing is marked.
 */
const titleOptions = (en: string, ur: string, secrecy: Secrecy = {}) => ({ title: { en, ur }, ...secrecy })
const countFigure = (en: string, ur: string, value: number, secrecy?: Secrecy) =>
  figure('count', en, ur, value, secrecy)
/**
 * Expects rupees, as the overview holds them, and not paisa. The amount may be null and is passed
 * on as null.
 */
const amountFigure = (en: string, ur: string, rupees: number | null, secrecy?: Secrecy) =>
  figure('rupees', en, ur, rupees, secrecy)

/** The cards of the business overview, as sections of a paper. */
export const overviewSections = (overview: BusinessOverview, showsDevices: boolean): Section[] => [
  tradeSection(overview, showsDevices),
  moneySection(overview),
  shopSection(overview, showsDevices),
]

/**
 * The month's block is secret as a whole, so its figures need no marks of their own. Its Urdu
 * title has direction marks around the date, which keep the date from being reordered between Urdu
 * words. In the table of top sold goods only the profit column is secret, and a missing profit is
 * shown as 0.
 */
function tradeSection(
  { sales, purchases, returns, month, top_sold }: BusinessOverview,
  showsDevices: boolean,
) {
  // This is a function and not a fixed list because the two tables have different rows: sold goods
  // also have a profit, bought goods do not. Each call takes the row type of its own table.
  const goodsColumns = <Row extends { name: string; qty: number; amount: number }>() => [
    column('text', 'Name', 'نام', (row: Row) => row.name),
    column('count', 'Qty', 'تعداد', (row: Row) => row.qty),
    column('rupees', 'Amount', 'رقم', (row: Row) => row.amount),
  ]
  // A condition that fails leaves `false` in the list of figures. `!!` is needed for the exchanged
  // purchases, since a plain 0 or a missing value would otherwise end up in the list itself. Paid,
  // exchanged and udhaar add up to the total: a day with sales of 144,190 and no exchange has
  // 133,590 paid and 10,600 still to come. The number of phones is also shown to a shop without
  // phone trade if it is above 0.
  return section({ en: 'Sales and purchases', ur: 'فروخت اور خریداری' }, [
    figures(
      [
        amountFigure('Total', 'کل', sales.total),
        amountFigure(
          'Profit on these bills, before expenses',
          'ان بلوں کا منافع، خرچوں سے پہلے',
          sales.profit,
          secret,
        ),
        amountFigure(
          'Paid (cash / bank), with the bill or later',
          'ادا شدہ (نقد / بینک)، بل کے ساتھ یا بعد میں',
          sales.paid,
        ),
        sales.exchanged > 0 && amountFigure('Exchanged goods', 'ایکسچینج میں مال', sales.exchanged),
        amountFigure('On udhaar, still to come', 'ادھار پر، ابھی آنے ہیں', sales.credit),
        countFigure('Bills', 'بل', sales.count),
        (showsDevices || sales.phones > 0) && countFigure('Phones sold', 'بکے فون', sales.phones),
      ],
      titleOptions('Sales', 'فروخت'),
    ),
    figures(
      [
        amountFigure('Total', 'کل', purchases.total, secret),
        amountFigure(
          'Paid (cash / bank), with the bill or later',
          'ادا شدہ (نقد / بینک)، بل کے ساتھ یا بعد میں',
          purchases.paid,
          secret,
        ),
        !!purchases.exchanged &&
          amountFigure('Exchanged goods', 'ایکسچینج میں مال', purchases.exchanged, secret),
        amountFigure('On udhaar, still to pay', 'ادھار پر، ابھی دینے ہیں', purchases.credit, secret),
        countFigure('Bills', 'بل', purchases.count),
        (showsDevices || purchases.phones > 0) && countFigure('Phones bought', 'خریدے فون', purchases.phones),
      ],
      titleOptions('Purchases', 'خریداری'),
    ),
    figures(
      [
        amountFigure('From customers', 'گاہکوں سے واپس', returns.sale.amount),
        amountFigure('Handed back', 'پیسے واپس دیے', returns.sale.refund),
        amountFigure('Cut kept by the shop', 'دکان نے جو کٹوتی رکھی', returns.sale.kept),
        amountFigure('To suppliers', 'سپلائر کو واپس', returns.purchase.amount, secret),
        countFigure('Returns from customers', 'گاہکوں کی واپسیاں', returns.sale.count),
        countFigure('Returns to suppliers', 'سپلائرز کو واپسیاں', returns.purchase.count),
      ],
      titleOptions('Returns', 'واپسی'),
    ),
    figures(
      [
        amountFigure('Sales', 'فروخت', month.sales),
        amountFigure('Expenses', 'خرچے', month.expenses),
        amountFigure('Real profit (after expenses)', 'اصل منافع (خرچوں کے بعد)', month.profit),
      ],
      titleOptions(
        `The month, from ${formatDay(month.from)}`,
        `مہینہ، \u200e${formatDay(month.from)}\u200f سے`,
        secret,
      ),
    ),
    table(
      top_sold,
      [...goodsColumns(), column('rupees', 'Profit', 'منافع', (row) => row.profit ?? 0, secret)],
      titleOptions('Top sold', 'سب سے زیادہ بکے'),
    ),
    table(purchases.top, goodsColumns(), titleOptions('Top bought', 'سب سے زیادہ خریدے', secret)),
  ])
}

/**
 * `payments` and `dues` are taken out by name, so `overview` holds only the remaining fields here.
 */
function moneySection({ payments, dues, ...overview }: BusinessOverview) {
  // Serves four lists, which differ only in their rows, title and secrecy. A row without a name is
  // shown as walk-in customers, with a text for each language.
  const peopleTable = (rows: OverviewPerson[], options: ReturnType<typeof titleOptions>) =>
    table(
      rows,
      [
        column('text', 'Name', 'نام', (row) => row.name ?? { en: 'Walk-in customers', ur: 'عام گاہک' }),
        column('code', 'Phone', 'فون', (row) => row.phone),
        column('rupees', 'Amount', 'رقم', (row) => row.amount),
      ],
      options,
    )
  // Two kinds of figures stand side by side. The money in and out belongs to the chosen days, but
  // what is to get and to give is the state at this moment, whatever days were chosen. The list of
  // people who were paid is marked secret, and it is already empty when the overview was read for
  // someone who may not see costs.
  return section({ en: 'Money and people', ur: 'رقم اور لوگ' }, [
    figures(
      [
        amountFigure(
          'Received for sales, repairs and on khatas',
          'فروخت، مرمت اور کھاتوں کے وصول ہوئے',
          payments.in.total,
        ),
        amountFigure(
          'Paid out for goods, labs and on khatas',
          'مال، لیبز اور کھاتوں کے ادا کیے',
          payments.out.total,
          secret,
        ),
        amountFigure('Udhaar given', 'ادھار دیا', overview.udhaar_given),
        amountFigure('Udhaar collected', 'ادھار وصول', overview.udhaar_collected),
        amountFigure('Expenses', 'خرچے', overview.expenses),
      ],
      titleOptions('Money in and out', 'پیسہ آیا اور گیا'),
    ),
    peopleTable(payments.in.people, titleOptions('Most received from', 'سب سے زیادہ کس سے ملے')),
    peopleTable(payments.out.people, titleOptions('Most paid to', 'سب سے زیادہ کس کو دیے', secret)),
    figures(
      [
        amountFigure('To get now', 'اب لینا ہے', dues.to_get),
        amountFigure('To give now', 'اب دینا ہے', dues.to_give),
        countFigure('Customers', 'گاہک', overview.people.customers),
        countFigure('New customers', 'نئے گاہک', overview.people.new_customers),
        countFigure('Dealers', 'ڈیلر', overview.people.dealers),
        countFigure('New dealers', 'نئے ڈیلر', overview.people.new_dealers),
      ],
      titleOptions('Customers and dealers', 'گاہک اور ڈیلر'),
    ),
    peopleTable(dues.to_get_list, titleOptions('Most to get from', 'سب سے زیادہ کس سے لینا ہے')),
    peopleTable(dues.to_give_list, titleOptions('Most to give to', 'سب سے زیادہ کس کو دینا ہے')),
  ])
}

/**
 * `repairs` is undefined for a shop that never had a repair job, and then the whole block is
 * dropped; with jobs but none in these days, it is shown with zeros. Within the block, jobs taken
 * in and given back follow the chosen days, while open jobs and those at a lab are counted as of
 * now. The stock and the totals by module do not depend on the days either. A shop without phone
 * trade sees the number on hand and the items, and locked phones only if there are any.
 */
const shopSection = ({ repairs, alerts, counts }: BusinessOverview, showsDevices: boolean) =>
  section({ en: 'The shop', ur: 'دکان' }, [
    !!repairs &&
      figures(
        [
          countFigure('Taken in', 'آئے', repairs.came),
          countFigure('Given back repaired', 'ٹھیک کر کے واپس دیے', repairs.delivered),
          countFigure('Open now', 'ابھی جاری', repairs.open),
          countFigure('At a lab', 'لیب میں', repairs.at_lab),
          amountFigure('Repair bills', 'مرمت کے بل', repairs.income),
          amountFigure('Repair profit', 'مرمت کا منافع', repairs.profit, secret),
        ],
        titleOptions('Repairs', 'مرمت'),
      ),
    figures(
      [
        countFigure('On hand', 'کل اسٹاک', alerts.on_hand),
        ...(showsDevices
          ? [
              countFigure('For sale', 'بیچنے کے لیے', alerts.available),
              countFigure('Faulty', 'خراب', alerts.faulty),
              countFigure('Inspection', 'چیک باقی', alerts.inspection),
              countFigure('In repair', 'مرمت میں', alerts.in_repair),
              countFigure('Older than 60 days', '60 دن سے پرانے', alerts.old_60d),
              countFigure('Reserved', 'ریزرو', alerts.reserved),
            ]
          : []),
        alerts.locked > 0 && countFigure('iCloud / FRP locked', 'iCloud / FRP لاک', alerts.locked),
        countFigure('Items running low', 'کم رہ گئے آئٹم', alerts.items_low),
        countFigure('Items finished', 'ختم ہو چکے آئٹم', alerts.items_out),
      ],
      titleOptions('Stock now', 'اسٹاک اس وقت'),
    ),
    figures(
      [
        countFigure('Sales', 'فروخت', counts.sales),
        countFigure('Purchases', 'خریداری', counts.purchases),
        countFigure('Returns', 'واپسیاں', counts.returns),
        countFigure('Transfers', 'برانچ ٹرانسفر', counts.transfers),
        countFigure('Payments', 'ادائیگیاں', counts.payments),
      ],
      titleOptions('Totals by module (all time)', 'ہر حصے کی کل تعداد'),
    ),
  ])
