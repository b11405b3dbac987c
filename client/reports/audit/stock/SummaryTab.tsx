/*
 * Breaks the stock down by condition, verification and other dimensions, by brand, by supplier and
 * by ranked units. `SummaryTab` makes the single request and hands the answer down to components
 * that do no loading of their own. Most of them are also ways into the stock pages: a tap on a
 * chart, an entry or a unit navigates there. Amounts that depend on cost can be absent from the
 * answer, and the components then drop that part instead of showing a zero.
 */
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
  HelpButton,
  ListRow,
  LoadState,
  Section,
} from '../../../foundation/kit/index.ts'
import { buildTextKey } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditPanel,
  DotSeparatedLines,
  formatReportMoney,
  formatReportNumber,
  InlineNumber,
  LabelledNumber,
  MutedLine,
  NoRows,
  NumberWithNoun,
  useAuditPeriodState,
} from '../frame/index.ts'

/** `filter` is the name of the parameter in the URL of the stock page. */
const dimensions = {
  condition: { labelPrefix: 'stock.condition.', filter: 'condition' },
  pta: { labelPrefix: 'stock.pta.', filter: 'pta_status' },
  verification: { labelPrefix: 'stock.verification.', filter: 'verification' },
  category: { labelPrefix: 'devcat.', filter: 'category' },
}
/**
 * The key of a dimension also forms the field `by_<key>` of the answer and the title and help
 * texts of its list. A new entry in `dimensions` therefore needs these too, and it appears among
 * the lists without further code.
 */
type Dimension = keyof typeof dimensions
type StockProps = { stock: AuditInventory }

/**
 * The URL uses the `filter` name, which can differ from the dimension: `pta` with the key `x`
 * gives `/stock?pta_status=x`.
 */
const stockListPath = (dimension: Dimension, key: string) => `/stock?${dimensions[dimension].filter}=${key}`

/** Shows today's stock, or the stock on the day that the user has chosen. */
export function SummaryTab() {
  const { pick } = useUiLanguage()
  // Decides whether the `pta` list appears. The other dimensions are shown whatever the shop
  // sells.
  const { mobiles: sellsMobiles } = useTradeLines()
  const { asOf } = useAuditPeriodState().period
  // `asOf` is null for today's stock. It becomes undefined here, and the same null test below
  // picks the label of the first figure. `queryString` has to supply the question mark, because
  // the path is joined to it directly.
  const query = queryString({ as_of: asOf ?? undefined })
  const { data: stock, error, refetch } = useShopQuery(`/api/v1/shop-audit/inventory${query}`)
  if (!stock) return <LoadState error={error} retry={refetch} />
  // Brands and suppliers disappear together with their headings when their lists are empty. The
  // status line needs at least one count other than 0, and within it a status with 0 is skipped:
  // counts of 2, 0 and 1 leave two entries. The four rankings get their lists straight from the
  // answer, and only the function that formats the value differs.
  return (
    <>
      <StockFigures stock={stock} isPast={asOf !== null} />
      <Columns>
        <DimensionChart stock={stock} dimension="condition" name="byCondition" />
        <DimensionChart stock={stock} dimension="verification" name="byVerification" />
      </Columns>
      <MutedLine>{pick('audit.inv.dimsHint')}</MutedLine>
      <Columns>
        {(Object.keys(dimensions) as Dimension[])
          .filter((dimension) => sellsMobiles || dimension !== 'pta')
          .map((dimension) => (
            <DimensionList key={dimension} stock={stock} dimension={dimension} />
          ))}
      </Columns>
      {stock.by_brand.length > 0 && <Brands stock={stock} />}
      {stock.by_supplier.length > 0 && <Suppliers stock={stock} />}
      {Object.values(stock.status_counts).some(Boolean) && (
        <div className="flex items-start gap-1">
          <HelpButton term="audit.stock.statusCounts" size="sm" />
          <MutedLine>
            <DotSeparatedLines>
              {Object.entries(stock.status_counts).map(
                ([status, count]) =>
                  count > 0 && (
                    <span key={status}>
                      {pick(buildTextKey('stock.status.', status))}:{' '}
                      <InlineNumber>{String(count)}</InlineNumber>
                    </span>
                  ),
              )}
            </DotSeparatedLines>
          </MutedLine>
        </div>
      )}
      <Columns>
        <RankedUnits
          name="topCost"
          units={stock.most_expensive_cost}
          formatValue={(unit) => formatReportNumber(unit.cost)}
        />
        <RankedUnits
          name="topAsking"
          units={stock.most_expensive_asking}
          formatValue={(unit) => formatReportNumber(unit.asking)}
        />
        <RankedUnits name="topMargin" units={stock.highest_margin} formatValue={formatMargin} />
        <RankedUnits name="lowMargin" units={stock.lowest_margin} formatValue={formatMargin} />
      </Columns>
    </>
  )
}

function StockFigures({ stock, isPast }: StockProps & { isPast: boolean }) {
  const { pick } = useUiLanguage()
  // Hides the cost and also the expected margin, because asking value minus margin would reveal
  // the cost.
  const seesCost = useIsOwnerOrManager()
  const { unpriced, expected_margin_pct: marginPercent } = stock
  // The number of columns follows the number of figures: four with cost and margin, two without.
  return (
    <Figures columns={seesCost ? 4 : 2}>
      <Figure
        label={isPast ? 'audit.inv.inStockAsOf' : 'audit.inv.inStock'}
        help="audit.stock.inStock"
        tone="stock"
        value={String(stock.count)}
        note={
          <DotSeparatedLines>
            {pick('audit.phones', stock.count)}
            {unpriced > 0 && <NumberWithNoun label="audit.inv.unpriced" value={unpriced} />}
          </DotSeparatedLines>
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
          note={marginPercent !== null && <InlineNumber>{`${marginPercent}%`}</InlineNumber>}
        />
      )}
    </Figures>
  )
}

