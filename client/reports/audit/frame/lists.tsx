import { type ReactNode, useState } from 'react'
import {
  Button,
  CardList,
  DotSeparated,
  HelpButton,
  ProportionBar,
  VirtualRows,
} from '../../../foundation/kit/index.ts'
import type { TextValue } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import type { HelpTerm } from '../../../help/terms.ts'

interface Props<Row> {
  rows: Row[]
  keyOf: (row: Row, index: number) => string | number
  empty?: ReactNode
  /** The number of rows that are shown until the user opens the complete list. */
  initialCount?: number
  children: (row: Row) => ReactNode
}

/** Shows the first rows of a list, and a button for all others. */
export function ShortList<Row>({ rows, empty = <NoRows />, initialCount = 15, ...listProps }: Props<Row>) {
  const [showsAll, setShowsAll] = useState(false)
  if (!rows.length) return empty
  const isShortened = !showsAll && rows.length > initialCount
  return (
    <div className="space-y-2">
      <VirtualRows rows={isShortened ? rows.slice(0, initialCount) : rows} {...listProps} />
      {isShortened && (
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

/** The name of a row, followed by its number in a lighter colour: an IMEI or a bill number. */
export const NameWithNumber = ({ name, no }: { name: string; no: string | null }) => (
  <DotSeparated>
    {name}
    {no && <span className="number text-xs font-normal whitespace-nowrap text-muted">{no}</span>}
  </DotSeparated>
)

/** Shows a row's share of the total as a bar. Even the smallest share is visible. */
export const RowShareBar = ({ percent }: { percent: number }) => (
  <span className="my-1 block">
    <ProportionBar proportion={Math.max(percent, 2) / 100} />
  </span>
)

interface TitleProps {
  icon: ReactNode
  title: TextValue
  count: number
  help: HelpTerm
}

/** The title of a list of things that need attention, with their number. */
export function TitleWithCount({ icon, title, count, help }: TitleProps) {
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

/** Like `DotSeparated`, for details that may need several lines. A line never breaks inside a detail. */
export const DotSeparatedLines = ({ children }: { children: ReactNode }) => (
  <span dir={useUiLanguage().dir} className="block *:inline-block">
    <DotSeparated>{children}</DotSeparated>
  </span>
)
