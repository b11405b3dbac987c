import { type Range, useWindowVirtualizer, type VirtualItem } from '@tanstack/react-virtual'
import {
  memo,
  type ReactNode,
  useCallback,
  useEffect,
  useLayoutEffect,
  useMemo,
  useRef,
  useState,
} from 'react'
import { useLocation } from 'react-router'
import type { More } from '../connection/paginatedLists.ts'
import type { TextValue } from '../text/translator.ts'
import { CardList } from './ListRow.tsx'
import { type EmptyListAction, EmptyNote, LoadState } from './LoadState.tsx'
import { MoreRows } from './MoreRows.tsx'

interface RowsProps<Row> {
  rows: Row[]
  /** Identifies a row, even if the order changes. */
  keyOf: (row: Row, index: number) => string | number
  children: (row: Row) => ReactNode
}

interface Props<Row> extends Omit<RowsProps<Row>, 'rows'> {
  /** `undefined`: the rows are still loading. */
  rows: Row[] | undefined
  /** Why loading has failed, and a function that tries again. */
  error?: unknown
  retry?: () => unknown
  /** An empty list shows a button to this page, on which the first entry can be created. */
  more?: More
  empty?: TextValue
  /** The page that creates the first entry in a new shop. */
  way?: EmptyListAction | false | undefined
}

/**
 * A `CardList` of any length, with its loading, error and empty states. Only rows near the visible part of the page are rendered.
 */
export function VirtualRows<Row>({ rows, error, retry, more, empty, way, ...list }: Props<Row>) {
  if (!rows) return <LoadState error={error} retry={retry} />
  if (!rows.length) return empty && <EmptyNote text={empty} way={way} />
  return (
    <>
      <CardList>
        <DrawnRows
          rows={rows}
          {...list}
          first={list.keyOf(rows[0]!, 0)}
          guess={72}
          ahead={24}
          between="border-t border-line"
        />
      </CardList>
      {more && <MoreRows more={more} />}
    </>
  )
}

interface TilesProps<Row> extends RowsProps<Row> {
  /** The minimum width and usual height of a tile, in pixels. */
  width: number
  height: number
  mostAcross: number
}

const gap = 8

/**
 * The last number of columns for each tile width. With it, a page has its full height immediately after "back", and can scroll to
 * its old position.
 */
const lastAcross = new Map<number, number>()

/** A grid of cards with as many columns as fit. Only those near the visible part of the page are rendered. */
export function VirtualTiles<Row>({ rows, keyOf, children, width, height, mostAcross }: TilesProps<Row>) {
  const box = useRef<HTMLDivElement>(null)
  const [across, setAcross] = useState(lastAcross.get(width) ?? 0)
  useEffect(() => void lastAcross.set(width, across), [width, across])
  useLayoutEffect(() => {
    const measure = () =>
      setAcross(
        Math.max(1, Math.min(mostAcross, Math.floor((box.current!.clientWidth + gap) / (width + gap)))),
      )
    measure()
    const done = new AbortController()
    window.addEventListener('resize', measure, { signal: done.signal })
    return () => done.abort()
  }, [width, mostAcross])
  const lines = useMemo(
    () =>
      Array.from({ length: across && Math.ceil(rows.length / across) }, (_, i) =>
        rows.slice(i * across, (i + 1) * across),
      ),
    [rows, across],
  )
  return (
    <div ref={box}>
      {across > 0 && (
        <DrawnRows
          key={across}
          rows={lines}
          keyOf={(_, i) => `${width} ${across} ${i}`}
          first={rows[0] && keyOf(rows[0], 0)}
          guess={height + gap}
          ahead={7}
          between="pt-2"
        >
          {(line) => (
            <div className="grid" style={{ gap, gridTemplateColumns: `repeat(${across}, minmax(0, 1fr))` }}>
              {line.map((row, i) => (
                <div key={keyOf(row, i)} data-key={keyOf(row, i)} className="max-wide:**:scroll-mt-16">
                  {children(row)}
                </div>
              ))}
            </div>
          )}
        </DrawnRows>
      )}
    </div>
  )
}

