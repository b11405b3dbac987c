/*
 * Reports what the shop sold in the audit period. The period and the trade filters form one
 * request, whose answer supplies the totals, the status cards, the chart and the lists. Control
 * also runs back: a click on a user's row changes the filter through the same hook from which
 * `SalesView` reads its query. Profit is shown only to owners and managers, and only if the server
 * sent it.
 */
import { HandCoins } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { AuditSales } from '../../../../contract/reports/audit-trade.ts'
import { BarChart } from '../../../foundation/charts/index.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { useIsOwnerOrManager } from '../../../foundation/connection/session.ts'
import { Column, Columns, DotSeparated, ListRow, LoadState } from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditMainFigure,
  AuditPanel,
  bucketLabel,
  formatReportMoney,
  formatReportNumber,
  InlineNumber,
  LabelledNumber,
  MutedLine,
  NumberWithNoun,
  PercentBadge,
  useAuditPeriodState,
} from '../frame/index.ts'
import { BillRow, PaidAndUdhaar } from './bills.tsx'
import { SearchAndUsers, StatusCards, useTradeFilters } from './filters.tsx'
import { TradeList } from './TradeList.tsx'

export function SalesView() {
  const { pick } = useUiLanguage()
  // The period's query comes first in the path and `filterQuery` is appended to it as it is, so
  // the latter must bring its own separator.
  const { query } = useAuditPeriodState()
  const { filterQuery } = useTradeFilters()
  // Keep the last answer while a filter changes. Otherwise the search field would disappear while the user types.
  const {
    data: sales,
    error,
    refetch,
  } = useShopQuery(`/api/v1/shop-audit/sales?${query}${filterQuery}`, { search: true })
  // Applies as long as there is no answer to show. Once there is one, the option `search` keeps it
  // in place during a change of filter, so this return does not replace the page.
  if (!sales) return <LoadState error={error} retry={refetch} />
  // Status cards get the rows unfiltered, unlike in the purchases report. A bar's height is the
  // billed amount, and its hint names the part on credit, even when that is 0. `bucketLabel` needs
  // the granularity of the answer, because the server decides how the period is divided.
  return (
    <>
      <Totals totals={sales.totals} />
      <StatusCards rows={sales.by_status} />
      <AuditPanel help="audit.trade.salesSeries" helpSubject={`audit.gran.${sales.granularity}`}>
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

/**
 * Shows the main figure beside the split into paid and udhaar, with the smaller sums in a line
 * below. Those sums, such as discounts and tax, stay visible at 0, so the line keeps its shape
 * from one period to the next.
 */
function Totals({ totals }: Pick<AuditSales, 'totals'>) {
  // Both this role and a profit other than null are needed for the profit to appear. A profit of 0
  // is still shown.
  const mayManage = useIsOwnerOrManager()
  // The percentage can be missing although there is a profit. A `margin_pct` of 12 gives " (12%)"
  // with its leading space, and null gives an empty text, so that the profit stands alone without
  // an empty pair of brackets.
  const marginText = totals.margin_pct === null ? '' : ` (${totals.margin_pct}%)`
  return (
    <div className="space-y-2">
      <Columns>
        <AuditMainFigure
          testid="trade-hero"
          label="audit.trade.billed"
          help="audit.trade.billed"
          right={<PercentBadge pct={totals.change_pct} />}
          value={formatReportMoney(totals.billed)}
        >
          <DotSeparated>
            <NumberWithNoun value={totals.bills} label="audit.bills" />
            <NumberWithNoun value={totals.units} label="audit.trade.units" />
            {mayManage && totals.profit !== null && (
              <LabelledNumber
                label="counter.grossProfit"
                value={`${formatReportNumber(totals.profit)}${marginText}`}
              />
            )}
          </DotSeparated>
        </AuditMainFigure>
        <PaidAndUdhaar
          totals={totals}
          paidTile={{ label: 'audit.trade.atCounter', help: 'audit.trade.atCounter', tone: 'ok' }}
          udhaarTile={{
            help: 'audit.trade.onCredit',
            tone: 'receivable',
            icon: <HandCoins />,
            valueClass: 'text-receivable',
          }}
          unpaid={<LabelledNumber label="audit.doc.due" value={totals.due} />}
        />
      </Columns>
      <div className="flex flex-wrap gap-x-4">
        <MutedLine help="audit.trade.discounts">
          <LabelledNumber label="counter.discounts" value={totals.discount} />
        </MutedLine>
        <MutedLine help="common.tax">
          <LabelledNumber label="audit.trade.tax" value={totals.tax} />
        </MutedLine>
        <MutedLine help="audit.trade.returned">
          <LabelledNumber label="counter.salesReturns" value={totals.returned} />
        </MutedLine>
        <MutedLine help="audit.trade.avgBill">
          <LabelledNumber label="audit.trade.avgBill" value={totals.avg_bill} />
        </MutedLine>
      </div>
    </div>
  )
}

/**
 * The three lists come from one answer but react differently to a click: a user sets a filter, a
 * customer opens the party page, and a bill opens the sale. Rows without a customer name count as
 * walk-in sales, and without a `party_id` the click opens the list of sales invoices.
 */
function Lists({ sales }: { sales: AuditSales }) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  // Guards the profit in the rows by user, by the same two conditions as in the totals.
  const mayManage = useIsOwnerOrManager()
  // A click on a user's row works as a switch. If `user` is `a`, a click on the row of `a` sets
  // the filter to null and so removes it, while a click on the row of `b` replaces it with `b`.
  // The same comparison marks the selected row.
  const { user, changeFilters } = useTradeFilters()
  // Credit and due amounts are compared with 0 instead of being tested for truth, because React
  // would print a bare 0. A negative amount therefore stays visible.
  return (
    <Columns>
      <Column>
        <TradeList name="byUser" testid="trade-by-user" rows={sales.by_user}>
          {(row) => (
            <ListRow
              wrap
              title={row.user_name ?? '—'}
              sub={
                <DotSeparated>
                  <NumberWithNoun value={row.bills} label="audit.bills" />
                  <LabelledNumber label="counter.discounts" value={row.discount} />
                  {row.on_credit !== 0 && (
                    <LabelledNumber label="audit.trade.onCredit" value={row.on_credit} />
                  )}
                  {row.returns > 0 && <NumberWithNoun value={row.returns} label="audit.trade.returns" />}
                  {mayManage && row.profit !== null && (
                    <LabelledNumber label="counter.grossProfit" value={row.profit} />
                  )}
                </DotSeparated>
              }
              right={<InlineNumber className="font-bold">{formatReportMoney(row.billed)}</InlineNumber>}
              isSelected={row.user_id === user}
              onClick={() => changeFilters({ user: row.user_id === user ? null : row.user_id })}
            />
          )}
        </TradeList>
        <TradeList name="byCustomer" testid="trade-by-party" rows={sales.by_party}>
          {(row) => (
            <ListRow
              title={row.name ?? pick('audit.trade.walkIn')}
              sub={
                <DotSeparated>
                  <NumberWithNoun value={row.bills} label="audit.bills" />
                  {row.due !== 0 && <LabelledNumber label="audit.doc.due" value={row.due} />}
                </DotSeparated>
              }
              right={<InlineNumber className="font-bold">{formatReportMoney(row.billed)}</InlineNumber>}
              onClick={() => navigate(row.party_id ? `/parties/${row.party_id}` : '/invoices?kind=sale')}
            />
          )}
        </TradeList>
      </Column>
      <TradeList name="bills" testid="trade-rows" rows={sales.rows} totalCount={sales.rows_total}>
        {(bill) => (
          <BillRow
            bill={bill}
            party={bill.party_name ?? pick('audit.trade.walkIn')}
            amount={bill.billed}
            unpaid={bill.due !== 0 && <LabelledNumber label="audit.doc.due" value={bill.due} />}
            to={`/sales/${bill.id}`}
          />
        )}
      </TradeList>
    </Columns>
  )
}
