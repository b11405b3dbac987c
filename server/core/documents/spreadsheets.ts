import { shopDay, shopTimeOfDay } from '../../../contract/days.ts'
import { toRupees } from '../../../contract/money.ts'
import { inTimeSlices } from '../time-slices.ts'
import {
  type Block,
  type Cell,
  type CellKind,
  headingText,
  isEmpty,
  isNumericKind,
  type Line,
  type Section,
} from './content.ts'
import type { Paper, Text } from './paper.ts'
import {
  type CellStyle,
  type SheetCell,
  toWorkbookDate,
  type WorkbookSheet,
  writeWorkbook as writeSheets,
} from './workbook.ts'

/** A row of a workbook or CSV file. Numbers stay numbers, money is in rupees, and days and timestamps are in ISO format. */
interface Row {
  style?: Line['style'] | 'title' | 'head' | 'sentence'
  values: (string | number | null)[]
  kinds?: CellKind[]
}

function toValue({ localize }: Paper, kind: CellKind, cell: Cell): string | number | null {
  if (isEmpty(cell)) return null
  if (kind === 'money') return toRupees(cell as number)
  if (kind === 'moment')
    return `${shopDay(new Date(cell as string))} ${shopTimeOfDay(new Date(cell as string))}`
  return typeof cell === 'number' ? cell : localize(cell as Text)
}

const emptyRow: Row = { values: [] }
const sentenceRow = (text: string): Row => ({ style: 'sentence', values: [text] })

/** Generates the rows one by one, so that the server can handle other requests in between. */
function* toRows(paper: Paper, part: Block | Section): Generator<Row> {
  if (part.title) yield { style: 'title', values: [paper.localize(part.title)] }
  if (part.is === 'section') return yield* stackParts(paper, part.blocks)
  if (part.is === 'notes') return yield* part.notes.map((note) => sentenceRow(paper.localize(note)))
  if (part.is === 'figures')
    return yield* part.figures.map((heading) => ({
      values: [headingText(paper, heading), toValue(paper, heading.kind, heading.value)],
      kinds: ['text' as const, heading.kind],
    }))
  const kinds = part.columns.map(({ kind }) => kind)
  yield { style: 'head', values: part.columns.map((heading) => headingText(paper, heading)), kinds }
  for (const { style, label, cells } of part.lines) {
    const values = cells.map((cell, index) => toValue(paper, kinds[index]!, cell))
    if (!label || values[0] !== null) yield { style, values, kinds }
    else
      yield { style, values: [paper.localize(label), ...values.slice(1)], kinds: ['text', ...kinds.slice(1)] }
  }
}

/** Puts several parts below each other, with an empty row between them. */
function* stackParts(paper: Paper, parts: (Block | Section)[]): Generator<Row> {
  for (const [index, part] of parts.entries()) {
    if (index) yield emptyRow
    yield* toRows(paper, part)
  }
}

const isTableOrSection = ({ is }: Block | Section) => is === 'table' || is === 'section'

/**
 * Creates a CSV file. It begins with the list's column names, so that other programs can read it. Everything else is below the
 * list.
 */
export async function renderCsv(paper: Paper, parts: (Block | Section)[]): Promise<string> {
  const [firstTableOrSection, secondTableOrSection] = parts.filter(isTableOrSection)
  const isList = firstTableOrSection?.is === 'table' && !secondTableOrSection
  const rows = stackParts(
    paper,
    isList ? [firstTableOrSection, ...parts.filter((part) => part !== firstTableOrSection)] : parts,
  )
  const formatCell = (value: Row['values'][number]) => {
    if (typeof value === 'number') return String(value)
    // Put an apostrophe before a text that begins like a formula: a spreadsheet would execute it.
    const text = (value ?? '').replace(/^(?=[=+\-@\t\r])/, "'")
    return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
  }
  // Begin with a byte order mark, so that spreadsheets display the Urdu correctly.
  let text = '\uFEFF'
  let isFirstRow = true
  for await (const { values } of inTimeSlices(rows)) {
    // Skip the list's title, which isn't a column name.
    if (!(isFirstRow && isList && firstTableOrSection.title))
      text += `${values.map(formatCell).join(',')}\r\n`
    isFirstRow = false
  }
  return text
}

interface Workbook {
  title: string
  /** The first lines of every sheet. */
  headLines: string[]
  parts: (Block | Section)[]
  result: string | undefined
}

const summary = { en: 'Summary', ur: 'خلاصہ' }

/**
 * Creates a workbook. If the report has several tables or sections, each gets its own sheet. Everything else is on the first sheet.
 * `result`: the sentence that sums up the report.
 */
