import { type ReactNode, useState } from 'react'
import { Button, CardList, Facts, HelpButton, ShareBar, VirtualRows } from '../../../foundation/kit/index.ts'
import type { TextValue } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../../help/terms.ts'

interface Props<Row> {
  rows: Row[]
  keyOf: (row: Row, index: number) => string | number
  /** What stands there without rows. */
  empty?: ReactNode
  /** How many it shows until all are asked for. */
  atFirst?: number
  children: (row: Row) => ReactNode
}

/** A list with more below it: thousands of rows would put that out of reach, so it shows its first until all are asked for. */
export function ShortList<Row>({ rows, empty = <NoRows />, atFirst = 15, ...list }: Props<Row>) {
  const [showsAll, setShowsAll] = useState(false)
  if (!rows.length) return empty
  const isCut = !showsAll && rows.length > atFirst
  return (
    <div className="space-y-2">
      <VirtualRows rows={isCut ? rows.slice(0, atFirst) : rows} {...list} />
      {isCut && (
        <Button
          type="button"
          text="stock.modelClear"
          variant="secondary"
          size="sm"
          onClick={() => setShowsAll(true)}
        />
      )}
    </div>
  )
}

export const NoRows = () => (
  <CardList>
    <p className="px-4 py-3 text-muted">—</p>
  </CardList>
)

/** A row's name, and quietly its number: an IMEI, a bill's. */
export const WithNumber = ({ name, no }: { name: string; no: string | null }) => (
  <Facts>
    {name}
    {no && <span className="number text-xs font-normal whitespace-nowrap text-muted">{no}</span>}
  </Facts>
)

/** A row's part of the whole. The smallest still shows. */
export const LeastShareBar = ({ percent }: { percent: number }) => (
  <span className="my-1 block">
    <ShareBar share={Math.max(percent, 2) / 100} />
  </span>
)

interface TitleProps {
  icon: ReactNode
  title: TextValue
  count: number
  help: HelpTerm
}

/** Above a list of what asks for a look. */
export function CountedTitle({ icon, title, count, help }: TitleProps) {
  const { pick, cls } = useUiLanguage()
  return (
    <div className="flex min-h-8 items-center gap-1.5">
      <span className="shrink-0 text-payable *:size-4.5">{icon}</span>
      <h2 className={`font-bold ${cls('md')}`}>
        {pick(title)} <span className="number">({count})</span>
      </h2>
      <HelpButton term={help} size="sm" />
    </div>
  )
}

interface ChipProps {
  help?: HelpTerm
  pressed: boolean
  onClick: () => void
  children: ReactNode
}

/** Narrows the list below it, and has a "?" of its own. */
export const HelpedChip = ({ help, pressed, onClick, children }: ChipProps) => (
  <span className="flex items-center gap-0.5">
    <button
      type="button"
      aria-pressed={pressed}
      onClick={onClick}
      className={`choice min-h-11 rounded-full px-3.5 font-semibold ${useUiLanguage().cls('sm')}`}
    >
      {children}
    </button>
    {help && <HelpButton term={help} size="sm" />}
  </span>
)

/** `Facts` that may take several lines: they follow each other in the language's direction, and none is torn apart. */
export const FactLines = ({ children }: { children: ReactNode }) => (
  <span dir={useUiLanguage().dir} className="block *:inline-block">
    <Facts>{children}</Facts>
  </span>
)
