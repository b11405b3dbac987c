import type { ReactNode } from 'react'
import { EmptyNote, Section } from '../../../foundation/kit/index.ts'
import { formatReportNumber, InlineNumber, ShortList } from '../frame/index.ts'

interface Props<Row> {
  name: 'byUser' | 'byCustomer' | 'bySupplier' | 'bills'
  rows: Row[]
  /** The number of all rows, if `rows` contains only the newest. */
  totalCount?: number
  testid: string
  children: (row: Row) => ReactNode
}

/**
 * A section of the sales or purchases report. If the server has sent only the newest rows, `totalCount` is the number of all rows,
 * and the list shows every row that was sent.
 */
export const TradeList = <Row,>({ name, rows, totalCount, testid, children }: Props<Row>) => (
  <Section
    addsTitleToButtonNames
    title={`audit.trade.${name}`}
    help={`audit.trade.${name}`}
    right={
      totalCount !== undefined && (
        <InlineNumber className="text-sm text-muted">{`(${formatReportNumber(totalCount)})`}</InlineNumber>
      )
    }
  >
    <div data-testid={testid}>
      <ShortList
        rows={rows}
        initialCount={totalCount === undefined ? 15 : rows.length}
        empty={<EmptyNote text="audit.noData" />}
        keyOf={(_, index) => `${name} ${index}`}
      >
        {children}
      </ShortList>
    </div>
  </Section>
)
