import { shopClock, shopDay } from '../../../contract/days.ts'
import { toRupees } from '../../../contract/money.ts'
import { inTimeSlices } from '../time-slices.ts'
import {
  type Block,
  type Cell,
  headingText,
  isEmpty,
  isNumber,
  type Kind,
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
  look?: Line['look'] | 'title' | 'head' | 'sentence'
  values: (string | number | null)[]
  kinds?: Kind[]
}

function toValue({ say }: Paper, kind: Kind, cell: Cell): string | number | null {
  if (isEmpty(cell)) return null
  if (kind === 'money') return toRupees(cell as number)
  if (kind === 'moment') return `${shopDay(new Date(cell as string))} ${shopClock(new Date(cell as string))}`
  return typeof cell === 'number' ? cell : say(cell as Text)
}

const gap: Row = { values: [] }
const sentence = (text: string): Row => ({ look: 'sentence', values: [text] })

/** Generates the rows one by one, so that the server can handle other requests in between. */
function* toRows(paper: Paper, part: Block | Section): Generator<Row> {
  if (part.title) yield { look: 'title', values: [paper.say(part.title)] }
  if (part.is === 'section') return yield* stack(paper, part.blocks)
  if (part.is === 'notes') return yield* part.notes.map((note) => sentence(paper.say(note)))
  if (part.is === 'figures')
    return yield* part.figures.map((one) => ({
      values: [headingText(paper, one), toValue(paper, one.kind, one.value)],
      kinds: ['text' as const, one.kind],
    }))
  const kinds = part.columns.map(({ kind }) => kind)
  yield { look: 'head', values: part.columns.map((one) => headingText(paper, one)), kinds }
  for (const { look, label, cells } of part.lines) {
    const values = cells.map((cell, at) => toValue(paper, kinds[at]!, cell))
    if (!label || values[0] !== null) yield { look, values, kinds }
    else yield { look, values: [paper.say(label), ...values.slice(1)], kinds: ['text', ...kinds.slice(1)] }
  }
}

/** Puts several parts below each other, with an empty row between them. */
function* stack(paper: Paper, parts: (Block | Section)[]): Generator<Row> {
  for (const [at, part] of parts.entries()) {
    if (at) yield gap
    yield* toRows(paper, part)
  }
}

const standsAlone = ({ is }: Block | Section) => is === 'table' || is === 'section'

/**
 * Creates a CSV file. It begins with the list's column names, so that other programs can read it. Everything else is below the
 * list.
 */
export async function renderCsv(paper: Paper, parts: (Block | Section)[]): Promise<string> {
  const [list, second] = parts.filter(standsAlone)
  const isList = list?.is === 'table' && !second
  const rows = stack(paper, isList ? [list, ...parts.filter((part) => part !== list)] : parts)
  const write = (value: Row['values'][number]) => {
    if (typeof value === 'number') return String(value)
    // Put an apostrophe before a text that begins like a formula: a spreadsheet would execute it.
    const text = (value ?? '').replace(/^(?=[=+\-@\t\r])/, "'")
    return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
  }
  // Begin with a byte order mark, so that spreadsheets display the Urdu correctly.
  let text = '\uFEFF'
  let isFirst = true
  for await (const { values } of inTimeSlices(rows)) {
    // Skip the list's title, which isn't a column name.
    if (!(isFirst && isList && list.title)) text += `${values.map(write).join(',')}\r\n`
    isFirst = false
  }
  return text
}

interface Workbook {
  title: string
  /** The first lines of every sheet. */
  head: string[]
  parts: (Block | Section)[]
  result: string | undefined
}

const summary = { en: 'Summary', ur: 'خلاصہ' }

/**
 * Creates a workbook. If the report has several tables or sections, each gets its own sheet. Everything else is on the first
 * sheet.
 */
