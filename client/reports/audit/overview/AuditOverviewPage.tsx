/*
 * Draws the start page of the audit from two requests for the same period: one for the figures,
 * one for the checks of the books. The overview answer is passed as a whole to the parts, and each
 * picks the fields it needs: main figures, attention, figures of the period, balances and money by
 * account kind. Figures link to the lists behind them, and some of these links carry the days of
 * the audit so that list and figure cover the same period. Role and answer together decide whether
 * profit is shown.
 */
import {
  ArrowDownLeft,
  ArrowUpRight,
  Check,
  FileText,
  PackagePlus,
  ShieldAlert,
  ShieldCheck,
  Wallet,
  X,
} from 'lucide-react'
import type { ComponentProps } from 'react'
import type { AuditOverview } from '../../../../contract/reports/audit-overview.ts'
import { changePct } from '../../../../contract/reports/change.ts'
import type { BooksChecks } from '../../../../contract/reports/checks.ts'
import { DonutChart } from '../../../foundation/charts/index.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { useIsOwnerOrManager, useShouldShowPhoneCount } from '../../../foundation/connection/session.ts'
import { ExportButtons } from '../../../foundation/documents/index.ts'
import {
  Card,
  Column,
  Columns,
  DotSeparated,
  Figures,
  LoadState,
  Section,
} from '../../../foundation/kit/index.ts'
import { buildTextKey } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditFigureTile,
  AuditLayout,
  AuditMainFigure,
  AuditPanel,
  formatReportMoney,
  formatReportNumber,
  InlineNumber,
  LabelledNumber,
  MutedLine,
  NumberWithNoun,
  PercentChange,
  SectionDownload,
  useAddAuditDaysToPath,
  useAuditPeriodState,
} from '../frame/index.ts'
import { Attention } from './Attention.tsx'
import { Balances } from './Balances.tsx'

type AuditReconcile = BooksChecks

/** Shows the most important figures of the whole shop, and whether its books are consistent. */
export function AuditOverviewPage() {
  const { pick } = useUiLanguage()
  // Both requests and the full report use this one query, which keeps figures, checks and download
  // on the same period.
  const { query } = useAuditPeriodState()
  const { data: audit, error, refetch } = useShopQuery(`/api/v1/shop-audit/overview?${query}`)
  // Loads apart from the overview, so slow checks don't hold back the figures. Neither its error
  // nor a retry is used here: until there is an answer, the card of the checks is simply left out.
  const { data: reconciliation } = useShopQuery(`/api/v1/shop-audit/reconcile?${query}`)
  // The card for the full report stands outside the condition, so the report can be downloaded
  // even while the figures are loading or have failed. Its path already has a query, which is why
  // the mode is joined with an ampersand.
  return (
    <AuditLayout right={<SectionDownload sections={['summary', 'insights']} fileName="overview" />}>
      <Card
        testid="audit-full-report"
        title="audit.fullReport"
        help="audit.fullReport"
        icon={<FileText size={22} />}
      >
        <div className="-mt-3 flex items-center justify-between gap-3">
          <MutedLine>{pick('audit.fullReportHint')}</MutedLine>
          <ExportButtons
            path={`/api/v1/shop-audit/report?${query}&mode=detail`}
            name="shop-audit-report"
            formats={['pdf', 'xlsx']}
          />
        </div>
      </Card>
      {audit ? (
        <>
          <MainFigures audit={audit} />
          <Attention audit={audit} />
          <PeriodFigures audit={audit} />
          <Balances audit={audit} />
          <Columns>
            <MoneyByAccountKind amounts={audit.money.by_kind} />
            {reconciliation && <BooksChecksCard {...reconciliation} />}
          </Columns>
          <FirstRecordNote firstDay={audit.coverage.first_day} />
        </>
      ) : (
        <LoadState error={error} retry={refetch} />
      )}
    </AuditLayout>
  )
}

