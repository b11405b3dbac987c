/*
 * Builds the attention card of the overview from the counts in the audit answer. Attention turns
 * the ID checks, the stock alerts and four payment reminders into chips that link to the page
 * where the work is done, and draws nothing if there is no work. Chip combines such a link with an
 * optional help button.
 */
import { BellRing } from 'lucide-react'
import type { ReactNode } from 'react'
import { Link } from 'react-router'
import type { AuditAlertKind } from '../../../../contract/reports/audit-goods.ts'
import type { AuditOverview } from '../../../../contract/reports/audit-overview.ts'
import { Card, DotSeparated, HelpButton, type Tone, tints } from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../../help/terms.ts'
import { formatReportMoney, InlineNumber, LabelledNumber, useAddAuditDaysToPath } from '../frame/index.ts'

/** Lists what needs attention today, whatever period the user has chosen. */
export function Attention({ audit: { attention } }: { audit: AuditOverview }) {
  // Both lending reminders share this path, which carries the days of the audit along.
  const lendingPath = useAddAuditDaysToPath()('/audit/lending')
  // Flagged checks are part of this sum: 3 pending and 1 flagged give 4, and the chip then names
  // the 1 flagged separately.
  const idChecks = attention.verification_pending + attention.verification_flagged
  // Each name completes the keys of its label and its help term, so a new reminder needs both
  // texts. The amount null means that there is no sum to show, unlike 0, which would be printed.
  const reminders = [
    {
      name: 'lateInstallments',
      count: attention.installments_overdue,
      amount: attention.installments_late_amount,
      to: '/installments',
      tone: 'payable',
    },
    {
      name: 'lendingLate',
      count: attention.lending_late,
      amount: attention.lending_late_amount,
      to: lendingPath,
      tone: 'payable',
    },
    {
      name: 'lendingWeOwe',
      count: attention.lending_we_owe_due,
      amount: attention.lending_we_owe_amount,
      to: lendingPath,
      tone: 'plain',
    },
    {
      name: 'dueToday',
      count: attention.installments_due_today,
      amount: null,
      to: '/installments',
      tone: 'plain',
    },
  ] as const
  const shownReminders = reminders.filter(({ count }) => count > 0)
  // All three sources must be empty before the card disappears; a single flagged ID check is
  // enough to keep it.
  if (!idChecks && !attention.alerts_total && !shownReminders.length) return null
  // One flagged check turns the ID chip to the payable tone. The alerts need a cast, because
  // Object.entries returns their kinds as plain strings, which can't complete the typed label and
  // help keys.
  return (
    <Card
      testid="audit-attention"
      title="audit.att.title"
      help="audit.overview.attention"
      tone="receivable"
      icon={<BellRing size={22} />}
    >
      <div className="flex flex-wrap gap-1.5">
        {idChecks > 0 && (
          <Chip
            to="/audit/stock?tab=verification"
            help="audit.overview.att.idChecks"
            tone={attention.verification_flagged ? 'payable' : 'plain'}
          >
            <LabelledNumber label="audit.att.idChecks" value={idChecks} />
            {attention.verification_flagged > 0 && (
              <LabelledNumber label="stock.verification.flagged" value={attention.verification_flagged} />
            )}
          </Chip>
        )}
        {(Object.entries(attention.alerts) as [AuditAlertKind, number][]).map(([kind, count]) => (
          <Chip key={kind} to="/audit/stock?tab=ageing" help={`audit.overview.alert.${kind}`}>
            <LabelledNumber label={`audit.alert.${kind}`} value={count} />
          </Chip>
        ))}
        {shownReminders.map(({ name, count, amount, to, tone }) => (
          <Chip key={name} to={to} tone={tone} help={`audit.overview.att.${name}`}>
            <LabelledNumber label={`audit.att.${name}`} value={count} />
            {amount !== null && <InlineNumber>{formatReportMoney(amount)}</InlineNumber>}
          </Chip>
        ))}
      </div>
    </Card>
  )
}

interface ChipProps {
  to: string
  /**
   * Without a term the chip has no help button and gets wider padding at its end instead.
   */
  help: HelpTerm | undefined
  tone?: Tone
  children: ReactNode
}

function Chip({ to, help, tone = 'plain', children }: ChipProps) {
  const { cls } = useUiLanguage()
  // The help button stands beside the link and not within it, so asking for help doesn't leave the
  // page. Colour and rounding sit on the outer span to make both look like one chip.
  return (
    <span
      className={`inline-flex items-center rounded-control font-semibold hover:shade ${help ? 'pe-1' : 'pe-3'} ${tints[tone]} ${cls('sm')}`}
    >
      <Link to={to} className="min-h-11 content-center py-1 ps-3 pe-1">
        <DotSeparated>{children}</DotSeparated>
      </Link>
      {help && <HelpButton term={help} size="sm" />}
    </span>
  )
}