export async function renderWorkbook(
  paper: Paper,
  { title, head, parts, result }: Workbook,
): Promise<Buffer> {
  const own = parts.filter(standsAlone)
  const loose = parts.filter((part) => !standsAlone(part))
  const contents =
    own.length > 1
      ? [
          ...(loose.length ? [{ name: paper.say(summary), parts: loose }] : []),
          ...own.map((part) => ({ name: part.title ? paper.say(part.title) : title, parts: [part] })),
        ]
      : [{ name: title, parts }]
  const names = new Set<string>()
  const sheets: WorkbookSheet[] = []
  for (const [at, { name, parts }] of contents.entries()) {
    const rows = function* () {
      for (const [at, line] of head.entries())
        yield at ? sentence(line) : { look: 'title' as const, values: [line] }
      yield gap
      yield* stack(paper, parts)
      if (result && at === 0) yield* [gap, { look: 'title' as const, values: [result] }]
    }
    const { widths, heads } = await measure(rows())
    sheets.push({
      name: nameSheet(name, names),
      rows: toCells(rows(), paper.settings.currency.decimals),
      widths,
      // Keep the column names visible when scrolling, unless the rows above them would fill the window.
      frozenRows: heads.length === 1 && heads[0]! <= 10 ? heads[0] : undefined,
    })
  }
  return writeSheets(sheets, paper.lang === 'ur')
}

/**
 * Finds the rows with column names, and the width of each column. Titles and sentences can be wider, because the cells beside
 * them are empty.
 */
async function measure(rows: Iterable<Row>) {
  const widths: number[] = []
  const heads: number[] = []
  let no = 0
  for await (const { look, values, kinds } of inTimeSlices(rows)) {
    no++
    if (look === 'head') heads.push(no)
    if (!kinds) continue
    for (const [at, value] of values.entries()) {
      const letters = typeof value === 'number' ? value.toFixed(2).length * 1.25 : (value?.length ?? 0)
      widths[at] = Math.max(widths[at] ?? 8, Math.min(letters + 3, 48))
    }
  }
  return { widths, heads }
}

/** Makes a valid sheet name: Excel refuses a workbook with long or duplicate names, or with certain characters. */
function nameSheet(wanted: string, taken: Set<string>) {
  const plain = wanted.replace(/[[\]/\\:*?'\s]+/g, ' ').trim()
  let name = plain.slice(0, 31)
  for (let copy = 2; !name || taken.has(name.toLowerCase()); copy++) name = `${plain.slice(0, 27)} ${copy}`
  taken.add(name.toLowerCase())
  return name
}

const bold = { bold: true }
const looks: Record<NonNullable<Row['look']>, CellStyle> = {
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

function* toCells(rows: Iterable<Row>, decimals: number): Generator<SheetCell[]> {
  // Cells with equal formats share one object: a workbook has only a few dozen formats.
  const known = new Map<string, CellStyle>()
  const lookOf = (look: Row['look'], more: CellStyle) => {
    const key = JSON.stringify([look, more])
    if (!known.has(key)) known.set(key, { ...(look && looks[look]), ...more })
    return known.get(key)
  }
  for (const { look, values, kinds } of rows)
    yield values.map((value, at): SheetCell => {
      const kind = kinds?.[at]
      if (value === null) return look === 'total' ? { value, look: lookOf(look, {}) } : null
      if (look === 'head')
        return { value, look: lookOf(look, { align: kind && isNumber(kind) ? 'right' : undefined }) }
      if (kind === 'percent')
        return { value: (value as number) / 100, look: lookOf(look, { format: '0.0%' }) }
      if (typeof value === 'number') {
        const isExact = !Number.isInteger(value) || (kind === 'money' && decimals === 2)
        return { value, look: lookOf(look, { format: isExact ? '#,##0.00' : '#,##0' }) }
      }
      if (kind === 'day' || kind === 'moment') {
        const format = kind === 'day' ? 'dd-mm-yyyy' : 'dd-mm-yyyy hh:mm'
        return { value: toWorkbookDate(value), look: lookOf(look, { format, align: 'left' }) }
      }
      return { value, look: lookOf(look, value.includes('\n') ? { wrap: true } : {}) }
    })
}