function MainFigures({ audit: { sales, profit, previous } }: { audit: AuditOverview }) {
  // The role alone isn't enough: the profit figure also needs a profit in the answer, which may
  // lack it.
  const mayManage = useIsOwnerOrManager()
  // The hook returns a function that is asked anew for every count, so sold and bought phones are
  // decided separately.
  const shouldShowPhoneCount = useShouldShowPhoneCount()
  const addDaysToPath = useAddAuditDaysToPath()
  // A net profit below zero changes both label and tone to a loss, but the value keeps its minus:
  // -20,000 reads "Rs. -20,000". Exactly 0 still counts as profit. Discounts and returns are left
  // out only at exactly 0, so a negative amount would appear. The sales link gets the days of the
  // audit, while the profit link goes to its report without them.
  return (
    <div className="grid auto-cols-fr gap-2.5 wide:grid-flow-col">
      <AuditMainFigure
        testid="audit-sales"
        label="audit.netSales"
        help="audit.overview.netSales"
        to={addDaysToPath('/invoices?kind=sale')}
        right={<PercentChange current={sales.net_sales} previous={previous.net_sales} />}
        value={formatReportMoney(sales.net_sales)}
      >
        <DotSeparated>
          <NumberWithNoun value={sales.invoices} label="audit.bills" />
          {shouldShowPhoneCount(sales.phones_sold) && (
            <NumberWithNoun value={sales.phones_sold} label="audit.phones" />
          )}
          {sales.discounts !== 0 && <LabelledNumber label="counter.discounts" value={sales.discounts} />}
          {sales.sales_returns !== 0 && (
            <LabelledNumber label="counter.salesReturns" value={sales.sales_returns} />
          )}
        </DotSeparated>
      </AuditMainFigure>
      {mayManage && profit && (
        <AuditMainFigure
          testid="audit-profit"
          tone={profit.net_profit < 0 ? 'expense' : 'dark'}
          label={profit.net_profit < 0 ? 'counter.netLoss' : 'counter.netProfit'}
          help="audit.overview.realProfit"
          to="/reports?tab=profit"
          right={<PercentChange current={profit.net_profit} previous={previous.net_profit} />}
          value={formatReportMoney(profit.net_profit)}
        >
          <DotSeparated>
            <LabelledNumber label="counter.grossProfit" value={profit.gross_profit} />
            <LabelledNumber label="counter.cogs" value={profit.cogs} />
            <LabelledNumber label="audit.expenses" value={profit.operating_expenses} />
          </DotSeparated>
        </AuditMainFigure>
      )}
    </div>
  )
}

/** A figure of the period. A tap opens the list from which it was calculated. */
const AuditTile = ({
  amount,
  ...tile
}: Omit<ComponentProps<typeof AuditFigureTile>, 'value'> & { amount: number | undefined; to: string }) => (
  <AuditFigureTile {...tile} value={formatReportNumber(amount)} />
)

function PeriodFigures({ audit: { purchases, expenses, money, previous } }: { audit: AuditOverview }) {
  const { pick } = useUiLanguage()
  const addDaysToPath = useAddAuditDaysToPath()
  const shouldShowPhoneCount = useShouldShowPhoneCount()
  // Gives the earlier amount itself in place of a percentage. Money in and money out always use
  // it, expenses only as a fallback.
  const renderPrevious = (amount: number) => (
    <>
      {pick('audit.vsPrevious')}: <InlineNumber>{amount}</InlineNumber>
    </>
  )
  // Expenses show a percentage if changePct can give one; on null they show the previous amount,
  // so the tile never lacks a comparison. Only the purchases tile passes the audit days on, since
  // the links to expenses and cash are fixed. Transfers have a line of their own below the tiles,
  // which disappears at 0.
  return (
    <Section title="audit.inPeriod" help="audit.overview.inPeriod">
      <Figures>
        <AuditTile
          label="audit.purchases"
          help="audit.overview.purchases"
          tone="buy"
          icon={<PackagePlus />}
          amount={purchases.purchases_net}
          to={addDaysToPath('/invoices?kind=purchase')}
        >
          <DotSeparated>
            <NumberWithNoun value={purchases.purchases} label="audit.bills" />
            {shouldShowPhoneCount(purchases.phones_bought) && (
              <NumberWithNoun value={purchases.phones_bought} label="audit.phones" />
            )}
          </DotSeparated>
        </AuditTile>
        <AuditTile
          label="audit.expenses"
          help="audit.overview.expenses"
          tone="expense"
          icon={<Wallet />}
          amount={expenses.total}
          to="/expenses"
        >
          {changePct(expenses.total, previous.total_expenses) === null ? (
            renderPrevious(previous.total_expenses)
          ) : (
            <PercentChange current={expenses.total} previous={previous.total_expenses} />
          )}
        </AuditTile>
        <AuditTile
          label="audit.moneyIn"
          help="audit.overview.moneyIn"
          tone="ok"
          icon={<ArrowDownLeft />}
          amount={money.inflows}
          to="/more/cash"
        >
          {renderPrevious(previous.inflows)}
        </AuditTile>
        <AuditTile
          label="audit.moneyOut"
          help="audit.overview.moneyOut"
          tone="payable"
          icon={<ArrowUpRight />}
          amount={money.outflows}
          to="/more/cash"
        >
          {renderPrevious(previous.outflows)}
        </AuditTile>
      </Figures>
      {money.transfers !== 0 && (
        <MutedLine help="audit.overview.transfers">
          <LabelledNumber label="audit.transfersNote" value={formatReportMoney(money.transfers)} />
        </MutedLine>
      )}
    </Section>
  )
}

