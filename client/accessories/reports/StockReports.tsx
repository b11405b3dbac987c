/*
 * Shows what to reorder, what the stock is worth and what hasn't been sold for some days. Each
 * report loads its own data and keeps no state; the amounts and suggestions arrive finished from
 * the server and are just formatted here. The first two show a load state until there is data,
 * while the third leaves loading, errors and the empty list to `VirtualRows`. Tests for a hidden
 * cost compare with `null`, so a cost of 0 still appears.
 */
import { Link } from 'react-router'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { formatDate, formatNumber } from '../../foundation/format/index.ts'
import {
  CardList,
  DotSeparated,
  EmptyNote,
  Figure,
  Figures,
  HelpButton,
  ListRow,
  LoadState,
  MoneyAmount,
  Text,
  VirtualRows,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { FigureAndAmount } from '../ItemLines.tsx'
import { itemKindLabel } from '../record.ts'
import { ItemReportRow, LabelledNumber, NumberWithNoun } from './ItemReportRow.tsx'

/* The reports about the present stock. If a cost is `null`, the user may not see it. */

export function ReorderList() {
  // The lines arrive grouped by supplier. A group without a `party_id` holds the items without a
  // supplier, so its heading is plain text instead of a link to the supplier's page.
  const { data, error, refetch } = useShopQuery('/api/v1/accessories/reports/low-stock')
  // Checks the data and not the error, so a list that is already there stays on screen if an error
  // comes later.
  if (!data) return <LoadState error={error} retry={refetch} />
  // Without this, an empty list would leave the hint about suggested amounts standing alone.
  if (!data.count) return <EmptyNote text="acc.none" />
  return (
    <>
      <WithHelp help="items.r.suggest">
        <Text text="acc.r.lowHint" size="sm" tone="muted" />
      </WithHelp>
      {data.groups.map(({ party_id, party_name, estimated_cost, lines }) => (
        <CardList key={party_id}>
          <div className="flex min-h-14 items-center justify-between gap-3 bg-ground px-4 py-2">
            {party_id ? (
              <Link
                to={`/parties/${party_id}`}
                className="min-w-0 py-2 underline decoration-current/40 underline-offset-4"
              >
                <Text text={{ en: party_name }} size="lg" bold />
              </Link>
            ) : (
              <Text text="acc.r.noSupplier" size="lg" bold />
            )}
            {estimated_cost !== null && (
              <div className="flex shrink-0 flex-col items-end">
                <span className="flex items-center">
                  <Text text="acc.r.estimate" size="sm" tone="muted" />
                  <HelpButton term="items.r.estimate" size="sm" />
                </span>
                <MoneyAmount value={estimated_cost} tone="ink" />
              </div>
            )}
          </div>
          {lines.map((line) => (
            <ItemReportRow
              key={line.id}
              item={line}
              right={
                <FigureAndAmount
                  figure={<LabelledNumber label="acc.r.suggest" n={line.suggest_qty} />}
                  amount={line.last_cost}
                />
              }
            />
          ))}
        </CardList>
      ))}
    </>
  )
}

/**
 * Shows the totals of the whole stock, then one row for each kind. For a user who may not see
 * costs, the figures for cost and expected profit are left out, and the rows keep just the retail
 * value.
 */
export function StockValueReport() {
  // Hooks must run in the same order in each render, so they stand before the early return.
  const { pick, cls } = useUiLanguage()
  const { data, error, refetch } = useShopQuery('/api/v1/accessories/reports/valuation')
  if (!data) return <LoadState error={error} retry={refetch} />
  // The totals and each kind both have `items` and `units`, so this one function writes the counts
  // for the heading and for the rows.
  const renderCounts = ({ items, units }: { items: number; units: number }) => (
    <DotSeparated>
      <NumberWithNoun n={items} noun="acc.r.items" />
      <NumberWithNoun n={units} noun="acc.r.units" />
    </DotSeparated>
  )
  // `data` has its own totals next to `by_category`. With no kinds, the figures still show and the
  // card is left out, because an empty card would be drawn otherwise.
  return (
    <>
      <Figures columns={3}>
        {data.cost !== null && (
          <Figure label="acc.r.atCost" help="items.r.atCost" value={formatNumber(data.cost)} />
        )}
        <Figure label="acc.r.atRetail" help="items.r.atRetail" value={formatNumber(data.retail)} />
        {data.expected_profit !== null && (
          <Figure
            label="acc.r.expected"
            help="items.r.expected"
            tone="gold"
            value={formatNumber(data.expected_profit)}
          />
        )}
      </Figures>
      <WithHelp help="items.r.byCategory">
        <p className={`font-semibold text-muted ${cls('sm')}`}>{renderCounts(data)}</p>
      </WithHelp>
      {data.by_category.length > 0 && (
        <CardList>
          {data.by_category.map((kind) => (
            <ListRow
              key={kind.category}
              title={pick(itemKindLabel(kind.category))}
              sub={renderCounts(kind)}
              right={
                <FigureAndAmount
                  figure={kind.cost !== null && <MoneyAmount value={kind.cost} tone="ink" />}
                  amount={kind.retail}
                />
              }
            />
          ))}
        </CardList>
      )}
    </>
  )
}

/**
 * Lists the items that haven't been sold for `days` days. The number is used as given, so the
 * caller has to keep it whole and in range.
 */
export function DeadStockReport({ days }: { days: number }) {
  const { pick } = useUiLanguage()
  // The number is part of the URL, so each new value is a request of its own. The page therefore
  // passes a debounced number and not each keystroke.
  const { data, error, refetch } = useShopQuery(`/api/v1/accessories/reports/dead-stock?days=${days}`)
  // `data` may still be undefined here; `VirtualRows` gets it together with the error and the
  // retry. An item without `last_sold` shows the word for never in place of a date.
  return (
    <VirtualRows rows={data} error={error} retry={refetch} empty="acc.none" keyOf={({ id }) => id}>
      {(item) => (
        <ItemReportRow
          item={item}
          details={
            <>
              {pick('acc.r.lastSold')}{' '}
              <bdi>{item.last_sold ? formatDate(item.last_sold) : pick('acc.r.never')}</bdi>
            </>
          }
          right={item.value !== null && <MoneyAmount value={item.value} tone="ink" />}
        />
      )}
    </VirtualRows>
  )
}
