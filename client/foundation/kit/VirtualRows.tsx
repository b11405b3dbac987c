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
  /** To the first one, in a new shop. */
  way?: EmptyListAction | false | undefined
}

/** A `CardList` of any length, or what stands in its place. Only the rows near the screen are drawn. */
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
  /** A tile's least width and usual height, in pixels. */
  width: number
  height: number
  mostAcross: number
}

const gap = 8

/** By the tiles' width. Going back, the page must have its height at once, or its place can't be scrolled to. */
const lastAcross = new Map<number, number>()

/** Cards or tiles, as many side by side as have room. Only those near the screen are drawn. */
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
  /** The key of what the list begins with. */
  first: unknown
  /** Of a row's height: each is measured when it is drawn. */
  guess: number
  /** So many rows are kept ready, from the first in sight on. */
  ahead: number
  /** Classes for every row but the first. */
  between: string
}

function DrawnRows<Row>({ rows, keyOf, children, first, guess, ahead, between }: DrawnProps<Row>) {
  const list = useRef<HTMLDivElement>(null)
  const [top, setTop] = useState(0)
  const visit = useLocation().key
  // With another function all rows would be counted anew: thousands, while a thumb scrolls.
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

  // Whatever stands above the list may have grown.
  useLayoutEffect(() => setTop(list.current!.getBoundingClientRect().top + window.scrollY))
  useLayoutEffect(() => () => void heights.set(visit, drawn.takeSnapshot()), [drawn, visit])

  const items = drawn.getVirtualItems()
  const above = (items[0]?.start ?? top) - top
  const below = drawn.getTotalSize() + top - (items.at(-1)?.end ?? top)
  return (
    // The rows that are not drawn leave their room. The browser must not correct the scrolling for it as well.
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

/**
 * The rows that are kept ready, and a third as many behind the screen. Both ends move together, for with
 * each change the browser lays out and paints the page anew.
 */
function nearSight({ startIndex, endIndex, overscan: ready, count }: Range): number[] {
  const first = Math.max(0, startIndex - Math.floor(ready / 3))
  const end = Math.min(count, Math.max(endIndex + 1, startIndex + ready))
  return Array.from({ length: end - first }, (_, i) => first + i)
}

/** Rounded, the room of a row that goes would move all others by a hair, and each would be painted again. */
const exactHeight = (row: HTMLElement, seen?: ResizeObserverEntry) =>
  seen?.borderBoxSize[0]?.blockSize || row.getBoundingClientRect().height || row.offsetHeight

/** What every long list tells its virtualizer. */
export const virtualizerOptions = {
  rangeExtractor: nearSight,
  measureElement: exactHeight,
  // The row that comes near is still out of sight: it is made between two frames, not inside the one that scrolls.
  useFlushSync: false,
}

interface KeptProps<Row> {
  row: Row
  draw: (row: Row) => ReactNode
}

const DrawnRow = <Row,>({ row, draw }: KeptProps<Row>) => draw(row)

/** While a list scrolls, only the row that comes near is drawn. */
const KeptRow = memo(DrawnRow) as typeof DrawnRow

/**
 * How many rows are kept ready. At first only those in sight, so that a tap is answered at once; then one more with
 * every frame, which is what a cheap phone can do without a hitch. With another `first` row the list is in another order,
 * and it begins again.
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

/** What was measured on each visit to a list, so that going back to it finds the same rows at the same place. */
const heights = new Map<string, VirtualItem[]>()
