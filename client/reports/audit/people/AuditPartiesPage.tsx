/*
 * Ranks customers, suppliers or debts by one metric at a time. The `metrics` table drives the
 * page: it sets the order of the chips, who may see them, their help and whether values are counts
 * or money. The chosen metric lives in the URL and goes into the request together with the period.
 * `Rankings` and `RankedRow` then use the metric named in the answer, so labels and number formats
 * belong to the data on screen.
 */
import { Crown } from 'lucide-react'
import { useNavigate } from 'react-router'
import type { AuditPeopleMetric, AuditRankings } from '../../../../contract/reports/audit-people.ts'
import { managerRoles } from '../../../../contract/users/roles.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import {
  CardList,
  Column,
  Columns,
  EmptyNote,
  HelpBefore,
  ListRow,
  LoadState,
  Tabs,
} from '../../../foundation/kit/index.ts'
import { nameOf } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { useVisibilityFilter, type Visibility } from '../../../foundation/visibility.ts'
import type { HelpTerm } from '../../../help/terms.ts'
import {
  AuditFigureTile,
  AuditLayout,
  AuditMainFigure,
  DotSeparatedLines,
  formatReportMoney,
  formatReportNumber,
  InlineNumber,
  LabelledNumber,
  MutedLine,
  NumberWithNoun,
  RowShareBar,
  SectionDownload,
  useAuditPeriodState,
  useChoiceFromUrl,
} from '../frame/index.ts'

/** The metrics, in the order of their chips. */
const metrics: Record<AuditPeopleMetric, Visibility & { help: HelpTerm; isCount?: true }> = {
  customers_sales: { help: 'audit.people.m.customersSales' },
  customers_bills: { help: 'audit.people.m.customersBills', isCount: true },
  customers_profit: { help: 'audit.people.m.customersProfit', roles: managerRoles },
  suppliers_purchases: { help: 'audit.people.m.suppliersPurchases' },
  suppliers_devices: { help: 'audit.people.m.suppliersDevices', isCount: true, needs: 'devices' },
  suppliers_profit: { help: 'audit.people.m.suppliersProfit', roles: managerRoles, needs: 'devices' },
  receivable: { help: 'audit.people.m.receivable' },
  payable: { help: 'audit.people.m.payable' },
}

/**
 * Formats the total and the row values alike, so that both read as the same kind of number. For
 * example, `customers_bills` has `isCount` and gives a plain number, while `receivable` has no
 * such mark and gives money.
 */
const formatValue = (metric: AuditPeopleMetric, value: number | null) =>
  metrics[metric].isCount ? formatReportNumber(value) : formatReportMoney(value)

/** Shows with how many people the shop deals, and the first twenty by the chosen metric. */
export function AuditPartiesPage() {
  const { pick } = useUiLanguage()
  const { query } = useAuditPeriodState()
  const isVisible = useVisibilityFilter()
  // `Object.keys` returns these keys in the order they are written, so moving an entry in
  // `metrics` moves its chip.
  const visibleMetrics = (Object.keys(metrics) as AuditPeopleMetric[]).filter((key) =>
    isVisible(metrics[key]),
  )
  // `customers_sales` is written out so that the list has an entry even if the filter leaves none.
  // It may then be in the list twice, but the chips are built from `visibleMetrics` and show it
  // once. Metrics that the filter hides aren't among the choices.
  const [metric, chooseMetric] = useChoiceFromUrl<AuditPeopleMetric>('metric', [
    'customers_sales',
    ...visibleMetrics,
  ])
  const { data, error, refetch } = useShopQuery(
    `/api/v1/shop-audit/rankings?${query}&metric=${metric}&limit=20`,
  )
  // The chips stand outside the loading check, so another metric can be chosen while a ranking
  // loads or after it failed.
  return (
    <AuditLayout right={<SectionDownload sections={['customers', 'suppliers']} fileName="people" />}>
      <MutedLine help="audit.people">{pick('audit.rank.hint')}</MutedLine>
      <HelpBefore help="audit.people.metric">
        <Tabs
          options={visibleMetrics.map((value) => ({ value, text: `audit.metric.${value}` as const }))}
          value={metric}
          onChange={chooseMetric}
        />
      </HelpBefore>
      {data ? <Rankings {...data} /> : <LoadState error={error} retry={refetch} />}
    </AuditLayout>
  )
}

