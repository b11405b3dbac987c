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

const atFirst = 10

/** Shows the first ten rows, and a button for all others. */
export function TradeList<Row>({ name, rows, total, testid, children }: Props<Row>) {
  const [isWhole, setWhole] = useState(total !== undefined)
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
          rows={isWhole ? rows : rows.slice(0, atFirst)}
          empty="audit.noData"
          keyOf={(_, index) => index}
        >
          {children}
        </VirtualRows>
        {!isWhole && rows.length > atFirst && (
          <Button
            type="button"
            variant="secondary"
            size="sm"
            text={withValues('audit.showAll', { n: rows.length })}
            onClick={() => setWhole(true)}
          />
        )}
      </div>
    </Section>
  )
}