interface DrawnProps<Row> extends RowsProps<Row> {
  /** The key of the first row. */
  first: unknown
  /** The estimated height of a row. Each row is measured once it is rendered. */
  guess: number
  /** The number of rows to render, from the first visible one. */
  ahead: number
  /** Classes for every row except the first. */
  between: string
}

function DrawnRows<Row>({ rows, keyOf, children, first, guess, ahead, between }: DrawnProps<Row>) {
  const list = useRef<HTMLDivElement>(null)
  const [top, setTop] = useState(0)
  const visit = useLocation().key
  // A new function would make the virtualizer measure all rows again while the user scrolls.
  // biome-ignore lint/correctness/useExhaustiveDependencies: `keyOf` may be written anew, but always says the same
  const getItemKey = useCallback((i: number) => keyOf(rows[i]!, i), [rows])
  const drawn = useWindowVirtualizer<HTMLDivElement>({
    count: rows.length,
    getItemKey,
    estimateSize: () => guess,
    overscan: useOverscan(ahead, first),
    ...virtualizerOptions,
    scrollMargin: top,
    initialMeasurementsCache: heights.get(visit),
  })

  // Measure the position of the list after each render, because the content above it may have changed its height.
  useLayoutEffect(() => setTop(list.current!.getBoundingClientRect().top + window.scrollY))
  useLayoutEffect(() => () => void heights.set(visit, drawn.takeSnapshot()), [drawn, visit])

  const items = drawn.getVirtualItems()
  const above = (items[0]?.start ?? top) - top
  const below = drawn.getTotalSize() + top - (items.at(-1)?.end ?? top)
  return (
    // The padding replaces rows that aren't rendered. `overflowAnchor` stops the browser from correcting the scroll position,
    // because the virtualizer does this already.
    <div ref={list} style={{ paddingTop: above, paddingBottom: below, overflowAnchor: 'none' }}>
      {items.map(({ key, index }) => (
        <div
          key={key}
          ref={drawn.measureElement}
          data-index={index}
          data-key={key}
          className={`isolate contain-layout ${index ? between : ''}`}
        >
          <KeptRow row={rows[index]!} draw={children} />
        </div>
      ))}
    </div>
  )
}

/** Returns the indexes of the rows to render: `overscan` rows from the first visible one, and a third as many before it. */
function nearSight({ startIndex, endIndex, overscan: ready, count }: Range): number[] {
  const first = Math.max(0, startIndex - Math.floor(ready / 3))
  const end = Math.min(count, Math.max(endIndex + 1, startIndex + ready))
  return Array.from({ length: end - first }, (_, i) => first + i)
}

/** Returns the exact height of a row. With rounded heights, all following rows would shift slightly when a row is removed. */
const exactHeight = (row: HTMLElement, seen?: ResizeObserverEntry) =>
  seen?.borderBoxSize[0]?.blockSize || row.getBoundingClientRect().height || row.offsetHeight

/** The options that all long lists share. */
export const virtualizerOptions = {
  rangeExtractor: nearSight,
  measureElement: exactHeight,
  // Don't interrupt scrolling to render new rows: they are rendered before they become visible, so they can wait a moment.
  useFlushSync: false,
}

interface KeptProps<Row> {
  row: Row
  draw: (row: Row) => ReactNode
}

const DrawnRow = <Row,>({ row, draw }: KeptProps<Row>) => draw(row)

/** Memoized, so that scrolling renders only new rows. */
const KeptRow = memo(DrawnRow) as typeof DrawnRow

/**
 * Returns how many rows to render outside the visible part: none at first, so that a tap is answered quickly, and one more in
 * each frame.
 */
export function useOverscan(most: number, first?: unknown) {
  const [ready, setReady] = useState({ first, ahead: 0 })
  const ahead = ready.first === first ? ready.ahead : 0
  useEffect(() => {
    if (ahead >= most) return
    const frame = requestAnimationFrame(() => setReady({ first, ahead: ahead + 1 }))
    return () => cancelAnimationFrame(frame)
  }, [ahead, most, first])
  return ahead
}

/** The measured row heights of each visit to a list, to restore the scroll position when the user goes back. */
const heights = new Map<string, VirtualItem[]>()
