/*
 * Shows the shop's books as they stood at the end of one day, either as a balance sheet or as a
 * trial balance. `BooksView` holds the choice of view and day, and passes the day to the chosen
 * view, which loads its own report. The day therefore survives a switch between the views, while
 * the report that isn't visible isn't requested. Totals and the verdict whether the books balance
 * come with the report and are only displayed.
 */
import { Check, TriangleAlert } from 'lucide-react'
import { useState } from 'react'
import { Link } from 'react-router'
import type { Day } from '../../../contract/days.ts'
import type { BookLine } from '../../../contract/reports/books.ts'
import { useShopQuery } from '../../foundation/connection/queries.ts'
import { clampRange, formatWithMinus, withCurrency } from '../../foundation/format/index.ts'
import {
  CardList,
  Column,
  Columns,
  DirChevron,
  FieldLabel,
  LoadState,
  Notice,
  numberAlignClass,
  Section,
  SegmentedChoice,
  Text,
  WithHelp,
} from '../../foundation/kit/index.ts'
import { PeriodDateField } from '../../foundation/periods.tsx'
import { withValues } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { useToday } from '../../foundation/today.ts'
import { accountLabel, FigureRow, InlineNumber } from './figures.tsx'

/**
 * The values are also used to build the help term, such as `books.sheet`, so a new view needs a
 * text of that name.
 */
const views = [
  { value: 'sheet', text: 'books.sheet' },
  { value: 'trial', text: 'books.trial' },
] as const

/** Shows the balance sheet or the trial balance at the end of a day. */
export function BooksView() {
  const { pick } = useUiLanguage()
  const [view, setView] = useState<'sheet' | 'trial'>('sheet')
  const today = useToday()
  // Stays undefined until the user picks a day. Until then the view follows `today`, whereas a
  // stored copy of today's date would go stale.
  const [chosenDay, setChosenDay] = useState<Day>()
  const day = chosenDay ?? today
  return (
    <div className="space-y-4">
      <div className="grid items-end gap-x-6 gap-y-3 wide:grid-cols-2">
        <WithHelp help={`books.${view}`}>
          <SegmentedChoice options={views} value={view} onChange={setView} />
        </WithHelp>
        <div className="grid">
          <FieldLabel label="books.asOf" help="books.asOf" />
          <PeriodDateField
            label={pick('books.asOf')}
            value={day}
            max={today}
            // If the user types a day in the future, today is chosen instead.
            onPick={(pickedDay) => setChosenDay(clampRange(pickedDay, pickedDay).to)}
          />
        </div>
      </div>
      {view === 'sheet' ? <BalanceSheetView day={day} /> : <TrialBalanceView day={day} />}
      <Text text="books.hint" size="sm" tone="muted" />
    </div>
  )
}

/**
 * The day is part of the request path, so each day is a report of its own. While there is no data,
 * the loading or error state takes the place of the whole sheet, including the check below it.
 */
function BalanceSheetView({ day }: { day: Day }) {
  const { data, error, refetch } = useShopQuery(`/api/v1/reports/balance-sheet?as_of=${day}`)
  if (!data) return <LoadState error={error} retry={refetch} />
  // What the shop has stands on one side, and what it owes together with the owner's share on the
  // other. This is the equation that the check below refers to.
  return (
    <>
      <Columns>
        <Column>
          <AccountGroup title="books.has" lines={data.assets} total={data.total_assets} />
        </Column>
        <Column>
          <AccountGroup title="books.owes" lines={data.liabilities} total={data.total_liabilities} />
          <AccountGroup title="books.owner" lines={data.owner} total={data.total_owner} />
        </Column>
      </Columns>
      <BalanceCheck isBalanced={data.balanced} />
    </>
  )
}

interface GroupProps {
  /**
   * Serves as title and as help term alike, which is why just these three keys are accepted.
   */
  title: 'books.has' | 'books.owes' | 'books.owner'
  lines: BookLine[]
  total: number
}

/**
 * The two khata accounts stand for many people, so they become links to the khatas and show how
 * many people there are, with 0 if the count is missing. Other accounts are plain rows, and of
 * these only the profit gets a help text. The total is passed in and not added up from the lines.
 * It alone carries the currency.
 */
