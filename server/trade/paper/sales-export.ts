import type { Day } from '../../../contract/days.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import type { SaleStatus } from '../../../contract/trade/values.ts'
import { listViaJson, sql, type Transaction } from '../../core/database/database.ts'
import { column, figure, figures, table } from '../../core/documents/content.ts'
import { type BilingualText, bilingualName, createPaper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { listInChunks } from '../../core/pagination.ts'
import { dayInPeriodSql } from '../../core/periods.ts'
import {
  duePaisaSql,
  goodsTextSql,
  paymentsForUnreturnedSql,
  saleProfitPaisaSql,
  saleStatusSql,
  withDebt,
} from '../bill-sql.ts'
import { walkInWords } from './receipt.ts'

export const salesExport = defineRoutes((on) => {
  on.get('/exports/sales', { who: shopStaff, toleratesChanges: true }, exportSales)
})

type AmountField = 'total' | 'tax' | 'paid' | 'exchanged' | 'returned' | 'due' | 'profit'
interface SaleRow extends Record<AmountField, Paisa> {
  no: string
  day: Day
  name: string | null
  name_ur: string | null
  goods: string
  status: SaleStatus
  sold_by: string
}

export const saleStatusWords: Record<SaleStatus, BilingualText> = {
  open: { en: 'Unpaid', ur: 'ادا نہیں' },
  partially_paid: { en: 'Partly paid', ur: 'کچھ ادا' },
  paid: { en: 'Paid', ur: 'ادا شدہ' },
  returned: { en: 'Returned', ur: 'واپس' },
  void: { en: 'Deleted', ur: 'ڈیلیٹ شدہ' },
}

const oldestFirstSql = sql`order by sale.day, sale.created_at, sale.id`

async function exportSales(tx: Transaction, asker: Asker, query: RequestTo<'GET /exports/sales'>) {
  const paper = await createPaper(tx, asker, query)
  const { byMoney, byTradeIn } = paymentsForUnreturnedSql('sale')
  const bills = await listInChunks(
    tx,
    sql`select id from sale where shop_id = ${asker.shop} and ${dayInPeriodSql(query)} ${oldestFirstSql}`,
    (ids) =>
      listViaJson<SaleRow>(
        tx,
        sql`
    select no, sale.day, name, name_ur, ${goodsTextSql('sale')} as goods, ${saleStatusSql} as status, total_paisa as total,
      tax_paisa as tax, ${byMoney} as paid, ${byTradeIn} as exchanged, returned_paisa as returned, ${duePaisaSql} as due, ${saleProfitPaisaSql} as profit,
      (select name from app_user where app_user.id = sale.user_id) as sold_by
    from sale ${withDebt('sale')} left join party on party.shop_id = sale.shop_id and party.id = sale.party_id
    where sale.shop_id = ${asker.shop} and sale.id = any(${ids}::uuid[]) ${oldestFirstSql}`,
      ),
  )
  const liveBills = bills.filter(({ status }) => status !== 'void')
  const sumLiveBills = (field: AmountField) => sumOf(liveBills, (bill) => bill[field])
  // A deleted bill keeps its row, but without amounts: the columns must add up to the right total.
  const moneyColumn = (en: string, ur: string, field: AmountField, secret = false) =>
    column('money', en, ur, (bill: SaleRow) => (bill.status === 'void' ? null : bill[field]), {
      total: 'sum',
      secret,
    })
  // Subtract returned goods from the sales, as the day report does.
  const [soldText, dueText] = [
    paper.formatPaisa(sumLiveBills('total') - sumLiveBills('returned')),
    paper.formatPaisa(sumLiveBills('due')),
  ]
  const [introEnglish, introUrdu] = sumLiveBills('returned')
    ? ['After returns the', 'واپسی نکال کر ']
    : ['The', '']
  return exportReport(paper, {
    title: { en: 'Sales', ur: 'سیل' },
    period: query,
    content: [
      figures([
        figure('count', 'Bills', 'بل', liveBills.length),
        figure('money', 'Sold', 'کل سیل', sumLiveBills('total') - sumLiveBills('returned')),
        figure('money', 'Still to get', 'ابھی لینے ہیں', sumLiveBills('due')),
        figure('money', 'Profit before returns', 'واپسی سے پہلے منافع', sumLiveBills('profit'), {
          secret: true,
        }),
      ]),
      table(
        bills,
        [
          column('code', 'No.', 'نمبر', (bill) => bill.no),
          column('day', 'Date', 'تاریخ', (bill) => bill.day),
          column('text', 'Customer', 'گاہک', (bill) =>
            bill.name ? bilingualName(bill.name, bill.name_ur) : walkInWords,
          ),
          column('text', 'Goods', 'مال', (bill) => bill.goods),
          column('text', 'Sold by', 'کس نے بیچا', (bill) => bill.sold_by),
          column('text', 'Status', 'حالت', (bill) => saleStatusWords[bill.status]),
          moneyColumn('Total', 'کل', 'total'),
          sumLiveBills('tax') > 0 && moneyColumn('Tax', 'ٹیکس', 'tax'),
          moneyColumn('Paid', 'ادا', 'paid'),
          sumLiveBills('exchanged') > 0 && moneyColumn('Exchanged goods', 'ایکسچینج میں مال', 'exchanged'),
          sumLiveBills('returned') > 0 && moneyColumn('Returned', 'واپس', 'returned'),
          moneyColumn('Due', 'باقی', 'due'),
          moneyColumn('Profit', 'منافع', 'profit', true),
        ],
        { rowStyle: (bill) => bill.status === 'void' && 'gone' },
      ),
    ],
    result: {
      en: `${introEnglish} shop sold for ${soldText}, and ${dueText} of it is still to get.`,
      ur: `${introUrdu}${soldText} کی سیل ہوئی، جس میں سے ${dueText} ابھی لینے ہیں۔`,
    },
  })
}
