import { HandCoins } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { AuditSales } from '../../../../contract/reports/audit-trade.ts'
import { BarChart } from '../../../foundation/charts/index.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../../foundation/connection/session.ts'
import { Column, Columns, Facts, ListRow, LoadState } from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditHero,
  AuditLine,
  AuditPanel,
  bucketLabel,
  formatReportMoney,
  formatReportNumber,
  LabelledNumber,
  Num,
  NumberWithNoun,
  PercentChange,
  useAuditPeriodState,
  useWithAuditDays,
} from '../frame/index.ts'
import { BillRow, PaidAndCredit } from './bills.tsx'
import { SearchAndUsers, StatusCards, useTradeFilters } from './filters.tsx'
import { TradeList } from './TradeList.tsx'

export function SalesView() {
  const { pick } = useUiLanguage()
  const { query } = useAuditPeriodState()
  const { part } = useTradeFilters()
  // Keep the last answer while a filter changes. Otherwise the search field would disappear while the user types.
  const {
    data: sales,
    error,
    refetch,
  } = useShopQuery(`/api/v1/shop-audit/sales?${query}${part}`, { search: true })
  if (!sales) return <LoadState error={error} retry={refetch} />
  return (
    <>
      <Totals totals={sales.totals} />
      <StatusCards rows={sales.by_status} />
      <AuditPanel help="audit.trade.salesSeries" shows={`audit.gran.${sales.granularity}`}>
        <BarChart
          testid="trade-series"
          empty="audit.noData"
          data={sales.series.map(({ bucket, billed, on_credit }) => ({
            key: bucket,
            label: bucketLabel(bucket, sales.granularity),
            value: billed,
            hint: `${pick('audit.trade.onCredit')} ${formatReportNumber(on_credit)}`,
          }))}
        />
      </AuditPanel>
      <SearchAndUsers placeholder="audit.trade.searchSales" users={sales.by_user} />
      <Lists sales={sales} />
    </>
  )
}

function Totals({ totals }: Pick<AuditSales, 'totals'>) {
  const mayManage = useIsOwnerOrManager()
  const margin = totals.margin_pct === null ? '' : ` (${totals.margin_pct}%)`
  return (
    <div className="space-y-2">
      <Columns>
        <AuditHero
          testid="trade-hero"
          label="audit.trade.billed"
          help="audit.trade.billed"
          right={<PercentChange pct={totals.change_pct} />}
          value={formatReportMoney(totals.billed)}
        >
          <Facts>
            <NumberWithNoun v={totals.bills} k="audit.bills" />
            <NumberWithNoun v={totals.units} k="audit.trade.units" />
            {mayManage && totals.profit !== null && (
              <LabelledNumber k="counter.grossProfit" v={`${formatReportNumber(totals.profit)}${margin}`} />
            )}
          </Facts>
        </AuditHero>
        <PaidAndCredit
          totals={totals}
          paid={{ label: 'audit.trade.atCounter', help: 'audit.trade.atCounter', tone: 'ok' }}
          credit={{
            help: 'audit.trade.onCredit',
            tone: 'receivable',
            icon: <HandCoins />,
            valueClass: 'text-receivable',
          }}
          open={<LabelledNumber k="audit.doc.due" v={totals.due} />}
        />
      </Columns>
      <div className="flex flex-wrap gap-x-4">
        <AuditLine help="audit.trade.discounts">
          <LabelledNumber k="counter.discounts" v={totals.discount} />
        </AuditLine>
        <AuditLine help="common.tax">
          <LabelledNumber k="audit.trade.tax" v={totals.tax} />
        </AuditLine>
        <AuditLine help="audit.trade.returned">
          <LabelledNumber k="counter.salesReturns" v={totals.returned} />
        </AuditLine>
        <AuditLine help="audit.trade.avgBill">
          <LabelledNumber k="audit.trade.avgBill" v={totals.avg_bill} />
        </AuditLine>
      </div>
    </div>
  )
}

function Lists({ sales }: { sales: AuditSales }) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const withDays = useWithAuditDays()
  const mayManage = useIsOwnerOrManager()
  const { user, set } = useTradeFilters()
  return (
    <Columns>
      <Column>
        <TradeList name="byUser" testid="trade-by-user" rows={sales.by_user}>
          {(row) => (
            <ListRow
              wrap
              title={row.user_name ?? '—'}
              sub={
                <Facts>
                  <NumberWithNoun v={row.bills} k="audit.bills" />
                  <LabelledNumber k="counter.discounts" v={row.discount} />
                  {row.on_credit !== 0 && <LabelledNumber k="audit.trade.onCredit" v={row.on_credit} />}
                  {row.returns > 0 && <NumberWithNoun v={row.returns} k="audit.trade.returns" />}
                  {mayManage && row.profit !== null && (
                    <LabelledNumber k="counter.grossProfit" v={row.profit} />
                  )}
                </Facts>
              }
              right={<Num className="font-bold">{formatReportMoney(row.billed)}</Num>}
              pressed={row.user_id === user}
              onClick={() => set({ user: row.user_id === user ? null : row.user_id })}
            />
          )}
        </TradeList>
        <TradeList name="byCustomer" testid="trade-by-party" rows={sales.by_party}>
          {(row) => (
            <ListRow
              title={row.name ?? pick('audit.trade.walkIn')}
              sub={
                <Facts>
                  <NumberWithNoun v={row.bills} k="audit.bills" />
                  {row.due !== 0 && <LabelledNumber k="audit.doc.due" v={row.due} />}
                </Facts>
              }
              right={<Num className="font-bold">{formatReportMoney(row.billed)}</Num>}
              onClick={() =>
                navigate(row.party_id ? `/parties/${row.party_id}` : withDays('/invoices?kind=sale'))
              }
            />
          )}
        </TradeList>
      </Column>
      <TradeList name="bills" testid="trade-rows" rows={sales.rows} total={sales.rows_total}>
        {(bill) => (
          <BillRow
            bill={bill}
            party={bill.party_name ?? pick('audit.trade.walkIn')}
            amount={bill.billed}
            open={bill.due !== 0 && <LabelledNumber k="audit.doc.due" v={bill.due} />}
            to={`/sales/${bill.id}`}
          />
        )}
      </TradeList>
    </Columns>
  )
}
