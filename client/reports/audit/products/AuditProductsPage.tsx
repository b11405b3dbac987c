/*
 * Shows sales grouped by model, brand or category, as totals, as two bar charts and as a list. The
 * group is part of the request, so changing it asks for new data, while the class filter only
 * narrows the rows already loaded. One answer is spread into `Totals`, `SoldAndBought` and
 * `Products`. The group travels on to each row, where it decides the title and which stock list
 * opens on a click.
 */
import { Link, useNavigate } from 'react-router'
import type { AuditProducts, ProductClass, ProductGroup } from '../../../../contract/reports/audit-goods.ts'
import { BarChart } from '../../../foundation/charts/index.ts'
import { queryString, useShopQuery } from '../../../foundation/connection/queries.ts'
import { useSession } from '../../../foundation/connection/session.ts'
import {
  Badge,
  Card,
  ChoiceChips,
  Figure,
  Figures,
  HelpBefore,
  HelpButton,
  ListRow,
  LoadState,
  SegmentedChoice,
  VirtualRows,
  WithHelp,
} from '../../../foundation/kit/index.ts'
import { buildTextKey, fillIn } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditLayout,
  bucketLabel,
  DotSeparatedLines,
  formatReportMoney,
  formatReportNumber,
  InlineNumber,
  LabelledNumber,
  NumberWithNoun,
  RowShareBar,
  SectionDownload,
  useAuditPeriodState,
  useChoiceFromUrl,
} from '../frame/index.ts'

/**
 * A new group needs an entry here, in the choices of `useChoiceFromUrl` and in the filters of
 * `stockListPath`.
 */
const groupOptions = [
  { value: 'model', text: 'audit.prod.byModel' },
  { value: 'brand', text: 'audit.prod.byBrand' },
  { value: 'category', text: 'audit.prod.byType' },
] as const

/**
 * The order of these keys is also the display order of the classes, in the filter chips and in the
 * figure with their counts.
 */
const performanceTones = { top: 'ok', average: 'muted', low: 'bad' } as const
const performanceClasses = Object.keys(performanceTones) as ProductClass[]

/** Shows what was sold in the period, and what wasn't. */
export function AuditProductsPage() {
  const { query } = useAuditPeriodState()
  const [group, chooseGroup] = useChoiceFromUrl('group', ['model', 'brand', 'category'])
  // The address contains both the period and the group, so a change of either leads to another
  // request.
  const { data, error, refetch } = useShopQuery(`/api/v1/shop-audit/products?${query}&group=${group}`)
  return (
    <AuditLayout right={<SectionDownload sections={['products']} fileName="products" />}>
      <WithHelp help="audit.products">
        <SegmentedChoice options={groupOptions} value={group} onChange={chooseGroup} />
      </WithHelp>
      {data ? (
        <>
          <Totals {...data} />
          <SoldAndBought {...data} />
          <Products {...data} group={group} />
        </>
      ) : (
        <LoadState error={error} retry={refetch} />
      )}
    </AuditLayout>
  )
}

/**
 * A `total_profit` of null means there is no profit to show: its figure is left out and the grid
 * has 3 columns instead of 4. A profit of 0 is still shown, in the `ok` tone, and only a loss gets
 * the `payable` tone.
 */
function Totals({ total_units, total_revenue, total_profit, classes: countsByClass }: AuditProducts) {
  const { ur, pick } = useUiLanguage()
  // With 3 top, 10 average and 5 low products, the value is "3 · 10 · 5", and in Urdu "5 · 10 ·
  // 3". The note keeps its order in both languages. The array is copied before `reverse`, which
  // works in place and would otherwise flip the shared `performanceClasses` on every other render.
  return (
    <Figures columns={total_profit === null ? 3 : 4}>
      <Figure
        label="audit.prod.unitsSold"
        help="audit.products.unitsSold"
        tone="stock"
        value={String(total_units)}
      />
      <Figure
        label="audit.netSales"
        help="audit.products.sales"
        tone="sell"
        value={formatReportMoney(total_revenue)}
      />
      {total_profit !== null && (
        <Figure
          label="counter.grossProfit"
          help="audit.products.profit"
          tone={total_profit < 0 ? 'payable' : 'ok'}
          value={formatReportMoney(total_profit)}
        />
      )}
      <Figure
        label="audit.prod.classes"
        help="audit.products.classes"
        // Numbers run from left to right in Urdu too, but their labels don't. Reverse them, so that each number is above its
        // label.
        value={(ur ? [...performanceClasses].reverse() : performanceClasses)
          .map((performanceClass) => countsByClass[performanceClass])
          .join(' · ')}
        note={performanceClasses
          .map((performanceClass) => pick(`audit.prod.${performanceClass}`))
          .join(' · ')}
      />
    </Figures>
  )
}

function SoldAndBought({ series, granularity }: AuditProducts) {
  const { pick } = useUiLanguage()
  // Both charts are built from these bars, so they have the same buckets, keys and labels in the
  // same order and can be compared from top to bottom. Each chart then sets its own `value`.
  const bars = series.map((point) => ({
    ...point,
    key: point.bucket,
    label: bucketLabel(point.bucket, granularity),
  }))
  // For a bucket with 5 units sold and 8 bought, the upper bar is 5 and its hint names the 8 and
  // the revenue. The lower bar is 8 and has no hint.
  return (
    <Card title="audit.prod.soldVsBought" help="audit.products.soldVsBought">
      <BarChart
        height={110}
        // Always green, because the title calls these bars green.
        tone="var(--sell)"
        empty="audit.noData"
        data={bars.map((bar) => ({
          ...bar,
          value: bar.units,
          hint: `${pick('audit.prod.bought')} ${bar.bought_units} · ${formatReportMoney(bar.revenue)}`,
        }))}
      />
      <BarChart
        height={60}
        tone="var(--gold)"
        empty="audit.noData"
        data={bars.map((bar) => ({ ...bar, value: bar.bought_units }))}
      />
    </Card>
  )
}

