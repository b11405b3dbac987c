import { toRupees } from '../../../../contract/money.ts'
import type { AuditPnl } from '../../../../contract/reports/audit-finance.ts'
import type { Transaction } from '../../../core/database/database.ts'
import { column, notes, section, table } from '../../../core/documents/content.ts'
import type { BilingualText } from '../../../core/documents/paper.ts'
import type { Asker } from '../../../core/http/requests.ts'
import { listProfits, type Profit, readProfit } from '../../figures/by-book.ts'
import { type AuditPeriod, chooseGranularity } from '../../figures/periods.ts'
import { profitWords } from '../../figures/profit-words.ts'
import { inRupees } from '../../figures/rupees.ts'
import { type AuditSection, bucketColumn, inEnglish } from '../section.ts'

const explanations = [
  {
    en: 'A return counts on the day it came back. Deleted bills are left out.',
    ur: 'واپسی اسی دن شمار ہوتی ہے جس دن مال واپس آیا۔ ڈیلیٹ شدہ بل شامل نہیں۔',
  },
  {
    en: 'Tax is collected for the government and is no part of sales.',
    ur: 'ٹیکس حکومت کے لیے لیا جاتا ہے اور فروخت میں شامل نہیں۔',
  },
]

export async function readAuditPnl(tx: Transaction, { shop }: Asker, period: AuditPeriod): Promise<AuditPnl> {
  const series = await listProfits(tx, shop, period)
  return {
    current: toProfitStatement(await readProfit(tx, shop, period)),
    previous: toProfitStatement(await readProfit(tx, shop, period.previous)),
    series: series.map(({ bucket, net_sales_paisa, net_profit_paisa }) => ({
      bucket,
      net_sales: toRupees(net_sales_paisa),
      net_profit: toRupees(net_profit_paisa),
    })),
    granularity: chooseGranularity(period),
    notes: inEnglish(explanations),
  }
}

type Statement = AuditPnl['current']

function toProfitStatement(profit: Profit): Statement {
  const { expenses: _, tax_returned: __, tax_paid: ___, total_expenses, ...lines } = inRupees(profit)
  return { ...lines, operating_expenses: total_expenses }
}

type Line = [field: keyof Statement, name: BilingualText, lineKind?: 'less' | 'sum']

const linesToNetSales: Line[] = [
  ['gross_sales', profitWords.gross_sales],
  ['discounts', profitWords.discounts, 'less'],
  ['sales_returns', profitWords.sales_returns, 'less'],
  ['net_sales', profitWords.net_sales, 'sum'],
]
const linesToNetProfit: Line[] = [
  ['cogs', profitWords.cogs, 'less'],
  ['gross_profit', profitWords.gross_profit, 'sum'],
  ['operating_expenses', profitWords.operating_expenses, 'less'],
  ['operating_profit', profitWords.operating_profit, 'sum'],
  ['repair_income', profitWords.repair_income],
  ['other_income', profitWords.other_income],
  ['net_profit', profitWords.net_profit, 'sum'],
]
const taxLine: Line = ['tax_collected', { en: 'Apart: tax collected', ur: 'الگ: وصول شدہ ٹیکس' }]
const drawingsLine: Line = ['owner_drawing', { en: 'Apart: owner took out', ur: 'الگ: مالک نے نکالے' }]

/**
 * The profit and loss statement. Subtracted amounts are negative, so each bold line is the sum of the lines above it. `noSecret`:
 * why everybody may see a part whose name sounds like cost or profit.
 */
export const pnlSection: AuditSection = async (tx, asker, period, { paper }) => {
  const pnl = await readAuditPnl(tx, asker, period)
  // Leave out secret rows here, because the mark `secret` hides only whole columns and tables.
  const lines = paper.showsSecrets
    ? [...linesToNetSales, ...linesToNetProfit, taxLine, drawingsLine]
    : [...linesToNetSales, taxLine]
  const createAmountReader =
    (statement: Statement) =>
    ([field, , lineKind]: Line) =>
      lineKind === 'less' ? 0 - statement[field]! : statement[field]
  const secrecyOptions = {
    noSecret: 'its lines of cost and profit are left out for users who may not see them',
  }
  return section(
    { en: 'Profit & loss', ur: 'نفع و نقصان' },
    [
      table(
        lines,
        [
          column('text', 'Line', 'مد', ([, name]) => name),
          column('rupees', 'This period', 'یہ عرصہ', createAmountReader(pnl.current)),
          column('rupees', 'Period before', 'پچھلا عرصہ', createAmountReader(pnl.previous)),
        ],
        { rowStyle: ([, , lineKind]) => lineKind === 'sum' && 'strong' },
      ),
      table(
        pnl.series.filter((row) => row.net_sales || row.net_profit),
        [
          bucketColumn(pnl.granularity),
          column('rupees', 'Net sales', 'خالص فروخت', (row) => row.net_sales, { total: 'sum' }),
          column('rupees', 'Real profit', 'اصل منافع', (row) => row.net_profit, {
            total: 'sum',
            secret: true,
          }),
        ],
        { title: { en: 'Over the period', ur: 'عرصے کے دوران' } },
      ),
      notes(explanations),
    ],
    secrecyOptions,
  )
}
