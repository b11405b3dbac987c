import { useVirtualizer } from '@tanstack/react-virtual'
import { ArrowDown, ArrowUp } from 'lucide-react'
import { memo, type ReactNode, type Ref, useId, useLayoutEffect, useRef } from 'react'
import type { TextValue } from '../text/translator.ts'
import { useUiLanguage } from '../text/uiLanguage.ts'
import { LabelledByContext } from './labelledBy.ts'
import { useOverscan, virtualizerOptions } from './VirtualRows.tsx'

export interface TableColumn<Row> {
  key: string
  heading: TextValue
  cell: (row: Row, index: number) => ReactNode
  /** The column contains amounts or counts, which are right-aligned. */
  isNumeric?: boolean
  /** The column's cell in the row of totals. */
  total?: ReactNode
  /** A tap on the column's heading calls `onSort`. */
  sortable?: boolean
}

interface Props<Row> {
  /** The table's name for screen readers. */
  label: TextValue
  columns: TableColumn<Row>[]
  rows: Row[]
  keyOf: (row: Row, index: number) => string | number
  /** Called for a tap on a row, except on its own buttons. */
  onOpen?: (row: Row) => void
  /** The present order, in which the caller has sorted the rows. */
  sort?: { key: string; desc?: boolean } | null
  onSort?: (key: string) => void
  /** Selected rows are highlighted. */
  isPicked?: (row: Row) => boolean
}

const cellClass = 'px-1.5 whitespace-nowrap first:sticky first:start-0 first:bg-inherit first:ps-3 last:pe-1'
// biome-ignore lint/plugin: numbers are right-aligned in Urdu, too
export const numberAlignClass = 'text-right'
const alignClass = ({ isNumeric }: { isNumeric?: boolean }) => (isNumeric ? numberAlignClass : 'text-start')

/**
 * A table for hundreds of rows. It scrolls within 70% of the window's height; the headings, the totals and the first column stay
 * visible.
 */
export function DataTable<Row>({ label, columns, rows, keyOf, onOpen, sort, onSort, isPicked }: Props<Row>) {
  const { ur, pick, cls } = useUiLanguage()
  const { scrollContainer, renderedIndexes, heightAbove, heightBelow, measure } = useRowsToRender(rows.length)
  return (
    <section
      ref={scrollContainer}
      // biome-ignore lint/a11y/noNoninteractiveTabindex: the arrow keys can only scroll a focusable element
      tabIndex={0}
      aria-label={pick(label)}
      className="card relative isolate max-h-[70vh] overflow-x-auto [overflow-anchor:none]"
    >
      <table className={`w-full border-separate border-spacing-0 text-[0.8125rem] ${ur ? 'urdu' : ''}`}>
        <thead className="sticky top-0 z-1">
          <tr className={`bg-ground text-muted ${cls('sm')}`}>
            {columns.map((column) => (
              <ColumnHeading key={column.key} column={column} sort={sort} onSort={onSort} />
            ))}
          </tr>
        </thead>
        <tbody>
          {heightAbove > 0 && <tr style={{ height: heightAbove }} />}
          {renderedIndexes.map((i) => (
            <MemoizedRow
              // Use the index as key: after sorting, changing the text of rows is faster than creating them again.
              key={i}
              ref={measure}
              row={rows[i]!}
              index={i}
              id={keyOf(rows[i]!, i)}
              columns={columns}
              onOpen={onOpen}
              isSelected={isPicked?.(rows[i]!) ?? false}
            />
          ))}
          {heightBelow > 0 && <tr style={{ height: heightBelow }} />}
        </tbody>
        {columns.some(({ total }) => total !== undefined) && (
          <tfoot className="sticky bottom-0 z-1">
            <tr className="*:border-t *:border-edge bg-ground text-[0.6875rem] font-bold">
              {columns.map((column) => (
                <td key={column.key} className={`py-3 ${cellClass} ${alignClass(column)}`}>
                  <bdi className={column.isNumeric ? 'number' : ''}>{column.total}</bdi>
                </td>
              ))}
            </tr>
          </tfoot>
        )}
      </table>
    </section>
  )
}