/**
 * `total` and `parties` come from the answer and aren't added up from `rows`, because the request
 * limits the rows to 20. The three tiles on top don't depend on the metric's format: they are
 * plain counts, and the `shop` tile has no line for active ones.
 */
function Rankings({ metric, counts, parties, total, rows }: AuditRankings) {
  const { pick } = useUiLanguage()
  return (
    <Columns>
      <Column isSticky>
        <div className="grid three-across gap-2">
          {(['customer', 'supplier', 'shop'] as const).map((kind) => (
            <AuditFigureTile
              key={kind}
              label={`audit.cnt.${kind}`}
              help={`audit.people.cnt.${kind}`}
              value={formatReportNumber(counts[kind].total)}
              to={`/parties?kind=${kind}`}
            >
              <DotSeparatedLines>
                <LabelledNumber label="audit.cnt.new" value={counts[kind].new} />
                {kind !== 'shop' && <LabelledNumber label="audit.cnt.active" value={counts[kind].active} />}
              </DotSeparatedLines>
            </AuditFigureTile>
          ))}
        </div>
        <AuditMainFigure
          tone="dark"
          label={`audit.metric.${metric}`}
          help={metrics[metric].help}
          value={formatValue(metric, total)}
        >
          <DotSeparatedLines>
            <NumberWithNoun label="audit.people" value={formatReportNumber(parties)} />
            {pick('audit.rank.metricNote')}
          </DotSeparatedLines>
        </AuditMainFigure>
      </Column>
      <Column>
        {rows.length ? (
          <CardList>
            {rows.map((row) => (
              <RankedRow key={row.party_id} metric={metric} row={row} />
            ))}
          </CardList>
        ) : (
          <EmptyNote text="audit.noData" />
        )}
      </Column>
    </Columns>
  )
}

function RankedRow({ metric, row }: { metric: AuditPeopleMetric; row: AuditRankings['rows'][number] }) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  const { rank, share, count, phone } = row
  // When the metric is itself a count, the value on the right already says it. A customer with 12
  // bills under `customers_bills` would otherwise show 12 twice, so the small count and the
  // percentage are left out. The share bar stays for both kinds.
  const isMoney = !metrics[metric].isCount
  // A `share` of null hides both the bar and the percentage, but a share of 0 still shows. The
  // crown depends on the rank and not on the position in the list, so two rows that both have rank
  // 1 would both get it. Profit by supplier counts phones, and the other money metrics count
  // bills.
  return (
    <ListRow
      wrap
      icon={rank === 1 ? <Crown size={20} /> : <InlineNumber className="font-bold">{rank}</InlineNumber>}
      iconTone={rank === 1 ? 'bg-ink text-white' : 'bg-ground text-ink'}
      title={pick(nameOf(row))}
      sub={
        <>
          {share !== null && <RowShareBar percent={share} />}
          <DotSeparatedLines>
            {phone && <InlineNumber>{phone}</InlineNumber>}
            {isMoney && share !== null && <InlineNumber>{`${share}%`}</InlineNumber>}
            {isMoney && count > 0 && (
              <NumberWithNoun
                label={metric === 'suppliers_profit' ? 'audit.phones' : 'audit.bills'}
                value={count}
              />
            )}
          </DotSeparatedLines>
        </>
      }
      right={<InlineNumber className="font-bold">{formatValue(metric, row.value)}</InlineNumber>}
      onClick={() => navigate(`/parties/${row.party_id}`)}
    />
  )
}
