import { sumRupees, toRupees } from '../../../../contract/money.ts'
import type { AuditTax } from '../../../../contract/reports/audit-finance.ts'
import { listViaJson, sql, type Transaction } from '../../../core/database/database.ts'
import { column, figure, figures, notes, section, table } from '../../../core/documents/content.ts'
import type { Asker } from '../../../core/http/requests.ts'
import { walkInWords } from '../../../trade/paper/receipt.ts'
import { isLiveBillInPeriodSql, sumBills } from '../../figures/by-bill.ts'
import { readProfit } from '../../figures/by-book.ts'
import type { Period } from '../../figures/periods.ts'
import { type AuditSection, inEnglish, listTitle, withTotal } from '../section.ts'

const explanations = [
  {
    en: 'Taxable sales are the taxed bills without their tax, with any goods on them that bear none.',
    ur: 'ٹیکس والی فروخت ٹیکس والے بلوں کی رقم ہے، ٹیکس کے بغیر۔ ان بلوں کی بغیر ٹیکس والی چیزیں بھی اس میں ہیں۔',
  },
  {
    en: 'Tax given back counts on the day of the return. Tax on purchases is not recorded.',
    ur: 'واپس کیا گیا ٹیکس واپسی کے دن شمار ہوتا ہے۔ خرید پر ٹیکس درج نہیں ہوتا۔',
  },
]

export async function readAuditTax(tx: Transaction, { shop }: Asker, period: Period): Promise<AuditTax> {
  const { tax_collected_paisa, tax_returned_paisa } = await readProfit(tx, shop, period)
  // If the lines of a bill have different tax rates, show the rate of the line with the most tax.
  const rows = await listViaJson<AuditTax['rows'][number]>(
    tx,
    sql`
    select sale.id as invoice_id, (select name from party where shop_id = ${shop} and id = party_id) as party_name, no,
      day as date, rupees(total_paisa - tax_paisa) as taxable, line.tax_rate, line.tax_inclusive,
      rupees(returned_paisa) as returned_total, rupees(tax_paisa) as tax_amount
    from sale cross join lateral (
      select tax_rate, tax_inclusive from sale_line where shop_id = sale.shop_id and sale_id = sale.id order by tax_paisa desc limit 1
    ) line
    where ${isLiveBillInPeriodSql('sale', shop, period)} and tax_paisa > 0 order by day desc, created_at desc`,
  )
  return {
    invoices: (await sumBills(tx, 'sale', shop, period)).bills,
    taxed_invoices: rows.length,
    taxable_sales: sumRupees(rows.map((row) => row.taxable)),
    tax_on_invoices: toRupees(tax_collected_paisa),
    tax_net_of_returns: toRupees(tax_collected_paisa - tax_returned_paisa),
    rows,
    notes: inEnglish(explanations),
  }
}

export const taxSection: AuditSection = async (tx, asker, period, { maxRows }) => {
  const tax = await readAuditTax(tx, asker, period)
  return section({ en: 'Tax', ur: 'ٹیکس' }, [
    figures([
      figure('count', 'Bills', 'بل', tax.invoices),
      figure('count', 'Taxed bills', 'ٹیکس والے بل', tax.taxed_invoices),
      figure('rupees', 'Taxable sales', 'ٹیکس والی فروخت', tax.taxable_sales),
      figure('rupees', 'Tax collected', 'گاہکوں سے لیا ٹیکس', tax.tax_on_invoices),
      figure('rupees', 'Tax net of returns', 'واپسی نکال کر ٹیکس', tax.tax_net_of_returns, { strong: true }),
    ]),
    tax.rows.length > 0 &&
      table(
        tax.rows.slice(0, maxRows),
        [
          column('day', 'Date', 'تاریخ', (row) => row.date),
          column('code', 'No.', 'نمبر', (row) => row.no),
          column('text', 'Customer', 'گاہک', (row) => row.party_name ?? walkInWords),
          column('rupees', 'Taxable', 'قابلِ ٹیکس', (row) => row.taxable, withTotal),
          column('percent', 'Rate', 'شرح', (row) => row.tax_rate),
          column('rupees', 'Tax', 'ٹیکس', (row) => row.tax_amount, withTotal),
          column('rupees', 'Returned', 'واپسی', (row) => row.returned_total || null, withTotal),
        ],
        { title: listTitle('Taxed bills', 'ٹیکس والے بل', maxRows, tax.rows.length) },
      ),
    notes(explanations),
  ])
}
