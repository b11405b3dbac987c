/*
 * Turns one profit and loss response into a headline figure, charts over time and a statement
 * listed line by line. The user's role is read once, and it decides which field leads the page,
 * whether the second chart appears and which statement lines exist. The statement is built as a
 * list of descriptions first; each row then reads its amount from the current and the previous
 * period. Apart from other income, which joins two fields, the amounts come ready from the server.
 */
import type { AuditPnl } from '../../../../contract/reports/audit-finance.ts'
import { BarChart, LineChart } from '../../../foundation/charts/index.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../../foundation/connection/session.ts'
import { CardList, Column, Columns, DotSeparated, LoadState, Section } from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../../help/terms.ts'
import type { TextKey } from '../../../texts/index.ts'
import { FigureRow } from '../../books/figures.tsx'
import {
  AuditMainFigure,
  AuditNotes,
  AuditPanel,
  bucketLabel,
  formatAddition,
  formatDeduction,
  formatReportMoney,
  formatReportNumber,
  LabelledNumber,
  PercentChange,
  useAuditPeriodState,
} from '../frame/index.ts'

/** Shows profit and loss, compared with the previous period. Users who may not see the profit get the sales instead. */
export function ProfitTab() {
  const { pick } = useUiLanguage()
  const mayManage = useIsOwnerOrManager()
  const { query } = useAuditPeriodState()
  const { data: pnl, error, refetch } = useShopQuery(`/api/v1/shop-audit/pnl?${query}`)
  // Has to come after all the hooks above, so that their number stays the same before and after
  // loading.
  if (!pnl) return <LoadState error={error} retry={refetch} />

  const { current, previous, series, granularity } = pnl
  // This one field feeds the headline, its comparison and the bar chart, so the three can't
  // disagree. `net_profit` may be null, hence the fallbacks to 0 where a number is compared or
  // drawn. A headline below 0 takes the expense tone; exactly 0 still counts as normal.
  const mainField = mayManage ? 'net_profit' : 'net_sales'
  // Used by both charts, so the same bucket is named alike in each.
  const rowLabel = ({ bucket }: { bucket: string }) => bucketLabel(bucket, granularity)
  // For owners and managers the bars show profit and carry the net sales as a hint; for others the
  // bars are the net sales already, so the hint would repeat them. The line chart needs at least
  // two buckets, as a single point makes no line.
  return (
    <Columns>
      <Column>
        <AuditMainFigure
          testid="pnl-hero"
          tone={(current[mainField] ?? 0) < 0 ? 'expense' : 'sell'}
          label={mayManage ? 'counter.netProfit' : 'audit.netSales'}
          help={mayManage ? 'audit.overview.realProfit' : 'audit.overview.netSales'}
          right={<PercentChange current={current[mainField]} previous={previous[mainField]} />}
          value={formatReportMoney(current[mainField])}
        >
          <DotSeparated>
            <LabelledNumber label="audit.vsPrevious" value={formatReportMoney(previous[mainField])} />
            {pick(`audit.gran.${granularity}`)}
          </DotSeparated>
        </AuditMainFigure>
        <AuditPanel help="audit.finance.series" helpSubject={`audit.gran.${granularity}`}>
          <BarChart
            empty="audit.noData"
            data={series.map((row) => ({
              key: row.bucket,
              label: rowLabel(row),
              value: row[mainField] ?? 0,
              ...(mayManage && { hint: `${pick('audit.netSales')} ${formatReportNumber(row.net_sales)}` }),
            }))}
          />
        </AuditPanel>
        {mayManage && series.length > 1 && (
          <Section title="audit.chart.revenueVsProfit" help="audit.finance.salesVsProfit">
            <AuditPanel>
              <LineChart
                empty="audit.noData"
                labels={series.map(rowLabel)}
                series={[
                  {
                    label: pick('audit.netSales'),
                    color: 'var(--accent)',
                    values: series.map((row) => row.net_sales),
                  },
                  {
                    label: pick('counter.netProfit'),
                    color: 'var(--ink)',
                    values: series.map((row) => row.net_profit ?? 0),
                  },
                ]}
              />
            </AuditPanel>
          </Section>
        )}
      </Column>
      <Column>
        <CardList>
          {statementLines(pnl, mayManage).map((line) => (
            <AuditStatementRow key={line.label} line={line} current={current} previous={previous} />
          ))}
        </CardList>
        <AuditNotes notes={pnl.notes} />
      </Column>
    </Columns>
  )
}

/**
 * Both periods have this shape, which lets one reader function serve either of them.
 */
type Statement = AuditPnl['current']

/**
 * Describes one row of the statement without holding any amounts.
 */