function ColumnHeading<Row>({
  column,
  sort,
  onSort,
}: { column: TableColumn<Row> } & Pick<Props<Row>, 'sort' | 'onSort'>) {
  const name = useUiLanguage().pick(column.heading)
  const order = sort?.key === column.key ? (sort.desc ? 'descending' : 'ascending') : undefined
  const Arrow = sort?.desc ? ArrowDown : ArrowUp
  return (
    <th scope="col" aria-sort={order} className={`font-semibold ${cellClass} ${alignClass(column)}`}>
      <span className="inline-flex min-h-10 items-center">
        {column.sortable ? (
          <button
            type="button"
            onClick={() => onSort?.(column.key)}
            className={`flex min-h-10 items-center gap-1 hover:text-ink ${order ? 'text-ink' : ''}`}
          >
            {name}
            {order && <Arrow size={14} />}
          </button>
        ) : (
          name
        )}
      </span>
    </th>
  )
}

interface RowProps<Row> extends Pick<Props<Row>, 'columns' | 'onOpen'> {
  ref: Ref<HTMLTableRowElement>
  row: Row
  index: number
  id: string | number
  isSelected: boolean
}

function TableRow<Row>({ ref, row, index, id, columns, onOpen, isSelected }: RowProps<Row>) {
  const firstCellId = useId()
  return (
    <tr
      ref={ref}
      data-index={index}
      data-key={id}
      tabIndex={onOpen && 0}
      onClick={({ target }) => (target as Element).closest('a, button, input, label') || onOpen?.(row)}
      onKeyDown={({ key, target, currentTarget }) =>
        key === 'Enter' && target === currentTarget && onOpen?.(row)
      }
      className={`isolate *:border-t *:border-line -outline-offset-2 ${isSelected ? 'bg-emerald-tint' : 'bg-surface hover:bg-ground'} ${onOpen ? 'cursor-pointer' : ''}`}
    >
      <LabelledByContext value={firstCellId}>
        {columns.map((column, i) => (
          <td
            key={column.key}
            id={i ? undefined : firstCellId}
            className={`h-12 py-1.5 first:font-semibold ${cellClass} ${alignClass(column)}`}
          >
            {/* Long names wrap, or the fixed first column would fill a phone's whole width. */}
            <div
              className={
                column.isNumeric
                  ? ''
                  : `w-max max-w-36 whitespace-normal wide:w-auto wide:max-w-xs ${i ? '' : 'wide:min-w-32'}`
              }
            >
              <bdi className={column.isNumeric ? 'number' : ''}>{column.cell(row, index)}</bdi>
            </div>
          </td>
        ))}
      </LabelledByContext>
    </tr>
  )
}

/** Memoized, so that scrolling renders only new rows. */
const MemoizedRow = memo(TableRow) as typeof TableRow

const maxOverscan = 16

/** Returns the rows to render: only those near the visible part of the table. */
function useRowsToRender(count: number) {
  const scrollContainer = useRef<HTMLElement>(null)
  const overscan = useOverscan(maxOverscan)
  const virtualizer = useVirtualizer<HTMLElement, HTMLTableRowElement>({
    count,
    getScrollElement: () => scrollContainer.current,
    estimateSize: () => 56,
    overscan,
    ...virtualizerOptions,
    // Start with an estimated height, because a table with a height of 0 would never render any rows.
    initialRect: { width: 0, height: window.innerHeight * 0.7 },
  })
  // Begin with three rows and add two in each frame. Each row has a dozen cells, so a cheap phone can't render all visible rows
  // in one frame.
  const rowsToRender = virtualizer
    .getVirtualItems()
    .slice(0, overscan < maxOverscan ? 3 + 2 * overscan : undefined)
  // Keep each column as wide as its widest row so far, so that nothing moves while rows are added and removed.
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs whenever other rows are rendered
  useLayoutEffect(() => {
    if (scrollContainer.current!.scrollWidth <= scrollContainer.current!.clientWidth) return
    // Wait until the fonts are loaded. Otherwise the columns would keep the width of the wider fallback font.
    if (document.fonts?.status === 'loading') return
    const headings = Array.from(scrollContainer.current!.querySelectorAll('th'))
    const widths = headings.map((heading) => Math.floor(heading.getBoundingClientRect().width))
    for (const [i, heading] of headings.entries()) heading.style.minWidth = `${widths[i]}px`
  }, [count, rowsToRender[0]?.index, rowsToRender.length])
  return {
    scrollContainer,
    renderedIndexes: rowsToRender.map(({ index }) => index),
    heightAbove: rowsToRender[0]?.start ?? 0,
    heightBelow: virtualizer.getTotalSize() - (rowsToRender.at(-1)?.end ?? 0),
    measure: virtualizer.measureElement,
  }
}