function AccountGroup({ title, lines, total }: GroupProps) {
  return (
    <Section title={title} help={title}>
      <CardList>
        {lines.map((line) =>
          line.key === 'receivable' || line.key === 'payable' ? (
            <Link
              key={line.key}
              to="/khata"
              className="flex items-center gap-1 px-4 py-2.5 -outline-offset-2 hover:bg-ground"
            >
              <span className="min-w-0">
                <Text text={accountLabel(line)} />
                <Text text={withValues('books.people', { n: line.count ?? 0 })} size="sm" tone="muted" />
              </span>
              <DirChevron className="me-auto text-muted" />
              <InlineNumber className="font-semibold">{formatWithMinus(line.amount)}</InlineNumber>
            </Link>
          ) : (
            <FigureRow
              key={line.key}
              label={accountLabel(line)}
              help={line.key === 'profit' ? 'books.profit' : undefined}
              figure={formatWithMinus(line.amount)}
            />
          ),
        )}
        <FigureRow isTotal label="books.total" figure={withCurrency(formatWithMinus(total))} />
      </CardList>
    </Section>
  )
}

// The columns are narrow, so that a phone shows debit and credit side by side.
const trialRowClass =
  'grid min-h-12 grid-cols-[minmax(0,1fr)_5.75rem_5.75rem] items-center gap-x-1 px-3 py-2 text-sm wide:grid-cols-[minmax(0,1fr)_10rem_10rem] wide:px-4'

/**
 * Header, accounts and total are separate grids. Their columns line up only because all of them
 * use `trialRowClass` with its fixed widths, so a change of widths belongs there and not in a
 * single row.
 */
function TrialBalanceView({ day }: { day: Day }) {
  const { pick, cls } = useUiLanguage()
  const { data, error, refetch } = useShopQuery(`/api/v1/reports/trial-balance?as_of=${day}`)
  if (!data) return <LoadState error={error} retry={refetch} />
  // Debit and credit cells go through this, so that their digits align in the same way as the
  // column headings.
  const renderAmount = (text: string) => <InlineNumber className={numberAlignClass}>{text}</InlineNumber>
  // An account's side without an amount stays blank instead of showing 0, so a row with a debit of
  // 300 and a credit of 0 has one number. The totals are formatted even if they are 0. The account
  // key is encoded because it becomes part of a URL, where characters such as `&` would end the
  // value.
  return (
    <>
      <Text text="books.trialHint" tone="muted" />
      <CardList>
        <div className={`bg-ground font-semibold text-muted ${trialRowClass}`}>
          <span className={cls('sm')}>{pick('books.account')}</span>
          <span className={`${numberAlignClass} ${cls('sm')}`}>{pick('books.debit')}</span>
          <span className={`${numberAlignClass} ${cls('sm')}`}>{pick('books.credit')}</span>
        </div>
        {data.rows.map((row) => (
          <Link
            key={row.key}
            to={`/reports/ledger?account=${encodeURIComponent(row.key)}`}
            className={`-outline-offset-2 hover:bg-ground ${trialRowClass}`}
          >
            <Text text={accountLabel(row)} className="break-words" />
            {renderAmount(row.debit ? formatWithMinus(row.debit) : '')}
            {renderAmount(row.credit ? formatWithMinus(row.credit) : '')}
          </Link>
        ))}
        <div className={`bg-ground font-extrabold ${trialRowClass}`}>
          <Text text="books.total" bold />
          {renderAmount(formatWithMinus(data.debit))}
          {renderAmount(formatWithMinus(data.credit))}
        </div>
      </CardList>
      <BalanceCheck isBalanced={data.balanced} />
    </>
  )
}

/**
 * Both views end with this. It relies on the flag from the report and doesn't compare the totals
 * itself. Either outcome gets a notice, so the user can tell a passed check from one that wasn't
 * made.
 */
const BalanceCheck = ({ isBalanced }: { isBalanced: boolean }) =>
  isBalanced ? (
    <Notice tone="ok" icon={<Check size={20} />} title="books.ok" help="books.check" />
  ) : (
    <Notice tone="payable" icon={<TriangleAlert size={20} />} title="books.bad" help="books.check" />
  )
