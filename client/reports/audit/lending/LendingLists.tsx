/*
 * Draws the three lists of the len-den audit: what is due, the balance of each person and the
 * single entries. Every list takes the whole answer, picks its own part and gives PartyRows a
 * function that turns a row into title, sub and right. PartyRows adds what they share: the virtual
 * list, the empty text and the tap that opens the party.
 */
import type { ReactNode } from 'react'
import { useNavigate } from 'react-router'
import type { AuditLending } from '../../../../contract/reports/audit-lending.ts'
import { formatDate } from '../../../foundation/format/index.ts'
import { Badge, DotSeparated, ListRow, Section, Text, VirtualRows } from '../../../foundation/kit/index.ts'
import { fillIn } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  formatReportNumber,
  InlineNumber,
  LabelledNumber,
  MutedLine,
  NewestOnlyNote,
} from '../frame/index.ts'

/**
 * Maps the status of a due row to its badge colour; today and soon share one warning tone.
 */
const dueTones = { late: 'bad', today: 'warn', soon: 'warn', later: 'muted' } as const

/**
 * Due rows bring their side along and look it up here by name, while PeopleList derives it from
 * the sign of a balance.
 */
const sides = {
  they_owe: { text: 'lending.theyOwe', colour: 'text-receivable' },
  we_owe: { text: 'lending.weOwe', colour: 'text-payable' },
  clear: { text: 'lending.clear', colour: 'text-muted' },
} as const

export function DueList({ due }: AuditLending) {
  const { pick } = useUiLanguage()
  // With nothing due the heading and hint go too. The other two lists keep their section and show
  // an empty text.
  if (!due.length) return null
  // A missing or empty name becomes a dash, so the row can still be seen and tapped. The lateness
  // is added only from one day on, so a row due today shows just its date.
  return (
    <Section title="audit.lend.due" help="audit.lending.due">
      <MutedLine>{pick('audit.lend.dueHint')}</MutedLine>
      <PartyRows testid="lend-due" rows={due}>
        {({ name, status, side, due_date, days_late, amount }) => ({
          title: (
            <>
              <Badge text={`audit.lend.st.${status}`} tone={dueTones[status]} /> <bdi>{name || '—'}</bdi>
            </>
          ),
          sub: (
            <DotSeparated>
              {pick(sides[side].text)}
              <InlineNumber>{formatDate(due_date)}</InlineNumber>
              {days_late > 0 && fillIn(pick('lending.lateBy'), { n: days_late })}
            </DotSeparated>
          ),
          right: <InlineNumber className={`font-bold ${sides[side].colour}`}>{amount}</InlineNumber>,
        })}
      </PartyRows>
    </Section>
  )
}

export const PeopleList = ({ people }: AuditLending) => (
  <Section title="audit.lend.people" help="audit.lending.people">
    <PartyRows testid="lend-people" rows={people}>
      {({ name, lent, borrowed, khata, last_date, open: balance }) => {
        // A positive balance means that the person owes the shop. So 500 gives they_owe, -500
        // gives we_owe and exactly 0 gives clear.
        const side = sides[balance > 0 ? 'they_owe' : balance < 0 ? 'we_owe' : 'clear']
        // The amount is shown without its sign, because the text and colour below already tell the
        // side: -500 appears as 500 with the we_owe text.
        return {
          title: <bdi>{name || '—'}</bdi>,
          sub: (
            <DotSeparated>
              <LabelledNumber label="lending.lent" value={lent} />
              <LabelledNumber label="lending.borrowed" value={borrowed} />
              <LabelledNumber label="audit.lend.khata" value={khata} />
              {last_date && <InlineNumber>{formatDate(last_date)}</InlineNumber>}
            </DotSeparated>
          ),
          right: (
            <span className={`flex max-w-28 flex-col items-end ${side.colour}`}>
              <InlineNumber className="font-bold">{Math.abs(balance)}</InlineNumber>
              <Text text={side.text} size="sm" tone="inherit" align="end" />
            </span>
          ),
        }
      }}
    </PartyRows>
  </Section>
)

export function EntryList({ entries, totals }: AuditLending) {
  const { pick } = useUiLanguage()
  // Money going out gets a minus and incoming money a plus, so an outgoing 5,000 reads -5,000. The
  // note at the end compares the rows received with the sum of both counts, since lent and
  // borrowed entries share one list.
  return (
    <Section title="audit.lend.entries" help="audit.lending.entries">
      <PartyRows testid="lend-entries" rows={entries}>
        {({ party_name, direction, no, date, by, notes, amount }) => ({
          title: (
            <DotSeparated>
              {party_name || '—'}
              {pick(direction === 'out' ? 'lending.lent' : 'lending.borrowed')}
            </DotSeparated>
          ),
          sub: (
            <DotSeparated>
              <InlineNumber>{no}</InlineNumber>
              <InlineNumber>{formatDate(date)}</InlineNumber>
              {by}
              {notes}
            </DotSeparated>
          ),
          right: (
            <InlineNumber
              className={`font-bold ${direction === 'out' ? 'text-payable' : 'text-emerald-deep'}`}
            >
              {`${direction === 'out' ? '-' : '+'}${formatReportNumber(amount)}`}
            </InlineNumber>
          ),
        })}
      </PartyRows>
      <NewestOnlyNote shownCount={entries.length} totalCount={totals.lent_count + totals.borrowed_count} />
    </Section>
  )
}

interface PartyRowsProps<Row> {
  rows: Row[]
  testid: string
  /**
   * The three parts are spread straight into ListRow, so their names must stay equal to its props.
   */
  children: (row: Row) => Record<'title' | 'sub' | 'right', ReactNode>
}

/** A list in which each row opens the page of its party. */
function PartyRows<Row extends { party_id: string }>({ rows, testid, children }: PartyRowsProps<Row>) {
  const navigate = useNavigate()
  // The key is built from the position, as in "lend-entries 0", because one party can have several
  // entries and party_id would then repeat. Rows are thus identified by place, not by record.
  return (
    <div data-testid={testid}>
      <VirtualRows rows={rows} keyOf={(_, index) => `${testid} ${index}`} empty="audit.noData">
        {(row) => <ListRow wrap {...children(row)} onClick={() => navigate(`/parties/${row.party_id}`)} />}
      </VirtualRows>
    </div>
  )
}
