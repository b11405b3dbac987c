/*
 * Provides the parts that the overview cards are built from: a frame with a details link, a grid,
 * tiles for figures, and rows for lists. Callers supply the data, and these parts add layout,
 * translated words, tones and navigation. The frame draws a real link, whereas tiles and people
 * call `navigate` when clicked, and they get no click handler if there is nothing to open.
 */
import type { ReactNode } from 'react'
import { Link, useNavigate } from 'react-router'
import type { OverviewPerson } from '../../../contract/reports/overview.ts'
import { formatReportMoney } from '../../foundation/format/index.ts'
import { Card, DirChevron, Figure, ListRow, Text, type Tone } from '../../foundation/kit/index.ts'
import type { TextValue } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../help/terms.ts'
import { InlineNumber, RowFigure } from '../books/figures.tsx'

interface CardProps {
  id: string
  title: TextValue
  help: HelpTerm
  /** The path of the page with the details. */
  to?: string
  children: ReactNode
}

export function OverviewCard({ id, title, help, to, children }: CardProps) {
  const { pick, cls } = useUiLanguage()
  // The visible words are the same on the cards, so the `aria-label` adds the title to tell the
  // links apart for screen readers. Without a path the value is falsy and the right side of the
  // card stays empty.
  const detailsLink = to && (
    <Link
      to={to}
      aria-label={`${pick('ov.details')}: ${pick(title)}`}
      className={`no-print flex min-h-11 shrink-0 items-center font-semibold text-emerald-deep hover:underline ${cls('sm')}`}
    >
      {pick('ov.details')}
      <DirChevron />
    </Link>
  )
  return (
    <Card testid={`ov-${id}`} title={title} help={help} right={detailsLink}>
      {children}
    </Card>
  )
}

export const Tiles = ({
  threeColumns = false,
  children,
}: {
  threeColumns?: boolean
  children: ReactNode
}) => <div className={`grid gap-2 ${threeColumns ? 'three-across' : 'two-across'}`}>{children}</div>

export interface TileProps {
  label: TextValue
  value: string | number
  /**
   * False is allowed so that callers can write a condition such as `count > 0 && 'payable'`.
   * OverviewTile turns it into undefined before it reaches Figure.
   */
  tone?: Tone | false
  /** Numbers with what they count, shown on one line below the figure: "3 bills · 2 phones". */
  counts?: ([count: number | string, noun: TextValue] | false)[]
  /**
   * Shown if `counts` is missing. If both are given, the counts win.
   */
  note?: string
  to?: string
}

export function OverviewTile({ label, value, tone, counts, note, to }: TileProps) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  // False entries are removed before the index is used for the dot, so no separator is left over:
  // 3 bills followed by false gives "3 bills", and false followed by 2 phones gives "2 phones". An
  // empty list still hides `note`, because `??` gives way to null or undefined and not to an empty
  // array.
  const countsLine = counts
    ?.filter((pair) => pair !== false)
    .map(([count, noun], index) => (
      <span key={index}>
        {index > 0 && ' · '}
        <InlineNumber>{count}</InlineNumber> {pick(noun, count)}
      </span>
    ))
  return (
    <Figure
      label={label}
      value={String(value)}
      tone={tone || undefined}
      note={countsLine ?? note}
      onClick={to ? () => navigate(to) : undefined}
    />
  )
}

/**
 * For the tone a null profit counts as 0 and gives ok, as does 0 itself, while -5 gives payable.
 * The formatter receives the null unchanged.
 */
export const ProfitTile = ({ label, profit }: { label: TextValue; profit: number | null }) => (
  <OverviewTile label={label} value={formatReportMoney(profit)} tone={(profit ?? 0) < 0 ? 'payable' : 'ok'} />
)

/** Shows the rows of a card over its full width, or the text `empty` if there are none. */
export const CardRows = ({ empty = 'ov.nothing', children }: { empty?: TextValue; children: ReactNode[] }) =>
  children.length ? (
    <div className="group/list -mx-4 -mb-2 divide-y divide-line border-t border-line">{children}</div>
  ) : (
    <Text text={empty} tone="muted" />
  )

interface PeopleProps {
  people: OverviewPerson[]
  /** The CSS class for the colour of the amounts. */
  amountClass: string
  empty?: TextValue
}

export function OverviewPeopleList({ people, amountClass, empty }: PeopleProps) {
  const { pick } = useUiLanguage()
  const navigate = useNavigate()
  // An entry without a `party_id` stands for walk-in customers: it gets a fixed key and can't be
  // clicked. The list may hold one such entry at most, or two rows would share a key. The second
  // line shows the phone number, or else the number of payments; `count > 0` is needed there
  // because React would print a bare 0.
  return (
    <CardRows empty={empty}>
      {people.map(({ party_id, name, phone, count, amount }) => (
        <ListRow
          key={party_id ?? 'walk-in'}
          wrap
          title={name ?? pick('ov.walkIn')}
          sub={
            phone ? (
              <InlineNumber>{phone}</InlineNumber>
            ) : (
              count > 0 && (
                <>
                  <InlineNumber>{count}</InlineNumber> × {pick('ov.payments')}
                </>
              )
            )
          }
          right={<RowFigure className={amountClass}>{formatReportMoney(amount)}</RowFigure>}
          onClick={party_id ? () => navigate(`/parties/${party_id}`) : undefined}
        />
      ))}
    </CardRows>
  )
}
