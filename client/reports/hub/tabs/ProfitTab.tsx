/*
 * Shows the profit and loss of a period: the net result as the main figure, a statement that leads
 * to it line by line, and beside them the tax collected, the owner's drawings and three downloads.
 * The figures come from the server; apart from adding up two kinds of other income, the code only
 * chooses which lines to show and with which sign. `ProfitTab` loads the report and passes it to
 * `ProfitStatement`, which fetches the names of the expense categories itself.
 */
import type { ProfitLoss } from '../../../../contract/reports/tabs.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { ExportButtons } from '../../../foundation/documents/index.ts'
import { formatWhole, formatWithMinus, withCurrency } from '../../../foundation/format/index.ts'
import { CardList, Column, Columns, Figure, LoadState, Section, Text } from '../../../foundation/kit/index.ts'
import { type DateRange, rangeQuery } from '../../../foundation/periods.tsx'
import { nameOf } from '../../../foundation/text/translator.ts'
import { FigureRow } from '../../books/figures.tsx'
import { downloads, exportButtonProps } from '../downloads.ts'

/**
 * The label carries the sign of the net result, because the amount beside it is formatted with
 * `formatWhole`, which drops the minus: −8,750 is shown as a loss of 8,750. Exactly 0 counts as a
 * profit. The main figure and the last line of the statement both use this, so their wording
 * agrees.
 */
const netResultLabel = (netProfit: number) => (netProfit < 0 ? 'counter.netLoss' : 'counter.netProfit')

/** Formats an amount with a plus or minus sign. An amount that is rounded to 0 gets no sign. */
const formatWithSign = (amount: number) =>
  amount >= 0.5 ? `+ ${formatWhole(amount)}` : formatWithMinus(amount)

export function ProfitTab({ range }: { range: DateRange }) {
  const { data, error, refetch } = useShopQuery(`/api/v1/reports/profit-loss?${rangeQuery(range)}`)
  // Covers loading as well as failure. Everything below can rely on `data` being there, which is
  // also why the statement is a component of its own with hooks of its own.
  if (!data) return <LoadState error={error} retry={refetch} />
  // A result without a net profit is treated as 0, so it is labelled as a profit and not as a
  // loss.
  const netProfit = data.net_profit ?? 0
  // Tax and the owner's drawings are kept out of the statement's lines and stand in a list of
  // their own; drawings of 0 are left out. The three downloads are all marked `isForPeriod`, so
  // their files cover the same days as the report. Their section is excluded from printing.
  return (
    <Columns>
      <Column>
        <Figure
          isMain
          tone={netProfit < 0 ? 'expense' : 'sell'}
          label={netResultLabel(netProfit)}
          help="profit"
          value={withCurrency(formatWhole(netProfit))}
        />
        <ProfitStatement profitLoss={data} />
      </Column>
      <Column>
        <CardList>
          <FigureRow
            label="counter.taxCollected"
            help="report.taxCollected"
            figure={formatWhole(data.tax_collected)}
          />
          {data.owner_drawing !== 0 && (
            <FigureRow
              isMuted
              label="counter.ownerTook"
              help="report.ownerTook"
              figure={formatWhole(data.owner_drawing)}
            />
          )}
        </CardList>
        <div className="no-print">
          <Section title="counter.lists" help="report.lists">
            <CardList>
              {(['sales', 'purchases', 'expenses'] as const).map((list) => (
                <div key={list} className="flex items-center justify-between gap-3 px-4 py-2">
                  <Text text={`export.${list}`} bold />
                  <ExportButtons {...exportButtonProps(downloads[list], range)} />
                </div>
              ))}
            </CardList>
          </Section>
        </div>
      </Column>
    </Columns>
  )
}

/**
 * Lists the steps from sales to net result. Costs arrive as positive amounts and are negated
 * before `formatWithSign`, so each line shows its effect on the profit: a `cogs` of 40,000 reads
 * "− 40,000", and one of −40,000, when returns exceed sales, reads "+ 40,000".
 */
function ProfitStatement({ profitLoss }: { profitLoss: ProfitLoss }) {
  // Needed for the names of expenses only, so the statement doesn't wait for it. Until the
  // categories arrive, or if a key isn't among them, the key itself serves as the name.
  const categories = useShopQuery('/api/v1/expenses/categories').data
  // These defaults apply to fields that are `undefined`, so a figure left out of the response is
  // shown as 0.
  const {
    discounts,
    sales_returns,
    cogs = 0,
    gross_profit = 0,
    operating_profit = 0,
    net_profit = 0,
  } = profitLoss
  // Both kinds share one line, which is hidden if their sum is 0. The sum can be negative: −600
  // from repairs and 0 from elsewhere reads "− 600".
  const otherIncome = profitLoss.repair_income + profitLoss.other_income
  // With discounts or returns, sales take several lines, from gross to net, with a zero discount
  // or zero returns left out; without either, a single line is enough. The profit after expenses
  // appears only if there were expenses in total. Subtotals use `formatWithMinus`, which marks
  // losses but puts no plus before gains, unlike the lines that add or subtract.
  return (
    <CardList>
      {discounts || sales_returns ? (
        <>
          <FigureRow
            label="counter.grossSales"
            help="report.grossSales"
            figure={formatWhole(profitLoss.gross_sales)}
          />
          {discounts !== 0 && (
            <FigureRow
              isMuted
              label="counter.discounts"
              help="report.discounts"
              figure={formatWithSign(-discounts)}
            />
          )}
          {sales_returns !== 0 && (
            <FigureRow
              isMuted
              label="counter.salesReturns"
              help="report.salesReturns"
              figure={formatWithSign(-sales_returns)}
            />
          )}
          <FigureRow
            label="counter.netSales"
            help="report.netSales"
            figure={formatWithMinus(profitLoss.net_sales)}
          />
        </>
      ) : (
        <FigureRow label="counter.sold" help="report.netSales" figure={formatWhole(profitLoss.sales)} />
      )}
      <FigureRow isMuted label="counter.cogs" help="report.cogs" figure={formatWithSign(-cogs)} />
      <FigureRow
        isTotal
        label="counter.grossProfit"
        help="report.grossProfit"
        figure={formatWithMinus(gross_profit)}
      />
      {Object.entries(profitLoss.expenses).map(([key, amount]) => (
        <FigureRow
          key={key}
          isMuted
          label={nameOf(categories?.find((category) => category.key === key) ?? { name: key })}
          figure={formatWithSign(-amount)}
        />
      ))}
      {profitLoss.total_expenses !== 0 && (
        <FigureRow
          label="counter.operatingProfit"
          help="report.operatingProfit"
          figure={formatWithMinus(operating_profit)}
        />
      )}
      {otherIncome !== 0 && (
        <FigureRow
          label="counter.otherIncome"
          help="report.otherIncome"
          figure={formatWithSign(otherIncome)}
        />
      )}
      <FigureRow
        isTotal
        label={netResultLabel(net_profit)}
        help="report.netProfit"
        figure={formatWhole(net_profit)}
      />
    </CardList>
  )
}
