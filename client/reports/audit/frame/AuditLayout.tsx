/*
 * Puts the header, the section tabs and the period card above the content of an audit section. The
 * period isn't passed down as props: the components read it from the URL with
 * `useAuditPeriodState` and change it with `changePeriod`, so they agree with each other and with
 * the section below. The dates on screen come from the server through `useAuditDaysQuery`. The
 * only state kept here is whether the as-of field has been opened.
 */
import { CalendarClock } from 'lucide-react'
import { type ReactNode, useState } from 'react'
import { Link, useLocation } from 'react-router'
import { auditPresets } from '../../../../contract/reports/values.ts'
import { useIsOwnerOrManager } from '../../../foundation/connection/session.ts'
import { formatDate } from '../../../foundation/format/index.ts'
import { HelpBefore, HelpButton, PageHeader, Tabs, Text } from '../../../foundation/kit/index.ts'
import { PeriodDateField, PeriodDateFields } from '../../../foundation/periods.tsx'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { useToday } from '../../../foundation/today.ts'
import { useVisibilityFilter, type Visibility } from '../../../foundation/visibility.ts'
import type { TextKey } from '../../../texts/index.ts'
import { useAuditDaysQuery, useAuditPeriodState } from './period.ts'

/**
 * A tab of the audit. The conditions inherited from `Visibility`, such as `needs` and `roles`, are
 * left out for sections without such a limit.
 */
interface AuditSection extends Visibility {
  path: string
  text: TextKey
}

/**
 * The tabs appear in this order. Each `path` must equal the pathname of its page exactly, because
 * both the header and the current tab are found by comparing the two.
 */
const auditSections: AuditSection[] = [
  { path: '/audit', text: 'audit.nav.overview' },
  { path: '/audit/finance', text: 'audit.nav.finance' },
  { path: '/audit/sales', text: 'audit.nav.sales' },
  { path: '/audit/returns', text: 'audit.nav.returns' },
  { path: '/audit/people', text: 'audit.nav.people' },
  { path: '/audit/udhaar', text: 'audit.nav.udhaar' },
  { path: '/audit/lending', text: 'audit.nav.lending' },
  { path: '/audit/repairs', text: 'audit.nav.repairs' },
  { path: '/audit/stock', text: 'audit.nav.stock', needs: 'devices' },
  { path: '/audit/products', text: 'audit.nav.products' },
  { path: '/audit/bills', text: 'audit.nav.bills' },
  { path: '/audit/staff', text: 'audit.nav.staff' },
  { path: '/audit/security', text: 'audit.nav.security', roles: ['owner'] },
  { path: '/audit/reports', text: 'audit.nav.reports' },
]

/** The common frame of all sections of the audit. `right` is the section's `SectionDownload`. */
export function AuditLayout({ children, right }: { children: ReactNode; right?: ReactNode }) {
  const { pathname } = useLocation()
  // A pathname that isn't in the list, such as one with a further segment, finds no section. The
  // header then gets no `part`.
  const section = auditSections.find(({ path }) => path === pathname)
  return (
    // Use less space than on other pages, so that the most important figure is near the top on a phone.
    <div className="space-y-1.5 max-wide:[&_.choice]:min-h-9 wide:space-y-4">
      <div className="space-y-1.5 wide:space-y-2">
        <PageHeader title="audit.title" part={section?.text} help="audit" right={right} />
        <SectionTabs />
        <PeriodCard />
      </div>
      {children}
    </div>
  )
}

/**
 * Each link keeps the current query string. The period is stored only there, so without `search` a
 * change of section would reset it to `this_month`. The filter hook is called once per render and
 * returns the test for the sections, which hides those that the user may not see.
 */
function SectionTabs() {
  const { pick } = useUiLanguage()
  const { pathname, search } = useLocation()
  return (
    <nav aria-label={pick('audit.title')} className="flex flex-wrap gap-1.5">
      {auditSections.filter(useVisibilityFilter()).map(({ path, text }) => (
        <SectionChip key={path} to={`${path}${search}`} isCurrent={path === pathname} text={pick(text)} />
      ))}
    </nav>
  )
}

/**
 * `aria-current` tells screen readers which section is open. Urdu text takes its size from `cls`,
 * other text has a fixed size.
 */
function SectionChip({ to, isCurrent, text }: { to: string; isCurrent: boolean; text: string }) {
  const { ur, cls } = useUiLanguage()
  return (
    <Link
      to={to}
      aria-current={isCurrent ? 'page' : undefined}
      className={`choice inline-flex min-h-9 items-center rounded-full px-3 font-semibold hover:shade ${ur ? cls('sm') : 'text-[0.8125rem]'}`}
    >
      {text}
    </Link>
  )
}

