/*
 * Builds the profit and loss statement for a period, as rupee figures for the screen and as an
 * exported document. Both routes take their numbers from readProfit. The export uses it for the
 * closing sentence, and profitLossBlocks uses it for the statement lines, so both must get the
 * same shop and period.
 */
import type { Paisa } from '../../../contract/money.ts'
import type { ProfitLoss } from '../../../contract/reports/tabs.ts'
import type { Transaction } from '../../core/database/database.ts'
import { type Block, column, figure, figures, table } from '../../core/documents/content.ts'
import { type BilingualText, createPaper } from '../../core/documents/paper.ts'
import { exportReport } from '../../core/documents/reports.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../../core/http/requests.ts'
import { accountWords, deletedExpenseAccount, listLedgerAccounts } from '../books/accounts.ts'
import { readProfit } from '../figures/by-book.ts'
import { type Period, readPeriod } from '../figures/periods.ts'
import { profitWords as profitLabels } from '../figures/profit-words.ts'
import { eachInRupees, inRupees } from '../figures/rupees.ts'

export const profitLoss = defineRoutes((on) => {
  on.get('/reports/profit-loss', { who: ownerOrManager }, async (tx, asker, query): Promise<ProfitLoss> => {
    // Takes the two tax figures out of the result, so the rest can be spread into the response
    // without them.
    const {
      tax_returned: _,
      tax_paid: __,
      ...profit
    } = inRupees(await readProfit(tx, asker.shop, readPeriod(asker, query)))
    // expenses is a map of amounts by key and needs its own conversion. It must come after the
    // spread, which would otherwise put the unconverted map back.
    return { ...profit, sales: profit.net_sales, expenses: eachInRupees(profit.expenses) }
  })
  on.get('/exports/profit-loss', { who: ownerOrManager }, exportProfitLoss)
})

async function exportProfitLoss(tx: Transaction, asker: Asker, query: RequestTo<'GET /exports/profit-loss'>) {
  const period = readPeriod(asker, query)
  const paper = await createPaper(tx, asker, query)
  const { net_profit_paisa: netProfitPaisa } = await readProfit(tx, asker.shop, period)
  // The sentence says lost or earned in words, so the amount drops its sign. A result of exactly 0
  // counts as earned.
  const amountText = paper.formatPaisa(Math.abs(netProfitPaisa))
  return exportReport(paper, {
    title: { en: 'Profit and loss', ur: 'نفع و نقصان' },
    secret: true,
    period,
    content: await profitLossBlocks(tx, asker.shop, period),
    result:
      netProfitPaisa < 0
        ? {
            en: `After all expenses the shop lost ${amountText}.`,
            ur: `تمام خرچوں کے بعد دکان کو ${amountText} کا نقصان ہوا۔`,
          }
        : {
            en: `After all expenses the shop earned ${amountText}.`,
            ur: `تمام خرچوں کے بعد دکان کو ${amountText} کا منافع ہوا۔`,
          },
  })
}

/**
 * The profit statement, from sales down to net profit. Subtracted amounts are negative, so each bold line is the sum of the lines
 * above it.
 */
async function profitLossBlocks(tx: Transaction, shop: string, period: Period): Promise<Block[]> {
  const profit = await readProfit(tx, shop, period)
  const accounts = await listLedgerAccounts(tx, shop)
  // The profit has bare expense keys, while ledger accounts prefix them with "expense:". An
  // expense whose account is no longer listed gets a substitute name, so its amount stays in the
  // statement.
  const expenseName = (key: string) =>
    accountWords(accounts.find((account) => account.key === `expense:${key}`) ?? deletedExpenseAccount(key))
  const createLine = (name: BilingualText, paisa: Paisa) => ({ name, paisa, isSum: false })
  // Returns an array so that the caller can spread it, and a zero amount adds no line. A negated
  // zero is caught too, because -0 === 0 is true.
  const lineIfNonZero = (name: BilingualText, paisa: Paisa) => (paisa === 0 ? [] : [createLine(name, paisa)])
  const createSumLine = (name: BilingualText, paisa: Paisa) => ({ name, paisa, isSum: true })

  // For example, sales of 100000 less discounts of 5000 give net sales of 95000, and goods costing
  // 70000 leave a gross profit of 25000. The cost is written as 0 - x because negating 0 gives -0,
  // which can be formatted with a minus sign. Operating profit is left out without expenses, as it
  // would repeat the gross profit. A loss changes the label but keeps its negative amount.
  const lines = [
    createLine(profitLabels.gross_sales, profit.gross_sales_paisa),
    ...lineIfNonZero(profitLabels.discounts, -profit.discounts_paisa),
    ...lineIfNonZero(profitLabels.sales_returns, -profit.sales_returns_paisa),
    createSumLine(profitLabels.net_sales, profit.net_sales_paisa),
    createLine(profitLabels.cogs, 0 - profit.cogs_paisa),
    createSumLine(profitLabels.gross_profit, profit.gross_profit_paisa),
    ...Object.entries(profit.expenses).map(([key, paisa]) => createLine(expenseName(key), -paisa)),
    ...(profit.total_expenses_paisa
      ? [createSumLine(profitLabels.operating_profit, profit.operating_profit_paisa)]
      : []),
    ...lineIfNonZero(profitLabels.repair_income, profit.repair_income_paisa),
    ...lineIfNonZero(profitLabels.other_income, profit.other_income_paisa),
    profit.net_profit_paisa < 0
      ? createSumLine({ en: 'Loss (after expenses)', ur: 'نقصان (خرچوں کے بعد)' }, profit.net_profit_paisa)
      : createSumLine(profitLabels.net_profit, profit.net_profit_paisa),
  ]
  // Tax and the owner's withdrawals stand in a separate block, because they are not part of the
  // sums above. Withdrawals of 0 become null, while collected tax keeps its 0.
  return [
    table(
      lines,
      [column('text', 'Line', 'مد', (row) => row.name), column('money', 'Amount', 'رقم', (row) => row.paisa)],
      { rowStyle: (row) => row.isSum && 'strong', secret: true },
    ),
    figures(
      [
        figure('money', 'Tax collected', 'گاہکوں سے لیا ٹیکس', profit.tax_collected_paisa),
        figure(
          'money',
          'Owner took out (not an expense)',
          'مالک نے نکالے (خرچہ نہیں)',
          profit.owner_drawing_paisa || null,
        ),
      ],
      { title: { en: 'No part of the profit', ur: 'منافع میں شامل نہیں' }, secret: true },
    ),
  ]
}
