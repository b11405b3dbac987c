import { useNavigate, useSearchParams } from 'react-router'
import { toPaisa } from '../../../contract/money.ts'
import type { DayItem, DayReport } from '../../../contract/reports/day.ts'
import { useDayReportQuery } from '../../foundation/connection/reads.ts'
import { useIsOwnerOrManager, useShowsPhones } from '../../foundation/connection/session.ts'
import { ExportButtons } from '../../foundation/documents/index.ts'
import {
  formatReportMoney,
  formatReportNumber,
  formatWhole,
  withCurrency,
} from '../../foundation/format/index.ts'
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
import { usePeriodFromUrl } from '../../foundation/periodFromUrl.ts'
import { PeriodPicker, rangeOfPreset, rangeQuery } from '../../foundation/periods.tsx'
import { emptyListAction } from '../../foundation/shell/jobs.ts'
import { fillIn } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { useToday } from '../../foundation/today.ts'
import { DayTile, Heading, heroClass, MoneyFlowBox } from './pieces.tsx'

/** Shows the hisaab of a day. Owners and managers can choose any period. */
export function DayReportPage() {
  const mayManage = useIsOwnerOrManager()
  const [address, setAddress] = useSearchParams()
  const today = useToday()
  const asked = usePeriodFromUrl()
  const end = (name: 'from' | 'to') => address.get(name) || address.get('date') || today
  const range = mayManage ? (asked ?? { from: end('from'), to: end('to') }) : rangeOfPreset('today')
  const isOneDay = range.from === range.to
  const isToday = isOneDay && range.to === today
  const { data: day, error, refetch } = useDayReportQuery(range)
  return (
    <div className="space-y-3">
      <PageHeader
        title={isOneDay ? 'counter.dayTitle' : 'counter.hisaab'}
        help="counter.dayReport"
        right={<ExportButtons path={`/api/v1/exports/day?${rangeQuery(range)}`} name="hisaab" />}
      />
      {mayManage && (
        <PeriodPicker
          value={range}
          onChange={({ from, to }) => setAddress({ from, to }, { replace: true })}
        />
      )}
      {day ? (
        <Columns>
          <Column>
            <Sold day={day} />
            <Cash day={day} isToday={isToday} />
            <Tiles day={day} />
          </Column>
          <Column>
            <div className="flex items-center gap-0.5">
              <h2>
                <Text text="counter.whatSold" size="lg" bold />
              </h2>
              <HelpButton term="counter.day.items" />
            </div>
            <VirtualRows
              rows={day.items}
              keyOf={(_, index) => index}
              empty={isOneDay ? 'counter.nothingSold' : 'counter.nothingSoldThen'}
              emptyAction={range.to === today && emptyListAction('sell')}
            >
              {(item) => <SoldLine item={item} />}
            </VirtualRows>
          </Column>
        </Columns>
      ) : (
        <LoadState error={error} retry={refetch} />
      )}
    </div>
  )
}

function Sold({ day }: { day: DayReport }) {
  const showsPhones = useShowsPhones()
  const { pick, cls } = useUiLanguage()
  const cameBack = day.billed - day.sales_total
  return (
    <div
      data-testid="day-sold"
      className={`flex flex-wrap items-center justify-between gap-x-3 rounded-card p-4 ${tints.sell}`}
    >
      <div>
        <Heading text="counter.sold" help="counter.glance.sales" />
        {showsPhones(day.phones_sold) && (
          <p className={cls('sm')}>
            <span className="number">{day.phones_sold}</span> {pick('counter.phones', day.phones_sold)}
          </p>
        )}
      </div>
      <ShrinkToFitNumber className="grow basis-36 text-end text-3xl">
        {withCurrency(formatWhole(day.sales_total))}
      </ShrinkToFitNumber>
      {cameBack !== 0 && (
        <p className={`w-full ${cls('sm')}`}>
          {fillIn(pick('ov.cameBackOfBilled'), {
            billed: formatReportNumber(day.billed),
            n: formatReportNumber(cameBack),
          })}
        </p>
      )}
      {day.exchanged !== 0 && (
        <p className={`w-full ${cls('sm')}`}>
          {fillIn(pick('ov.exchangedOfIt'), { n: formatReportNumber(day.exchanged) })}
        </p>
      )}
    </div>
  )
}