function PeriodCard() {
  const mayManage = useIsOwnerOrManager()
  const { period, changePeriod } = useAuditPeriodState()
  // The URL is read only for the initial state. A link that already contains `as_of` therefore
  // opens the field at once.
  const [isAsOfOpen, setAsOfOpen] = useState(period.asOf !== null)
  // The day can also enter the URL later, while `isAsOfOpen` is still false. The field must be
  // visible then too, or the figures would be for a day that nobody can see or change here.
  const showsAsOfField = isAsOfOpen || period.asOf !== null
  const toggleAsOfField = () => {
    // Reverses what is visible, not `isAsOfOpen`, since the two can differ. If the field is open
    // only because of the URL, this sets false, and the next line removes the day.
    setAsOfOpen(!showsAsOfField)
    // Closing the field must also clear the day, or `showsAsOfField` would stay true. Without a
    // day there is nothing to remove, and the URL stays as it is.
    if (period.asOf) changePeriod({ asOf: null })
  }
  // Salesmen and technicians can't choose a period, because the server always sends them the figures of today.
  if (!mayManage)
    return (
      <div className="card px-4 py-2.5">
        <PeriodLine />
      </div>
    )
  // The date fields belong to the preset `custom`. On a change to another preset, `changePeriod`
  // removes `from` and `to` from the URL.
  return (
    <div
      data-testid="audit-period"
      className="card space-y-1 overflow-hidden px-3 py-1 wide:space-y-2 wide:px-4 wide:py-2.5"
    >
      <HelpBefore help="common.period">
        <Tabs
          options={auditPresets.map((value) => ({ value, text: `audit.preset.${value}` as const }))}
          value={period.preset}
          onChange={(preset) => changePeriod({ preset })}
        />
      </HelpBefore>
      {period.preset === 'custom' && <PeriodDateFields value={period} onChange={changePeriod} />}
      <div className="flex flex-wrap items-center gap-x-1">
        <PeriodLine />
        <AsOfButton isFieldOpen={showsAsOfField} onClick={toggleAsOfField} />
      </div>
      {showsAsOfField && <AsOfField />}
    </div>
  )
}

/** The first and last day of the period, and the number of its days. */
function PeriodLine() {
  const { pick, cls } = useUiLanguage()
  // For presets other than `custom`, the server decides the days, so they can't be taken from
  // `period`. Until the answer arrives, the line is empty, but its span remains and keeps its
  // place in the row.
  const { data: dates } = useAuditDaysQuery()
  return (
    <span
      data-testid="audit-period-line"
      className={`me-auto text-muted max-wide:leading-[1.3] ${cls('sm')}`}
    >
      {dates && (
        <span dir="ltr">
          <span className="number text-[0.6875rem] wide:text-[1em]">{`${formatDate(dates.date_from)} → ${formatDate(dates.date_to)}`}</span>
          {' · '}
          <span className="number">{dates.days}</span> {pick('audit.days', dates.days)}
        </span>
      )}
    </span>
  )
}

/** Opens the field for the day on which balances and stock are shown. */
function AsOfButton({ isFieldOpen, onClick }: { isFieldOpen: boolean; onClick: () => void }) {
  // The day beside the text is the server's `as_of`. It appears only if the URL contains a day, so
  // the button doesn't suggest a choice that the user hasn't made.
  const { pick, cls } = useUiLanguage()
  const { period } = useAuditPeriodState()
  const { data: dates } = useAuditDaysQuery()
  return (
    <span className="ms-auto flex shrink-0 items-center gap-1">
      <button
        type="button"
        aria-pressed={isFieldOpen}
        onClick={onClick}
        className={`choice inline-flex min-h-9 items-center gap-1.5 rounded-full px-2 font-semibold wide:px-3 ${cls('sm')}`}
      >
        <CalendarClock size={16} className="hidden wide:block" />
        {pick('audit.asOf')}
        {period.asOf && dates && (
          <>
            {' · '}
            <span className="number">{formatDate(dates.as_of)}</span>
          </>
        )}
      </button>
      <HelpButton term="common.asOf" size="sm" />
    </span>
  )
}

/**
 * Until a day is picked, the field shows `period.to` as a suggestion. This doesn't set anything:
 * `as_of` enters the URL only through `onPick`. Today is passed as the latest day.
 */
function AsOfField() {
  const today = useToday()
  const { period, changePeriod } = useAuditPeriodState()
  return (
    <div className="flex max-w-md items-center gap-3">
      <Text text="audit.asOfHint" size="sm" tone="muted" />
      <PeriodDateField
        label="as of"
        value={period.asOf ?? period.to}
        max={today}
        onPick={(asOf) => changePeriod({ asOf })}
      />
    </div>
  )
}
