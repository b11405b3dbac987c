import { formatAmount } from '../../../contract/money-text.ts'
import type { PausableWork } from '../time-slices.ts'
import { type Cell, filterColumns, isEmpty, isNumber, type Kind, type Line, type Table } from './content.ts'
import { formatDay, formatNumber, formatTimestamp } from './format.ts'
import { Html, html, ltr } from './html.ts'
import type { Paper, Text } from './paper.ts'

/** Formats a value for printing. Amounts have no currency. */
export function cellText({ say, settings }: Paper, kind: Kind, cell: Cell, withDecimals = false): string {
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
    case 'call':
    case 'tick':
    case 'blank':
      return say(cell as Text)
  }
}

/** Users type English and Urdu notes. `bdi` lets each be read in its own direction. */
export const renderValue = (kind: Kind, text: string) =>
  kind === 'text' ? text && html`<bdi>${text}</bdi>` : ltr(text)

/** A table with formatted texts, and the width that it needs, in `em`. */
export interface MeasuredTable extends Pick<Table, 'columns'> {
  lines: Line[]
  texts: string[][]
  /** The minimum width of each column that may wrap. `undefined`: never wrap it. */
  wraps: (number | undefined)[]
  /** `wanted`: at this width, nine of ten lines don't wrap. `least`: the minimum width. */
  wanted: number
  least: number
}

// Estimates the width of a text, because the server has no browser to measure it. The result is a little too large, so that the
// text surely fits.
export const estimateWidth = (text: string) =>
  text.length * 0.52 +
  (text.match(/[A-Z\dmw]/g)?.length ?? 0) * 0.14 +
  (text.match(/[MW@%]/g)?.length ?? 0) * 0.3
const gap = 1.15
const shortText = 12
const longText = 20
const byHand: Partial<Record<Kind, number>> = { tick: 1.5, blank: 6 }

export function* measureTable(paper: Paper, table: Table): PausableWork<MeasuredTable> {
  // Leave out text columns without any text: they would take width from the others.
  const all: Line[] = []
  for (const line of table.lines) {
    all.push(line)
    yield
  }
  const isUsed = table.columns.map(
    ({ kind }, at) => kind !== 'text' || !all.length || all.some(({ cells }) => !isEmpty(cells[at])),
  )
  const used = filterColumns({ ...table, lines: all }, isUsed)
  const { columns } = used
  const lines: Line[] = []
  for (const line of used.lines) {
    lines.push(line)
    yield
  }
  // If one amount in a column has paisa, print decimals in the whole column, so that the digits are below each other.
  const hasDecimals = columns.map(({ kind }, at) =>
    lines.some(({ cells }) => Number(cells[at]) % (kind === 'money' ? 100 : 1)),
  )
  const texts: string[][] = []
  const widths: number[][] = columns.map(() => [])
  for (const { cells } of lines) {
    const line = columns.map(({ kind }, at) => cellText(paper, kind, cells[at], hasDecimals[at]))
    for (const [at, text] of line.entries())
      widths[at]!.push(Math.max(...text.split('\n').map(estimateWidth)))
    texts.push(line)
    yield
  }
  const sizes = columns.map(({ kind, name }, at) => {
    const sorted = widths[at]!.sort((a, b) => a - b)
    const head = Math.max(...paper.say(name).split(' ').map(estimateWidth), byHand[kind] ?? 0)
    const widest = Math.max(sorted.at(-1) ?? 0, head)
    if (kind !== 'text' || widest <= shortText) return { wanted: widest, wrap: undefined }
    const usual = Math.max(Math.min(sorted[Math.floor(sorted.length * 0.9)] ?? 0, longText), head, 6)
    return { wanted: usual, wrap: Math.min(usual, shortText) }
  })
  return {
    columns,
    lines,
    texts,
    wraps: sizes.map(({ wrap }) => wrap),
    wanted: sizes.reduce((sum, { wanted }) => sum + wanted + gap, 0),
    least: sizes.reduce((sum, { wanted, wrap }) => sum + (wrap ?? wanted) + gap, 0),
  }
}

/** In pixels: the font size of tables, and the width of each paper between its margins. */
export const tableFontSize = 10.5
export const pageWidths = { thermal: 272, a4: 718, landscape: 1047 }

/** A long page is built in pieces of about this many characters. */
const longPiece = 100_000

/** Tables with fewer lines than this stay on one page. */
const shortTable = 13

const nothing = { en: 'Nothing to show.', ur: 'کوئی اندراج نہیں۔' }

/** Writes a table as HTML. The letters get smaller only if the table would be wider than the paper. */
export function* renderTable(
  paper: Paper,
  table: MeasuredTable,
  width: number,
  letters = tableFontSize,
): PausableWork<Html> {
  const { columns, lines, texts, wraps, least } = table
  if (!lines.length) return html`<p class="note">${paper.say(nothing)}</p>`
  const looks = columns.map(({ kind }, at) => (isNumber(kind) ? 'end' : wraps[at] ? 'long' : ''))
  const head = columns.map(({ kind, name }, at) => {
    const unit = kind === 'money' && html` <small>${ltr(paper.settings.currency.symbol)}</small>`
    const least = wraps[at] ?? byHand[kind] ?? 0
    return html`<th class="${looks[at]}" style="min-width:${(least && least + gap).toFixed(1)}em">${paper.say(name)}${unit}</th>`
  })
  const writeLine = ({ look, label }: Line, row: number) => {
    const cells = columns.map(({ kind }, at) => {
      const content =
        kind === 'tick' && !label ? html`<i class="tick"></i>` : renderValue(kind, texts[row]![at]!)
      return looks[at] ? html`<td class="${looks[at]}">${content}</td>` : html`<td>${content}</td>`
    })
    const first = texts[row]!.findIndex(Boolean)
    const span = label ? (first < 0 ? columns.length : first) : 0
    const name = label && span > 0 && html`<td class="long" colspan="${span}">${paper.say(label)}</td>`
    return html`<tr${look && html` class="${look}"`}>${name}${cells.slice(span)}</tr>\n`
  }
  const rows: string[] = []
  let piece: string[] = []
  let length = 0
  for (const [row, line] of lines.entries()) {
    const text = writeLine(line, row).pieces.join('')
    piece.push(text)
    length += text.length
    // Free the memory of texts that were already written.
    texts[row] = []
    yield
    if (length < longPiece && row < lines.length - 1) continue
    // Join all texts in one call. With `+=`, thousands of small strings would stay in memory.
    rows.push(piece.join(''))
    piece = []
    length = 0
  }
  return html`<table${lines.length <= shortTable && html` class="short"`} style="font-size:${Math.min(letters, width / least).toFixed(2)}px">
<thead><tr>${head}</tr></thead>
<tbody>
${new Html(...rows)}</tbody>
</table>`
}
