import type { Day } from '../../../contract/days.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import type { SaleStatus } from '../../../contract/trade/values.ts'
import { listAsJson, sql, type Transaction } from '../../core/database/database.ts'
import { column, figure, figures, table } from '../../core/documents/content.ts'
import { bothNames, createPaper, type Words } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { listInChunks } from '../../core/pagination.ts'
import { within } from '../../core/periods.ts'
import { duePaisa, goodsOf, saleProfitPaisa, saleStatus, settledPaisa, withDebt } from '../bill-sql.ts'
import { walkIn } from './receipt.ts'

export const salesExport = defineRoutes((on) => {
  on.get('/exports/sales', { who: shopStaff, ofYears: true }, exportSales)
})

type Sum = 'total' | 'tax' | 'paid' | 'exchanged' | 'returned' | 'due' | 'profit'
interface Row extends Record<Sum, Paisa> {
  no: string
  day: Day
  name: string | null
  name_ur: string | null
  goods: string
  status: SaleStatus
  sold_by: string
}

export const saleStatusWords: Record<SaleStatus, Words> = {
  open: { en: 'Unpaid', ur: 'ادا نہیں' },
  partially_paid: { en: 'Partly paid', ur: 'کچھ ادا' },
  paid: { en: 'Paid', ur: 'ادا شدہ' },
  returned: { en: 'Returned', ur: 'واپس' },
  void: { en: 'Deleted', ur: 'ڈیلیٹ شدہ' },
}

const inOrder = sql`order by sale.day, sale.created_at, sale.id`

async function exportSales(tx: Transaction, asker: Asker, query: RequestTo<'GET /exports/sales'>) {
  const paper = await createPaper(tx, asker, query)
  const { byMoney, byPhone } = settledPaisa('sale')
  const bills = await listInChunks(
    tx,
    sql`select id from sale where shop_id = ${asker.shop} and ${within(query)} ${inOrder}`,
    (ids) =>
      listAsJson<Row>(
        tx,
        sql`
    select no, sale.day, name, name_ur, ${goodsOf('sale')} as goods, ${saleStatus} as status, total_paisa as total,
      tax_paisa as tax, ${byMoney} as paid, ${byPhone} as exchanged, returned_paisa as returned, ${duePaisa} as due, ${saleProfitPaisa} as profit,
      (select name from app_user where app_user.id = sale.user_id) as sold_by
    from sale ${withDebt('sale')} left join party on party.shop_id = sale.shop_id and party.id = sale.party_id
    where sale.shop_id = ${asker.shop} and sale.id = any(${ids}::uuid[]) ${inOrder}`,
      ),
  )
  const live = bills.filter(({ status }) => status !== 'void')
  const sum = (name: Sum) => sumOf(live, (bill) => bill[name])
  // A deleted bill keeps its row, but without amounts: the columns must add up to the right total.
  const money = (en: string, ur: string, name: Sum, secret = false) =>
    column('money', en, ur, (bill: Row) => (bill.status === 'void' ? null : bill[name]), {
      total: 'sum',
      secret,
    })
  // Subtract returned goods from the sales, as the day report does.
  const [sold, due] = [paper.money(sum('total') - sum('returned')), paper.money(sum('due'))]
  const [after, afterUr] = sum('returned') ? ['After returns the', 'واپسی نکال کر '] : ['The', '']
  return exportReport(paper, {
    file: 'sales',
    title: { en: 'Sales', ur: 'سیل' },
    period: query,
    content: [
      figures([
        figure('count', 'Bills', 'بل', live.length),
        figure('money', 'Sold', 'کل سیل', sum('total') - sum('returned')),
        figure('money', 'Still to get', 'ابھی لینے ہیں', sum('due')),
        figure('money', 'Profit before returns', 'واپسی سے پہلے منافع', sum('profit'), { secret: true }),
      ]),
      table(
        bills,
        [
          column('code', 'No.', 'نمبر', (bill) => bill.no),
          column('day', 'Date', 'تاریخ', (bill) => bill.day),
          column('text', 'Customer', 'گاہک', (bill) =>
            bill.name ? bothNames(bill.name, bill.name_ur) : walkIn,
          ),
          column('text', 'Goods', 'مال', (bill) => bill.goods),
          column('text', 'Sold by', 'کس نے بیچا', (bill) => bill.sold_by),
          column('text', 'Status', 'حالت', (bill) => saleStatusWords[bill.status]),
          money('Total', 'کل', 'total'),
          sum('tax') > 0 && money('Tax', 'ٹیکس', 'tax'),
          money('Paid', 'ادا', 'paid'),
          sum('exchanged') > 0 && money('Exchanged goods', 'ایکسچینج میں مال', 'exchanged'),
          sum('returned') > 0 && money('Returned', 'واپس', 'returned'),
          money('Due', 'باقی', 'due'),
          money('Profit', 'منافع', 'profit', true),
        ],
        { look: (bill) => bill.status === 'void' && 'gone' },
      ),
    ],
    result: {
      en: `${after} shop sold for ${sold}, and ${due} of it is still to get.`,
      ur: `${afterUr}${sold} کی سیل ہوئی، جس میں سے ${due} ابھی لینے ہیں۔`,
    },
  })
}
