/*
 * Loads the udhaar report for the chosen period and lays it out from the totals down to single
 * debts. `AuditUdhaarPage` makes the one request and passes the answer to `Udhaar`, which hands
 * parts of it to the components below and to the lists. What the shop owes can be absent from the
 * answer, so these parts are left out according to the data and not according to the user's role.
 * The balances, bands and movements are shown as they arrive, without being added up here.
 */
import { Link, useLocation } from 'react-router'
import type { KhataSide } from '../../../../contract/reports/audit-overview.ts'
import type { AuditUdhaar, UdhaarMovement } from '../../../../contract/reports/audit-people.ts'
import { BarChart } from '../../../foundation/charts/index.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import {
  Column,
  Columns,
  HelpButton,
  KeyValueRow,
  LoadState,
  Section,
  Text,
} from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../../texts/index.ts'
import {
  AuditLayout,
  AuditMainFigure,
  AuditPanel,
  DotSeparatedLines,
  formatReportMoney,
  InlineNumber,
  isolateLtr,
  LabelledNumber,
  MutedLine,
  NumberWithNoun,
  SectionDownload,
  useAuditPeriodState,
} from '../frame/index.ts'
import { Installments, LargestBalances, UnpaidPhones } from './lists.tsx'

/** The reasons why khatas change, in the order in which they are listed. */
const movementLabels: Record<UdhaarMovement, TextKey> = {
  udhaar_given: 'audit.udhaar.m.udhaar_given',
  received: 'audit.udhaar.m.received',
  sale_returns: 'audit.udhaar.m.sale_returns',
  udhaar_taken: 'audit.udhaar.m.udhaar_taken',
  paid: 'audit.udhaar.m.paid',
  purchase_returns: 'audit.udhaar.m.purchase_returns',
  lent: 'audit.udhaar.m.lent',
  borrowed: 'audit.udhaar.m.borrowed',
  repairs: 'audit.udhaar.m.repairs',
  other: 'audit.udhaar.m.other',
}

/** Shows who owes whom, and how old the debts are. The server sends what the shop owes only to users who may see it. */
export function AuditUdhaarPage() {
  // The period is part of the request path, so choosing another period asks for another report.
  const { query } = useAuditPeriodState()
  const { data, error, refetch } = useShopQuery(`/api/v1/shop-audit/udhaar?${query}`)
  return (
    <AuditLayout right={<SectionDownload sections={['udhaar']} fileName="udhaar" />}>
      {data ? <Udhaar udhaar={data} /> : <LoadState error={error} retry={refetch} />}
    </AuditLayout>
  )
}

/**
 * Runs only once the data is there, so the parts below needn't deal with loading or errors.
 */
function Udhaar({ udhaar }: { udhaar: AuditUdhaar }) {
  const { pick } = useUiLanguage()
  // `payable` and `payable_rows` are tested separately where they are used. If they are missing,
  // the receivable side still shows in full.
  const { payable, payable_rows, movement, installments } = udhaar
  // The payable bands may stay undefined here, since `BandCharts` then draws one chart instead of
  // two.
  const overdueBands = { receivable: udhaar.receivable_overdue_bands, payable: udhaar.payable_overdue_bands }
  // The overdue charts make sense only if some debt has a due date. With 12 parties in
  // `no_due_date` and 0 in the other bands this is false, and the section is hidden. One party in
  // `not_due` is enough to show it. The number of parties is tested, not the amount.
  const hasDueDates = [...overdueBands.receivable, ...(overdueBands.payable ?? [])].some(
    ({ band, parties }) => band !== 'no_due_date' && parties,
  )
  // A movement is skipped if it is null or missing, but a movement of 0 is still listed. The rows
  // follow the order of `movementLabels`, not that of the answer. Both sets of bands go through
  // `BandCharts`, and the overdue receivables take the payable colour there to set them apart from
  // the chart by age.
  return (
    <>
      <Columns>
        <Balance side="receivable" balances={udhaar.receivable} overdue={udhaar.receivable_overdue} />
        {payable && <Balance side="payable" balances={payable} />}
      </Columns>
      <LendingPart {...udhaar.lending} />
      <Section title="audit.udhaar.movement" help="audit.udhaar.movement">
        <div className="@container">
          <div className="card gap-x-14 px-4 py-2 *:break-inside-avoid @3xl:columns-2">
            {(Object.entries(movementLabels) as [UdhaarMovement, TextKey][]).map(
              ([name, text]) =>
                movement[name] != null && (
                  <KeyValueRow
                    key={name}
                    k={text}
                    help={`audit.udhaar.m.${name}`}
                    v={<InlineNumber>{movement[name]}</InlineNumber>}
                  />
                ),
            )}
          </div>
        </div>
      </Section>
      {hasDueDates && (
        <Section title="audit.udhaar.overdueTitle" help="audit.udhaar.overdue">
          <MutedLine>{pick('audit.udhaar.overdueHint')}</MutedLine>
          <BandCharts {...overdueBands} receivableColour="var(--payable)" />
        </Section>
      )}
      <Section title="audit.udhaar.age" help="audit.udhaar.age">
        <MutedLine>{pick('audit.udhaar.ageHint')}</MutedLine>
        <BandCharts
          receivable={udhaar.receivable_bands}
          payable={udhaar.payable_bands}
          receivableColour="var(--receivable)"
        />
      </Section>
      <Columns>
        <Column>
          <LargestBalances side="receivable" rows={udhaar.receivable_rows} />
        </Column>
        <Column>{payable_rows && <LargestBalances side="payable" rows={payable_rows} />}</Column>
      </Columns>
      <UnpaidPhones phones={udhaar.phones} />
      {installments.open > 0 && <Installments {...installments} />}
      <MutedLine>{pick('audit.udhaar.notes')}</MutedLine>
    </>
  )
}

