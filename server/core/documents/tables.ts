import { formatAmount } from '../../../contract/money-text.ts'
import type { PausableWork } from '../time-slices.ts'
import {
  type Cell,
  type CellKind,
  filterColumns,
  type Heading,
  isEmpty,
  isNumericKind,
  type Line,
  type Table,
} from './content.ts'
import { formatDay, formatNumber, formatTimestamp } from './format.ts'
import { Html, html, ltr } from './html.ts'
import type { Paper, Text } from './paper.ts'

/** Formats a value for printing. Amounts have no currency. */
export function cellText(
  { localize, settings }: Paper,
  kind: CellKind,
  cell: Cell,
  withDecimals = false,
): string {
  if (isEmpty(cell)) return ''
  switch (kind) {
    case 'money':
      return formatAmount(cell as number, withDecimals ? { decimals: 2 } : settings.currency)
    case 'count':
      return formatNumber(cell as number)
    case 'percent':
      return `${formatNumber(cell as number)}${withDecimals && Number.isInteger(cell) ? '.0' : ''}%`
    case 'day':
      return formatDay(cell as string)
    case 'moment':
      return formatTimestamp(cell as string)
    case 'text':
    case 'code':
    case 'tick':
    case 'blank':
      return localize(cell as Text)
  }
}

/** Users type English and Urdu notes. `bdi` lets each be read in its own direction. */
export const renderValue = (kind: CellKind, text: string) =>
  kind === 'text' ? text && html`<bdi>${text}</bdi>` : ltr(text)

/** A table with formatted texts, and the width that it needs, in `em`. */
export interface MeasuredTable extends Pick<Table, 'columns'> {
  lines: Line[]
  texts: string[][]
  /** The minimum width of each column that may wrap. `undefined`: never wrap it. */
  wrapWidths: (number | undefined)[]
  /** `idealWidth`: at this width, nine of ten lines don't wrap. `minWidth`: the minimum width. */
  idealWidth: number
  minWidth: number
}

// Estimates the width of a text, because the server has no browser to measure it. The result is a little too large, so that the
// text surely fits.
export const estimateWidth = (text: string) =>
  text.length * 0.52 +
  (text.match(/[A-Z\dmw]/g)?.length ?? 0) * 0.14 +
  (text.match(/[MW@%]/g)?.length ?? 0) * 0.3
const columnGap = 1.15
const shortTextWidth = 12
const longTextWidth = 20
const minWrappedWidth = 6
const handwritingWidths: Partial<Record<CellKind, number>> = { tick: 1.5, blank: 6 }

/** Formats all values of a table as texts, and calculates the widths of its columns from them. */
export function* measureTable(paper: Paper, table: Table): PausableWork<MeasuredTable> {
  // Leave out text columns without any text: they would take width from the others.
  const allLines: Line[] = []
  for (const line of table.lines) {
    allLines.push(line)
    yield
  }
  const areColumnsUsed = table.columns.map(
    ({ kind }, index) =>
      kind !== 'text' || !allLines.length || allLines.some(({ cells }) => !isEmpty(cells[index])),
  )
  const usedTable = filterColumns({ ...table, lines: allLines }, areColumnsUsed)
  const { columns } = usedTable
  const lines: Line[] = []
  for (const line of usedTable.lines) {
    lines.push(line)
    yield
  }
  // If one amount in a column has paisa, print decimals in the whole column, so that the digits are below each other.
  const columnsWithDecimals = columns.map(({ kind }, index) =>
    lines.some(({ cells }) => Number(cells[index]) % (kind === 'money' ? 100 : 1)),
  )
  const texts: string[][] = []
  const widths: number[][] = columns.map(() => [])
  for (const { cells } of lines) {
    const line = columns.map(({ kind }, index) =>
      cellText(paper, kind, cells[index], columnsWithDecimals[index]),
    )
    for (const [index, text] of line.entries())
      widths[index]!.push(Math.max(...text.split('\n').map(estimateWidth)))
    texts.push(line)
    yield
  }
  const columnSizes = columns.map((heading, index) => measureColumn(paper, heading, widths[index]!))
  return {
    columns,
    lines,
    texts,
    wrapWidths: columnSizes.map(({ wrapWidth }) => wrapWidth),
    idealWidth: columnSizes.reduce((sum, { idealWidth }) => sum + idealWidth + columnGap, 0),
    minWidth: columnSizes.reduce(
      (sum, { idealWidth, wrapWidth }) => sum + (wrapWidth ?? idealWidth) + columnGap,
      0,
    ),
  }
}

