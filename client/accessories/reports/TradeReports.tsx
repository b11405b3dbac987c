/*
 * Shows fast and slow items, profit by kind or brand, and purchases by supplier, all for the
 * period that the page passes in. The period goes into the URL of each request, so changing a date
 * loads another answer. Rows lead to different places: an item opens its own page, a supplier
 * opens the page of that party, and a profit row can't be tapped.
 */
import type { ReactNode } from 'react'
import { useNavigate } from 'react-router'
import { queryString, useShopQuery } from '../../foundation/connection/queries.ts'
import {
  CardList,
  DotSeparated,
  EmptyNote,
  ListRow,
  LoadState,
  MoneyAmount,
  Section,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { FigureAndAmount } from '../ItemLines.tsx'
import { itemKindLabel } from '../record.ts'
import { ItemReportRow, LabelledNumber, NumberWithNoun } from './ItemReportRow.tsx'

/* The reports about sales and purchases in a period. If a cost is `null`, the user may not see it. */

interface Props {
  /**
   * Real days, not offsets. The names must match the query parameters, because the whole object is
   * turned into the query string.
   */
  dates: { date_from: string; date_to: string }
}

/** Shows which items sell fast, and which slowly. `days_of_cover`: for how many days the stock will last. */
export function MoversReport({ dates }: Props) {
  // One answer holds both lists, so they load and fail together.
  const { data, error, refetch } = useShopQuery(`/api/v1/accessories/reports/movers${queryString(dates)}`)
  if (!data) return <LoadState error={error} retry={refetch} />
  // Each list gets its own note when it is empty, so one can have rows while the other has none.
  // The callers create the rows and must give them their keys.
  const renderList = (rows: ReactNode[]) =>
    rows.length ? <CardList>{rows}</CardList> : <EmptyNote text="acc.none" />
  // A fast item without a known `days_of_cover` just lacks that detail, while 0 days is shown.
  // Slow items get `null` as their amount, so no profit is passed for them.
  return (
    <>
      <Section title="acc.r.fast" help="items.r.fast">
        {renderList(
          data.fast.map((item) => (
            <ItemReportRow
              key={item.id}
              item={item}
              details={
                item.days_of_cover !== null && <NumberWithNoun n={item.days_of_cover} noun="acc.daysCover" />
              }
              right={
                <FigureAndAmount
                  figure={<LabelledNumber label="acc.sold" n={item.sold} />}
                  amount={item.profit}
                />
              }
            />
          )),
        )}
      </Section>
      <Section title="acc.r.slow" help="items.r.slow">
        {renderList(
          data.slow.map((item) => (
            <ItemReportRow
              key={item.id}
              item={item}
              right={
                <FigureAndAmount figure={<LabelledNumber label="acc.sold" n={item.sold} />} amount={null} />
              }
            />
          )),
        )}
      </Section>
    </>
  )
}

/**
 * The meaning of `key` depends on `groupBy`: it is a kind, which has to be translated, or a brand,
 * which is shown as it is. An empty brand shows a dash.
 */
export function ProfitReport({ dates, groupBy }: Props & { groupBy: 'category' | 'brand' }) {
  const { pick } = useUiLanguage()
  // The grouping is sent as `group` and is done by the server, so switching it asks for new rows
  // instead of regrouping those on screen.
  const { data, error, refetch } = useShopQuery(
    `/api/v1/accessories/reports/profit${queryString({ ...dates, group: groupBy })}`,
  )
  // A profit of -50 gets the tone 'auto', while 0 and 50 get 'ink'. A `null` must be sorted out
  // first, because it would otherwise be treated as an amount.
  return (
    <VirtualRows rows={data} error={error} retry={refetch} empty="acc.none" keyOf={({ key }) => key}>
      {({ key, units: pieceCount, revenue, profit }) => (
        <ListRow
          title={groupBy === 'category' ? pick(itemKindLabel(key)) : key || '—'}
          sub={
            <DotSeparated>
              <NumberWithNoun n={pieceCount} noun="acc.r.units" />
              <LabelledNumber label="report.sales" n={revenue} />
            </DotSeparated>
          }
          right={profit !== null && <MoneyAmount value={profit} tone={profit < 0 ? 'auto' : 'ink'} signed />}
        />
      )}
    </VirtualRows>
  )
}

/**
 * A row may have no supplier. It then has a dash if the name is missing too, and no `onClick`,
 * because there is no page to open.
 */
export function SuppliersReport({ dates }: Props) {
  const navigate = useNavigate()
  const { data, error, refetch } = useShopQuery(`/api/v1/accessories/reports/suppliers${queryString(dates)}`)
  // The key of a row without a supplier is an empty string, so keys stay unique as long as at most
  // one row lacks a `party_id`.
  return (
    <VirtualRows
      rows={data}
      error={error}
      retry={refetch}
      empty="acc.none"
      keyOf={({ party_id }) => party_id ?? ''}
    >
      {({ party_id, party_name, bills, units: pieceCount, amount }) => (
        <ListRow
          wrap
          title={party_name ?? '—'}
          sub={
            <DotSeparated>
              <NumberWithNoun n={bills} noun="acc.r.bills" />
              <NumberWithNoun n={pieceCount} noun="acc.r.units" />
            </DotSeparated>
          }
          right={amount !== null && <MoneyAmount value={amount} tone="ink" />}
          {...(party_id && { onClick: () => navigate(`/parties/${party_id}`) })}
        />
      )}
    </VirtualRows>
  )
}
