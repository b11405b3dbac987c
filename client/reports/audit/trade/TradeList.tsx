import { type ReactNode, useState } from 'react'
import { Button, Section, VirtualRows } from '../../../foundation/kit/index.ts'
import { withValues } from '../../../foundation/text/translator.ts'
import { formatReportNumber, Num } from '../frame/index.ts'

interface Props<Row> {
  name: 'byUser' | 'byCustomer' | 'bySupplier' | 'bills'
  rows: Row[]
  /** The number of all rows, if `rows` contains only the newest. */
  total?: number
  testid: string
  children: (row: Row) => ReactNode
}

const initialCount = 10

/** Shows the first ten rows, and a button for all others. */
export function TradeList<Row>({ name, rows, total, testid, children }: Props<Row>) {
  const [showsAll, setShowsAll] = useState(total !== undefined)
  return (
    <Section
      labelsButtons
      title={`audit.trade.${name}`}
      help={`audit.trade.${name}`}
      right={
        total !== undefined && <Num className="text-sm text-muted">{`(${formatReportNumber(total)})`}</Num>
      }
    >
      <div data-testid={testid} className="space-y-2">
        <VirtualRows
          rows={showsAll ? rows : rows.slice(0, initialCount)}
          empty="audit.noData"
          keyOf={(_, index) => index}
        >
          {children}
        </VirtualRows>
        {!showsAll && rows.length > initialCount && (
          <Button
            type="button"
            variant="secondary"
            size="sm"
            text={withValues('audit.showAll', { n: rows.length })}
            onClick={() => setShowsAll(true)}
          />
        )}
      </div>
    </Section>
  )
}
