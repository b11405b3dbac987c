import { Link, useNavigate } from 'react-router'
import type { AuditInventory } from '../../../../contract/reports/audit-goods.ts'
import { BarChart, DonutChart } from '../../../foundation/charts/index.ts'
import { queryString, useShopQuery } from '../../../foundation/connection/queries.ts'
import { useIsOwnerOrManager, useTradeLines } from '../../../foundation/connection/session.ts'
import {
  CardList,
  Columns,
  Figure,
  Figures,
  ListRow,
  LoadState,
  Section,
} from '../../../foundation/kit/index.ts'
import { buildTextKey } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditLine,
  AuditPanel,
  FactLines,
  formatReportMoney,
  formatReportNumber,
  LabelledNumber,
  NoRows,
  Num,
  NumberWithNoun,
  useAuditPeriodState,
} from '../frame/index.ts'

/** `filter` is the name of the parameter in the URL of the stock page. */
const dimensions = {
  condition: { labels: 'stock.condition.', filter: 'condition' },
  pta: { labels: 'stock.pta.', filter: 'pta_status' },
  verification: { labels: 'stock.verification.', filter: 'verification' },
  category: { labels: 'devcat.', filter: 'category' },
}
type Dimension = keyof typeof dimensions
type Stock = { stock: AuditInventory }

const listOf = (dimension: Dimension, key: string) => `/stock?${dimensions[dimension].filter}=${key}`

/** Shows today's stock, or the stock on the day that the user has chosen. */
export function SummaryTab() {
  const { pick } = useUiLanguage()
  const { mobiles } = useTradeLines()
  const { asOf } = useAuditPeriodState().period
  const query = queryString({ as_of: asOf ?? undefined })
  const { data: stock, error, refetch } = useShopQuery(`/api/v1/shop-audit/inventory${query}`)
  if (!stock) return <LoadState error={error} retry={refetch} />
  return (
    <>
      <Worth stock={stock} isPast={asOf !== null} />
      <Columns>
        <Ring stock={stock} dimension="condition" name="byCondition" />
        <Ring stock={stock} dimension="verification" name="byVerification" />
      </Columns>
      <AuditLine>
        {pick('audit.inv.dimsHint')} {asOf && pick('audit.inv.listsAreOfToday')}
      </AuditLine>
      <Columns>
        {(Object.keys(dimensions) as Dimension[])
          .filter((dimension) => mobiles || dimension !== 'pta')
          .map((dimension) => (
            <Split key={dimension} stock={stock} dimension={dimension} />
          ))}
      </Columns>
      {stock.by_brand.length > 0 && <Brands stock={stock} />}
      {stock.by_supplier.length > 0 && <Suppliers stock={stock} />}
      {Object.values(stock.status_counts).some(Boolean) && (
        <AuditLine help="audit.stock.statusCounts">
          <FactLines>
            {Object.entries(stock.status_counts).map(
              ([status, count]) =>
                count > 0 && (
                  <span key={status}>
                    {pick(buildTextKey('stock.status.', status))}: <Num>{count}</Num>
                  </span>
                ),
            )}
          </FactLines>
        </AuditLine>
      )}
      <Columns>
        <FiveUnits
          name="topCost"
          units={stock.most_expensive_cost}
          valueText={(unit) => formatReportNumber(unit.cost)}
        />
        <FiveUnits
          name="topAsking"
          units={stock.most_expensive_asking}
          valueText={(unit) => formatReportNumber(unit.asking)}
        />
        <FiveUnits name="topMargin" units={stock.highest_margin} valueText={marginText} />
        <FiveUnits name="lowMargin" units={stock.lowest_margin} valueText={marginText} />
      </Columns>
    </>
  )
}

function Worth({ stock, isPast }: Stock & { isPast: boolean }) {
  const { pick } = useUiLanguage()
  const seesCost = useIsOwnerOrManager()
  const { unpriced, expected_margin_pct: percent } = stock
  // `stock.count` includes faulty units, so show how many they are.
  const faulty = stock.status_counts.faulty ?? 0
  return (
    <Figures columns={seesCost ? 4 : 2}>
      <Figure
        label={isPast ? 'audit.inv.inStockAsOf' : 'audit.inv.inStock'}
        help="audit.stock.inStock"
        tone="stock"
        value={formatReportNumber(stock.count)}
        note={
          <FactLines>
            {pick('audit.phones', stock.count)}
            {!isPast && faulty > 0 && <LabelledNumber k="stock.status.faulty" v={faulty} />}
            {unpriced > 0 && <NumberWithNoun k="audit.inv.unpriced" v={unpriced} />}
          </FactLines>
        }
      />
      {seesCost && (
        <Figure
          label="audit.atCost"
          help="audit.stock.atCost"
          tone="buy"
          value={formatReportMoney(stock.cost_value)}
        />
      )}
      <Figure
        label="audit.atAsking"
        help="audit.stock.atAsking"
        tone="sell"
        value={formatReportMoney(stock.asking_value)}
      />
      {seesCost && (
        <Figure
          label="audit.inv.expectedMargin"
          help="audit.stock.expectedMargin"
          tone="ok"
          value={formatReportMoney(stock.expected_margin)}
          note={percent !== null && <Num>{`${percent}%`}</Num>}
        />
      )}
    </Figures>
  )
}

