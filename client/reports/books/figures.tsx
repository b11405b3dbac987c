import type { ReactNode } from 'react'
import { HelpButton, Text } from '../../foundation/kit/index.ts'
import { builtInAccountName } from '../../foundation/text/builtInAccount.ts'
import { nameOf, type TextValue } from '../../foundation/text/translator.ts'
import type { HelpTerm } from '../../help/terms.ts'

/** An account's own name, or what the built-in one is called. */
export const accountLabel = ({
  key,
  name,
  name_ur,
}: {
  key: string
  name?: string
  name_ur?: string | null
}): TextValue => (name ? nameOf({ name, name_ur }) : builtInAccountName(key))

interface Props {
  label: TextValue
  /** A help term. */
  help?: HelpTerm
  figure: string
  /** The same of the period before. */
  before?: string
  /** A sum of the lines above it. */
  strong?: boolean
  muted?: boolean
}

/** A line of a statement, in a `CardList`. */
export const FigureRow = ({ label, help, figure, before, strong = false, muted = false }: Props) => (
  <div className={`flex min-h-12 items-center gap-1 px-4 py-2 ${strong ? 'bg-ground' : ''}`}>
    <Text text={label} bold={strong} tone={muted ? 'muted' : 'ink'} className="min-w-0 break-words" />
    {help && <HelpButton term={help} size="sm" />}
    <span className="ms-auto flex shrink-0 flex-col items-end ps-3">
      <span
        className={`number ${strong ? 'text-lg font-extrabold' : 'font-semibold'} ${muted ? 'text-muted' : ''}`}
      >
        {figure}
      </span>
      {before && <span className="number text-xs text-muted">({before})</span>}
    </span>
  </div>
)

/** A figure among words: it keeps its own direction in an Urdu line. */
export const Digits = ({ className = '', children }: { className?: string; children: ReactNode }) => (
  <bdi className={`number whitespace-nowrap ${className}`}>{children}</bdi>
)

/** What stands at the end of a list's row. */
export const RowFigure = ({ className = '', children }: { className?: string; children: ReactNode }) => (
  <Digits className={`font-bold ${className}`}>{children}</Digits>
)
