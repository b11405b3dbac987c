/*
 * Shows the price changes of a period: a summary for each user, then the single changes, then a
 * note that compares the number of rows with the total. All three parts come from one response,
 * which is requested again for another range because the range is part of the address. The
 * formatting helpers keep the sign apart from the digits, and missing prices apart from zero.
 */
import { sumOf } from '../../../../contract/money.ts'
import type { PriceChange } from '../../../../contract/reports/tabs.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { formatDate, formatWhole, formatWithMinus } from '../../../foundation/format/index.ts'
import { Badge, CardList, LoadState, Text, VirtualRows, WithHelp } from '../../../foundation/kit/index.ts'
import { type DateRange, rangeQuery } from '../../../foundation/periods.tsx'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { NewestOnlyNote } from '../../audit/frame/index.ts'
import { InlineNumber, RowFigure } from '../../books/figures.tsx'

export function PricesTab({ range }: { range: DateRange }) {
  const { pick, cls } = useUiLanguage()
  const { data, error, refetch } = useShopQuery(`/api/v1/reports/price-changes?${rangeQuery(range)}`)
  // `data` is missing both while loading and after a failure; `LoadState` gets the error and the
  // retry function to deal with either. The hooks stand above this return so that they run on each
  // render.
  if (!data) return <LoadState error={error} retry={refetch} />
  // The total is summed from the user summaries, because the list of rows may be shorter: a user
  // with 3 changed prices and 2 sales under the asking price counts as 5. `under_by` is a positive
  // amount, so it is negated to be shown as a shortfall: 500 becomes −500. Rows are keyed by
  // position, which suits a list that is only displayed and holds no state of its own.
  return (
    <>
      <WithHelp help="report.priceRows">
        <Text text="prices.hint" tone="muted" />
      </WithHelp>
      {data.by_user.length > 0 && (
        <CardList>
          {data.by_user.map((user, index) => (
            <div
              key={index}
              className={`flex min-h-12 flex-wrap items-center justify-between gap-x-3 px-4 py-2 ${cls('sm')}`}
            >
              <bdi className="text-[0.9375rem] font-semibold">{user.user_name}</bdi>
              <span className="text-muted">
                <InlineNumber>{user.asking_changed}</InlineNumber> {pick('prices.changes')} ·{' '}
                <InlineNumber>{user.below_asking}</InlineNumber> {pick('prices.under')}
                {user.under_by > 0 && (
                  <>
                    {' · '}
                    <RowFigure className="text-payable">{formatDifference(-user.under_by)}</RowFigure>
                  </>
                )}
              </span>
            </div>
          ))}
        </CardList>
      )}
      <VirtualRows rows={data.rows} keyOf={(_, index) => index} empty="prices.none">
        {(change) => <PriceChangeRow change={change} />}
      </VirtualRows>
      <NewestOnlyNote
        shownCount={data.rows.length}
        totalCount={sumOf(data.by_user, (user) => user.asking_changed + user.below_asking)}
      />
    </>
  )
}

/**
 * `formatWhole` drops the sign, so it is put in front here: −1,500 gives "−1,500" and 1,500 gives
 * "+1,500". Zero would read "+0", which is why both callers leave out a difference of 0.
 */
const formatDifference = (rupees: number) => `${rupees < 0 ? '−' : '+'}${formatWhole(rupees)}`

/**
 * Only `null` becomes a dash. A price of 0 is a real value and is shown as a number.
 */
const formatPrice = (rupees: number | null) => (rupees === null ? '—' : formatWhole(rupees))

/**
 * Draws one change, with layout and wording chosen by `kind`. The badge tests for `below_asking`
 * and the price line for `asking_changed`, so a further kind would get the "changed" badge
 * together with the line for sold prices. Both places must be looked at when a kind is added.
 */
function PriceChangeRow({ change }: { change: PriceChange }) {
  const { pick, cls } = useUiLanguage()
  // `diff` and `profit` are treated differently on purpose of display: a difference of 0 or `null`
  // is hidden, while a profit of 0 is shown and only `null` hides it.
  const { kind, diff, profit } = change
  // For a changed asking price the line reads old → new; otherwise it sets the asking price beside
  // the price obtained. The invoice number, the reason and the approver appear only if they are
  // filled in, and a missing user name becomes a dash.
  return (
    <div className="space-y-1.5 px-4 py-3">
      <div className="flex items-start justify-between gap-3">
        <div className="min-w-0">
          <p className="text-[0.9375rem]">
            <bdi className="font-semibold">{change.label}</bdi>
            <span className="text-xs text-muted">
              {' · '}
              <InlineNumber>{change.imei1}</InlineNumber>
            </span>
          </p>
          <p className="text-xs text-muted">
            <bdi>{change.user_name ?? '—'}</bdi> ·{' '}
            <InlineNumber>{formatDate(change.at).replaceAll('-', '/')}</InlineNumber>
            {change.invoice_no && (
              <>
                {' · '}
                <InlineNumber>{change.invoice_no}</InlineNumber>
              </>
            )}
          </p>
        </div>
        {kind === 'below_asking' ? (
          <Badge tone="bad" text="prices.underAsking" />
        ) : (
          <Badge
            tone="warn"
            text={change.source === 'checkout' ? 'prices.changedAtSale' : 'prices.changed'}
          />
        )}
      </div>
      <div className={`flex flex-wrap items-baseline gap-x-3 ${cls('md')}`}>
        {kind === 'asking_changed' ? (
          <InlineNumber>{`${formatPrice(change.old_asking)} → ${formatPrice(change.new_asking)}`}</InlineNumber>
        ) : (
          <span>
            {pick('confirm.asking')} <InlineNumber>{formatPrice(change.old_asking)}</InlineNumber> ·{' '}
            {pick('unit.soldFor')} <InlineNumber>{formatPrice(change.sold_price)}</InlineNumber>
          </span>
        )}
        {!!diff && (
          <RowFigure className={diff < 0 ? 'text-payable' : 'text-emerald-deep'}>
            {formatDifference(diff)}
          </RowFigure>
        )}
        {profit !== null && (
          <span className={profit < 0 ? 'text-payable' : ''}>
            {pick('confirm.profit')} <InlineNumber>{formatWithMinus(profit)}</InlineNumber>
          </span>
        )}
        {change.reason && <bdi className="text-muted">{change.reason}</bdi>}
        {change.approved_by && (
          <span className="text-muted">
            {pick('unit.approved')}: <bdi>{change.approved_by}</bdi>
          </span>
        )}
      </div>
    </div>
  )
}
