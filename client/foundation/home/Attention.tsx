/*
 * Turns the counts from the dashboard into a list of links, one for each kind of open work. A
 * table pairs each count with a name, a path and an icon, and rows with a count of zero drop out
 * before anything is drawn. The name then serves as the React key and as the ending of both the
 * text key and the help term. If no row is left, the heading disappears too.
 */
import {
  CalendarClock,
  CalendarX,
  CircleAlert,
  HandCoins,
  Headphones,
  IdCard,
  Landmark,
  type LucideIcon,
  MessageCircleWarning,
  Wrench,
} from 'lucide-react'
import { Link } from 'react-router'
import type { DashboardFigures } from '../../../contract/reports/dashboard.ts'
import type { HelpTerm } from '../../help/terms.ts'
import type { TextKey } from '../../texts/index.ts'
import { useIsOwnerOrManager, useTradeLines } from '../connection/session.ts'
import { DirChevron, HelpButton, tints } from '../kit/index.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { CardWithHelp, wholeCardLinkClass } from './CardWithHelp.tsx'
import { HomeSectionHeading } from './HomeSectionHeading.tsx'

/** Lists what needs somebody's attention. Hidden if there is nothing. */
export function Attention({ figures }: { figures: DashboardFigures }) {
  const mayManage = useIsOwnerOrManager()
  // A shop without the accessories line gets 0 for low stock, so the filter below removes that row
  // whatever the figure says.
  const { accessories: sellsItems } = useTradeLines()
  // Owners and managers get the same audit page for both lending rows. Other users get their khata
  // list with the filter of the row, such as /khata?f=get for late lending.
  const lendingPath = (khataFilter: string) => (mayManage ? '/audit/lending' : `/khata?f=${khataFilter}`)
  // The order here is the order on the screen. `as const` keeps the names as literal types, so the
  // compiler can check `counter.lowStock` and `counter.att.lowStock` against the known texts and
  // help terms. A new row needs both.
  const rows = (
    [
      ['pendingCheck', figures.pending_verification, '/stock', IdCard],
      ['openRepairs', figures.repairs_open, '/repairs', Wrench],
      ['instOverdue', figures.installments_overdue, '/installments?view=overdue', CalendarX],
      ['instToday', figures.installments_due_today, '/installments?view=today', CalendarClock],
      ['lendLate', figures.lending_late, lendingPath('get'), HandCoins],
      ['lendWeOwe', figures.lending_we_owe_due, lendingPath('give'), HandCoins],
      ['failedMessages', figures.failed_messages, '/more/notifications?failed=true', MessageCircleWarning],
      ['rejectedTaxBills', figures.rejected_tax_bills, '/more/settings?card=fbr-status', Landmark],
      ['lowStock', sellsItems ? figures.low_stock_items : 0, '/accessories?tab=low', Headphones],
    ] as const
  ).filter(([, count]) => count > 0)
  if (!rows.length) return null
  return (
    <section className="space-y-2">
      <HomeSectionHeading text="counter.attention" help="counter.attention" />
      <div className="grid gap-2 wide:grid-cols-2">
        {rows.map(([name, count, to, icon]) => (
          <AttentionRow
            key={name}
            to={to}
            icon={icon}
            count={count}
            text={`counter.${name}`}
            help={`counter.att.${name}`}
          />
        ))}
      </div>
    </section>
  )
}

interface RowProps {
  to: string
  icon: LucideIcon
  count: number
  text: TextKey
  help: HelpTerm
}

/**
 * The link contains only the count and the text, but its class stretches it over the whole card.
 * The help button must stay next to it, not inside it. The text is picked with the count, so its
 * wording can depend on the number.
 */
function AttentionRow({ to, icon: Icon, count, text, help }: RowProps) {
  const { pick, cls } = useUiLanguage()
  return (
    <CardWithHelp tinted className={`flex min-h-14 items-center gap-2 px-3 py-2 ${tints.gold}`}>
      <span className="me-1 grid size-9 shrink-0 place-items-center rounded-control bg-surface">
        <Icon size={18} />
      </span>
      <Link to={to} className={`min-w-0 font-semibold ${cls('md')} ${wholeCardLinkClass}`}>
        <span className="number font-extrabold">{count}</span> {pick(text, count)}
      </Link>
      <HelpButton term={help} size="sm" />
      <CircleAlert size={16} className="ms-auto shrink-0" />
      <DirChevron />
    </CardWithHelp>
  )
}
