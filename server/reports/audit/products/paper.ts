/*
 * Builds the section of the audit paper on how well products sell. It reads the same period three
 * times, grouped by model, brand and category, and passes each result to `productsTable`, which
 * gives the three tables the same columns. The figures at the top and the thresholds in the note
 * come from the reading by model.
 */
import type { ProductClass } from '../../../../contract/reports/audit-goods.ts'
import type { DeviceCategory } from '../../../../contract/stock/values.ts'
import { column, figure, figures, notes, section, table } from '../../../core/documents/content.ts'
import type { BilingualText, Text } from '../../../core/documents/paper.ts'
import { categoryWords } from '../../../stock/unit-words.ts'
import { type AuditSection, listTitle } from '../section.ts'
import { type Products, readProducts } from './products.ts'

const classWords: Record<ProductClass, BilingualText> = {
  top: { en: 'Top', ur: 'ٹاپ' },
  average: { en: 'Average', ur: 'درمیانہ' },
  low: { en: 'Low', ur: 'کم' },
}

type Row = Products['rows'][number]

export const productsSection: AuditSection = async (tx, { shop }, period, { maxRows }) => {
  // Only this grouping includes items and free-text lines. The other two cover devices alone, so
  // the totals of the section must come from `models`.
  const models = await readProducts(tx, shop, period, 'model')
  const brands = await readProducts(tx, shop, period, 'brand')
  const types = await readProducts(tx, shop, period, 'category')
  // The thresholds come from the shop's settings and are the same in all three results.
  // `readProducts` tests for low first: with `low_units` 2 and 4 units sold in all, a model that
  // sold 2 is low, although it makes up half the sales.
  const { top_share, low_units } = models.thresholds
  // Shortens the rows only here, after classes and shares were calculated from all of them. An
  // average price of 0 means that there is none to show, so its cell is left blank.
  const productsTable = (
    en: string,
    ur: string,
    { rows }: Products,
    nameOf = (row: Row): Text => row.label,
  ) =>
    table(
      rows.slice(0, maxRows),
      [
        column('text', 'Name', 'نام', nameOf),
        column('text', 'Class', 'درجہ', (row) => classWords[row.performance]),
        column('count', 'Sold', 'بکے', (row) => row.units, { total: 'sum' }),
        column('percent', 'Share', 'حصہ', (row) => row.share),
        column('rupees', 'Net sales', 'خالص فروخت', (row) => row.revenue, { total: 'sum' }),
        column('rupees', 'Profit', 'منافع', (row) => row.profit, { total: 'sum', secret: true }),
        column('rupees', 'Average price', 'اوسط قیمت', (row) => row.avg_price || null),
        column('count', 'Days to sell', 'بکنے کے دن', (row) => row.avg_holding_days),
        column('count', 'Returned', 'واپس', (row) => row.returns, { total: 'sum' }),
        column('count', 'In stock', 'اسٹاک میں', (row) => row.in_stock),
      ],
      { title: listTitle(en, ur, maxRows, rows.length) },
    )
  // The table by type takes its names from `categoryWords`, because the label from SQL is just the
  // category with a capital letter and has no Urdu. The cast of `row.key` holds only for this
  // grouping, where the key is the category.
  return section({ en: 'Product performance', ur: 'کون سا مال کتنا بکا' }, [
    figures([
      figure('count', 'Units sold', 'کتنے بکے', models.total_units),
      figure('rupees', 'Net sales', 'خالص فروخت', models.total_revenue),
      figure('rupees', 'Profit on sales', 'فروخت پر منافع', models.total_profit, { secret: true }),
    ]),
    productsTable('By model', 'ماڈل کے حساب سے', models),
    productsTable('Devices by brand', 'ڈیوائسز، برانڈ کے حساب سے', brands),
    productsTable(
      'Devices by type',
      'ڈیوائسز، قسم کے حساب سے',
      types,
      (row) => categoryWords[row.key as DeviceCategory],
    ),
    notes([
      {
        en: `Top = ${top_share}% of units or more. Low = ${low_units} unit(s) or fewer. Tax and what came back are left out.`,
        ur: `ٹاپ = یونٹوں کا ${top_share}% یا زیادہ۔ کم = ${low_units} یونٹ یا کم۔ ٹیکس اور واپس آیا سامان شامل نہیں۔`,
      },
    ]),
  ])
}