export async function renderWorkbook(
  paper: Paper,
  { title, headLines, parts, result }: Workbook,
): Promise<Buffer> {
  const partsWithSheet = parts.filter(isTableOrSection)
  const otherParts = parts.filter((part) => !isTableOrSection(part))
  const sheetContents =
    partsWithSheet.length > 1
      ? [
          ...(otherParts.length ? [{ name: paper.localize(summary), parts: otherParts }] : []),
          ...partsWithSheet.map((part) => ({
            name: part.title ? paper.localize(part.title) : title,
            parts: [part],
          })),
        ]
      : [{ name: title, parts }]
  const usedNames = new Set<string>()
  const sheets: WorkbookSheet[] = []
  for (const [index, { name, parts }] of sheetContents.entries()) {
    const rows = function* () {
      for (const [lineIndex, line] of headLines.entries())
        yield lineIndex ? sentenceRow(line) : { style: 'title' as const, values: [line] }
      yield emptyRow
      yield* stackParts(paper, parts)
      if (result && index === 0) yield* [emptyRow, { style: 'title' as const, values: [result] }]
    }
    const { widths, headRowNumbers } = await measureColumns(rows())
    sheets.push({
      name: createSheetName(name, usedNames),
      rows: toCells(rows(), paper.settings.currency.decimals),
      widths,
      // Keep the column names visible when scrolling, unless the rows above them would fill the window.
      frozenRows: headRowNumbers.length === 1 && headRowNumbers[0]! <= 10 ? headRowNumbers[0] : undefined,
    })
  }
  return writeSheets(sheets, paper.lang === 'ur')
}

/** In characters. */
const minColumnWidth = 8
const maxColumnWidth = 48

/**
 * Finds the rows with column names, and the width of each column. Titles and sentences can be wider, because the cells beside
 * them are empty.
 */
async function measureColumns(rows: Iterable<Row>) {
  const widths: number[] = []
  const headRowNumbers: number[] = []
  let rowNumber = 0
  for await (const { style, values, kinds } of inTimeSlices(rows)) {
    rowNumber++
    if (style === 'head') headRowNumbers.push(rowNumber)
    if (!kinds) continue
    for (const [index, value] of values.entries()) {
      const characters = typeof value === 'number' ? value.toFixed(2).length * 1.25 : (value?.length ?? 0)
      widths[index] = Math.max(widths[index] ?? minColumnWidth, Math.min(characters + 3, maxColumnWidth))
    }
  }
  return { widths, headRowNumbers }
}

/** Makes a valid sheet name: Excel refuses a workbook with long or duplicate names, or with certain characters. */
function createSheetName(title: string, usedNames: Set<string>) {
  const validTitle = title.replace(/[[\]/\\:*?'\s]+/g, ' ').trim()
  let name = validTitle.slice(0, 31)
  for (let copyNumber = 2; !name || usedNames.has(name.toLowerCase()); copyNumber++)
    name = `${validTitle.slice(0, 27)} ${copyNumber}`
  usedNames.add(name.toLowerCase())
  return name
}

const bold = { bold: true }
const rowStyles: Record<NonNullable<Row['style']>, CellStyle> = {
  title: { bold: true, size: 13 },
  head: { bold: true, fill: 'EEEEEE', line: 'bottom' },
  group: bold,
  strong: bold,
  subtotal: bold,
  total: { bold: true, line: 'top' },
  gone: { struck: true },
  above: {},
  sentence: {},
}

/** Converts rows to the cells of a workbook, with their formats. */
function* toCells(rows: Iterable<Row>, decimals: number): Generator<SheetCell[]> {
  // Cells with equal formats share one object: a workbook has only a few dozen formats.
  const sharedStyles = new Map<string, CellStyle>()
  const combineStyles = (style: Row['style'], cellStyle: CellStyle) => {
    const key = JSON.stringify([style, cellStyle])
    if (!sharedStyles.has(key)) sharedStyles.set(key, { ...(style && rowStyles[style]), ...cellStyle })
    return sharedStyles.get(key)
  }
  for (const { style, values, kinds } of rows)
    yield values.map((value, index): SheetCell => {
      const kind = kinds?.[index]
      if (value === null) return style === 'total' ? { value, style: combineStyles(style, {}) } : null
      if (style === 'head')
        return {
          value,
          style: combineStyles(style, { align: kind && isNumericKind(kind) ? 'right' : undefined }),
        }
      if (kind === 'percent')
        return { value: (value as number) / 100, style: combineStyles(style, { format: '0.0%' }) }
      if (typeof value === 'number') {
        const hasDecimals = !Number.isInteger(value) || (kind === 'money' && decimals === 2)
        return { value, style: combineStyles(style, { format: hasDecimals ? '#,##0.00' : '#,##0' }) }
      }
      if (kind === 'day' || kind === 'moment') {
        const format = kind === 'day' ? 'dd-mm-yyyy' : 'dd-mm-yyyy hh:mm'
        return { value: toWorkbookDate(value), style: combineStyles(style, { format, align: 'left' }) }
      }
      return { value, style: combineStyles(style, value.includes('\n') ? { wrap: true } : {}) }
    })
}