interface StatementLine {
  /**
   * Also serves as the React key of the row, so no two lines may share a label.
   */
  label: TextKey
  help: HelpTerm
  /**
   * A function instead of a field name, because a line may combine several fields, as other income
   * does.
   */
  readAmount: (statement: Statement) => number | null
  format?: typeof formatReportNumber
  emphasis?: 'strong' | 'muted'
}

/**
 * Builds the rows from gross sales down to net profit, followed by the tax collected and the
 * owner's drawings. The order of the array is the order on screen. Conditions that fail leave
 * `false` in the array, and the last step removes it. Users who may not manage keep only the sales
 * rows and the tax.
 */
function statementLines({ current, previous }: AuditPnl, mayManage: boolean): StatementLine[] {
  // Looks at both periods, so discounts of 0 now and 400 before still get their row and the
  // comparison isn't lost. Null and 0 both count as no amount.
  const hasAnyAmount = (...fields: (keyof Statement)[]) =>
    fields.some((field) => current[field] || previous[field])
  const deductionStyle = { format: formatDeduction, emphasis: 'muted' } as const
  const lines: (StatementLine | false)[] = [
    {
      label: 'counter.grossSales',
      help: 'audit.finance.grossSales',
      readAmount: (statement) => statement.gross_sales,
    },
    hasAnyAmount('discounts') && {
      label: 'counter.discounts',
      help: 'audit.finance.discounts',
      readAmount: (statement) => statement.discounts,
      ...deductionStyle,
    },
    hasAnyAmount('sales_returns') && {
      label: 'counter.salesReturns',
      help: 'audit.finance.salesReturns',
      readAmount: (statement) => statement.sales_returns,
      ...deductionStyle,
    },
    {
      label: 'counter.netSales',
      help: 'audit.overview.netSales',
      readAmount: (statement) => statement.net_sales,
      emphasis: 'strong',
    },
    mayManage && {
      label: 'counter.cogs',
      help: 'audit.finance.cogs',
      // The amount is read as it comes; the minus belongs to `deductionStyle`, so the sign is a
      // matter of display only.
      readAmount: (statement) => statement.cogs,
      ...deductionStyle,
    },
    mayManage && {
      label: 'counter.grossProfit',
      help: 'audit.finance.grossProfit',
      readAmount: (statement) => statement.gross_profit,
      emphasis: 'strong',
    },
    mayManage && {
      label: 'audit.expenses',
      help: 'audit.finance.opExpenses',
      readAmount: (statement) => statement.operating_expenses,
      ...deductionStyle,
    },
    mayManage && {
      label: 'counter.operatingProfit',
      help: 'audit.finance.operatingProfit',
      readAmount: (statement) => statement.operating_profit,
    },
    mayManage &&
      hasAnyAmount('repair_income', 'other_income') && {
        label: 'counter.otherIncome',
        help: 'audit.finance.otherIncome',
        // Null counts as 0, so a repair income of 300 with no other income gives 300. The row
        // appears if either field has an amount in either period.
        readAmount: (statement) => (statement.repair_income ?? 0) + (statement.other_income ?? 0),
        format: formatAddition,
      },
    mayManage && {
      label: 'counter.netProfit',
      help: 'audit.overview.realProfit',
      readAmount: (statement) => statement.net_profit,
      emphasis: 'strong',
    },
    {
      label: 'counter.taxCollected',
      help: 'audit.finance.taxCollected',
      // Not tied to the role, so everyone sees this row. It has no sign, as it isn't a step in the
      // calculation above it.
      readAmount: (statement) => statement.tax_collected,
      emphasis: 'muted',
    },
    mayManage &&
      Boolean(current.owner_drawing) && {
        label: 'counter.ownerTook',
        help: 'audit.finance.ownerTook',
        // This row depends on the current period alone, unlike the rows that use `hasAnyAmount`.
        readAmount: (statement) => statement.owner_drawing,
        emphasis: 'muted',
      },
  ]
  // Comparing with `false` also narrows the type, so callers get a plain list of lines.
  return lines.filter((line) => line !== false)
}

/**
 * Only the current figure uses the line's own format. The previous one is a plain number, so a
 * deduction carries its sign in one column only. Without a `format` both look alike.
 */
const AuditStatementRow = ({
  line: { label, help, readAmount, format = formatReportNumber, emphasis },
  current,
  previous,
}: { line: StatementLine } & Pick<AuditPnl, 'current' | 'previous'>) => (
  <FigureRow
    label={label}
    help={help}
    figure={format(readAmount(current))}
    previousFigure={formatReportNumber(readAmount(previous))}
    isTotal={emphasis === 'strong'}
    isMuted={emphasis === 'muted'}
  />
)
