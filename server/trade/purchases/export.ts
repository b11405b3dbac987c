import type { Day } from '../../../contract/days.ts'
import { type Paisa, sumOf } from '../../../contract/money.ts'
import type { PurchaseKind } from '../../../contract/trade/values.ts'
import { listViaJson, sql, type Transaction } from '../../core/database/database.ts'
import { column, table } from '../../core/documents/content.ts'
import { type BilingualText, createPaper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { listInChunks } from '../../core/pagination.ts'
import { dayInPeriodSql } from '../../core/periods.ts'
import { duePaisaSql, isPurchaseReturnedSql, paymentsForUnreturnedSql, withDebt } from '../bill-sql.ts'

/** Exports the list of purchases. Salesmen get it without amounts: the total of one phone is its cost. */
export const purchasesExport = defineRoutes((on) => {
  on.get('/exports/purchases', { who: shopStaff, toleratesChanges: true }, exportPurchases)
})

interface PurchaseRow {
  no: string
  day: Day
  seller: string
  kind: PurchaseKind
  supplier_invoice_no: string | null
  goods: string
  total_paisa: Paisa
  paid_paisa: Paisa
  exchanged_paisa: Paisa
  returned_paisa: Paisa
  due_paisa: Paisa
  is_fully_returned: boolean
  is_void: boolean
  added_by: string
}

const newestFirstSql = sql`order by purchase.day desc, purchase.created_at desc, purchase.id`

async function exportPurchases(tx: Transaction, asker: Asker, query: RequestTo<'GET /exports/purchases'>) {
  const paper = await createPaper(tx, asker, query)
  const { byMoney, byTradeIn } = paymentsForUnreturnedSql('purchase')
  const bills = await listInChunks(
    tx,
    sql`select id from purchase where shop_id = ${asker.shop} and ${dayInPeriodSql(query)} ${newestFirstSql}`,
    (ids) =>
      listViaJson<PurchaseRow>(
        tx,
        sql`
    select no, purchase.day, kind, supplier_invoice_no, total_paisa, ${byMoney} as paid_paisa, ${byTradeIn} as exchanged_paisa,
      returned_paisa, ${duePaisaSql} as due_paisa, ${isPurchaseReturnedSql} as is_fully_returned, voided_at is not null as is_void,
      (select name from party where party.shop_id = purchase.shop_id and party.id = purchase.party_id) as seller,
      (select name from app_user where app_user.id = user_id) as added_by, (
        select string_agg(label || case when pieces > 1 then ' ×' || pieces else '' end, ', ' order by position)
        from (
          select label, sum(pieces) as pieces, min(position) as position from purchase_line line
          where line.shop_id = purchase.shop_id and purchase_id = purchase.id group by label
        ) alike
      ) as goods
    from purchase ${withDebt('purchase')}
    where purchase.shop_id = ${asker.shop} and purchase.id = any(${ids}::uuid[]) ${newestFirstSql}`,
      ),
  )
  const liveBills = bills.filter((bill) => !bill.is_void)
  const boughtText = paper.formatPaisa(sumOf(liveBills, (bill) => bill.total_paisa - bill.returned_paisa))
  const owedText = paper.formatPaisa(sumOf(liveBills, (bill) => bill.due_paisa))
  // A deleted bill keeps its row, but without amounts: the columns must add up to the right total.
  const moneyColumn = (en: string, ur: string, field: keyof PurchaseRow & `${string}_paisa`) =>
    column('money', en, ur, (bill: PurchaseRow) => (bill.is_void ? null : bill[field]), {
      total: 'sum',
      secret: true,
    })
  return exportReport(paper, {
    title: { en: 'Purchases', ur: 'خریداری' },
    period: query,
    content: [
      table(bills, [
        column('code', 'No.', 'نمبر', (bill) => bill.no),
        column('day', 'Date', 'تاریخ', (bill) => bill.day),
        column('text', 'Seller', 'بیچنے والا', (bill) => bill.seller),
        column('text', 'Kind', 'قسم', (bill) => purchaseKindWords[bill.kind]),
        column('text', 'Dealer’s bill', 'ڈیلر کا بل', (bill) => bill.supplier_invoice_no),
        column('text', 'Items', 'مال', (bill) => bill.goods),
        moneyColumn('Total', 'کل', 'total_paisa'),
        moneyColumn('Paid', 'ادا', 'paid_paisa'),
        liveBills.some((bill) => bill.exchanged_paisa) &&
          moneyColumn('Exchanged goods', 'ایکسچینج میں مال', 'exchanged_paisa'),
        moneyColumn('Returned', 'واپسی', 'returned_paisa'),
        moneyColumn('Left', 'باقی', 'due_paisa'),
        column('text', 'Status', 'حالت', describeStatus),
        column('text', 'Added by', 'کس نے لکھا', (bill) => bill.added_by),
      ]),
    ],
    result: {
      secret: true,
      en: `After returns the shop bought for ${boughtText}. It still has ${owedText} to give on these bills.`,
      ur: `واپسی نکال کر ${boughtText} کی خریداری ہوئی۔ ان بلوں پر ${owedText} دینے باقی ہیں۔`,
    },
  })
}

const purchaseKindWords: Record<PurchaseKind, BilingualText> = {
  supplier: { en: 'From dealer', ur: 'ڈیلر سے' },
  walk_in: { en: 'Customer’s phone', ur: 'گاہک کا موبائل' },
  shop: { en: 'Other shop', ur: 'دوسری دکان' },
  trade_in: { en: 'Trade-in', ur: 'ایکسچینج' },
}

function describeStatus({ is_void, is_fully_returned, due_paisa }: PurchaseRow): BilingualText {
  if (is_void) return { en: 'Deleted', ur: 'ڈیلیٹ شدہ' }
  if (due_paisa) return { en: 'Udhaar', ur: 'ادھار' }
  return is_fully_returned ? { en: 'Returned', ur: 'واپس' } : { en: 'Paid', ur: 'ادا شدہ' }
}
