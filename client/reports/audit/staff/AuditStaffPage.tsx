/*
 * Turns one response for the audit period into a total, a hint and a card for each employee. Parts
 * of a card whose data is missing are left out, so the cards can differ in what they show. A card
 * is stacked in layers: `SalesBox` lays a link over the whole card, and `PersonCard` raises its
 * other links and help buttons above it. The links are built from the current address, so that the
 * chosen period goes along to the next page.
 */
import { UserRound } from 'lucide-react'
import { Link, useLocation } from 'react-router'
import type { AuditStaff, AuditStaffRow } from '../../../../contract/reports/audit-staff.ts'
import { useShopQuery } from '../../../foundation/connection/queries.ts'
import { DotSeparated, EmptyNote, HelpButton, LoadState, tints } from '../../../foundation/kit/index.ts'
import type { TextValue } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../../help/terms.ts'
import {
  AuditLayout,
  AuditMainFigure,
  formatReportMoney,
  formatReportNumber,
  InlineNumber,
  LabelledNumber,
  MutedLine,
  NumberWithNoun,
  SectionDownload,
  useAddAuditDaysToPath,
  useAuditPeriodState,
} from '../frame/index.ts'
import { FlagPill, KindCounts } from './Flags.tsx'
import { securityKindLabel } from './securityKinds.ts'

/** Shows for each employee what he sold, bought, received and spent. */
export function AuditStaffPage() {
  // There is no role check here, unlike on the security page. What the response contains,
  // including `security_shown`, decides what is displayed.
  const { query } = useAuditPeriodState()
  const { data, error, refetch } = useShopQuery(`/api/v1/shop-audit/staff?${query}`)
  return (
    <AuditLayout right={<SectionDownload sections={['staff']} fileName="staff-report" />}>
      {data ? <StaffFigures {...data} /> : <LoadState error={error} retry={refetch} />}
    </AuditLayout>
  )
}

/**
 * `security_shown` selects the hint and whether the cards link to the activity log. The security
 * counts don't depend on it: a card shows them if its own row has them. Without rows the total
 * remains, with a note below it.
 */
function StaffFigures({ totals, security_shown, rows }: AuditStaff) {
  const { pick } = useUiLanguage()
  return (
    <>
      <AuditMainFigure
        testid="staff-total"
        tone="dark"
        label="audit.staff.title"
        help="audit.staff.total"
        value={formatReportMoney(totals.sales_billed)}
      >
        <DotSeparated>
          <NumberWithNoun label="audit.people" value={totals.people} />
          <LabelledNumber label="counter.discounts" value={totals.discount} />
        </DotSeparated>
      </AuditMainFigure>
      <MutedLine help="audit.staff">
        {pick(security_shown ? 'audit.staff.hintOwner' : 'audit.staff.hint')}
      </MutedLine>
      <div data-testid="staff-rows" className="grid grid-cols-1 gap-3 wide:grid-cols-2">
        {rows.map((row) => (
          <PersonCard key={row.user_id} row={row} showsActivityLogLink={security_shown} />
        ))}
      </div>
      {!rows.length && <EmptyNote text="audit.noData" />}
    </>
  )
}

/**
 * The section must stay `relative`, because the link from `SalesBox` is positioned against it and
 * takes its size. Anything else here that can be tapped needs `relative z-2`: the link lies at
 * `z-1` and would otherwise catch the tap and open the bills. An employee without sales has no
 * such link, so his card as a whole can't be tapped.
 */