function Products({ rows, thresholds, group }: AuditProducts & { group: ProductGroup }) {
  const { pick, cls } = useUiLanguage()
  // While the session has no `me`, this is false, so the link to the settings stays hidden until
  // the role is known.
  const isOwner = useSession((session) => session.me?.user.role === 'owner')
  // The filter runs on the loaded rows: `all` keeps each row, and `low` keeps those whose
  // `performance` is `low`. If none is left, the list shows its empty text.
  const [chosenClass, chooseClass] = useChoiceFromUrl('class', ['all', ...performanceClasses])
  return (
    <>
      <HelpBefore help="audit.products.classFilter">
        <ChoiceChips
          options={[
            { value: 'all', text: 'common.all' },
            ...performanceClasses.map((performanceClass) => ({
              value: performanceClass,
              text: `audit.prod.${performanceClass}` as const,
              help: `audit.products.${performanceClass}` as const,
            })),
          ]}
          value={chosenClass}
          onChange={chooseClass}
        >
          <span className={`flex items-center gap-1 text-muted ${cls('sm')}`}>
            <span>
              {fillIn(pick('audit.prod.thresholds'), {
                top: thresholds.top_share,
                low: thresholds.low_units,
              })}
              {isOwner && (
                <>
                  {' · '}
                  <Link to="/more/settings" className="underline">
                    {pick('audit.inv.thresholds')}
                  </Link>
                </>
              )}
            </span>
            <HelpButton term="audit.products.thresholds" size="sm" />
            <HelpButton term="audit.products.rowFigures" size="sm" />
          </span>
        </ChoiceChips>
      </HelpBefore>
      <VirtualRows
        rows={rows.filter(({ performance }) => chosenClass === 'all' || chosenClass === performance)}
        keyOf={(row) => row.key}
        empty="audit.noData"
      >
        {(row) => <ProductRow row={row} group={group} />}
      </VirtualRows>
    </>
  )
}

type Row = AuditProducts['rows'][number]

/** Returns the path of the list with the remaining stock of this product. */
function stockListPath({ kind, key, model_id, label }: Row, group: ProductGroup) {
  // Anything that isn't a device leads to the whole accessories list, whatever the group.
  if (kind !== 'device') return '/accessories'
  // The meaning of `key` depends on the group: it is a brand id in one and a category in another,
  // while models use `model_id` and send the label along. A brand row with the key "b7" thus gives
  // the filter `brand_id` "b7". So `group` must be the one the rows were loaded with, or the key
  // would end up in the wrong filter.
  const filters = { model: { model_id, model: label }, brand: { brand_id: key }, category: { category: key } }
  return `/stock${queryString(filters[group])}`
}

function ProductRow({ row, group }: { row: Row; group: ProductGroup }) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  // Null and 0 are treated differently here. A null `profit` hides the whole entry, while a null
  // `margin_pct` only drops the brackets: a profit of 500 reads "500 (20%)" with a margin of 20
  // and "500" without one. An average price of 0 is left out, but 0 holding days are shown.
  const { performance, profit, margin_pct, avg_holding_days } = row
  // In the category group the key is translated, because the title is then a fixed term and not a
  // product name. `bdi` isolates the direction of the name, so that a Latin name in an Urdu line
  // doesn't disturb the order of the text around it. The remaining stock is shown just for devices
  // grouped by model.
  return (
    <ListRow
      wrap
      title={
        <>
          <bdi>{group === 'category' ? pick(buildTextKey('devcat.', row.key)) : row.label}</bdi>{' '}
          <Badge text={`audit.prod.${performance}`} tone={performanceTones[performance]} />
        </>
      }
      sub={
        <>
          <RowShareBar percent={row.share} />
          <DotSeparatedLines>
            <NumberWithNoun label="audit.prod.ofUnits" value={`${row.share}%`} />
            {profit !== null && (
              <LabelledNumber
                label="confirm.profit"
                value={`${formatReportNumber(profit)}${margin_pct === null ? '' : ` (${margin_pct}%)`}`}
              />
            )}
            {row.avg_price !== 0 && <LabelledNumber label="audit.prod.avgPrice" value={row.avg_price} />}
            {avg_holding_days !== null && (
              <LabelledNumber label="audit.prod.avgDays" value={avg_holding_days} />
            )}
            {row.returns > 0 && (
              <span className="text-payable">
                <LabelledNumber label="audit.prod.returns" value={row.returns} />
              </span>
            )}
            {row.kind === 'device' && group === 'model' && (
              <LabelledNumber label="audit.prod.inStock" value={row.in_stock} />
            )}
          </DotSeparatedLines>
        </>
      }
      right={
        <span className="flex flex-col items-end @xl/list:w-44 @xl/list:flex-row @xl/list:items-baseline @xl/list:justify-end @xl/list:gap-1.5">
          <InlineNumber className="font-bold">{String(row.units)}</InlineNumber>
          <span className="hidden text-muted @xl/list:inline">·</span>
          <InlineNumber className="text-sm">{formatReportMoney(row.revenue)}</InlineNumber>
        </span>
      }
      onClick={() => navigate(stockListPath(row, group))}
    />
  )
}
