import { TriangleAlert } from 'lucide-react'
import type { SecurityCounts } from '../../../../contract/reports/audit-staff.ts'
import { DotSeparated, tints } from '../../../foundation/kit/index.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { LabelledNumber } from '../frame/index.ts'
import { securityKindLabel } from './securityKinds.ts'

/** Warns that something happened too often, such as discounts by the same employee. */
export function FlagPill({ text, testid }: { text: string; testid?: string }) {
  const { ur, cls } = useUiLanguage()
  return (
    <span
      data-testid={testid}
      className={`inline-flex min-w-0 items-center gap-1.5 rounded-xl px-2.5 py-0.5 font-bold ${tints.payable} ${ur ? cls('sm') : 'text-xs'}`}
    >
      <TriangleAlert size={14} className="shrink-0" />
      {text}
    </span>
  )
}

/** Shows the number of events of each kind, such as "Discount 6 · Voided 1". Those that have reached the limit are red. */
export const KindCounts = ({ flags, kinds }: SecurityCounts) => (
  <DotSeparated>
    {Object.entries(kinds).map(([kind, count]) => (
      <span key={kind} className={flags.some((flag) => flag === kind) ? 'font-semibold text-payable' : ''}>
        <LabelledNumber label={securityKindLabel(kind)} value={count} />
      </span>
    ))}
  </DotSeparated>
)
