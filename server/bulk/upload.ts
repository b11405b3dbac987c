import { ChildLimitExceeded, runInChildProcess } from '../core/child-process.ts'
import { formatNumber } from '../core/documents/format.ts'
import { cleanTexts } from '../core/http/content.ts'
import { Refusal } from '../core/http/refusal.ts'
import { mapInTimeSlices } from '../core/time-slices.ts'
import { type Column, type ColumnChoices, hasLostLetters, maxRows, normalizeCell, textIn } from './columns.ts'
import { Row, type Tab } from './row.ts'
import type { Sheet } from './sheet.ts'

/** A row that isn't empty, and its number in the sheet. */
interface Line {
  rowNumber: number
  cells: string[]
  /** The columns in which this row's cell is merged with cells of other rows. */
  mergedIndexes: number[]
}

/** A tab of the workbook. A CSV file is one tab without a name. */
interface UploadedTab {
  name: string
  /** True for a CSV file in which letters may have turned into question marks. */
  canHaveLostLetters: boolean
  lines: Line[]
}

/** The rows of a tab below its headings. */
export interface Table extends UploadedTab {
  headings: Line
}

/** The headings must be in the first ten rows that are not empty: a title may be above them. */
const maxHeadingRow = 10

/** Returns every tab of the file that has the required columns: a register often has a tab for each month or each shelf. */
export async function readTables(sheet: Sheet, bytes: Buffer): Promise<Table[]> {
  const result = await runInChildProcess<UploadedTab[] | 'bulk_too_large' | 'bulk_unreadable'>(
    new URL('./files/read.mjs', import.meta.url),
    // Read at most twice the allowed number of rows. That is enough to notice that there are too many.
    { bytes, maxLines: 2 * maxRows },
    { megabytes: 256, seconds: 15 },
  ).catch((error) => {
    throw error instanceof ChildLimitExceeded ? new Refusal('bulk_too_large') : error
  })
  if (typeof result === 'string') throw new Refusal(result)

  const tabs = cleanTexts(result) as UploadedTab[]
  const tables: Table[] = []
  let fewestMissing = sheet.columns.filter(({ required }) => required)
  for (const { name, lines, canHaveLostLetters } of tabs)
    for (const [index, headings] of lines.slice(0, maxHeadingRow).entries()) {
      const missing = sheet.columns.filter(
        (column) => column.required && !headings.cells.some(isHeadingFor(column)),
      )
      if (missing.length < fewestMissing.length) fewestMissing = missing
      if (missing.length) continue
      tables.push({ name, canHaveLostLetters, headings, lines: lines.slice(index + 1) })
      break
    }
  const possibleHeadings = tables.length
    ? tables.map(({ headings }) => headings)
    : tabs.flatMap(({ lines }) => lines.slice(0, maxHeadingRow))
  if (tabs[0]?.canHaveLostLetters && possibleHeadings.some(({ cells }) => cells.some(hasLostLetters)))
    throw new Refusal('bulk_letters_lost')
  if (tables.length) return tables
  throw new Refusal('bulk_columns_missing', {
    columns: fewestMissing.map(({ label }) => label.en).join(', '),
    columns_ur: fewestMissing.map(({ label }) => label.ur).join('، '),
  })
}

const isHeadingFor =
  ({ key, label }: Column) =>
  (heading: string) =>
    [key, label.en, label.ur].map(normalizeCell).includes(normalizeCell(heading))

/** Parses the rows of all tabs, down to the last filled one. Samples and empty rows are marked as skipped. */
export async function parseRows(sheet: Sheet, tables: Table[], columnChoices: ColumnChoices): Promise<Row[]> {
  const rows: Row[] = []
  for (const [index, table] of tables.entries())
    rows.push(
      ...(await parseTable(sheet, table, columnChoices, {
        index,
        name: tables.length > 1 ? table.name : null,
        canHaveLostLetters: table.canHaveLostLetters,
      })),
    )
  if (rows.filter((row) => row.isValid).length > maxRows)
    throw new Refusal('bulk_too_many_rows', { most: formatNumber(maxRows) })
  reportCopiedRows(rows)
  return rows
}