const Cash = ({ day, isToday }: { day: DayReport; isToday: boolean }) => (
  <div data-testid="day-cash" className={`space-y-3 rounded-card p-4 ${heroClass}`}>
    <div>
      <Heading text={isToday ? 'counter.netCash' : 'counter.leftInHand'} help="inHand" />
      <ShrinkToFitNumber className={`text-4xl ${day.cash_net < 0 ? 'text-(--out)' : 'text-(--in)'}`}>
        {formatReportMoney(day.cash_net)}
      </ShrinkToFitNumber>
    </div>
    <MoneyFlowBox side="in" total={day.money_in} reasons={day.came_in} />
    <MoneyFlowBox side="out" total={day.money_out} reasons={day.went_out} />
    <Text text="counter.inLessOut" size="sm" tone="inherit" className="text-white/85" />
  </div>
)

/** Payments that aren't counted as bank money, because they haven't arrived yet. */
const onItsWay = [
  ['cheque', 'paym.cheque'],
  ['remittance', 'paym.remittance'],
] as const

function Tiles({ day }: { day: DayReport }) {
  const { pick } = useUiLanguage()
  const { cash, bank, easypaisa, jazzcash } = day.received
  const ways = [
    bank > 0 && ('counter.bank' as const),
    (easypaisa > 0 || bank + jazzcash === 0) && ('counter.easypaisa' as const),
    jazzcash > 0 && ('counter.how.jazzcash' as const),
  ].filter((way) => way !== false)
  // If a figure was corrected on another day, returns a note with the money that really moved in this period.
  const corrected = (stands: number, moved: number) =>
    toPaisa(stands) !== toPaisa(moved) &&
    fillIn(pick('counter.correctedElsewhen'), { n: formatReportNumber(moved) })
  return (
    <div className="grid three-across gap-2">
      <DayTile
        label="counter.cashIn"
        help="counter.day.cashIn"
        figure={formatWhole(cash)}
        note={pick('counter.withBills')}
        tone="text-emerald"
      />
      <DayTile
        label={{ en: ways.map(pick).join(' + ') }}
        help="counter.day.digital"
        figure={formatWhole(easypaisa + jazzcash + bank)}
        note={pick('counter.withBills')}
      />
      {onItsWay.map(
        ([way, label]) =>
          day.received[way] > 0 && (
            <DayTile
              key={way}
              label={label}
              help={way}
              figure={formatWhole(day.received[way])}
              note={pick('counter.withBills')}
            />
          ),
      )}
      <DayTile
        label="counter.udhaarGiven"
        help="counter.day.udhaarGiven"
        figure={formatWhole(day.udhaar_given)}
        fill={tints.khata}
      />
      <DayTile
        label="counter.udhaarBack"
        help="counter.day.udhaarBack"
        figure={formatWhole(day.udhaar_received)}
        note={corrected(day.udhaar_received, day.came_in.udhaar_back)}
        tone="text-emerald"
      />
      <DayTile
        label="counter.expenses"
        help="counter.glance.expenses"
        figure={formatReportNumber(day.expenses)}
        note={[
          day.expenses_in_goods !== 0 &&
            fillIn(pick('counter.ofItGoods'), { n: formatReportNumber(day.expenses_in_goods) }),
          corrected(day.expenses - day.expenses_in_goods, day.went_out.expenses),
        ]
          .filter(Boolean)
          .join(' · ')}
        tone="text-payable"
      />
      {(day.returns_refunded > 0 || day.returns_kept > 0) && (
        <>
          <DayTile
            label="counter.returnsRefunded"
            help="counter.day.refunded"
            figure={formatWhole(day.returns_refunded)}
            fill={tints.return}
          />
          <DayTile
            label="counter.returnsKept"
            help="cut"
            figure={formatWhole(day.returns_kept)}
            fill={tints.return}
          />
        </>
      )}
      {day.profit !== null && (
        <DayTile
          label="counter.profit"
          help="counter.glance.profit"
          figure={formatReportNumber(day.profit)}
          fill={heroClass}
        />
      )}
    </div>
  )
}

const howTones: Record<DayItem['how'], string> = {
  cash: tints.sell,
  bank: tints.buy,
  easypaisa: tints.buy,
  jazzcash: tints.buy,
  cheque: tints.plain,
  remittance: tints.plain,
  udhaar: tints.khata,
  part: tints.khata,
  exchange: tints.plain,
  advance: tints.plain,
}

function SoldLine({ item }: { item: DayItem }) {
  const { pick, ur } = useUiLanguage()
  const navigate = useNavigate()
  const { qty, name, returned, how } = item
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
            className={`rounded-full px-2 text-[0.6875rem] font-bold ${ur ? 'urdu leading-[2]' : 'py-0.5'} ${returned ? tints.return : (howTones[how] ?? tints.plain)}`}
          >
            {pick(returned ? 'counter.returned' : `counter.how.${how}`)}
          </span>
        </span>
      }
    />
  )
}
