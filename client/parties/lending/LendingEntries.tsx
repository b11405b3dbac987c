import type { LendingEntry } from '../../../contract/money/payments.ts'
import { useIsOwnerOrManager } from '../../foundation/connection/session.ts'
import { formatDate, formatWhole } from '../../foundation/format/index.ts'
import { DotSeparated, HelpButton, InlineButton, Text } from '../../foundation/kit/index.ts'
import { GlossText } from '../../foundation/text/gloss.tsx'
import { withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'

interface Props {
  entries: LendingEntry[]
  onCorrect: (action: 'date' | 'edit' | 'void', entry: LendingEntry) => void
}

export const LendingEntries = ({ entries, onCorrect }: Props) => (
  <div>
    <div className="flex items-center gap-1.5">
      <h3>
        <Text text="lending.entries" size="sm" tone="muted" bold />
      </h3>
      <HelpButton term="lending.entries" size="sm" />
    </div>
    <ul className="divide-y divide-line">
      {entries.map((entry) => (
        <LendingRow key={entry.id} entry={entry} onCorrect={(action) => onCorrect(action, entry)} />
      ))}
    </ul>
  </div>
)

interface EntryProps {
  entry: LendingEntry
  onCorrect: (action: 'date' | 'edit' | 'void') => void
}

function LendingRow({ entry, onCorrect }: EntryProps) {
  const { pick, cls } = useUiLanguage()
  const mayCorrect = useIsOwnerOrManager()
  const isLive = entry.status === 'posted'
  const isUnpaid = isLive && entry.open > 0
  return (
    <li className={`py-2.5 ${isLive ? '' : 'text-muted'}`}>
      <div className="flex items-start gap-3">
        <div className="min-w-0 flex-1">
          <p className={`font-semibold ${cls('md')} ${isLive ? '' : 'line-through'}`}>
            <GlossText text={pick(directionLabel(entry))} />
            {!isLive && ` · ${pick('lending.cancelled')}`}
          </p>
          <p className={`break-words text-muted ${cls('sm')}`}>
            <DotSeparated>
              <EntryNumberAndDate entry={entry} />
              {entry.notes}
            </DotSeparated>
          </p>
        </div>
        <LendingAmount entry={entry} />
      </div>
      {(isUnpaid || (isLive && mayCorrect)) && (
        <div className="-mb-2 flex flex-wrap items-center gap-x-5">
          {isUnpaid && (
            <InlineButton
              text={
                entry.due_date
                  ? withValues('lending.dueOn', { date: formatDate(entry.due_date) })
                  : 'lending.changeDate'
              }
              onClick={() => onCorrect('date')}
            />
          )}
          {mayCorrect && (
            <span className="ms-auto flex gap-5">
              <InlineButton text="del.rowEdit" onClick={() => onCorrect('edit')} />
              <InlineButton text="lending.cancel" tone="text-payable" onClick={() => onCorrect('void')} />
            </span>
          )}
        </div>
      )}
    </li>
  )
}

export const directionLabel = ({ direction }: LendingEntry) =>
  direction === 'out' ? 'lending.give' : 'lending.take'

export const EntryNumberAndDate = ({ entry: { no, date } }: { entry: LendingEntry }) => (
  <span className="number">
    {no} · {formatDate(date)}
  </span>
)

/** Shows money that the shop gave as negative, and money that it received as positive. */
export function LendingAmount({ entry: { direction, amount, status } }: { entry: LendingEntry }) {
  const tone = direction === 'out' ? 'text-payable' : 'text-emerald-deep'
  return (
    <span className={`number shrink-0 font-bold ${status === 'voided' ? 'text-muted line-through' : tone}`}>
      {direction === 'out' ? '-' : '+'}
      {formatWhole(amount)}
    </span>
  )
}
