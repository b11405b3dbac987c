/*
 * Shows what the shop sold, took in and paid out over a day or a longer period. The period is read
 * from the URL and passed to the report query, and the one report that comes back feeds the sales
 * card, the cash card, the figure tiles and the list of sold items. Until there is a report, a
 * loading state with a retry takes their place. The period has no copy in component state: the
 * picker rewrites the URL, and the next render derives the range, the title, the query and the
 * export from it.
 */
import { useNavigate, useSearchParams } from 'react-router'
import type { DayItem, DayReport } from '../../../contract/reports/day.ts'
import { useDayReportQuery } from '../../foundation/connection/reads.ts'
import { useIsOwnerOrManager, useShouldShowPhoneCount } from '../../foundation/connection/session.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import { formatWhole, formatWithMinus, withCurrency } from '../../foundation/format/index.ts'
import {
  Column,
  Columns,
  HelpButton,
  ListRow,
  LoadState,
  PageHeader,
  ShrinkToFitNumber,
  Text,
  tints,
  VirtualRows,
} from '../../foundation/kit/index.ts'
import { PeriodPicker, rangeQuery } from '../../foundation/periods.tsx'
import { GlossText } from '../../foundation/text/gloss.tsx'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { useToday } from '../../foundation/today.ts'
import { DayTile, darkCardClass, Heading, MoneyFlowBox } from './DayTiles.tsx'

/** Shows the hisaab of a day. Owners and managers can choose any period. */
export function DayReportPage() {
  // Decides both whether the period picker is shown and whether the URL may set the period.
  const mayManage = useIsOwnerOrManager()
  const [params, setParams] = useSearchParams()
  const today = useToday()
  // A bound falls back to `date`, and then to today. `||` also skips an empty parameter such as
  // `?from=`. For example, `?date=2025-03-03&to=2025-03-05` gives 2025-03-03 to 2025-03-05, and
  // `?date=2025-03-03` alone gives that single day.
  const dayFromUrl = (name: 'from' | 'to') => params.get(name) || params.get('date') || today
  // Other roles get today whatever the URL says, so a link with an older period opens for them as
  // today's hisaab. The query and the export both use this range, and must not read the URL
  // themselves.
  const range = mayManage ? { from: dayFromUrl('from'), to: dayFromUrl('to') } : { from: today, to: today }
  // The dates are compared as strings, so both bounds need the same format. The result chooses
  // between the title for a day and the title for a period.
  const isOneDay = range.from === range.to
  const { data: report, error, refetch } = useDayReportQuery(range)
  // The export name removes a repeated date through the `Set`: one day gives `hisaab-2025-03-03`,
  // and two different bounds are joined with `-to-`. The picker sets `from` and `to` as the
  // complete query, which drops an old `date`, and replaces the history entry so that Back doesn't
  // step through earlier periods. A report that is present is shown even if `error` is set too.
  // Sold items are keyed by their position in the list.
  return (
    <div className="space-y-3">
      <PageHeader
        title={isOneDay ? 'counter.dayTitle' : 'counter.hisaab'}
        help="counter.dayReport"
        right={
          <ExportButtons
            path={`/api/v1/exports/day?${rangeQuery(range)}`}
            name={`hisaab-${[...new Set([range.from, range.to])].join('-to-')}`}
          />
        }
      />
      {mayManage && (
        <PeriodPicker value={range} onChange={({ from, to }) => setParams({ from, to }, { replace: true })} />
      )}
      {report ? (
        <Columns>
          <Column>
            <SalesCard report={report} />
            <CashCard report={report} />
            <FigureTiles report={report} />
          </Column>
          <Column>
            <div className="flex items-center gap-0.5">
              <h2>
                <Text text="counter.whatSold" size="lg" bold />
              </h2>
              <HelpButton term="counter.day.items" />
            </div>
            <VirtualRows rows={report.items} keyOf={(_, index) => index} empty="counter.nothingSold">
              {(item) => <SoldItemRow item={item} />}
            </VirtualRows>
          </Column>
        </Columns>
      ) : (
        <LoadState error={error} retry={refetch} />
      )}
    </div>
  )
}

/**
 * The figure grows from a basis of 36 and wraps below the heading when the card is too narrow for
 * both.
 */
function SalesCard({ report }: { report: DayReport }) {
  // The hook returns a function that takes the count, so the decision to show the line of phones
  // is made with this report's `phones_sold`.
  const shouldShowPhoneCount = useShouldShowPhoneCount()
  const { pick, cls } = useUiLanguage()
  return (
    <div
      data-testid="day-sold"
      className={`flex flex-wrap items-center justify-between gap-x-3 rounded-card p-4 ${tints.sell}`}
    >
      <div>
        <Heading text="counter.sold" help="counter.glance.sales" />
        {shouldShowPhoneCount(report.phones_sold) && (
          <p className={cls('sm')}>
            <span className="number">{report.phones_sold}</span> {pick('counter.phones', report.phones_sold)}
          </p>
        )}
      </div>
      <ShrinkToFitNumber className="grow basis-36 text-end text-3xl">
        {withCurrency(formatWhole(report.sales_total))}
      </ShrinkToFitNumber>
    </div>
  )
}

/**
 * The minus sign is written here, before the currency, because `formatWhole` leaves the sign out:
 * −2,000 becomes `− Rs. 2,000`. Zero counts as positive and gets the `--in` colour. Both colour
 * variables are defined by `darkCardClass`, so the figure and the two boxes depend on that class
 * being on the card.
 */