function PersonCard({ row, showsActivityLogLink }: { row: AuditStaffRow; showsActivityLogLink: boolean }) {
  const { pick, cls } = useUiLanguage()
  // Passed on unchanged to the security page, so with `?preset=last_month` that page opens for the
  // same period.
  const { search } = useLocation()
  // The activity log gets the period as days and not as a preset. For user u1,
  // `/more/staff?tab=activity&who=u1` is extended by `&from=2026-01-01&to=2026-01-01` if the
  // period is that one day.
  const addDaysToPath = useAddAuditDaysToPath()
  // Each of the last four may be missing and is checked before use. If purchases, payments and
  // expenses are all missing, their container has no children, and `empty:hidden` removes it.
  // Otherwise it would leave a double gap in the card.
  const { user_name, purchases, payments, expenses, security } = row
  return (
    <section className="card relative flex min-w-0 flex-col gap-2 p-4">
      <div className="flex flex-wrap items-center gap-2">
        <span className={`grid size-10 place-items-center rounded-control ${tints.ok}`}>
          <UserRound size={20} />
        </span>
        <h2 className="me-auto text-lg font-bold">
          <bdi>{user_name || '—'}</bdi>
        </h2>
        {security && security.flags.length > 0 && (
          <span className="relative z-2 flex items-center">
            <FlagPill
              testid="staff-flag"
              text={security.flags.map((kind) => pick(securityKindLabel(kind))).join(' · ')}
            />
            <HelpButton term="audit.staff.flag" size="sm" />
          </span>
        )}
      </div>
      <SalesBox {...row} />
      <div className="relative z-2 flex flex-wrap gap-x-3 empty:hidden">
        {purchases && (
          <MutedLine help="audit.staff.purchases">
            <DotSeparated>
              <LabelledNumber label="audit.trade.purchases" value={purchases.bills} />
              <InlineNumber>{purchases.total}</InlineNumber>
            </DotSeparated>
          </MutedLine>
        )}
        {payments && (
          <MutedLine help="audit.staff.payments">
            {pick('audit.staff.payments')} <InlineNumber>{payments.in_count}</InlineNumber> /{' '}
            <InlineNumber>{payments.out_count}</InlineNumber>
          </MutedLine>
        )}
        {expenses && (
          <MutedLine help="audit.staff.expenses">
            <DotSeparated>
              <LabelledNumber label="audit.expenses" value={expenses.count} />
              <InlineNumber>{expenses.amount}</InlineNumber>
            </DotSeparated>
          </MutedLine>
        )}
      </div>
      {security && (
        <div className="relative z-2 border-t border-line pt-1">
          <MutedLine testid="staff-security" help="audit.staff.security">
            <Link to={`/audit/security${search}`} className="block py-2 hover:underline">
              <KindCounts {...security} />
            </Link>
          </MutedLine>
        </div>
      )}
      {/* Only the owner may open the activity log. */}
      {showsActivityLogLink && (
        <Link
          to={addDaysToPath(`/more/staff?tab=activity&who=${row.user_id}`)}
          className={`relative z-2 mt-auto self-start py-2 font-semibold text-emerald-deep underline underline-offset-4 ${cls('sm')}`}
        >
          {pick('audit.staff.log')} <span className="sr-only">{row.user_name}</span>
        </Link>
      )}
    </section>
  )
}

/**
 * Draws the sales figures and also the link that covers the whole card. The box itself must not
 * become `relative`: the link would then shrink to the box, and the rest of the card would no
 * longer open the bills.
 */
function SalesBox({ user_id, user_name, sales }: AuditStaffRow) {
  const { pick, cls } = useUiLanguage()
  // This is a copy of the current parameters, so the changes below affect only the link and not
  // the address. The line stands before the early return because `useLocation` is a hook and has
  // to run on every render.
  const billsParams = new URLSearchParams(useLocation().search)
  if (!sales) return null
  // `set` replaces a user who is already in the address, where `append` would leave both. From
  // `?preset=last_month&user=u2&tab=purchases&status=paid&q=x` the card of u1 gets
  // `?preset=last_month&user=u1`. A row without a user ID gives an empty `user=`.
  billsParams.set('user', user_id ?? '')
  // Remove the filters of other sections. With them, the link would show only some of the employee's bills.
  for (const otherFilter of ['tab', 'status', 'q']) billsParams.delete(otherFilter)
  // Takes a finished string, so that each caller chooses the format: money, number or plain count.
  // The help button is raised to `z-2`, or the link over the card would cover it.
  const renderFigure = (label: TextValue, help: HelpTerm, value: string) => (
    <div className="min-w-0">
      <div className={`flex items-center text-muted ${cls('sm')}`}>
        {pick(label)}
        <span className="relative z-2 flex">
          <HelpButton term={help} size="sm" />
        </span>
      </div>
      <InlineNumber className="font-bold">{value}</InlineNumber>
    </div>
  )
  // The columns adapt to the width, each at least 7.5rem, so a figure that is left out leaves no
  // hole. That happens to the profit if it is `null`; a profit of 0 is still shown.
  return (
    <div className="grid grid-cols-[repeat(auto-fit,minmax(7.5rem,1fr))] items-end gap-x-3 gap-y-2 rounded-control bg-ground p-3 hover:shade">
      {/* The link covers the whole card. The card itself can't be the link, because a link may not contain the help buttons. */}
      <Link
        to={`/audit/sales?${billsParams}`}
        aria-label={`${pick('audit.staff.sold')}: ${user_name}`}
        className="absolute inset-0 z-1 rounded-card"
      />
      {renderFigure('audit.staff.sold', 'audit.staff.sold', formatReportMoney(sales.billed))}
      {renderFigure('audit.bills', 'audit.staff.bills', String(sales.bills))}
      {renderFigure('counter.discounts', 'audit.staff.discount', formatReportNumber(sales.discount))}
      {sales.profit !== null &&
        renderFigure('counter.grossProfit', 'audit.staff.profit', formatReportNumber(sales.profit))}
      {renderFigure('audit.trade.onCredit', 'audit.staff.onCredit', formatReportNumber(sales.on_credit))}
      {renderFigure('audit.trade.returns', 'audit.staff.returns', String(sales.returns))}
    </div>
  )
}
