/*
 * Draws two charts from figures that are already loaded, and makes their parts open the matching
 * screens. A bar leads to the report of its day, and a slice carries its own path in `to`. The
 * user's role decides which cash figure appears, and the shop's trade lines decide where the stock
 * slice leads.
 */
import { useNavigate } from 'react-router'
import type { DashboardFigures } from '../../../contract/reports/dashboard.ts'
import { BarChart, DonutChart } from '../charts/index.ts'
import { useIsOwnerOrManager, useTradeLines } from '../connection/session.ts'
import { weekdayName } from '../format/dates.ts'
import { Card } from '../kit/index.ts'
import type { DateRange } from '../periods.tsx'
import { stockLink } from '../shell/jobs.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { dayReportPath } from './glance.ts'

/** Charts of the week's sales and of where the shop's money is. */
export function HomeCharts({ figures, range }: { figures: DashboardFigures; range: DateRange }) {
  const { pick, ur } = useUiLanguage()
  const navigate = useNavigate()
  const tradeLines = useTradeLines()
  // Owners and managers see the cash in hand, or 0 if the figure is missing. Other users see only
  // today's cash, and their slice opens the report for the chosen range. This is the only use of
  // `range`; the bars always show the seven-day figures.
  const cashSlice = useIsOwnerOrManager()
    ? { label: pick('audit.cashBank'), value: figures.cash_in_hand ?? 0, to: '/more/cash' }
    : { label: pick('home.todayCash'), value: figures.today_cash, to: dayReportPath(range) }
  // A bar's key is its date, so a tap opens a report that begins and ends on that day. Negative
  // cash can't be a slice, so -500 becomes 0. Money the shop owes is marked as outside the total,
  // because it isn't the shop's own. The stock slice uses the asking value only if the cost value
  // is missing; a cost of 0 stays 0.
  return (
    <div className="grid grid-cols-1 gap-2.5 wide:grid-cols-2">
      <Card testid="home-bars" title="home.week" help="counter.chart.week">
        <BarChart
          height={120}
          empty="audit.noData"
          data={figures.sales_7d.map(({ date, total }) => ({
            key: date,
            label: weekdayName(date, ur),
            value: total,
          }))}
          onTap={({ key }) => navigate(dayReportPath({ from: key, to: key }))}
        />
      </Card>
      <Card testid="home-donut" title="home.moneySplit" help="counter.chart.moneySplit">
        <DonutChart
          size={6.5}
          empty="audit.noData"
          data={[
            { ...cashSlice, value: Math.max(0, cashSlice.value) },
            {
              label: pick('counter.toGet'),
              value: figures.receivable,
              to: '/khata?f=get',
            },
            {
              label: pick('counter.toGive'),
              value: figures.payable,
              to: '/khata?f=give',
              isOutsideTotal: true,
            },
            {
              label: pick('home.worth'),
              value: figures.stock_value_cost ?? figures.stock_value_asking,
              to: stockLink(tradeLines).to,
            },
          ]}
          onTap={({ to }) => navigate(to)}
        />
      </Card>
    </div>
  )
}
