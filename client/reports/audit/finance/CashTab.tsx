/*
 * Draws the cash flow of the chosen period from two server responses, one for cash and one for
 * international payments. The cash response feeds the tiles, the reason lists, the account cards
 * and the split by account kind; the other feeds only the remittances section. Totals and balances
 * are shown as the server sent them, so nothing is added up here. Amounts in and out keep the same
 * two colours throughout, green for in and the payable colour for out.
 */
import { ArrowDownLeft, ArrowUpRight, Flag, Landmark } from 'lucide-react'
import { Link, useNavigate } from 'react-router'
import type { AuditCash } from '../../../../contract/reports/audit-finance.ts'
import { DonutChart } from '../../../foundation/charts/index.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import {
  Badge,
  Card,
  CardList,
  Columns,
  DotSeparated,
  Figures,
  LoadState,
  Section,
  Text,
  tints,
} from '../../../foundation/kit/index.ts'
import { nameOf } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  AuditFigureTile,
  AuditNotes,
  formatAddition,
  formatDeduction,
  formatReportNumber,
  InlineNumber,
  LabelledNumber,
  MutedLine,
  useAuditPeriodState,
} from '../frame/index.ts'
import { Remittances } from './Remittances.tsx'
import { AuditReasonList, reasonLabel } from './reasons.tsx'

/** Shows how much money came in and went out in the period: in total, for each account, and for each payment method. */
export function CashTab() {
  // `query` puts the period into both request paths. `period.asOf` decides what the last tile
  // shows: when it is set, the label and the value switch together from the closing balance to
  // `cash.as_of`. Both conditions have to stay in step, or the tile would name one balance and
  // show another.
  const { period, query } = useAuditPeriodState()
  const { data: cash, error, refetch } = useShopQuery(`/api/v1/shop-audit/cash?${query}`)
  // The tab doesn't wait for this response. The remittances section appears once the data has
  // arrived and holds at least one row.
  const { data: remittances } = useShopQuery(`/api/v1/shop-audit/international?${query}`)
  // Covers both waiting and failure, as `cash` is missing in either case. The return has to stay
  // below the hooks above, because React needs the same hooks to run on every render.
  if (!cash) return <LoadState error={error} retry={refetch} />
  return (
    <>
      <Figures>
        <AuditFigureTile
          label="audit.opening"
          help="audit.finance.cashOpening"
          tone="sell"
          icon={<Flag />}
          value={formatReportNumber(cash.opening)}
        />
        <AuditFigureTile
          label="audit.moneyIn"
          help="audit.finance.cashIn"
          tone="ok"
          icon={<ArrowDownLeft />}
          value={formatReportNumber(cash.in_total)}
        />
        <AuditFigureTile
          label="audit.moneyOut"
          help="audit.finance.cashOut"
          tone="payable"
          icon={<ArrowUpRight />}
          value={formatReportNumber(cash.out_total)}
        />
        <AuditFigureTile
          label={period.asOf ? 'audit.asOf' : 'audit.closing'}
          help="audit.finance.cashClosing"
          tone="dark"
          icon={<Landmark />}
          value={formatReportNumber(period.asOf ? cash.as_of : cash.closing)}
        >
          <LabelledNumber label="audit.now" value={cash.current} />
        </AuditFigureTile>
      </Figures>
      <Columns>
        <AuditReasonList
          title="audit.fin.cameIn"
          help="audit.finance.cameIn"
          reasonOrder={cash.in_keys}
          amounts={cash.in}
          total={cash.in_total}
          tone="ok"
        />
        <AuditReasonList
          title="audit.fin.wentOut"
          help="audit.finance.wentOut"
          reasonOrder={cash.out_keys}
          amounts={cash.out}
          total={cash.out_total}
          tone="payable"
        />
      </Columns>
      <Section title="audit.fin.perAccount" help="audit.finance.perAccount">
        <Columns>
          {cash.accounts.map((account) => (
            <AccountCard key={account.cash_account_id} account={account} />
          ))}
        </Columns>
      </Section>
      <MoneyByAccountKind cash={cash} />
      {remittances && remittances.rows.length > 0 && <Remittances remittances={remittances} />}
      <AuditNotes notes={cash.notes} />
    </>
  )
}

/**
 * Taken from the contract's own type, so a change to the account fields there reaches the
 * components below.
 */
type Account = AuditCash['accounts'][number]

/**
 * Shows one account as a card that is a link as a whole; each card leads to the same cash page,
 * not to a page of its own account. The transfers line appears as soon as one direction is not
 * zero, so 500 in and 0 out still gives "+500 / −0". It is labelled as a part of the amounts above
 * it, not as a further movement to add to them.
 */
