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
import type { NextPage } from '../connection/paginatedLists.ts'
import type { TextValue } from '../text/translator.ts'
import { CardList } from './ListRow.tsx'
import { LoadMoreOnScroll } from './LoadMoreOnScroll.tsx'
import { EmptyNote, LoadState } from './LoadState.tsx'

interface RowsProps<Row> {
  rows: Row[]
  /** Identifies a row, even if the order changes. Two lists on one page have different keys. */
  keyOf: (row: Row, index: number) => string | number
  children: (row: Row) => ReactNode
}

interface Props<Row> extends Omit<RowsProps<Row>, 'rows'> {
  /** `undefined`: the rows are still loading. */
  rows: Row[] | undefined
  /** Why loading has failed, and a function that tries again. */
  error?: unknown
  retry?: () => unknown
  /** Loads the next page of a paginated list. `undefined`: all rows are loaded. */
  nextPage?: NextPage
  /** The text for an empty list. */
  empty?: TextValue
}

/**
 * A `CardList` of any length, with its loading, error and empty states. Only rows near the visible part of the page are rendered.
 */
export function VirtualRows<Row>({ rows, error, retry, nextPage, empty, ...listProps }: Props<Row>) {
  if (!rows) return <LoadState error={error} retry={retry} />
  if (!rows.length) return empty && <EmptyNote text={empty} />
  return (
    <>
      <CardList>
        <VirtualList
          rows={rows}
          {...listProps}
          firstKey={listProps.keyOf(rows[0]!, 0)}
          estimatedHeight={72}
          maxOverscan={24}
          separatorClass="border-t border-line"
        />
      </CardList>
      {nextPage && <LoadMoreOnScroll nextPage={nextPage} />}
    </>
  )
}

interface TilesProps<Row> extends RowsProps<Row> {
  /** The minimum width and usual height of a tile, in pixels. */
  width: number
  height: number
  maxColumns: number
}

const tileGap = 8

/**
 * The last number of columns for each tile width. With it, a page has its full height immediately after "back", and can scroll to
 * its old position.
 */
const lastColumnCounts = new Map<number, number>()

/** A grid of cards with as many columns as fit. Only those near the visible part of the page are rendered. */
export function VirtualTiles<Row>({ rows, keyOf, children, width, height, maxColumns }: TilesProps<Row>) {
  const container = useRef<HTMLDivElement>(null)
  const [columnCount, setColumnCount] = useState(lastColumnCounts.get(width) ?? 0)
  useEffect(() => void lastColumnCounts.set(width, columnCount), [width, columnCount])
  useLayoutEffect(() => {
    const measure = () =>
      setColumnCount(
        Math.max(
          1,
          Math.min(maxColumns, Math.floor((container.current!.clientWidth + tileGap) / (width + tileGap))),
        ),
      )
    measure()
    const controller = new AbortController()
    window.addEventListener('resize', measure, { signal: controller.signal })
    return () => controller.abort()
  }, [width, maxColumns])
  const tileRows = useMemo(
    () =>
      Array.from({ length: columnCount && Math.ceil(rows.length / columnCount) }, (_, i) =>
        rows.slice(i * columnCount, (i + 1) * columnCount),
      ),
    [rows, columnCount],
  )
  return (
    <div ref={container}>
      {columnCount > 0 && (
        <VirtualList
          key={columnCount}
          rows={tileRows}
          keyOf={(_, i) => `${width} ${columnCount} ${i}`}
          firstKey={rows[0] && keyOf(rows[0], 0)}
          estimatedHeight={height + tileGap}
          maxOverscan={7}
          separatorClass="pt-2"
        >
          {(tileRow) => (
            <div
              className="grid"
              style={{ gap: tileGap, gridTemplateColumns: `repeat(${columnCount}, minmax(0, 1fr))` }}
            >
              {tileRow.map((row, i) => (
                <div key={keyOf(row, i)} data-key={keyOf(row, i)} className="max-wide:**:scroll-mt-16">
                  {children(row)}
                </div>
              ))}
            </div>
          )}
        </VirtualList>
      )}
    </div>
  )
}

interface VirtualListProps<Row> extends RowsProps<Row> {
  /** The key of the first row. */
  firstKey: unknown
  /** The estimated height of a row. Each row is measured once it is rendered. */
  estimatedHeight: number
  /** The number of rows to render, from the first visible one. */
  maxOverscan: number
  /** Classes for every row except the first. */
  separatorClass: string
}

