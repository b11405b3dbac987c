import { useState } from 'react'
import { useNavigate } from 'react-router'
import type { TrendSeries } from '../../../contract/reports/dashboard.ts'
import { BarChart, LineChart } from '../charts/index.ts'
import { useShopQuery } from '../connection/queries.ts'
import { formatDayAndMonth, weekdayName } from '../format/dates.ts'
import { Card, MoneyAmount, Text } from '../kit/index.ts'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { dayReportPath } from './glance.ts'

const chartProps = { height: 130, empty: 'audit.noData' } as const

/** Charts of the last 7 or 30 days: sales and purchases, daily profit, and money to receive and to pay. */
export function TrendCharts() {
  const { pick, cls, ur } = useUiLanguage()
  const navigate = useNavigate()
  const [days, setDays] = useState<7 | 30>(7)
  // Keep showing the previous data until the new data has arrived, so that the page doesn't collapse.
  const [previousData, setPreviousData] = useState<TrendSeries>()
  const { data } = useShopQuery(`/api/v1/reports/trends?days=${days}`, {
    readPlaceholder: () => previousData,
  })
  if (!data) return null

  const { rows, totals, show_cost } = data
  const labels = rows.map(({ date }) => (rows.length > 7 ? formatDayAndMonth(date) : weekdayName(date, ur)))
  const createSeries = (
    label: TextValue,
    field: keyof TrendSeries['totals'],
    color: string,
    dash = false,
  ) => ({
    label: pick(label),
    values: rows.map((row) => row[field] ?? 0),
    color,
    dash,
  })
  return (
    <section className="space-y-2.5">
      <div className="flex flex-wrap items-center gap-1.5">
        <h2 className="me-auto">
          <Text text="trend.title" size="lg" bold />
        </h2>
        {([7, 30] as const).map((dayCount) => (
          <button
            key={dayCount}
            type="button"
            data-testid={`trend-${dayCount}`}
            aria-pressed={dayCount === days}
            onClick={() => {
              setPreviousData(data)
              setDays(dayCount)
            }}
            className={`choice min-h-9 rounded-full px-3.5 font-semibold ${cls('sm')}`}
          >
            {pick(`trend.d${dayCount}`)}
          </button>
        ))}
      </div>
      <div className="grid grid-cols-1 gap-2.5 wide:grid-cols-2 wide:*:odd:last:col-span-full">
        <Card
          testid="trend-trade"
          title={show_cost ? 'trend.salesPurchases' : 'ov.sales'}
          help="trend.salesPurchases"
        >
          <div className="flex flex-wrap gap-x-6 gap-y-2">
            <Total label="ov.sales" amount={totals.sales} />
            {show_cost && <Total label="ov.purchases" amount={totals.purchases} />}
          </div>
          <LineChart
            {...chartProps}
            labels={labels}
            series={[
              createSeries('ov.sales', 'sales', 'var(--accent)'),
              ...(show_cost ? [createSeries('ov.purchases', 'purchases', 'var(--ink)', true)] : []),
            ]}
          />
        </Card>
        {show_cost && (
          <Card testid="trend-profit" title="trend.profit" help="trend.profit">
            <Total label="trend.profitSum" amount={totals.profit} />
            <BarChart
              {...chartProps}
              data={rows.map(({ date, profit }, index) => ({
                key: date,
                label: labels[index]!,
                value: profit ?? 0,
              }))}
              onTap={({ key }) => navigate(dayReportPath({ from: key, to: key }))}
            />
          </Card>
        )}
        <Card testid="trend-debt" title="trend.debt" help="trend.debt">
          <div className="flex flex-wrap gap-x-6 gap-y-2">
            <Total label="counter.toGet" amount={totals.to_get} />
            <Total label="counter.toGive" amount={totals.to_give} />
          </div>
          <LineChart
            {...chartProps}
            labels={labels}
            series={[
              createSeries('counter.toGet', 'to_get', 'var(--receivable)'),
              createSeries('counter.toGive', 'to_give', 'var(--payable)', true),
            ]}
          />
        </Card>
      </div>
    </section>
  )
}

const Total = ({ label, amount }: { label: TextValue; amount: number | null }) => (
  <div>
    <Text text={label} size="sm" tone="muted" />
    <MoneyAmount signed value={amount} tone={(amount ?? 0) < 0 ? 'auto' : 'ink'} />
  </div>
)
