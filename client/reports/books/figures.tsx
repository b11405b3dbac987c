import { formatReportNumber } from '../../foundation/format/index.ts'
import { HelpButton, Text } from '../../foundation/kit/index.ts'
import { buildTextKey, nameOf, type TextValue } from '../../foundation/text/translator.ts'
import type { HelpTerm } from '../../help/terms.ts'

/** Returns the name that the shop has given the account, or the text for a built-in account. */
export const accountLabel = ({
  key,
  name,
  name_ur,
}: {
  key: string
  name?: string
  name_ur?: string | null
}): TextValue => (name ? nameOf({ name, name_ur }) : buildTextKey('books.line.', key))

interface Props {
  label: TextValue
  help?: HelpTerm
  figure: string
  /** The figure of the previous period. */
  previousFigure?: string
  /** The line is the total of the lines above it. */
  isTotal?: boolean
  isMuted?: boolean
}

/** A line of a financial statement, for use in a `CardList`. */
export const FigureRow = ({
  label,
  help,
  figure,
  previousFigure,
  isTotal = false,
  isMuted = false,
}: Props) => (
  <div className={`flex min-h-12 items-center gap-1 px-4 py-2 ${isTotal ? 'bg-ground' : ''}`}>
    <Text text={label} bold={isTotal} tone={isMuted ? 'muted' : 'ink'} className="min-w-0 break-words" />
    {help && <HelpButton term={help} size="sm" />}
    <span className="ms-auto flex shrink-0 flex-col items-end ps-3">
      <span
        className={`number ${isTotal ? 'text-lg font-extrabold' : 'font-semibold'} ${isMuted ? 'text-muted' : ''}`}
      >
        {figure}
      </span>
      {previousFigure && <span className="number text-xs text-muted">({previousFigure})</span>}
    </span>
  </div>
)

interface InlineNumberProps {
  className?: string
  children: number | string | null | undefined
}

/** A number within a line of text. It is rounded, and written from left to right in every language. */
export const InlineNumber = ({ className = '', children }: InlineNumberProps) => (
  <span className={`number whitespace-nowrap ${className}`}>
    {typeof children === 'string' ? children : formatReportNumber(children)}
  </span>
)

/** The figure at the end of a list row. */
export const RowFigure = ({ className = '', ...number }: InlineNumberProps) => (
  <InlineNumber className={`font-bold ${className}`} {...number} />
)