/**
 * Links the figure to the list of khatas behind it: receivable leads to `f=get` and payable to
 * `f=give`. The same `side` also selects the tone, the label and the help text, so these can't
 * disagree.
 */
function Balance({
  side,
  balances,
  overdue,
}: {
  side: 'receivable' | 'payable'
  balances: KhataSide
  /**
   * Passed for the receivable side only. A missing value and 0 both hide the line.
   */
  overdue?: number
}) {
  // Decides which balance is the main figure. If `asOf` is set, it is `as_of`, otherwise the
  // balance at the close of the period. The opening and the current balance are listed below it in
  // either case.
  const { asOf } = useAuditPeriodState().period
  return (
    <AuditMainFigure
      testid={`udhaar-${side}`}
      tone={side}
      label={`audit.${side}`}
      help={`audit.overview.${side}`}
      value={formatReportMoney(asOf ? balances.as_of : balances.closing)}
      to={`/khata?f=${side === 'receivable' ? 'get' : 'give'}`}
    >
      <DotSeparatedLines>
        <LabelledNumber label="audit.opening" value={balances.opening} />
        <LabelledNumber label="audit.now" value={balances.current} />
        <NumberWithNoun label="audit.people" value={balances.parties} />
        {!!overdue && (
          <b>
            <LabelledNumber label="audit.udhaar.overdue" value={overdue} />
          </b>
        )}
      </DotSeparatedLines>
    </AuditMainFigure>
  )
}

/** Shows how much of the debts is len-den. */
function LendingPart({ receivable, payable }: AuditUdhaar['lending']) {
  const { pick, cls } = useUiLanguage()
  // The link keeps the query string of this page, so that the lending page opens with the same
  // parameters, including the period if it is in there.
  const { search } = useLocation()
  // Here 0 and a missing value count alike, so the card disappears if neither side has lending.
  // Further down only undefined hides the payable amount: with a receivable of 500 and a payable
  // of 0, both are shown, the second as 0.
  if (!receivable && !payable) return null
  // The `after:` classes stretch the link over the whole card, which must therefore stay
  // `relative`. Without that, the clickable area would extend to some outer element.
  return (
    <div
      className={`card relative flex flex-wrap items-center gap-x-6 gap-y-1 px-4 py-3 hover:shade ${cls('sm')}`}
    >
      <span className="me-auto flex items-center gap-1">
        <Link to={`/audit/lending${search}`} className="font-semibold after:absolute after:inset-0">
          {pick('audit.udhaar.ofLending')}
        </Link>
        <HelpButton term="audit.udhaar.ofLending" size="sm" />
      </span>
      <span className="font-semibold text-receivable">
        <LabelledNumber label="audit.lend.owedToShop" value={receivable} />
      </span>
      {payable !== undefined && (
        <span className="font-semibold text-payable">
          <LabelledNumber label="audit.lend.shopOwes" value={payable} />
        </span>
      )}
    </div>
  )
}

/**
 * Both sides and both kinds of chart use this shape, whether they sort debts by age or by overdue
 * days.
 */
type Bands = AuditUdhaar['receivable_bands']

/**
 * Names the bands that aren't a range of days. A band that isn't listed here is labelled as a
 * range, so a new special band needs an entry.
 */
const specialBandLabels: Record<string, TextKey> = {
  no_bill: 'audit.udhaar.noBill',
  no_due_date: 'audit.udhaar.noDueDate',
  not_due: 'audit.udhaar.notDue',
}

/** Shows the debts by their age, or by how long they are overdue. A band is a range of days, such as 31 to 60. */
function BandCharts({
  receivable,
  payable,
  receivableColour,
}: {
  receivable: Bands
  /**
   * Undefined leaves the chart out. An empty list doesn't: its chart is drawn with the note that
   * nothing was found.
   */
  payable: Bands | undefined
  /**
   * A CSS colour for the receivable chart. The payable chart has a fixed one.
   */
  receivableColour: string
}) {
  const { pick } = useUiLanguage()
  // A special band gets its own text, and any other is followed by the word for days. A band
  // `31-60` would become `31-60` plus that word. The range is isolated as left-to-right text,
  // because its two numbers could otherwise swap places within a right-to-left language.
  const bandLabel = (band: string) =>
    specialBandLabels[band] ? pick(specialBandLabels[band]) : `${isolateLtr(band)} ${pick('audit.days')}`
  // A plain function and not a component, so it can use `pick` and `bandLabel` from the render
  // around it. The number of parties is also passed to `pick`, so that the noun can agree with it.
  const renderChart = (title: TextKey, bands: Bands, tone: string) => (
    <AuditPanel>
      <Text text={title} size="sm" bold />
      <BarChart
        tone={tone}
        empty="common.nothingFound"
        data={bands.map(({ band, amount, parties }) => ({
          key: band,
          label: bandLabel(band),
          value: amount,
          hint: `${parties} ${pick('audit.people', parties)}`,
        }))}
      />
    </AuditPanel>
  )
  return (
    <Columns>
      {renderChart('audit.receivable', receivable, receivableColour)}
      {payable && renderChart('audit.payable', payable, 'var(--payable)')}
    </Columns>
  )
}
