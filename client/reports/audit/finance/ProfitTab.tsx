import type { AuditPnl } from '../../../../contract/reports/audit-finance.ts'
import { BarChart, LineChart } from '../../../foundation/charts/index.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../../foundation/connection/session.ts'
import { CardList, Column, Columns, Facts, LoadState, Section } from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../../help/terms.ts'
import type { TextKey } from '../../../texts/index.ts'
import { FigureRow } from '../../books/figures.tsx'
import {
  AuditHero,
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
  if (!pnl) return <LoadState error={error} retry={refetch} />

  const { current, previous, series, granularity } = pnl
  const figure = mayManage ? 'net_profit' : 'net_sales'
  const labelOf = ({ bucket }: { bucket: string }) => bucketLabel(bucket, granularity)
  return (
    <Columns>
      <Column>
        <AuditHero
          testid="pnl-hero"
          tone={(current[figure] ?? 0) < 0 ? 'expense' : 'sell'}
          label={mayManage ? 'counter.netProfit' : 'audit.netSales'}
          help={mayManage ? 'audit.overview.realProfit' : 'audit.overview.netSales'}
          right={<PercentChange now={current[figure]} before={previous[figure]} />}
          value={formatReportMoney(current[figure])}
        >
          <Facts>
            <LabelledNumber k="audit.vsPrevious" v={formatReportMoney(previous[figure])} />
            {pick(`audit.gran.${granularity}`)}
          </Facts>
        </AuditHero>
        <AuditPanel help="audit.finance.series" shows={`audit.gran.${granularity}`}>
          <BarChart
            empty="audit.noData"
            data={series.map((row) => ({
              key: row.bucket,
              label: labelOf(row),
              value: row[figure] ?? 0,
              ...(mayManage && { hint: `${pick('audit.netSales')} ${formatReportNumber(row.net_sales)}` }),
            }))}
          />
        </AuditPanel>
        {mayManage && series.length > 1 && (
          <Section title="audit.chart.revenueVsProfit" help="audit.finance.salesVsProfit">
            <AuditPanel>
              <LineChart
                empty="audit.noData"
                labels={series.map(labelOf)}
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

type Statement = AuditPnl['current']

interface Line {
  label: TextKey
  help: HelpTerm
  of: (statement: Statement) => number | null
  write?: typeof formatReportNumber
  look?: 'strong' | 'muted'
}

function statementLines({ current, previous }: AuditPnl, mayManage: boolean): Line[] {
  const inEither = (...fields: (keyof Statement)[]) =>
    fields.some((field) => current[field] || previous[field])
  const less = { write: formatDeduction, look: 'muted' } as const
  const lines: (Line | false)[] = [
    { label: 'counter.grossSales', help: 'audit.finance.grossSales', of: (it) => it.gross_sales },
    inEither('discounts') && {
      label: 'counter.discounts',
      help: 'audit.finance.discounts',
      of: (it) => it.discounts,
      ...less,
    },
    inEither('sales_returns') && {
      label: 'counter.salesReturns',
      help: 'audit.finance.salesReturns',
      of: (it) => it.sales_returns,
      ...less,
    },
    { label: 'counter.netSales', help: 'audit.overview.netSales', of: (it) => it.net_sales, look: 'strong' },
    mayManage && { label: 'counter.cogs', help: 'audit.finance.cogs', of: (it) => it.cogs, ...less },
    mayManage && {
      label: 'counter.grossProfit',
      help: 'audit.finance.grossProfit',
      of: (it) => it.gross_profit,
      look: 'strong',
    },
    mayManage && {
      label: 'audit.expenses',
      help: 'audit.finance.opExpenses',
      of: (it) => it.operating_expenses,
      ...less,
    },
    mayManage && {
      label: 'counter.operatingProfit',
      help: 'audit.finance.operatingProfit',
      of: (it) => it.operating_profit,
    },
    mayManage &&
      inEither('repair_income', 'other_income') && {
        label: 'counter.otherIncome',
        help: 'audit.finance.otherIncome',
        of: (it) => (it.repair_income ?? 0) + (it.other_income ?? 0),
        write: formatAddition,
      },
    mayManage && {
      label: 'counter.netProfit',
      help: 'audit.overview.realProfit',
      of: (it) => it.net_profit,
      look: 'strong',
    },
    {
      label: 'counter.taxCollected',
      help: 'audit.finance.taxCollected',
      of: (it) => it.tax_collected,
      look: 'muted',
    },
    inEither('tax_returned') && {
      label: 'counter.taxReturned',
      help: 'report.taxReturned',
      of: (it) => it.tax_returned,
      look: 'muted',
    },
    inEither('tax_paid') && {
      label: 'counter.taxPaid',
      help: 'report.taxPaid',
      of: (it) => it.tax_paid,
      look: 'muted',
    },
    mayManage &&
      Boolean(current.owner_drawing) && {
        label: 'counter.ownerTook',
        help: 'audit.finance.ownerTook',
        of: (it) => it.owner_drawing,
        look: 'muted',
      },
  ]
  return lines.filter((line) => line !== false)
}

const AuditStatementRow = ({
  line: { label, help, of, write = formatReportNumber, look },
  current,
  previous,
}: { line: Line } & Pick<AuditPnl, 'current' | 'previous'>) => (
  <FigureRow
    label={label}
    help={help}
    figure={write(of(current))}
    before={formatReportNumber(of(previous))}
    strong={look === 'strong'}
    muted={look === 'muted'}
  />
)