/**
 * `name` selects the texts, while `dimension` selects the data and the label prefix, so the caller
 * must pass a matching pair. Only a tap on the condition chart opens a filtered list; the
 * verification chart opens the stock page without a filter. The unit under the chart takes its
 * form from the total count, not from one slice.
 */
function DimensionChart({
  stock,
  dimension,
  name,
}: StockProps & { dimension: Dimension; name: 'byCondition' | 'byVerification' }) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  return (
    <Section title={`audit.chart.${name}`} help={`audit.stock.${name}`}>
      <AuditPanel>
        <DonutChart
          data={stock[`by_${dimension}`].map(({ key, count }) => ({
            key,
            label: pick(buildTextKey(dimensions[dimension].labelPrefix, key)),
            value: count,
          }))}
          unit={pick('audit.phones', stock.count)}
          empty="audit.noData"
          onTap={({ key }) => navigate(dimension === 'condition' ? stockListPath(dimension, key) : '/stock')}
        />
      </AuditPanel>
    </Section>
  )
}

function DimensionList({ stock, dimension }: StockProps & { dimension: Dimension }) {
  const { pick, cls } = useUiLanguage()
  // Keys without units are dropped, so a dimension can end up empty although the server sent
  // entries. `NoRows` then takes the place of the list.
  const entries = stock[`by_${dimension}`].filter(({ count }) => count > 0)
  // The numbers carry no labels, so their order matters: count, cost, asking. If an entry's cost
  // is null, it is left out and not replaced: a count of 3 with an asking value of 900 gives two
  // numbers, and with a cost of 700 three, with the cost in the middle.
  return (
    <Section title={`audit.inv.dim.${dimension}`} help={`audit.stock.dim.${dimension}`}>
      {entries.length ? (
        <CardList>
          {entries.map(({ key, count, cost, asking }) => (
            <Link
              key={key}
              to={stockListPath(dimension, key)}
              className={`flex min-h-11 flex-wrap items-center justify-between gap-x-3 px-4 py-2 -outline-offset-2 hover:bg-ground ${cls('sm')}`}
            >
              <b className="font-semibold">{pick(buildTextKey(dimensions[dimension].labelPrefix, key))}</b>
              <InlineNumber className="text-muted">
                {(cost === null ? [count, asking] : [count, cost, asking])
                  .map(formatReportNumber)
                  .join(' · ')}
              </InlineNumber>
            </Link>
          ))}
        </CardList>
      ) : (
        <NoRows />
      )}
    </Section>
  )
}

/**
 * Takes the first 12 brands in the order of the server; nothing is sorted here. Bar height is the
 * number of units, and the asking value is only the hint.
 */
const Brands = ({ stock }: StockProps) => (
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

/**
 * Takes the first 15 suppliers in the order of the server. Units without a supplier form a row
 * too: a null name gets a substitute text, and without a `party_id` the click leads to the stock
 * page, since there is no party to open. The cost is left out when it is null.
 */
function Suppliers({ stock }: StockProps) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  return (
    <Section title="audit.inv.bySupplier" help="audit.stock.bySupplier">
      <CardList>
        {stock.by_supplier.slice(0, 15).map(({ party_id, name, count, cost }) => (
          <ListRow
            wrap
            key={party_id}
            title={name ?? pick('audit.inv.noSupplier')}
            sub={
              <DotSeparatedLines>
                <NumberWithNoun label="audit.phones" value={count} />
                {cost !== null && <LabelledNumber label="audit.atCost" value={cost} />}
              </DotSeparatedLines>
            }
            onClick={() => navigate(party_id ? `/parties/${party_id}` : '/stock')}
          />
        ))}
      </CardList>
    </Section>
  )
}

/**
 * The element type of the asking list also serves the cost and margin rankings, so that one
 * component can show all four.
 */
type Unit = AuditInventory['most_expensive_asking'][number]

/**
 * Puts the percentage behind the amount: a `margin_pct` of 12 ends the text with "(12%)".
 */
const formatMargin = ({ margin, margin_pct }: Unit) => `${formatReportNumber(margin)} (${margin_pct}%)`

interface RankedUnitsProps {
  name: 'topCost' | 'topAsking' | 'topMargin' | 'lowMargin'
  /** `undefined`: the user may not see the cost. */
  units: Unit[] | undefined
  /**
   * Gives the bold value on the right. It should show the number by which the list is ranked,
   * because the row does not show that number elsewhere.
   */
  formatValue: (unit: Unit) => string
}

/**
 * Distinguishes two kinds of nothing: undefined units remove the whole section with its title,
 * while an empty list keeps the title and shows `NoRows`. The order of the units is the server's.
 */
function RankedUnits({ name, units, formatValue }: RankedUnitsProps) {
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
                  <InlineNumber>{unit.imei1}</InlineNumber> ·{' '}
                  <NumberWithNoun label="audit.inv.daysShort" value={unit.days} />
                </>
              }
              right={<InlineNumber className="text-sm font-bold">{formatValue(unit)}</InlineNumber>}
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
