/*
 * Shows two reports from the server: the products sold in a date range with their rank, and a
 * sales forecast for the next seven days beside the stock advice per model. The ranked list hands
 * missing rows, the error and the retry to VirtualRows, whereas the forecast returns LoadState
 * until data arrives and reads the answer without checks after that. Totals, expected amounts and
 * advice come ready from the server; the code here formats them and picks colours.
 */
import type { Forecast } from '../../../../contract/reports/tabs.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { formatWhole, formatWithMinus, weekdayName, withCurrency } from '../../../foundation/format/index.ts'
import {
  CardList,
  Column,
  Columns,
  Figure,
  ListRow,
  LoadState,
  Section,
  Text,
  tints,
  VirtualRows,
} from '../../../foundation/kit/index.ts'
import { type DateRange, rangeQuery } from '../../../foundation/periods.tsx'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { FigureRow, InlineNumber, RowFigure } from '../../books/figures.tsx'

export function TopSellersTab({ range }: { range: DateRange }) {
  const { pick } = useUiLanguage()
  const { data, error, refetch } = useShopQuery(`/api/v1/reports/top-sellers?${rangeQuery(range)}`)
  // The rank is the position in the server's answer plus one, so the first row gets 1 and the list
  // keeps the order in which it was sent. It also serves as the row key, which stays unique even
  // if two products share a name. While data is undefined the rows stay undefined too, instead of
  // turning into an empty list.
  const rankedProducts = data?.map((product, index) => ({ ...product, rank: index + 1 }))
  // A null profit leaves the right side of the row empty. A profit of 0 counts as a gain: it gets
  // the plus sign and the emerald class, because the other branch needs a value below 0.
  return (
    <VirtualRows
      rows={rankedProducts}
      keyOf={({ rank }) => rank}
      error={error}
      retry={refetch}
      empty="counter.noData"
    >
      {({ rank, kind, name, qty, amount, profit }) => (
        <ListRow
          icon={<RowFigure>{rank}</RowFigure>}
          iconTone={kind === 'device' ? tints.stock : tints.sell}
          title={name}
          sub={
            <>
              <InlineNumber>{qty}</InlineNumber> {pick('counter.soldQty')} ·{' '}
              <InlineNumber>{formatWhole(amount)}</InlineNumber>
            </>
          }
          right={
            profit !== null && (
              <RowFigure className={profit < 0 ? 'text-payable' : 'text-emerald-deep'}>
                {profit < 0 ? formatWithMinus(profit) : `+${formatWhole(profit)}`}
              </RowFigure>
            )
          }
        />
      )}
    </VirtualRows>
  )
}

export function SalesForecastTab() {
  const { ur, pick } = useUiLanguage()
  const { data, error, refetch } = useShopQuery('/api/v1/reports/forecast')
  if (!data) return <LoadState error={error} retry={refetch} />
  return (
    <Columns>
      <Column>
        <Figure
          isMain
          tone="buy"
          label="counter.next7"
          help="report.next7"
          value={withCurrency(formatWhole(data.next_7_total))}
          note={
            <>
              {pick('counter.lastWeek')}: <InlineNumber>{formatWhole(data.last_7_days)}</InlineNumber> ·{' '}
              {pick('counter.prevWeek')}: <InlineNumber>{formatWhole(data.previous_7_days)}</InlineNumber>
            </>
          }
        />
        <CardList>
          {data.next_7_days.map(({ date, expected }) => (
            <FigureRow
              key={date}
              label={{ en: weekdayName(date, ur, 'long') }}
              figure={formatWhole(expected)}
            />
          ))}
        </CardList>
        <Text text="counter.estimateNote" size="sm" tone="muted" />
      </Column>
      <Column>
        <Section title="counter.runOut" help="report.runOut">
          <VirtualRows rows={data.models} keyOf={(model) => model.model_id} empty="common.nothingFound">
            {(model) => <ModelRow model={model} />}
          </VirtualRows>
        </Section>
      </Column>
    </Columns>
  )
}

/**
 * ModelRow looks up both this tone and the text under `counter.advice.` with the same advice
 * value, so a new kind of advice needs an entry in both places.
 */
const adviceTones = { buy_more: tints.buy, slow: tints.expense, ok: tints.plain }

/**
 * Days left are compared with null, so 0 days is still shown, while null drops the number together
 * with the dot before it.
 */
function ModelRow({ model }: { model: Forecast['models'][number] }) {
  const { pick, cls } = useUiLanguage()
  return (
    <ListRow
      wrap
      title={model.name}
      sub={
        <>
          <InlineNumber>{model.sold_30_days}</InlineNumber> {pick('counter.sold30')} ·{' '}
          <InlineNumber>{model.in_stock}</InlineNumber> {pick('counter.inStockN')}
          {model.days_left !== null && (
            <>
              {' · '}
              <InlineNumber>{model.days_left}</InlineNumber> {pick('counter.daysLeft', model.days_left)}
            </>
          )}
        </>
      }
      right={
        <span className={`rounded-full px-2.5 py-1 font-bold ${cls('sm')} ${adviceTones[model.advice]}`}>
          {pick(`counter.advice.${model.advice}`)}
        </span>
      }
    />
  )
}
