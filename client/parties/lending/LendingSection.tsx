import { useMutation } from '@tanstack/react-query'
import { CalendarClock, HandCoins, Handshake, Wallet } from 'lucide-react'
import { useState } from 'react'
import type { LendingDue, LendingSummary } from '../../../contract/money/payments.ts'
import type { Party } from '../../../contract/parties.ts'
import { postEntry, useEntries } from '../../foundation/connection/entries.ts'
import { useShopQuery, waitForRefresh } from '../../foundation/connection/queries.ts'
import { formatDate, formatSigned, formatWhole, withCurrency } from '../../foundation/format/index.ts'
import {
  Alert,
  Button,
  balanceTone,
  Card,
  ErrorNote,
  HelpButton,
  Notice,
  Text,
} from '../../foundation/kit/index.ts'
import { LabelExplanation } from '../../foundation/text/gloss.tsx'
import { fillIn, type TextValue, withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../help/terms.ts'
import type { TextKey } from '../../texts/index.ts'
import { ActionTile } from '../ActionTile.tsx'
import { LendingEntries } from './LendingEntries.tsx'
import { LendingReminder } from './LendingReminder.tsx'
import { type LendingSheet, LendingSheets } from './LendingSheets.tsx'

export const usePartyLendingQuery = (id?: string) =>
  useShopQuery(id ? `/api/v1/payments/lending/${id}` : null)

/** The len-den with a party: its entries, how much is open, and when it is due. */
export function LendingSection({ party }: { party: Party }) {
  const { data: summary } = usePartyLendingQuery(party.id)
  return summary ? <Lending party={party} summary={summary} /> : null
}

function Lending({ party, summary }: { party: Party; summary: LendingSummary }) {
  const {
    lending: lendingBalance,
    lent,
    borrowed,
    bills: balanceFromBills,
    settle: settleableAmounts,
    due,
    entries,
  } = summary
  const [sheet, setSheet] = useState<LendingSheet>()
  const [notice, setNotice] = useState<TextValue>()
  // Each entry keeps its idempotency key. A quick second tap then gets the answer to the first one, and not the error that
  // nothing is left to pay.
  const getEntry = useEntries()
  // Runs one action at a time. All buttons are blocked until the action is saved and the figures are loaded again.
  const taskMutation = useMutation({
    mutationFn: (task: () => Promise<unknown>) => task(),
    onSuccess: waitForRefresh,
  })

  const openSheet = (newSheet: LendingSheet) => {
    // Clear the last error, so that the new sheet doesn't show it.
    if (taskMutation.isError) taskMutation.reset()
    setSheet(newSheet)
  }
  const settleWithFreeMoney = () =>
    taskMutation.mutate(async () => {
      // If the amounts have changed since the last attempt, this is a new entry.
      const entry = getEntry('settle', JSON.stringify(settleableAmounts))
      const { total } = await postEntry(entry, `/api/v1/payments/settle/${party.id}`, {})
      setNotice(withValues('lending.settled', { amount: withCurrency(formatWhole(total)) }))
    })
  const canSettle = listSettleableSides(settleableAmounts).length > 0
  const hint = lendingBalance > 0 ? 'lending.theyOwe' : lendingBalance < 0 ? 'lending.weOwe' : 'lending.clear'
  return (
    <Card
      title="lending.title"
      help="lending.title"
      icon={<Handshake size={24} />}
      tone="khata"
      hint={hint}
      right={
        <span
          className={`number shrink-0 text-lg font-extrabold wide:text-xl ${balanceTone(lendingBalance)}`}
        >
          {lendingBalance === 0 ? '0' : withCurrency(formatWhole(lendingBalance))}
        </span>
      }
    >
      {due && <DueLine due={due} />}
      {lendingBalance > 0 && party.phone && (
        <LendingReminder party={party} taskMutation={taskMutation} onNotice={setNotice} />
      )}
      <div className="space-y-1">
        <Text text="lending.hint" size="sm" tone="muted" />
        <LabelExplanation k="say.lending" englishOnly className="text-muted" />
      </div>
      {(entries.length > 0 || balanceFromBills !== 0) && (
        <LendingTotals lent={lent} borrowed={borrowed} bills={balanceFromBills} />
      )}
      <div className="grid gap-2.5 wide:grid-cols-2">
        <ActionTile
          tone="out"
          icon={<HandCoins size={24} />}
          title="lending.give"
          explanation="say.lendOut"
          help="lending.give"
          onClick={() => openSheet({ name: 'money', direction: 'out' })}
        />
        <ActionTile
          tone="in"
          icon={<Wallet size={24} />}
          title="lending.take"
          explanation="say.lendIn"
          help="lending.take"
          onClick={() => openSheet({ name: 'money', direction: 'in' })}
        />
      </div>
      {canSettle && (
        <SettleNotice
          settle={settleableAmounts}
          isBusy={taskMutation.isPending}
          onSettle={settleWithFreeMoney}
        />
      )}
      {notice && <Alert kind="success" text={notice} />}
      <ErrorNote error={taskMutation.error} />
      {entries.length > 0 && (
        <LendingEntries
          // Show only the newest entries. All others are in the khata history below.
          entries={entries.slice(0, 8)}
          onCorrect={(name, entry) => openSheet({ name, entry })}
        />
      )}

      <LendingSheets party={party} sheet={sheet} setSheet={setSheet} taskMutation={taskMutation} />
    </Card>
  )
}

const dueTones = { late: 'payable', today: 'receivable', later: 'plain' } as const

function DueLine({ due }: { due: LendingDue }) {
  const { status, due_date, days_late, side, reminded_at } = due
  const { pick, cls } = useUiLanguage()
  const formatWithDueDate = (key: TextKey) => fillIn(pick(key), { date: formatDate(due_date) })
  const texts = {
    late: () => `${formatWithDueDate('lending.dueOn')} · ${fillIn(pick('lending.lateBy'), { n: days_late })}`,
    today: () => pick('lending.dueToday'),
    later: () => formatWithDueDate(side === 'we_owe' ? 'lending.weGiveBy' : 'lending.dueOn'),
  }
  return (
    <Notice
      tone={dueTones[status]}
      icon={<CalendarClock size={20} />}
      title={{ en: texts[status]() }}
      help="lending.due"
    >
      {reminded_at && (
        <p className={cls('sm')}>{fillIn(pick('lending.lastReminded'), { date: formatDate(reminded_at) })}</p>
      )}
    </Notice>
  )
}

function LendingTotals({
  lent,
  borrowed,
  bills: balanceFromBills,
}: Pick<LendingSummary, 'lent' | 'borrowed' | 'bills'>) {
  const { pick, cls } = useUiLanguage()
  const figures: [TextKey & HelpTerm, number, string][] = [
    ['lending.lent', lent, 'text-ink'],
    ['lending.borrowed', borrowed, 'text-ink'],
    ['lending.fromBills', balanceFromBills, balanceTone(balanceFromBills)],
  ]
  return (
    <dl className="grid grid-cols-3 gap-2 rounded-control bg-ground px-3 py-2.5">
      {figures.map(([text, amount, tone]) => (
        <div key={text} className="min-w-0">
          <dt className={`flex items-center gap-0.5 text-muted ${cls('sm')}`}>
            {pick(text)}
            <HelpButton term={text} size="sm" />
          </dt>
          <dd className={`font-bold ${tone}`}>
            <span className="number">{formatSigned(amount)}</span>
          </dd>
        </div>
      ))}
    </dl>
  )
}

const listSettleableSides = (settleableAmounts: LendingSummary['settle']) =>
  (['in', 'out', 'both'] as const).filter((side) => settleableAmounts[side].amount > 0)

const settleTexts = { in: 'lending.settleIn', out: 'lending.settleOut', both: 'lending.settleBoth' } as const

interface SettleNoticeProps extends Pick<LendingSummary, 'settle'> {
  isBusy: boolean
  onSettle: () => void
}

/** Offers to pay open bills with free money, and with what the party and the shop owe each other. */
function SettleNotice({ settle: settleableAmounts, isBusy, onSettle }: SettleNoticeProps) {
  const { pick } = useUiLanguage()
  return (
    <Notice tone="khata" title="lending.settleTitle" help="lending.settle">
      <LabelExplanation k="say.settle" englishOnly className="text-muted" />
      {listSettleableSides(settleableAmounts).map((side) => (
        <p key={side} className="text-ink">
          {fillIn(pick(settleTexts[side]), {
            amount: withCurrency(formatWhole(settleableAmounts[side].amount)),
          })}
        </p>
      ))}
      <Button
        type="button"
        variant="secondary"
        full
        text="lending.settle"
        loading={isBusy}
        onClick={onSettle}
      />
    </Notice>
  )
}
