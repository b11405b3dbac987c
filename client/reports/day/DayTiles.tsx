/*
 * Provides the building blocks of the day report: a heading with help, a tile with one figure, and
 * a box that splits money in or out by reason. The pieces hold no state and fetch nothing. Tiles
 * take figures that are already formatted, while the box takes raw numbers and formats them
 * itself. Colours pass from the card to its contents through inherited text colour and the CSS
 * variables `--in` and `--out`.
 */
import { formatWhole } from '../../foundation/format/index.ts'
import { HelpButton, ShrinkToFitNumber, Text } from '../../foundation/kit/index.ts'
import { buildTextKey, type TextValue } from '../../foundation/text/translator.ts'
import type { HelpTerm, HelpTermSuffix } from '../../help/terms.ts'

/** A background that is dark in every theme, with a light green and a light red that are readable on it. */
export const darkCardClass = 'bg-night text-white [--in:#bbf7d0] [--out:#fecaca] **:data-help:text-current'

/**
 * The inherited tone lets the same heading work on a tinted card and on the dark one.
 */
export const Heading = ({ text, help }: { text: TextValue; help: HelpTerm }) => (
  <div className="flex items-center">
    <Text text={text} tone="inherit" bold />
    <HelpButton term={help} size="sm" />
  </div>
)

interface TileProps {
  label: TextValue
  help?: HelpTerm
  /**
   * Formatted text, so the caller decides on rounding and on how a minus sign is written.
   */
  figure: string
  /** The CSS class for the colour of the figure. */
  figureClass?: string
  /** CSS classes that colour the whole tile. */
  tileClass?: string
}

/**
 * `tileClass` replaces the default `card` class instead of adding to it. It also switches the
 * label from muted to the inherited tone, so that the label follows the text colour of the tile.
 */
export const DayTile = ({ label, help, figure, figureClass = '', tileClass }: TileProps) => (
  <div
    data-testid="day-tile"
    className={`flex min-w-0 flex-col justify-between gap-1 rounded-card p-2.5 ${tileClass ?? 'card'}`}
  >
    <div className="flex items-start justify-between">
      <Text text={label} size="sm" tone={tileClass ? 'inherit' : 'muted'} bold className="min-w-0" />
      {help && (
        <span className="-me-1.5 -mt-1 flex">
          <HelpButton term={help} size="sm" />
        </span>
      )}
    </div>
    <ShrinkToFitNumber className={`text-xl ${figureClass}`}>{figure}</ShrinkToFitNumber>
  </div>
)

/**
 * The keys of `helpTermByReason` are the reasons as they appear in the report, and the values are
 * endings of help terms. The same reason can need a different explanation in each direction:
 * `lending` leads to `lendingIn` or `lendingOut`. `as const` keeps the literal texts, which the
 * typed text keys and help terms rely on.
 */
const directions = {
  in: {
    label: 'counter.cameIn',
    help: 'counter.day.cameIn',
    reasonKeyPrefix: 'counter.inWhy.',
    amountClass: 'text-(--in)',
    helpTermByReason: {
      sales: 'sales',
      udhaar_back: 'udhaarBack',
      repairs: 'repairs',
      lending: 'lendingIn',
      transfer: 'transfer',
      other: 'other',
    },
  },
  out: {
    label: 'counter.wentOut',
    help: 'counter.day.wentOut',
    reasonKeyPrefix: 'counter.outWhy.',
    amountClass: 'text-(--out)',
    helpTermByReason: {
      stock: 'stock',
      returns: 'returns',
      expenses: 'expenses',
      paid_out: 'paidOut',
      lending: 'lendingOut',
      transfer: 'transfer',
      other: 'other',
    },
  },
} as const

interface FlowProps {
  direction: keyof typeof directions
  /**
   * Shown as given; it is not added up from `reasons`.
   */
  total: number
  reasons: Record<string, number>
}

/** Shows how much money came in or went out, and for what reasons. Its colours are made for the background `darkCardClass`. */
export function MoneyFlowBox({ direction, total, reasons }: FlowProps) {
  const { label, help, reasonKeyPrefix, amountClass } = directions[direction]
  // The wider type allows a lookup by any reason. One without an entry gives undefined, and its
  // pill is then shown without a help button.
  const helpTerms: Record<string, HelpTermSuffix<'counter.why.'>> = directions[direction].helpTermByReason
  // Reasons with a zero amount are dropped, but negative ones stay. With `sales` at 500 and
  // `repairs` at 0 there is one pill, and with nothing left the list isn't rendered at all.
  const nonZeroReasons = Object.entries(reasons).filter(([, amount]) => amount !== 0)
  return (
    <div data-testid={`day-${direction}`} className="space-y-2 rounded-control bg-white/10 p-3">
      <div className="flex flex-wrap items-center justify-between gap-x-3">
        <Heading text={label} help={help} />
        <span className={`number text-xl font-extrabold ${amountClass}`}>{formatWhole(total)}</span>
      </div>
      {nonZeroReasons.length > 0 && (
        <ul className="flex flex-wrap gap-1.5">
          {nonZeroReasons.map(([reason, amount]) => (
            <li
              key={reason}
              className="flex min-h-8 max-w-full items-center gap-1.5 rounded-full bg-black/25 ps-3 pe-1"
            >
              <Text text={buildTextKey(reasonKeyPrefix, reason)} size="sm" tone="inherit" />
              <span className="number text-sm font-bold last:me-2">{formatWhole(amount)}</span>
              {helpTerms[reason] && <HelpButton term={`counter.why.${helpTerms[reason]}`} size="sm" />}
            </li>
          ))}
        </ul>
      )}
    </div>
  )
}
