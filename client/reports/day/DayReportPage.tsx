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
  const [params, setParams] = useSearchParams()
  const today = useToday()
  const urlPeriod = usePeriodFromUrl()
  const dayFromUrl = (name: 'from' | 'to') => params.get(name) || params.get('date') || today
  const range = mayManage
    ? (urlPeriod ?? { from: dayFromUrl('from'), to: dayFromUrl('to') })
    : rangeOfPreset('today')
  const isOneDay = range.from === range.to
  const isToday = isOneDay && range.to === today
  const { data: report, error, refetch } = useDayReportQuery(range)
  return (
    <div className="space-y-3">
      <PageHeader
        title={isOneDay ? 'counter.dayTitle' : 'counter.hisaab'}
        help="counter.dayReport"
        right={<ExportButtons path={`/api/v1/exports/day?${rangeQuery(range)}`} name="hisaab" />}
      />
      {mayManage && (
        <PeriodPicker value={range} onChange={({ from, to }) => setParams({ from, to }, { replace: true })} />
      )}
      {report ? (
        <Columns>
          <Column>
            <SalesCard report={report} />
            <CashCard report={report} isToday={isToday} />
            <FigureTiles report={report} />
          </Column>
          <Column>
            <div className="flex items-center gap-0.5">
              <h2>
                <Text text="counter.whatSold" size="lg" bold />
              </h2>
              <HelpButton term="counter.day.items" />
            </div>
            <VirtualRows
              rows={report.items}
              keyOf={(_, index) => index}
              empty={isOneDay ? 'counter.nothingSold' : 'counter.nothingSoldThen'}
              emptyAction={range.to === today && emptyListAction('sell')}
            >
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

function SalesCard({ report }: { report: DayReport }) {
  const showsPhones = useShowsPhones()
  const { pick, cls } = useUiLanguage()
  const returnedAmount = report.billed - report.sales_total
  return (
    <div
      data-testid="day-sold"
      className={`flex flex-wrap items-center justify-between gap-x-3 rounded-card p-4 ${tints.sell}`}
    >
      <div>
        <Heading text="counter.sold" help="counter.glance.sales" />
        {showsPhones(report.phones_sold) && (
          <p className={cls('sm')}>
            <span className="number">{report.phones_sold}</span> {pick('counter.phones', report.phones_sold)}
          </p>
        )}
      </div>
      <ShrinkToFitNumber className="grow basis-36 text-end text-3xl">
        {withCurrency(formatWhole(report.sales_total))}
      </ShrinkToFitNumber>
      {returnedAmount !== 0 && (
        <p className={`w-full ${cls('sm')}`}>
          {fillIn(pick('ov.cameBackOfBilled'), {
            billed: formatReportNumber(report.billed),
            n: formatReportNumber(returnedAmount),
          })}
        </p>
      )}
      {report.exchanged !== 0 && (
        <p className={`w-full ${cls('sm')}`}>
          {fillIn(pick('ov.exchangedOfIt'), { n: formatReportNumber(report.exchanged) })}
        </p>
      )}
    </div>
  )
}

const CashCard = ({ report, isToday }: { report: DayReport; isToday: boolean }) => (
  <div data-testid="day-cash" className={`space-y-3 rounded-card p-4 ${heroClass}`}>
    <div>
      <Heading text={isToday ? 'counter.netCash' : 'counter.leftInHand'} help="inHand" />
      <ShrinkToFitNumber className={`text-4xl ${report.cash_net < 0 ? 'text-(--out)' : 'text-(--in)'}`}>
        {formatReportMoney(report.cash_net)}
      </ShrinkToFitNumber>
    </div>
    <MoneyFlowBox direction="in" total={report.money_in} reasons={report.came_in} />
    <MoneyFlowBox direction="out" total={report.money_out} reasons={report.went_out} />
    <Text text="counter.inLessOut" size="sm" tone="inherit" className="text-white/85" />
  </div>
)

/** Payments that aren't counted as bank money, because they haven't arrived yet. */
const pendingMethods = [
  ['cheque', 'paym.cheque'],
  ['remittance', 'paym.remittance'],
] as const

const FigureTiles = ({ report }: { report: DayReport }) => (
  <div className="grid three-across gap-2">
    <ReceivedTiles received={report.received} />
    <UdhaarTiles report={report} />
    <ExpensesTile report={report} />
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
        figure={formatReportNumber(report.profit)}
        tileClass={heroClass}
      />
    )}
  </div>
)

/** Shows what was paid with the bills: in cash, into accounts, and what hasn't arrived yet. */
function ReceivedTiles({ received }: Pick<DayReport, 'received'>) {
  const { pick } = useUiLanguage()
  const { cash, bank, easypaisa, jazzcash } = received
  const digitalLabels = [
    bank > 0 && ('counter.bank' as const),
    (easypaisa > 0 || bank + jazzcash === 0) && ('counter.easypaisa' as const),
    jazzcash > 0 && ('counter.how.jazzcash' as const),
  ].filter((method) => method !== false)
  return (
    <>
      <DayTile
        label="counter.cashIn"
        help="counter.day.cashIn"
        figure={formatWhole(cash)}
        note={pick('counter.withBills')}
        figureClass="text-emerald"
      />
      <DayTile
        label={{ en: digitalLabels.map(pick).join(' + ') }}
        help="counter.day.digital"
        figure={formatWhole(easypaisa + jazzcash + bank)}
        note={pick('counter.withBills')}
      />
      {pendingMethods.map(
        ([method, label]) =>
          received[method] > 0 && (
            <DayTile
              key={method}
              label={label}
              help={method}
              figure={formatWhole(received[method])}
              note={pick('counter.withBills')}
            />
          ),
      )}
    </>
  )
}

const UdhaarTiles = ({ report }: { report: DayReport }) => (
  <>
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
      note={useCorrectionNote(report.udhaar_received, report.came_in.udhaar_back)}
      figureClass="text-emerald"
    />
  </>
)

function ExpensesTile({ report: { expenses, expenses_in_goods, went_out } }: { report: DayReport }) {
  const { pick } = useUiLanguage()
  const notes = [
    expenses_in_goods !== 0 &&
      fillIn(pick('counter.ofItGoods'), { n: formatReportNumber(expenses_in_goods) }),
    useCorrectionNote(expenses - expenses_in_goods, went_out.expenses),
  ]
  return (
    <DayTile
      label="counter.expenses"
      help="counter.glance.expenses"
      figure={formatReportNumber(expenses)}
      note={notes.filter(Boolean).join(' · ')}
      figureClass="text-payable"
    />
  )
}

/** If a figure was corrected on another day, returns a note with the money that really moved in this period. */
function useCorrectionNote(reportedAmount: number, movedAmount: number) {
  const { pick } = useUiLanguage()
  return (
    toPaisa(reportedAmount) !== toPaisa(movedAmount) &&
    fillIn(pick('counter.correctedElsewhen'), { n: formatReportNumber(movedAmount) })
  )
}

const paymentMethodTones: Record<DayItem['how'] | 'advance', string> = {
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

function SoldItemRow({ item }: { item: DayItem }) {
  const { pick, ur } = useUiLanguage()
  const navigate = useNavigate()
  const { qty, name, returned, how } = item
  const paymentMethod = item.paid_from_khata ? 'advance' : how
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
            className={`rounded-full px-2 text-[0.6875rem] font-bold ${ur ? 'urdu leading-[2]' : 'py-0.5'} ${returned ? tints.return : (paymentMethodTones[paymentMethod] ?? tints.plain)}`}
          >
            {pick(returned ? 'counter.returned' : `counter.how.${paymentMethod}`)}
          </span>
        </span>
      }
    />
  )
}
