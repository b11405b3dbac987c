import { BellRing } from 'lucide-react'
import type { ReactNode } from 'react'
import { Link } from 'react-router'
import type { AuditAlertKind } from '../../../../contract/reports/audit-goods.ts'
import type { AuditOverview } from '../../../../contract/reports/audit-overview.ts'
import { Card, Facts, HelpButton, type Tone, tints } from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../../help/terms.ts'
import { formatReportMoney, LabelledNumber, Num, useWithAuditDays } from '../frame/index.ts'

/** Lists what needs attention today, whatever period the user has chosen. */
export function Attention({ audit: { attention: now, period } }: { audit: AuditOverview }) {
  const lending = useWithAuditDays(period)('/audit/lending')
  const idChecks = now.verification_pending + now.verification_flagged
  const due = [
    {
      name: 'lateInstallments',
      count: now.installments_overdue,
      amount: now.installments_late_amount,
      to: '/installments',
      tone: 'payable',
    },
    {
      name: 'lendingLate',
      count: now.lending_late,
      amount: now.lending_late_amount,
      to: lending,
      tone: 'payable',
    },
    {
      name: 'lendingWeOwe',
      count: now.lending_we_owe_due,
      amount: now.lending_we_owe_amount,
      to: lending,
      tone: 'plain',
    },
    { name: 'dueToday', count: now.installments_due_today, amount: null, to: '/installments', tone: 'plain' },
  ] as const
  const shown = due.filter(({ count }) => count > 0)
  if (!idChecks && !now.alerts_total && !shown.length) return null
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
            tone={now.verification_flagged ? 'payable' : 'plain'}
          >
            <LabelledNumber k="audit.att.idChecks" v={idChecks} />
            {now.verification_flagged > 0 && (
              <LabelledNumber k="stock.verification.flagged" v={now.verification_flagged} />
            )}
          </Chip>
        )}
        {(Object.entries(now.alerts) as [AuditAlertKind, number][]).map(([kind, count]) => (
          <Chip key={kind} to="/audit/stock?tab=ageing" help={`audit.overview.alert.${kind}`}>
            <LabelledNumber k={`audit.alert.${kind}`} v={count} />
          </Chip>
        ))}
        {shown.map(({ name, count, amount, to, tone }) => (
          <Chip key={name} to={to} tone={tone} help={`audit.overview.att.${name}`}>
            <LabelledNumber
              k={name === 'lateInstallments' ? 'audit.att.latePlans' : `audit.att.${name}`}
              v={count}
            />
            {amount !== null && <Num>{formatReportMoney(amount)}</Num>}
          </Chip>
        ))}
      </div>
    </Card>
  )
}

interface ChipProps {
  to: string
  help: HelpTerm | undefined
  tone?: Tone
  children: ReactNode
}

function Chip({ to, help, tone = 'plain', children }: ChipProps) {
  const { cls } = useUiLanguage()
  return (
    <span
      className={`inline-flex items-center rounded-control font-semibold hover:shade ${help ? 'pe-1' : 'pe-3'} ${tints[tone]} ${cls('sm')}`}
    >
      <Link to={to} className="min-h-11 content-center py-1 ps-3 pe-1">
        <Facts>{children}</Facts>
      </Link>
      {help && <HelpButton term={help} size="sm" />}
    </span>
  )
}
