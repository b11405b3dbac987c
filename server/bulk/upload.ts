import { ChildLimitExceeded, runInChildProcess } from '../core/child-process.ts'
import { formatNumber } from '../core/documents/format.ts'
import { cleanTexts } from '../core/http/content.ts'
import { Refusal } from '../core/http/refusal.ts'
import { mapInTimeSlices } from '../core/time-slices.ts'
import { type Column, hasLostLetters, type Lists, maxRows, normalizeCell, textIn } from './columns.ts'
import { Row, type Tab } from './row.ts'
import type { Sheet } from './sheet.ts'

/** A row that isn't empty, and its number in the sheet. */
interface Line {
  no: number
  cells: string[]
  /** The columns in which this row's cell is merged with cells of other rows. */
  shared: number[]
}

/** A tab of the workbook. A CSV file is one page without a name. */
interface Page {
  name: string
  /** True for a CSV file in which letters may have turned into question marks. */
  isPlain: boolean
  lines: Line[]
}

/** The rows of a tab below its headings. */
export interface Table extends Page {
  headings: Line
}

/** The headings must be in the first ten rows that are not empty: a title may be above them. */
const maxHeadingRow = 10

/** Returns every tab of the file that has the required columns: a register often has a tab for each month or each shelf. */
export async function readTables(sheet: Sheet, bytes: Buffer): Promise<Table[]> {
  const read = await runInChildProcess<Page[] | 'bulk_too_large' | 'bulk_unreadable'>(
    new URL('./files/read.mjs', import.meta.url),
    // Read at most twice the allowed number of rows. That is enough to notice that there are too many.
    { bytes, maxLines: 2 * maxRows },
    { megabytes: 256, seconds: 15 },
  ).catch((error) => {
    throw error instanceof ChildLimitExceeded ? new Refusal('bulk_too_large') : error
  })
  if (typeof read === 'string') throw new Refusal(read)

  const pages = cleanTexts(read) as Page[]
  const tables: Table[] = []
  let fewest = sheet.columns.filter(({ required }) => required)
  for (const { name, lines, isPlain } of pages)
    for (const [at, headings] of lines.slice(0, maxHeadingRow).entries()) {
      const missing = sheet.columns.filter(
        (column) => column.required && !headings.cells.some(isHeadingFor(column)),
      )
      if (missing.length < fewest.length) fewest = missing
      if (missing.length) continue
      tables.push({ name, isPlain, headings, lines: lines.slice(at + 1) })
      break
    }
  const tops = tables.length
    ? tables.map(({ headings }) => headings)
    : pages.flatMap(({ lines }) => lines.slice(0, maxHeadingRow))
  if (pages[0]?.isPlain && tops.some(({ cells }) => cells.some(hasLostLetters)))
    throw new Refusal('bulk_letters_lost')
  if (tables.length) return tables
  throw new Refusal('bulk_columns_missing', {
    columns: fewest.map(({ label }) => label.en).join(', '),
    columns_ur: fewest.map(({ label }) => label.ur).join('، '),
  })
}

const isHeadingFor =
  ({ key, label }: Column) =>
  (heading: string) =>
    [key, label.en, label.ur].map(normalizeCell).includes(normalizeCell(heading))

/** Parses the rows of all tabs, down to the last filled one. Samples and empty rows are marked as skipped. */
export async function parseRows(sheet: Sheet, tables: Table[], lists: Lists): Promise<Row[]> {
  const rows: Row[] = []
  for (const [at, table] of tables.entries())
    rows.push(
      ...(await readRows(sheet, table, lists, {
        at,
        name: tables.length > 1 ? table.name : null,
        isPlain: table.isPlain,
      })),
    )
  if (rows.filter((row) => row.isSound).length > maxRows)
    throw new Refusal('bulk_too_many_rows', { most: formatNumber(maxRows) })
  checkForCopies(rows)
  return rows
}

async function readRows(sheet: Sheet, { headings, lines }: Table, lists: Lists, tab: Tab): Promise<Row[]> {
  const columnIndexes = sheet.columns.map((column) => headings.cells.findIndex(isHeadingFor(column)))
  let hasDay = false
  const rows = await mapInTimeSlices(lines, ({ no, cells, shared }) => {
    const filled = sheet.columns
      .map(({ key }, at) => [key, cells[columnIndexes[at]!]])
      .filter(([, text]) => text)
    const row = new Row(no, tab, Object.fromEntries(filled), sheet.columns, lists)
    if (isSample(sheet, row)) row.skip('A sample row.', 'نمونے کی قطار۔')
    for (const [at, { key, kind }] of sheet.columns.entries()) {
      if (shared.includes(columnIndexes[at]!)) row.shared.add(key)
      if (kind !== 'day' || !row.isSound) continue
      row.hasDayAbove = hasDay
      hasDay ||= key in row.values
    }
    // Report columns that aren't read: a column of balances with an unknown heading must not be lost silently.
    const unread = cells.flatMap((text, at) =>
      text && !columnIndexes.includes(at) ? headings.cells[at] || text : [],
    )
    if (unread.length) {
      const names = unread
        .slice(0, 5)
        .map((name) => name.slice(0, 40))
        .join(', ')
      row.note(
        `Not a column of this sheet, so left out: ${names}.`,
        `یہ اس شیٹ کا کالم نہیں، اس لیے چھوڑ دیا گیا: ${names}`,
      )
    }
    return row
  })

  // Limit the empty rows: a stray cell far down in the sheet would create a million of them.
  const last = Math.min(lines.at(-1)?.no ?? 0, 2 * maxRows)
  const taken = new Set(lines.map(({ no }) => no))
  for (let no = headings.no + 1; no < last; no++) {
    if (taken.has(no)) continue
    const empty = new Row(no, tab, {}, sheet.columns, lists)
    empty.skip('An empty row.', 'خالی قطار۔')
    rows.push(empty)
  }
  return rows.sort((a, b) => a.no - b.no)
}

/** Reports equal rows in different tabs: only the user knows whether a tab was copied, or the same rent was paid twice. */
function checkForCopies(rows: Row[]) {
  const first = new Map<string, Row>()
  for (const row of rows) {
    if (!row.isSound) continue
    const said = JSON.stringify(row.values)
    const original = first.get(said)
    if (!original) first.set(said, row)
    else if (original.tab !== row.tab)
      row.doubt(
        `The same as ${original.where.en}. If it is a copy, leave it out. If not, add a word that tells the two apart.`,
        `یہ بالکل ${original.where.ur} جیسی ہے۔ نقل ہو تو چھوڑ دیں۔ نہ ہو تو کوئی لفظ بڑھائیں جس سے دونوں الگ نظر آئیں۔`,
      )
  }
}

/**
 * Recognises a sample by its texts, not by its position or colour, because people write over the samples. Saving the file can
 * change dates, drop a first 0, and turn Urdu letters into question marks.
 */
function isSample({ samples, columns }: Sheet, { values }: Row) {
  return samples.some((cells) =>
    (['en', 'ur'] as const).some((lang) =>
      columns.every(({ key, kind }, at) => {
        const cell = cells[at] ?? ''
        const written = typeof cell === 'number' ? String(cell) : textIn(cell, lang)
        return kind === 'day' || matchesSample(written, values[key] ?? '')
      }),
    ),
  )
}

function matchesSample(written: string, found: string) {
  const bare = (text: string) => normalizeCell(text).replace(/^0/, '')
  if (!hasLostLetters(found)) return bare(found) === bare(written)
  const letters = [...written]
  return found.length === letters.length && letters.every((letter, at) => ['?', letter].includes(found[at]!))
}
