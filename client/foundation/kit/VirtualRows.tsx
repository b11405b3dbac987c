import { type Range, useWindowVirtualizer, type VirtualItem } from '@tanstack/react-virtual'
import { type ReactNode, useCallback, useLayoutEffect, useRef, useState } from 'react'
import { useLocation } from 'react-router'
import type { More } from '../connection/longLists.ts'
import type { TextValue } from '../text/translator.ts'
import { CardList } from './ListRow.tsx'
import { EmptyNote, LoadState } from './LoadState.tsx'
import { MoreRows } from './MoreRows.tsx'

interface RowsProps<Row> {
  rows: Row[]
  /** Tells the rows apart, also when their order changes. */
  keyOf: (row: Row, index: number) => string | number
  children: (row: Row) => ReactNode
}

interface Props<Row> extends Omit<RowsProps<Row>, 'rows'> {
  /** Undefined until they have arrived. */
  rows: Row[] | undefined
  /** Why they have not, and how to ask again. */
  error?: unknown
  retry?: () => unknown
  /** Of a long list: what the server still has. */
  more?: More
  /** Said when there are none. */
  empty?: TextValue
}

/** A `CardList` of any length, or what stands in its place. Only the rows near the screen are drawn. */
export function VirtualRows<Row>({ rows, error, retry, more, empty, ...list }: Props<Row>) {
  if (!rows) return <LoadState error={error} retry={retry} />
  if (!rows.length) return empty && <EmptyNote text={empty} />
  return (
    <>
      <DrawnRows rows={rows} {...list} />
      {more && <MoreRows more={more} />}
    </>
  )
}

function DrawnRows<Row>({ rows, keyOf, children }: RowsProps<Row>) {
  const list = useRef<HTMLDivElement>(null)
  const [top, setTop] = useState(0)
  const visit = useLocation().key
  // With another function all rows would be counted anew: thousands, while a thumb scrolls.
  // biome-ignore lint/correctness/useExhaustiveDependencies: `keyOf` may be written anew, but always says the same
  const getItemKey = useCallback((i: number) => keyOf(rows[i]!, i), [rows])
  const drawn = useWindowVirtualizer<HTMLDivElement>({
    count: rows.length,
    getItemKey,
    // Only a first guess: each row is measured when it is drawn.
    estimateSize: () => 72,
    rangeExtractor: inBatches,
    scrollMargin: top,
    initialMeasurementsCache: heights.get(visit),
  })

  // Whatever stands above the list may have grown.
  useLayoutEffect(() => setTop(list.current!.getBoundingClientRect().top + window.scrollY))
  useLayoutEffect(() => () => void heights.set(visit, drawn.takeSnapshot()), [drawn, visit])

  const items = drawn.getVirtualItems()
  const above = (items[0]?.start ?? top) - top
  const below = drawn.getTotalSize() + top - (items.at(-1)?.end ?? top)
  return (
    <CardList>
      {/* The rows that are not drawn leave their room. The browser must not correct the scrolling for it as well. */}
      <div ref={list} style={{ paddingTop: above, paddingBottom: below, overflowAnchor: 'none' }}>
        {items.map(({ key, index }) => (
          <div
            key={key}
            ref={drawn.measureElement}
            data-index={index}
            className={index ? 'border-t border-line' : ''}
          >
            {children(rows[index]!)}
          </div>
        ))}
      </div>
    </CardList>
  )
}

const batch = 10

/**
 * The rows in sight, and about a screen of them on either side. They come and go ten at a time: with each change the
 * browser lays out and paints the page anew, which a cheap phone can't do for every row that scrolls by.
 */
function inBatches({ startIndex, endIndex, count }: Range): number[] {
  const first = Math.max(0, Math.floor(startIndex / batch) - 1) * batch
  const end = Math.min(count, (Math.floor(endIndex / batch) + 2) * batch)
  return Array.from({ length: end - first }, (_, i) => first + i)
}

/** What was measured on each visit to a list, so that going back to it finds the same rows at the same place. */
const heights = new Map<string, VirtualItem[]>()
