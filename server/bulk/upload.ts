import { ChildLimitExceeded, runInChildProcess } from '../core/child-process.ts'
import { formatNumber } from '../core/documents/format.ts'
import { cleanTexts } from '../core/http/content.ts'
import { Refusal } from '../core/http/refusal.ts'
import { mapInTimeSlices } from '../core/time-slices.ts'
import { type Column, type ColumnChoices, localizeText, maxRows, normalizeCell } from './columns.ts'
import { hasLostLetters, Row } from './row.ts'
import type { SheetDefinition } from './sheet.ts'

/** A row that isn't empty, and its number in the sheet. */
interface Line {
  rowNumber: number
  cells: string[]
}

/** A tab of the workbook. A CSV file is one tab without a name. */
interface UploadedTab {
  name: string
  lines: Line[]
}

/** The rows of a tab below its headings. */
export interface SheetTable extends UploadedTab {
  headings: Line
}

/** The headings must be in the first ten rows that are not empty: a title may be above them. */
const maxHeadingRow = 10

/** Returns the tab of the file that has the required columns. */
export async function findSheetTable(definition: SheetDefinition, bytes: Buffer): Promise<SheetTable> {
  const result = await runInChildProcess<
    UploadedTab[] | `bulk_${'too_large' | 'unreadable' | 'letters_lost' | 'merged_cells'}`
  >(
    new URL('./files/read.mjs', import.meta.url),
    // Read at most twice the allowed number of rows. That is enough to notice that there are too many.
    { bytes, maxLines: 2 * maxRows },
    { megabytes: 256, seconds: 15 },
  ).catch((error) => {
    throw error instanceof ChildLimitExceeded ? new Refusal('bulk_too_large') : error
  })
  if (typeof result === 'string') throw new Refusal(result)

  const tabs = cleanTexts(result) as UploadedTab[]
  const tables: SheetTable[] = []
  let fewestMissingColumns = definition.columns.filter(({ required }) => required)
  for (const { name, lines } of tabs)
    for (const [index, headings] of lines.slice(0, maxHeadingRow).entries()) {
      const missingColumns = definition.columns.filter(
        (column) => column.required && !headings.cells.some(isHeadingFor(column)),
      )
      if (missingColumns.length < fewestMissingColumns.length) fewestMissingColumns = missingColumns
      if (missingColumns.length) continue
      tables.push({ name, headings, lines: lines.slice(index + 1) })
      break
    }
  const [table, ...otherTables] = tables
  if (otherTables.length)
    throw new Refusal('bulk_several_tabs', { tabs: tables.map(({ name }) => name).join(', ') })
  if (table) return table
  if (tabs.some(({ lines }) => lines[0]?.cells.some(hasLostLetters))) throw new Refusal('bulk_letters_lost')
  throw new Refusal('bulk_columns_missing', {
    columns: fewestMissingColumns.map(({ label }) => label.en).join(', '),
    columns_ur: fewestMissingColumns.map(({ label }) => label.ur).join('، '),
  })
}

const isHeadingFor =
  ({ key, label }: Column) =>
  (heading: string) =>
    [key, label.en, label.ur].map(normalizeCell).includes(normalizeCell(heading))

/** Parses the rows down to the last filled one. Samples and empty rows are marked as skipped. */
export async function parseRows(
  definition: SheetDefinition,
  { headings, lines }: SheetTable,
  columnChoices: ColumnChoices,
): Promise<Row[]> {
  const columnIndexes = definition.columns.map((column) => headings.cells.findIndex(isHeadingFor(column)))
  let hasSeenDay = false
  const rows = await mapInTimeSlices(lines, ({ rowNumber, cells }) => {
    const filledCells = definition.columns
      .map(({ key }, index) => [key, cells[columnIndexes[index]!]])
      .filter(([, text]) => text)
    const row = new Row(rowNumber, Object.fromEntries(filledCells), definition.columns, columnChoices)
    if (isSample(definition, row)) row.skip('A sample row.', 'نمونے کی قطار۔')
    for (const { key, kind } of definition.columns) {
      if (kind !== 'day' || !row.isValid) continue
      // `readDay` refuses an empty date if a row above has one.
      row.hasDayAbove = hasSeenDay
      hasSeenDay ||= key in row.values
    }
    reportUnreadColumns(
      row,
      cells.flatMap((text, index) =>
        text && !columnIndexes.includes(index) ? headings.cells[index] || text : [],
      ),
    )
    return row
  })
  if (rows.filter((row) => row.isValid).length > maxRows)
    throw new Refusal('bulk_too_many_rows', { most: formatNumber(maxRows) })

  const emptyRows = listEmptyRowNumbers(headings, lines).map((rowNumber) => {
    const row = new Row(rowNumber, {}, definition.columns, columnChoices)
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

/** Recognises a sample by its texts, not by its position or colour, because people write over the samples. */
const isSample = ({ samples, columns }: SheetDefinition, { values }: Row) =>
  samples.some((cells) =>
    (['en', 'ur'] as const).some((lang) =>
      columns.every(({ key, kind }, index) => {
        const cell = cells[index] ?? ''
        const sampleText = typeof cell === 'number' ? String(cell) : localizeText(cell, lang)
        const text = values[key] ?? ''
        // Saving the file can change a date, drop a first 0, and lose Urdu letters.
        return kind === 'day' || hasLostLetters(text) || normalizeSample(sampleText) === normalizeSample(text)
      }),
    ),
  )

const normalizeSample = (text: string) => normalizeCell(text).replace(/^0/, '')