/** Red marks units that must not be sold. */
const checkColours: Record<string, string> = {
  clear: 'var(--accent)',
  pending: 'var(--gold)',
  flagged: 'var(--payable)',
  not_required: 'var(--muted)',
}

function Ring({
  stock,
  dimension,
  name,
}: Stock & { dimension: Dimension; name: 'byCondition' | 'byVerification' }) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  return (
    <Section title={`audit.chart.${name}`} help={`audit.stock.${name}`}>
      <AuditPanel>
        <DonutChart
          data={stock[`by_${dimension}`].map(({ key, count }) => ({
            key,
            label: pick(buildTextKey(dimensions[dimension].labels, key)),
            value: count,
            color: dimension === 'verification' ? checkColours[key] : undefined,
          }))}
          unit={pick('audit.phones', stock.count)}
          empty="common.nothingFound"
          onTap={({ key }) => navigate(listOf(dimension, key))}
        />
      </AuditPanel>
    </Section>
  )
}

function Split({ stock, dimension }: Stock & { dimension: Dimension }) {
  const { pick, cls } = useUiLanguage()
  const entries = stock[`by_${dimension}`].filter(({ count }) => count > 0)
  return (
    <Section title={`audit.inv.dim.${dimension}`} help={`audit.stock.dim.${dimension}`}>
      {entries.length ? (
        <CardList>
          {entries.map(({ key, count, cost, asking }) => (
            <Link
              key={key}
              to={listOf(dimension, key)}
              className={`flex min-h-11 flex-wrap items-center justify-between gap-x-3 px-4 py-2 -outline-offset-2 hover:bg-ground ${cls('sm')}`}
            >
              <b className="font-semibold">{pick(buildTextKey(dimensions[dimension].labels, key))}</b>
              <Num className="text-muted">
                {(cost === null ? [count, asking] : [count, cost, asking])
                  .map(formatReportNumber)
                  .join(' · ')}
              </Num>
            </Link>
          ))}
        </CardList>
      ) : (
        <NoRows />
      )}
    </Section>
  )
}

const Brands = ({ stock }: Stock) => (
  <Section title="audit.inv.byBrand" help="audit.stock.byBrand">
    <AuditPanel>
      <BarChart
        height={110}
        data={stock.by_brand.slice(0, 12).map(({ brand, count, asking }) => ({
          label: brand,
          value: count,
          hint: formatReportMoney(asking),
        }))}
      />
    </AuditPanel>
  </Section>
)

function Suppliers({ stock }: Stock) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  return (
    <Section title="audit.inv.bySupplier" help="audit.stock.bySupplier">
      <CardList>
        {stock.by_supplier.slice(0, 15).map(({ party_id, name, count, cost }) => (
          <ListRow
            wrap
            key={party_id}
            title={name ?? pick('audit.inv.withoutSupplier')}
            sub={
              <FactLines>
                <NumberWithNoun k="audit.phones" v={count} />
                {cost !== null && <LabelledNumber k="audit.atCost" v={cost} />}
              </FactLines>
            }
            onClick={() => navigate(party_id ? `/parties/${party_id}` : '/stock')}
          />
        ))}
      </CardList>
    </Section>
  )
}

type Unit = AuditInventory['most_expensive_asking'][number]

const marginText = ({ margin, margin_pct }: Unit) => `${formatReportNumber(margin)} (${margin_pct}%)`

interface FiveProps {
  name: 'topCost' | 'topAsking' | 'topMargin' | 'lowMargin'
  /** `undefined`: the user may not see the cost. */
  units: Unit[] | undefined
  valueText: (unit: Unit) => string
}

function FiveUnits({ name, units, valueText }: FiveProps) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  if (!units) return null
  return (
    <Section title={`audit.inv.${name}`} help={`audit.stock.${name}`}>
      {units.length ? (
        <CardList>
          {units.map((unit) => (
            <ListRow
              wrap
              key={unit.device_id}
              title={unit.label}
              sub={
                <>
                  <Num>{unit.imei1}</Num> · <Num>{unit.days}</Num> {pick('audit.days', unit.days)}
                </>
              }
              right={<Num className="text-sm font-bold">{valueText(unit)}</Num>}
              onClick={() => navigate(`/stock/${unit.device_id}`)}
            />
          ))}
        </CardList>
      ) : (
        <NoRows />
      )}
    </Section>
  )
}
