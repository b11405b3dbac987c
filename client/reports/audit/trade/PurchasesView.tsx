import { Send } from 'lucide-react'
import type { ReactNode } from 'react'
import { useNavigate } from 'react-router'
import type { AuditPurchases } from '../../../../contract/reports/audit-trade.ts'
import { BarChart } from '../../../foundation/charts/index.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { useShowsPhones } from '../../../foundation/connection/session.ts'
import { Column, Columns, ListRow, LoadState } from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditHero,
  AuditLine,
  AuditPanel,
  bucketLabel,
  FactLines,
  formatReportMoney,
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

export function PurchasesView() {
  const { pick } = useUiLanguage()
  const { query } = useAuditPeriodState()
  const showsPhones = useShowsPhones()
  const { part } = useTradeFilters()
  const {
    data: bought,
    error,
    refetch,
  } = useShopQuery(`/api/v1/shop-audit/purchases?${query}${part}`, {
    search: true,
  })
  if (!bought) return <LoadState error={error} retry={refetch} />
  return (
    <>
      <Totals totals={bought.totals} />
      <StatusCards rows={bought.by_status.filter(({ status }) => status !== 'returned')} />
      <AuditPanel help="audit.trade.purchaseSeries" shows={`audit.gran.${bought.granularity}`}>
        <BarChart
          testid="trade-series"
          tone="var(--payable)"
          empty="audit.noData"
          data={bought.series.map(({ bucket, total, phones }) => ({
            key: bucket,
            label: bucketLabel(bucket, bought.granularity),
            value: total,
            hint: showsPhones(phones) ? `${phones} ${pick('audit.phones', phones)}` : undefined,
          }))}
        />
      </AuditPanel>
      <SearchAndUsers placeholder="audit.trade.searchPurchases" users={bought.by_user} />
      <Lists bought={bought} />
    </>
  )
}

function Totals({ totals }: Pick<AuditPurchases, 'totals'>) {
  return (
    <div className="space-y-2">
      <Columns>
        <AuditHero
          testid="trade-hero"
          tone="buy"
          label="audit.trade.bought"
          help="audit.trade.bought"
          right={<PercentChange pct={totals.change_pct} />}
          value={formatReportMoney(totals.total)}
        >
          <BillsAndPhones
            {...totals}
            more={totals.items !== 0 && <NumberWithNoun v={totals.items} k="audit.trade.items" />}
          />
        </AuditHero>
        <PaidAndCredit
          totals={totals}
          paid={{ label: 'audit.trade.paidNow', help: 'audit.trade.paidNow', tone: 'buy' }}
          credit={{
            help: 'audit.trade.purchaseCredit',
            tone: 'payable',
            icon: <Send />,
            to: '/khata?f=give',
            valueClass: 'text-payable',
          }}
          open={<LabelledNumber k="audit.trade.owed" v={totals.owed} />}
        />
      </Columns>
      {totals.returns > 0 && (
        <AuditLine help="audit.trade.returnedToSupplier">
          <LabelledNumber
            k="audit.trade.returnedToSupplier"
            v={`${totals.returns} · ${formatReportMoney(totals.returns_amount)}`}
          />
        </AuditLine>
      )}
    </div>
  )
}

const BillsAndPhones = ({ bills, phones, more }: { bills: number; phones: number; more?: ReactNode }) => (
  <FactLines>
    <NumberWithNoun v={bills} k="audit.bills" />
    {useShowsPhones()(phones) && <NumberWithNoun v={phones} k="audit.phones" />}
    {more}
  </FactLines>
)

const stillOwed = (owed: number) => owed !== 0 && <LabelledNumber k="audit.trade.owed" v={owed} />

function Lists({ bought }: { bought: AuditPurchases }) {
  const navigate = useNavigate()
  const withDays = useWithAuditDays()
  return (
    <Columns>
      <Column>
        <TradeList name="bySupplier" testid="trade-by-party" rows={bought.by_party}>
          {(row) => (
            <ListRow
              wrap
              title={row.name ?? '—'}
              sub={<BillsAndPhones {...row} more={stillOwed(row.owed)} />}
              right={<Num className="font-bold">{formatReportMoney(row.total)}</Num>}
              onClick={() =>
                navigate(row.party_id ? `/parties/${row.party_id}` : withDays('/invoices?kind=purchase'))
              }
            />
          )}
        </TradeList>
        <TradeList name="byUser" testid="trade-by-user" rows={bought.by_user}>
          {(row) => (
            <ListRow
              title={row.user_name ?? '—'}
              sub={<BillsAndPhones {...row} />}
              right={<Num className="font-bold">{formatReportMoney(row.total)}</Num>}
            />
          )}
        </TradeList>
      </Column>
      <TradeList name="bills" testid="trade-rows" rows={bought.rows} total={bought.rows_total}>
        {(bill) => (
          <BillRow
            bill={bill}
            party={bill.party_name ?? '—'}
            reference={bill.supplier_invoice_no}
            amount={bill.total}
            open={stillOwed(bill.owed)}
            to={`/purchases/${bill.id}`}
          />
        )}
      </TradeList>
    </Columns>
  )
}