function AccountCard({ account }: { account: Account }) {
  const { cls } = useUiLanguage()
  return (
    <Link to="/more/cash" className={`card block h-full min-w-0 space-y-2 p-4 hover:shade ${cls('sm')}`}>
      <span className="flex items-center justify-between gap-2">
        <Text text={nameOf(account)} bold className="min-w-0 break-words" />
        <Badge text={`pay.${account.kind}`} />
      </span>
      <BalanceCalculation account={account} />
      {(account.transfers_in !== 0 || account.transfers_out !== 0) && (
        <span className="block text-muted">
          <LabelledNumber
            label="audit.fin.ofWhichTransfers"
            value={`+${formatReportNumber(account.transfers_in)} / −${formatReportNumber(account.transfers_out)}`}
          />
        </span>
      )}
      <ReasonChips account={account} />
    </Link>
  )
}

/** Shows how the balance came about: opening balance + money in − money out = closing balance. */
function BalanceCalculation({ account: { opening, cash_in, cash_out, closing } }: { account: Account }) {
  const { pick } = useUiLanguage()
  // The inner `dir="ltr"` keeps the sum in reading order when the page runs from right to left,
  // and `bdi` stops the translated label from reordering the numbers around it. With an opening
  // balance of 1000, 500 in and 200 out, the server's closing balance should read 1300; it is
  // printed, not calculated.
  return (
    <span className="flex">
      <span dir="ltr" className="flex flex-wrap items-baseline gap-x-2">
        <span className="flex items-baseline gap-1 text-muted">
          <bdi>{pick('audit.opening')}</bdi> <InlineNumber>{opening}</InlineNumber>
        </span>
        <InlineNumber className="text-emerald-deep">{formatAddition(cash_in)}</InlineNumber>
        <InlineNumber className="text-payable">{formatDeduction(cash_out)}</InlineNumber>
        <InlineNumber className="text-base font-bold">{`= ${formatReportNumber(closing)}`}</InlineNumber>
      </span>
    </span>
  )
}

/** Shows why money came into an account and went out. */
function ReasonChips({ account }: { account: Account }) {
  const { pick } = useUiLanguage()
  // Chips for money in come first, then those for money out. Reasons with an amount of 0 are
  // dropped. The direction is part of the React key because the same reason may occur both ways,
  // and the reason alone would then give two chips one key.
  const chips = (['in', 'out'] as const).flatMap((direction) =>
    Object.entries(account[direction])
      .filter(([, amount]) => amount !== 0)
      .map(([reason, amount]) => (
        <span
          key={`${direction} ${reason}`}
          className={`rounded-control px-2 py-0.5 ${tints[direction === 'in' ? 'ok' : 'payable']}`}
        >
          {reasonLabel(reason, pick)} <InlineNumber className="font-bold">{amount}</InlineNumber>
        </span>
      )),
  )
  // Without chips this gives `false`, which React renders as nothing, so the card gets no empty
  // row with its own spacing.
  return chips.length > 0 && <span className="flex flex-wrap gap-1">{chips}</span>
}

/**
 * Groups the same money by kind of account, then by payment method. The chart compares only the
 * money that came in, while the list beside it has in, out and closing balance for each kind. The
 * line on payment methods is left out when there are none; a method with 300 in, 100 out and 4
 * payments reads "+300 / −100 (4)".
 */
function MoneyByAccountKind({ cash: { by_kind, payments_by_method } }: { cash: AuditCash }) {
  const { pick, cls } = useUiLanguage()
  // A tap on the chart opens the cash page whichever kind was tapped, as the handler ignores its
  // argument.
  const navigate = useNavigate()
  return (
    <Section title="audit.fin.channels" help="audit.finance.channels">
      <Columns>
        <Card title="audit.chart.channelsIn" help="audit.finance.channelsIn">
          <DonutChart
            empty="audit.noData"
            data={by_kind.map((row) => ({ key: row.kind, label: pick(`pay.${row.kind}`), value: row.in }))}
            onTap={() => navigate('/more/cash')}
          />
        </Card>
        <CardList>
          {by_kind.map((row) => (
            <div
              key={row.kind}
              className="flex min-h-12 flex-wrap items-center justify-between gap-x-3 px-4 py-2"
            >
              <Text text={`pay.${row.kind}`} bold />
              <span dir="ltr" className={cls('sm')}>
                <InlineNumber className="text-emerald-deep">{formatAddition(row.in)}</InlineNumber> ·{' '}
                <InlineNumber className="text-payable">{formatDeduction(row.out)}</InlineNumber> ·{' '}
                <InlineNumber className="font-bold">{`= ${formatReportNumber(row.closing)}`}</InlineNumber>
              </span>
            </div>
          ))}
          {payments_by_method.length > 0 && (
            <div className="px-4 py-2">
              <MutedLine help="audit.finance.paymentsByMethod">
                {pick('audit.fin.paymentsByMethod')}:{' '}
                <DotSeparated>
                  {payments_by_method.map((row) => (
                    <LabelledNumber
                      key={row.method}
                      label={`pay.${row.method}`}
                      value={`+${formatReportNumber(row.in)} / −${formatReportNumber(row.out)} (${row.count})`}
                    />
                  ))}
                </DotSeparated>
              </MutedLine>
            </div>
          )}
        </CardList>
      </Columns>
    </Section>
  )
}