async function parseTable(
  sheet: Sheet,
  { headings, lines }: Table,
  columnChoices: ColumnChoices,
  tab: Tab,
): Promise<Row[]> {
  const columnIndexes = sheet.columns.map((column) => headings.cells.findIndex(isHeadingFor(column)))
  let hasDay = false
  const rows = await mapInTimeSlices(lines, ({ rowNumber, cells, mergedIndexes }) => {
    const filledCells = sheet.columns
      .map(({ key }, index) => [key, cells[columnIndexes[index]!]])
      .filter(([, text]) => text)
    const row = new Row(rowNumber, tab, Object.fromEntries(filledCells), sheet.columns, columnChoices)
    if (isSample(sheet, row)) row.skip('A sample row.', 'نمونے کی قطار۔')
    for (const [index, { key, kind }] of sheet.columns.entries()) {
      if (mergedIndexes.includes(columnIndexes[index]!)) row.mergedColumns.add(key)
      if (kind !== 'day' || !row.isValid) continue
      row.hasDayAbove = hasDay
      hasDay ||= key in row.values
    }
    reportUnreadColumns(
      row,
      cells.flatMap((text, index) =>
        text && !columnIndexes.includes(index) ? headings.cells[index] || text : [],
      ),
    )
    return row
  })

  const emptyRows = listEmptyRowNumbers(headings, lines).map((rowNumber) => {
    const row = new Row(rowNumber, tab, {}, sheet.columns, columnChoices)
    row.skip('An empty row.', 'خالی قطار۔')
    return row
  })
  return [...rows, ...emptyRows].sort((a, b) => a.rowNumber - b.rowNumber)
}

/** Reports columns that aren't read: a column of balances with an unknown heading must not be lost silently. */
function reportUnreadColumns(row: Row, headings: string[]) {
  if (!headings.length) return
  const names = headings
    .slice(0, 5)
    .map((name) => name.slice(0, 40))
    .join(', ')
  row.note(
    `Not a column of this sheet, so left out: ${names}.`,
    `یہ اس شیٹ کا کالم نہیں، اس لیے چھوڑ دیا گیا: ${names}`,
  )
}

/** Lists the empty rows between the headings and the last filled row. */
function listEmptyRowNumbers(headings: Line, lines: Line[]): number[] {
  // Limit them: a stray cell far down in the sheet would create a million of them.
  const lastRowNumber = Math.min(lines.at(-1)?.rowNumber ?? 0, 2 * maxRows)
  const filledRowNumbers = new Set(lines.map(({ rowNumber }) => rowNumber))
  const emptyRowNumbers: number[] = []
  for (let rowNumber = headings.rowNumber + 1; rowNumber < lastRowNumber; rowNumber++)
    if (!filledRowNumbers.has(rowNumber)) emptyRowNumbers.push(rowNumber)
  return emptyRowNumbers
}

/** Reports equal rows in different tabs: only the user knows whether a tab was copied, or the same rent was paid twice. */
function reportCopiedRows(rows: Row[]) {
  const firstRows = new Map<string, Row>()
  for (const row of rows) {
    if (!row.isValid) continue
    const valuesKey = JSON.stringify(row.values)
    const original = firstRows.get(valuesKey)
    if (!original) firstRows.set(valuesKey, row)
    else if (original.tab !== row.tab)
      row.failRow(
        `The same as ${original.positionText.en}. If it is a copy, leave it out. If not, add a word that tells the two apart.`,
        `یہ بالکل ${original.positionText.ur} جیسی ہے۔ نقل ہو تو چھوڑ دیں۔ نہ ہو تو کوئی لفظ بڑھائیں جس سے دونوں الگ نظر آئیں۔`,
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
      columns.every(({ key, kind }, index) => {
        const cell = cells[index] ?? ''
        const sampleText = typeof cell === 'number' ? String(cell) : textIn(cell, lang)
        return kind === 'day' || matchesSample(sampleText, values[key] ?? '')
      }),
    ),
  )
}

function matchesSample(sampleText: string, typedText: string) {
  const normalize = (text: string) => normalizeCell(text).replace(/^0/, '')
  if (!hasLostLetters(typedText)) return normalize(typedText) === normalize(sampleText)
  const letters = [...sampleText]
  return (
    typedText.length === letters.length &&
    letters.every((letter, index) => ['?', letter].includes(typedText[index]!))
  )
}
