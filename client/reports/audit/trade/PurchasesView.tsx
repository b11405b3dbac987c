/*
 * Reports what the shop bought in the audit period. The period and the trade filters together form
 * one request, and its answer supplies the totals, the status cards, the chart, the user filter
 * and the lists. The totals and the list rows share small helpers for the number of bills and
 * phones and for the amount owed. Rows lead on to the supplier or the purchase, except those by
 * user, which are not clickable.
 */
import { Send } from 'lucide-react'
import type { ReactNode } from 'react'
import { useNavigate } from 'react-router'
import type { AuditPurchases } from '../../../../contract/reports/audit-trade.ts'
import { BarChart } from '../../../foundation/charts/index.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { useShouldShowPhoneCount } from '../../../foundation/connection/session.ts'
import { Column, Columns, ListRow, LoadState } from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditMainFigure,
  AuditPanel,
  bucketLabel,
  DotSeparatedLines,
  formatReportMoney,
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

export function PurchasesView() {
  const { pick } = useUiLanguage()
  const { query } = useAuditPeriodState()
  const shouldShowPhoneCount = useShouldShowPhoneCount()
  // `filterQuery` is joined directly to the period's query, so it has to bring its own leading
  // separator when it is not empty.
  const { filterQuery } = useTradeFilters()
  // `search` keeps the last answer while a filter changes. Without it, `purchases` would be
  // missing for a moment and the early return would remove the search field during typing.
  const {
    data: purchases,
    error,
    refetch,
  } = useShopQuery(`/api/v1/shop-audit/purchases?${query}${filterQuery}`, {
    search: true,
  })
  if (!purchases) return <LoadState error={error} retry={refetch} />
  // The status `returned` gets no card; returns to suppliers have their own line below the totals.
  // The hint of a bar is undefined when the phone count should not be shown.
  return (
    <>
      <Totals totals={purchases.totals} />
      <StatusCards rows={purchases.by_status.filter(({ status }) => status !== 'returned')} />
      <AuditPanel help="audit.trade.purchaseSeries" helpSubject={`audit.gran.${purchases.granularity}`}>
        <BarChart
          testid="trade-series"
          tone="var(--payable)"
          empty="audit.noData"
          data={purchases.series.map(({ bucket, total, phones }) => ({
            key: bucket,
            label: bucketLabel(bucket, purchases.granularity),
            value: total,
            hint: shouldShowPhoneCount(phones) ? `${phones} ${pick('audit.phones', phones)}` : undefined,
          }))}
        />
      </AuditPanel>
      <SearchAndUsers placeholder="audit.trade.searchPurchases" users={purchases.by_user} />
      <Lists purchases={purchases} />
    </>
  )
}

/**
 * `items` is shown unless it is 0, and the line about returns needs at least one. The amount owed
 * in the udhaar tile stays even at 0, unlike in the rows below. The line about returns joins count
 * and amount into one text, so 2 returns start it with "2 · ".
 */
function Totals({ totals }: Pick<AuditPurchases, 'totals'>) {
  return (
    <div className="space-y-2">
      <Columns>
        <AuditMainFigure
          testid="trade-hero"
          tone="buy"
          label="audit.trade.bought"
          help="audit.trade.bought"
          right={<PercentBadge pct={totals.change_pct} />}
          value={formatReportMoney(totals.total)}
        >
          <BillsAndPhones
            {...totals}
            extraText={
              totals.items !== 0 && <NumberWithNoun value={totals.items} label="audit.trade.items" />
            }
          />
        </AuditMainFigure>
        <PaidAndUdhaar
          totals={totals}
          paidTile={{ label: 'audit.trade.paidNow', help: 'audit.trade.paidNow', tone: 'buy' }}
          udhaarTile={{
            help: 'audit.trade.purchaseCredit',
            tone: 'payable',
            icon: <Send />,
            to: '/khata?f=give',
            valueClass: 'text-payable',
          }}
          unpaid={<LabelledNumber label="audit.trade.owed" value={totals.owed} />}
        />
      </Columns>
      {totals.returns > 0 && (
        <MutedLine help="audit.trade.returnedToSupplier">
          <LabelledNumber
            label="audit.trade.returnedToSupplier"
            value={`${totals.returns} · ${formatReportMoney(totals.returns_amount)}`}
          />
        </MutedLine>
      )}
    </div>
  )
}

/**
 * Callers spread a whole row or the totals into this component; it picks out `bills` and `phones`
 * and ignores the rest. The hook returns a function that decides from the count. It stands on the
 * left of `&&`, so it runs on each render, as React requires.
 */
const BillsAndPhones = ({
  bills,
  phones,
  extraText,
}: {
  bills: number
  phones: number
  /**
   * Comes after the two counts. It may be `false`, which React does not render.
   */
  extraText?: ReactNode
}) => (
  <DotSeparatedLines>
    <NumberWithNoun value={bills} label="audit.bills" />
    {useShouldShowPhoneCount()(phones) && <NumberWithNoun value={phones} label="audit.phones" />}
    {extraText}
  </DotSeparatedLines>
)

/**
 * Compares with 0 because `owed && …` would pass on the number 0, which React prints. A negative
 * amount is still shown. Being a plain function, it hands `false` itself to the caller, where a
 * component would hand over an element.
 */
const renderOwedToSupplier = (owed: number) =>
  owed !== 0 && <LabelledNumber label="audit.trade.owed" value={owed} />

/**
 * Names can be null and then show as a dash. A supplier row without a `party_id` opens the list of
 * purchase invoices, because there is no party page to go to. Only the list of bills passes
 * `totalCount`, as the server may send fewer bills than exist; the other two lists leave it out
 * and so start with 15 rows.
 */
function Lists({ purchases }: { purchases: AuditPurchases }) {
  const navigate = useNavigate()
  return (
    <Columns>
      <Column>
        <TradeList name="bySupplier" testid="trade-by-party" rows={purchases.by_party}>
          {(row) => (
            <ListRow
              wrap
              title={row.name ?? '—'}
              sub={<BillsAndPhones {...row} extraText={renderOwedToSupplier(row.owed)} />}
              right={<InlineNumber className="font-bold">{formatReportMoney(row.total)}</InlineNumber>}
              onClick={() => navigate(row.party_id ? `/parties/${row.party_id}` : '/invoices?kind=purchase')}
            />
          )}
        </TradeList>
        <TradeList name="byUser" testid="trade-by-user" rows={purchases.by_user}>
          {(row) => (
            <ListRow
              title={row.user_name ?? '—'}
              sub={<BillsAndPhones {...row} />}
              right={<InlineNumber className="font-bold">{formatReportMoney(row.total)}</InlineNumber>}
            />
          )}
        </TradeList>
      </Column>
      <TradeList name="bills" testid="trade-rows" rows={purchases.rows} totalCount={purchases.rows_total}>
        {(bill) => (
          <BillRow
            bill={bill}
            party={bill.party_name ?? '—'}
            reference={bill.supplier_invoice_no}
            amount={bill.total}
            unpaid={renderOwedToSupplier(bill.owed)}
            to={`/purchases/${bill.id}`}
          />
        )}
      </TradeList>
    </Columns>
  )
}