function MoneyByAccountKind({ amounts }: { amounts: AuditOverview['money']['by_kind'] }) {
  const { pick } = useUiLanguage()
  // Object.entries yields plain string keys, so buildTextKey has to form the label's key. A slice
  // can't be negative, hence the lower limit of 0: with 500 in one account kind and -200 in
  // another, the slices are 500 and 0, and the chart doesn't show the shortfall.
  const slices = Object.entries(amounts).map(([key, amount]) => ({
    key,
    label: pick(buildTextKey('pay.', key)),
    value: Math.max(amount, 0),
  }))
  // If no slice is above zero, heading and panel go as well, because a ring without any share says
  // nothing. The check must use the limited values, since these are what the chart draws.
  if (!slices.some(({ value }) => value > 0)) return null
  return (
    <Section title="audit.chart.moneyByKind" help="audit.overview.moneyByKind">
      <AuditPanel>
        <DonutChart data={slices} empty="audit.noData" testid="audit-money-by-kind" />
      </AuditPanel>
    </Section>
  )
}

/**
 * The ok of the whole answer sets the card's title, tone and icon. Within the list the name ok is
 * taken over by the single check, so a failed card can still contain lines with a tick.
 */
function BooksChecksCard({ ok, checks }: AuditReconcile) {
  const { pick, cls } = useUiLanguage()
  // The difference is printed only for a failed check that has one. The test is for undefined and
  // not for a falsy value, so a difference of 0 would still appear as (0).
  return (
    <Column>
      <Card
        testid="audit-checks"
        title={ok ? 'audit.checksOk' : 'audit.checksFail'}
        help="audit.overview.checks"
        tone={ok ? 'ok' : 'payable'}
        icon={ok ? <ShieldCheck size={22} /> : <ShieldAlert size={22} />}
      >
        <ul className={`space-y-1.5 ${cls('sm')}`}>
          {checks.map(({ key, ok, name, diff }) => (
            <li
              key={key}
              className={`flex items-center gap-2 ${ok ? 'text-muted' : 'font-semibold text-payable'}`}
            >
              {ok ? (
                <Check size={16} className="shrink-0 text-emerald-deep" />
              ) : (
                <X size={16} className="shrink-0" />
              )}
              <span>
                <DotSeparated>
                  {pick(`audit.check.${key}`)}
                  {name}
                </DotSeparated>
                {!ok && diff !== undefined && (
                  <>
                    {' '}
                    <InlineNumber>{`(${diff})`}</InlineNumber>
                  </>
                )}
              </span>
            </li>
          ))}
        </ul>
      </Card>
    </Column>
  )
}

/**
 * Tells from which day on there are records, so that a reader can judge an early period with few
 * figures. The day is printed as the server sends it, for example 2024-03-30. Null means that
 * there are no records yet and gives a text instead of a date.
 */
function FirstRecordNote({ firstDay }: { firstDay: string | null }) {
  const { pick } = useUiLanguage()
  // The second line, about the limits of the audit, doesn't depend on firstDay and stays even for
  // a shop without records.
  return (
    <div>
      <MutedLine>
        {firstDay ? <LabelledNumber label="audit.coverage" value={firstDay} /> : pick('audit.noRecords')}
      </MutedLine>
      <MutedLine help="audit.overview.limitations">{pick('audit.limitations')}</MutedLine>
    </div>
  )
}
