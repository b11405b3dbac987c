/*
 * Loads the overview of one period and hands the same answer to the groups of cards. The range in
 * the state drives the query, the export path, the file name and the link to `/hisaab`, so
 * choosing another period changes them together. The header, the charts and the link at the bottom
 * don't wait for the answer; just the grid of cards gives way to LoadState.
 */
import { useState } from 'react'
import { Link } from 'react-router'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import { TrendCharts } from '../../foundation/home/TrendCharts.tsx'
import { LoadState, PageHeader, Text } from '../../foundation/kit/index.ts'
import { PeriodPicker, rangeOfPreset, rangeQuery, useCurrentPeriodState } from '../../foundation/periods.tsx'
import { CountsCard, ShopCards } from './FigureCards.tsx'
import { GoodsCards, PeopleCards, RecentCard } from './ListCards.tsx'
import { TradeCards } from './TradeCards.tsx'

/** Shows the most important figures of a period on one page. Each card opens the page with the details. */
export function OverviewPage() {
  const mayManage = useIsOwnerOrManager()
  // `useState` receives a function, so the preset is worked out on the first render and not again
  // on later ones. The page uses the pair that `useCurrentPeriodState` returns, not the raw state.
  const [range, setRange] = useCurrentPeriodState(useState(() => rangeOfPreset('today')))
  const { from, to } = range
  const { data: overview, error, refetch } = useShopQuery(`/api/v1/reports/overview?${rangeQuery(range)}`)
  // The Set drops a repeated date from the file name. A period from 2026-03-01 to 2026-03-01 gives
  // "business-overview-2026-03-01", while a longer one has the first and the last date in its
  // name.
  return (
    <div className="space-y-4">
      <PageHeader
        title="ov.title"
        help="ov.page"
        right={
          <ExportButtons
            path={`/api/v1/reports/overview/export?${rangeQuery(range)}`}
            formats={['pdf', 'xlsx']}
            name={['business-overview', ...new Set([from, to])].join('-')}
          />
        }
      />
      <TrendCharts />
      {/* Salesmen and technicians can't choose a period, because the server always sends them the figures of today. */}
      {mayManage ? (
        <PeriodPicker size="sm" value={range} onChange={setRange} />
      ) : (
        <Text text="counter.today" size="lg" bold />
      )}
      {overview ? (
        <div className="grid grid-cols-1 gap-3 wide:grid-cols-2">
          <TradeCards overview={overview} range={range} />
          <ShopCards overview={overview} />
          <PeopleCards overview={overview} />
          <GoodsCards overview={overview} />
          <RecentCard overview={overview} />
          <CountsCard overview={overview} />
        </div>
      ) : (
        <LoadState error={error} retry={refetch} />
      )}
      <Link
        to={`/hisaab?from=${from}&to=${to}`}
        className="choice no-print grid min-h-14 place-items-center rounded-control px-5"
      >
        <Text text="ov.fullHisaab" size="lg" align="center" bold />
      </Link>
    </div>
  )
}