const CashCard = ({ report }: { report: DayReport }) => (
  <div data-testid="day-cash" className={`space-y-3 rounded-card p-4 ${darkCardClass}`}>
    <div>
      <Heading text="counter.netCash" help="inHand" />
      <ShrinkToFitNumber className={`text-4xl ${report.cash_net < 0 ? 'text-(--out)' : 'text-(--in)'}`}>
        {`${report.cash_net < 0 ? '− ' : ''}${withCurrency(formatWhole(report.cash_net))}`}
      </ShrinkToFitNumber>
    </div>
    <MoneyFlowBox direction="in" total={report.money_in} reasons={report.came_in} />
    <MoneyFlowBox direction="out" total={report.money_out} reasons={report.went_out} />
    <Text text="counter.netCashHint" size="sm" tone="inherit" className="text-white/85" />
  </div>
)

/**
 * The tiles for returns come as a pair: if either amount is above zero both are shown, so a cut of
 * 300 with no refund also shows a refund of 0. Profit is left out when it is null, which is
 * different from a profit of 0 or a loss; those are shown. Expenses and profit use
 * `formatWithMinus` so that a negative amount keeps its sign.
 */
function FigureTiles({ report }: { report: DayReport }) {
  const { cash, easypaisa, jazzcash, bank, cheque, remittance } = report.received
  // Bank, cheque and remittance are added up first because their sum also chooses the label of the
  // tile. Easypaisa 500 and JazzCash 200 show as Easypaisa 700, but JazzCash 200 with bank 100 and
  // cheque 900 shows as Bank 1,200. The figure includes both wallets under either label.
  const bankTotal = bank + cheque + remittance
  return (
    <div className="grid three-across gap-2">
      <DayTile
        label="counter.cashIn"
        help="counter.day.cashIn"
        figure={formatWhole(cash)}
        figureClass="text-emerald"
      />
      <DayTile
        label={bankTotal > 0 ? 'counter.bank' : 'counter.easypaisa'}
        help="counter.day.digital"
        figure={formatWhole(easypaisa + jazzcash + bankTotal)}
      />
      <DayTile
        label="counter.udhaarGiven"
        help="counter.day.udhaarGiven"
        figure={formatWhole(report.udhaar_given)}
        tileClass={tints.khata}
      />
      <DayTile
        label="counter.udhaarBack"
        help="counter.day.udhaarBack"
        figure={formatWhole(report.udhaar_received)}
        figureClass="text-emerald"
      />
      <DayTile
        label="counter.expenses"
        help="counter.glance.expenses"
        figure={formatWithMinus(report.expenses)}
        figureClass="text-payable"
      />
      {(report.returns_refunded > 0 || report.returns_kept > 0) && (
        <>
          <DayTile
            label="counter.returnsRefunded"
            help="counter.day.refunded"
            figure={formatWhole(report.returns_refunded)}
            tileClass={tints.return}
          />
          <DayTile
            label="counter.returnsKept"
            help="cut"
            figure={formatWhole(report.returns_kept)}
            tileClass={tints.return}
          />
        </>
      )}
      {report.profit !== null && (
        <DayTile
          label="counter.profit"
          help="counter.glance.profit"
          figure={formatWithMinus(report.profit)}
          tileClass={darkCardClass}
        />
      )}
    </div>
  )
}

/**
 * The tints group the methods: cash, money through a bank or wallet, and sales that are wholly or
 * partly on udhaar. The map may be incomplete, and `SoldItemRow` uses the plain tint for a method
 * that isn't in it.
 */
const paymentMethodTones: Partial<Record<DayItem['how'], string>> = {
  cash: tints.sell,
  bank: tints.buy,
  easypaisa: tints.buy,
  jazzcash: tints.buy,
  udhaar: tints.khata,
  part: tints.khata,
}

/**
 * A returned item stays in the list, with its name struck through and its amount muted; the badge
 * then says that it was returned instead of how it was paid. The quantity is written only above 1,
 * as in `3 × Cable`. A missing party name becomes the walk-in text, and an empty seller is
 * filtered out so that no separator is left dangling.
 */
function SoldItemRow({ item }: { item: DayItem }) {
  const { pick, ur } = useUiLanguage()
  // A tap opens the whole bill that the item belongs to, not the item itself.
  const navigate = useNavigate()
  const { qty, name, returned, how: paymentMethod } = item
  return (
    <ListRow
      onClick={() => navigate(`/sales/${item.invoice_id}`)}
      title={
        <span className={`font-extrabold ${returned ? 'text-muted line-through' : ''}`}>
          {qty > 1 ? `${qty} × ${name}` : name}
        </span>
      }
      sub={[item.party_name ?? pick('counter.walkIn'), item.sold_by].filter(Boolean).join(' · ')}
      right={
        <span className="flex flex-col items-end gap-0.5">
          <span className={`number font-bold ${returned ? 'text-muted' : ''}`}>
            {formatWhole(item.amount)}
          </span>
          <span
            className={`rounded-full px-2 text-[0.6875rem] font-bold ${ur ? 'urdu leading-[2.4]' : 'py-0.5'} ${returned ? tints.return : (paymentMethodTones[paymentMethod] ?? tints.plain)}`}
          >
            <GlossText text={pick(returned ? 'counter.returned' : `counter.how.${paymentMethod}`)} />
          </span>
        </span>
      }
    />
  )
}