function VirtualList<Row>({
  rows,
  keyOf,
  children,
  firstKey,
  estimatedHeight,
  maxOverscan,
  separatorClass,
}: VirtualListProps<Row>) {
  const list = useRef<HTMLDivElement>(null)
  const [listTop, setListTop] = useState(0)
  // The first row's key tells several lists of one page apart.
  const visitKey = `${useLocation().key} ${firstKey}`
  // A new function would make the virtualizer measure all rows again while the user scrolls.
  // biome-ignore lint/correctness/useExhaustiveDependencies: `keyOf` can be a new function, but returns the same keys
  const getItemKey = useCallback((i: number) => keyOf(rows[i]!, i), [rows])
  const virtualizer = useWindowVirtualizer<HTMLDivElement>({
    count: rows.length,
    getItemKey,
    estimateSize: () => estimatedHeight,
    overscan: useOverscan(maxOverscan, firstKey),
    ...virtualizerOptions,
    scrollMargin: listTop,
    initialMeasurementsCache: heightsByVisit.get(visitKey),
  })

  // Measure the position of the list after each render, because the content above it may have changed its height.
  useLayoutEffect(() => setListTop(list.current!.getBoundingClientRect().top + window.scrollY))
  useLayoutEffect(
    () => () => void heightsByVisit.set(visitKey, virtualizer.takeSnapshot()),
    [virtualizer, visitKey],
  )

  const items = virtualizer.getVirtualItems()
  const heightAbove = (items[0]?.start ?? listTop) - listTop
  const heightBelow = virtualizer.getTotalSize() + listTop - (items.at(-1)?.end ?? listTop)
  return (
    // The padding replaces rows that aren't rendered. `overflowAnchor` stops the browser from correcting the scroll position,
    // because the virtualizer does this already.
    <div ref={list} style={{ paddingTop: heightAbove, paddingBottom: heightBelow, overflowAnchor: 'none' }}>
      {items.map(({ key, index }) => (
        <div
          key={key}
          ref={virtualizer.measureElement}
          data-index={index}
          data-key={key}
          className={`isolate contain-layout ${index ? separatorClass : ''}`}
        >
          <MemoizedRow row={rows[index]!} renderRow={children} />
        </div>
      ))}
    </div>
  )
}

/** Returns the indexes of the rows to render: `overscan` rows from the first visible one, and a third as many before it. */
function selectRowsToRender({ startIndex, endIndex, overscan, count }: Range): number[] {
  const firstIndex = Math.max(0, startIndex - Math.floor(overscan / 3))
  const end = Math.min(count, Math.max(endIndex + 1, startIndex + overscan))
  return Array.from({ length: end - firstIndex }, (_, i) => firstIndex + i)
}

/** Returns the exact height of a row. With rounded heights, all following rows would shift slightly when a row is removed. */
const measureHeight = (row: HTMLElement, resizeEntry?: ResizeObserverEntry) =>
  resizeEntry?.borderBoxSize[0]?.blockSize || row.getBoundingClientRect().height || row.offsetHeight

/** The options that all long lists share. */
export const virtualizerOptions = {
  rangeExtractor: selectRowsToRender,
  measureElement: measureHeight,
  // Don't interrupt scrolling to render new rows: they are rendered before they become visible, so they can wait a moment.
  useFlushSync: false,
}

interface RenderedRowProps<Row> {
  row: Row
  renderRow: (row: Row) => ReactNode
}

const RenderedRow = <Row,>({ row, renderRow }: RenderedRowProps<Row>) => renderRow(row)

/** Memoized, so that scrolling renders only new rows. */
const MemoizedRow = memo(RenderedRow) as typeof RenderedRow

/**
 * Returns how many rows to render outside the visible part: none at first, so that a tap is answered quickly, and one more in each
 * frame. A new `firstKey` means another list, which begins with none again.
 */
export function useOverscan(maxOverscan: number, firstKey?: unknown) {
  const [state, setState] = useState({ firstKey, overscan: 0 })
  const overscan = state.firstKey === firstKey ? state.overscan : 0
  useEffect(() => {
    if (overscan >= maxOverscan) return
    const frame = requestAnimationFrame(() => setState({ firstKey, overscan: overscan + 1 }))
    return () => cancelAnimationFrame(frame)
  }, [overscan, maxOverscan, firstKey])
  return overscan
}

/** The measured row heights of each visit to a list, to restore the scroll position when the user goes back. */
const heightsByVisit = new Map<string, VirtualItem[]>()