/** `idealWidth`: the width at which nine of ten lines don't wrap. `wrapWidth`: the minimum width, if the column may wrap. */
function measureColumn(paper: Paper, { kind, name }: Heading, textWidths: number[]) {
  const sortedWidths = textWidths.sort((a, b) => a - b)
  const headingWidth = Math.max(
    ...paper.localize(name).split(' ').map(estimateWidth),
    handwritingWidths[kind] ?? 0,
  )
  const maxWidth = Math.max(sortedWidths.at(-1) ?? 0, headingWidth)
  if (kind !== 'text' || maxWidth <= shortTextWidth) return { idealWidth: maxWidth, wrapWidth: undefined }
  const idealWidth = Math.max(
    Math.min(sortedWidths[Math.floor(sortedWidths.length * 0.9)] ?? 0, longTextWidth),
    headingWidth,
    minWrappedWidth,
  )
  return { idealWidth, wrapWidth: Math.min(idealWidth, shortTextWidth) }
}

/** In pixels: the font size of tables, and the width of each paper between its margins. */
export const tableFontSize = 10.5
export const pageWidths = { thermal: 272, a4: 718, landscape: 1047 }

/** A long page is built in pieces of about this many characters. */
const maxPieceLength = 100_000

/** Tables with fewer lines than this stay on one page. */
const maxShortTableLines = 13

const emptyTableNote = { en: 'Nothing to show.', ur: 'کوئی اندراج نہیں۔' }

/** Writes a table as HTML. The letters get smaller only if the table would be wider than the paper. */
export function* renderTable(
  paper: Paper,
  table: MeasuredTable,
  width: number,
  fontSize = tableFontSize,
): PausableWork<Html> {
  const { columns, lines, texts, wrapWidths, minWidth } = table
  if (!lines.length) return html`<p class="note">${paper.localize(emptyTableNote)}</p>`
  const cellClasses = columns.map(({ kind }, index) =>
    isNumericKind(kind) ? 'end' : wrapWidths[index] ? 'long' : '',
  )
  const headingCells = columns.map(({ kind, name }, index) => {
    const unit = kind === 'money' && html` <small>${ltr(paper.settings.currency.symbol)}</small>`
    const minColumnWidth = wrapWidths[index] ?? handwritingWidths[kind] ?? 0
    return html`<th class="${cellClasses[index]}" style="min-width:${(minColumnWidth && minColumnWidth + columnGap).toFixed(1)}em">${paper.localize(name)}${unit}</th>`
  })
  const renderLine = ({ style, label }: Line, lineIndex: number) => {
    const cells = columns.map(({ kind }, index) => {
      const content =
        kind === 'tick' && !label ? html`<i class="tick"></i>` : renderValue(kind, texts[lineIndex]![index]!)
      return cellClasses[index]
        ? html`<td class="${cellClasses[index]}">${content}</td>`
        : html`<td>${content}</td>`
    })
    const firstFilledIndex = texts[lineIndex]!.findIndex(Boolean)
    const labelSpan = label ? (firstFilledIndex < 0 ? columns.length : firstFilledIndex) : 0
    const labelCell =
      label && labelSpan > 0 && html`<td class="long" colspan="${labelSpan}">${paper.localize(label)}</td>`
    return html`<tr${style && html` class="${style}"`}>${labelCell}${cells.slice(labelSpan)}</tr>\n`
  }
  const finishedPieces: string[] = []
  let lineTexts: string[] = []
  let length = 0
  for (const [lineIndex, line] of lines.entries()) {
    const text = renderLine(line, lineIndex).pieces.join('')
    lineTexts.push(text)
    length += text.length
    // Free the memory of texts that were already written.
    texts[lineIndex] = []
    yield
    if (length < maxPieceLength && lineIndex < lines.length - 1) continue
    // Join all texts in one call. With `+=`, thousands of small strings would stay in memory.
    finishedPieces.push(lineTexts.join(''))
    lineTexts = []
    length = 0
  }
  return html`<table${lines.length <= maxShortTableLines && html` class="short"`} style="font-size:${Math.min(fontSize, width / minWidth).toFixed(2)}px">
<thead><tr>${headingCells}</tr></thead>
<tbody>
${new Html(...finishedPieces)}</tbody>
</table>`
}
