/*
 * Builds the files that a user downloads for a kind of sheet: a workbook template with sample
 * rows, or the shop's records as a workbook or CSV. Both routes look up the sheet's definition and
 * choices, and bring the rows into the order of the definition's columns. The database is read
 * before the route returns; the file itself is written later, inside a `DeferredAnswer`, from data
 * already in memory. In a workbook, the drop-down lists of the entry sheet point to cells of the
 * Lists sheet, so both are built from the same `choiceColumns`.
 */
import Papa from 'papaparse'
import type { DocumentLanguage } from '../../contract/documents.ts'
import { logActivity } from '../core/activity.ts'
import type { Transaction } from '../core/database/database.ts'
import { formatNumber } from '../core/documents/format.ts'
import {
  type CellStyle,
  columnLetters,
  toWorkbookDate,
  type WorkbookSheet,
  writeWorkbook,
} from '../core/documents/workbook.ts'
import { DeferredAnswer, FileAnswer } from '../core/http/answers.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../core/http/requests.ts'
import { inTimeSlices } from '../core/time-slices.ts'
import { bilingual, type Cell, type Column, type ColumnChoices, localizeText, maxRows } from './columns.ts'
import type { SheetDefinition } from './sheet.ts'
import { findSheetDefinition } from './sheets/index.ts'

/** The files that a user can download for a sheet: a template to fill in, or the shop's own records in the same columns. */
export const downloads = defineRoutes((on) => {
  on.get(
    '/bulk/template/:kind',
    { who: ownerOrManager, needsMuchMemory: true },
    async (tx, asker, { kind, lang }) => {
      const definition = findSheetDefinition(kind)
      // Only texts are localized. Numbers and nulls pass unchanged, so a sample number remains a
      // number in the workbook.
      const rows = definition.samples.map((cells) =>
        cells.map((cell) => (cell === null || typeof cell === 'number' ? cell : localizeText(cell, lang))),
      )
      const columnChoices = await definition.listChoices(tx, asker.shop)
      // The empty rows come on top of the samples, so an import of the largest size fits below
      // them with its formats and drop-downs.
      return renderWorkbook(`${kind}-template`, definition, columnChoices, lang, {
        rows,
        areSamples: true,
        emptyRowCount: maxRows,
      })
    },
  )
  on.get('/bulk/export/:kind', { who: ownerOrManager, toleratesChanges: true }, exportSheet)
})

async function exportSheet(
  tx: Transaction,
  asker: Asker,
  { kind, lang, format }: RequestTo<'GET /bulk/export/:kind'>,
) {
  const definition = findSheetDefinition(kind)
  const columnChoices = await definition.listChoices(tx, asker.shop)
  // Replaces a stored value, such as an id, with the name that the drop-down list shows for it. A
  // value without a matching choice stays as it is. A list is converted value by value and joined
  // into one cell, with the Urdu comma in Urdu.
  const formatCell = (key: string, cell: Cell | string[]): Cell =>
    Array.isArray(cell)
      ? cell.map((value) => formatCell(key, value)).join(lang === 'ur' ? '، ' : ', ')
      : (columnChoices[key]?.find(({ value }) => value === cell)?.name[lang] ?? cell)
  const records = await definition.listExportRecords(tx, asker.shop)
  await logActivity(tx, asker, { action: 'export', entity: 'bulk_import', ref: `${kind}-export.${format}` })
  // A key that the record lacks becomes an empty cell, so the later cells stay under their
  // headings.
  const rows = records.map((record) =>
    definition.columns.map(({ key }) => formatCell(key, record[key] ?? null)),
  )
  const name = `${kind}-export`
  if (format === 'xlsx')
    return renderWorkbook(name, definition, columnChoices, lang, {
      rows,
      areSamples: false,
      emptyRowCount: 100,
    })

  const headings = definition.columns.map((column) => formatHeading(column, lang))
  return new DeferredAnswer(async () => {
    // Begin with a byte order mark: without it, spreadsheet programs show Urdu text wrongly.
    let text = '\uFEFF'
    // Each row is converted by itself, and `unparse` puts no line break after its last row, so it
    // is added here. A text that begins with one of the listed signs gets an apostrophe in front:
    // a spreadsheet then shows =1+1 instead of calculating it. Numbers are not escaped, so -5
    // stays -5.
    for await (const row of inTimeSlices([headings, ...rows]))
      text += `${Papa.unparse([row], { escapeFormulae: /^[=+\-@\t\r]/ })}\r\n`
    return new FileAnswer('text/csv; charset=utf-8', text, `${name}.csv`)
  })
}

const formatHeading = ({ label, required }: Column, lang: DocumentLanguage) =>
  `${label[lang]}${required ? ' *' : ''}`

/**
 * The colour named here is the fill that `createEntrySheet` gives to sample cells. Change both
 * together.
 */
const sampleHelp = bilingual(
  'The yellow rows are samples and are never imported. Write under them, or in their place.',
  'پیلی قطاریں نمونے ہیں اور امپورٹ نہیں ہوتیں۔ ان کے نیچے یا ان کی جگہ لکھیں۔',
)
const listHelpLines = (hasSamples: boolean) => [
  bilingual(
    'Leave the names at the top as they are. Columns with a * must be filled in.',
    'اوپر کے نام ویسے ہی رہنے دیں۔ جن کالموں پر * ہے وہ بھرنا ضروری ہیں۔',
  ),
  ...(hasSamples ? [sampleHelp] : []),
  bilingual(
    `Up to ${formatNumber(maxRows)} rows in one file. You see a check first; nothing is saved until you press Import.`,
    `ایک فائل میں ${formatNumber(maxRows)} قطاروں تک۔ پہلے چیک نظر آتا ہے؛ "امپورٹ کریں" دبانے تک کچھ محفوظ نہیں ہوتا۔`,
  ),
]

/** The filled rows of a workbook, and the number of empty rows that are formatted below them. */
interface Content {
  /**
   * Cells stand in the order of the definition's columns, because their kind and style are found
   * by index.
   */
  rows: Cell[][]
  /**
   * Decides both the yellow fill and whether the help sheet explains it.
   */
  areSamples: boolean
  emptyRowCount: number
}

/** A column whose cells have a drop-down list. */
interface ChoiceColumn {
  /**
   * The position among all columns of the entry sheet. The position in the Lists sheet is a
   * different one: the place of this object in `choiceColumns`.
   */
  index: number
  label: string
  choices: string[]
}

function renderWorkbook(
  name: string,
  definition: SheetDefinition,
  columnChoices: ColumnChoices,
  lang: DocumentLanguage,
  content: Content,
) {
  // A column with an empty list gets no drop-down: its range in the Lists sheet would run from row
  // 2 back to row 1.
  const choiceColumns = definition.columns.flatMap(({ key, label }, index): ChoiceColumn[] =>
    columnChoices[key]?.length
      ? [{ index, label: label[lang], choices: columnChoices[key].map((choice) => choice.name[lang]) }]
      : [],
  )
  const sheets = [
    createEntrySheet(definition, choiceColumns, lang, content),
    createHelpSheet(definition, lang, content.areSamples),
    createListsSheet(choiceColumns),
  ]
  // The rows of the entry sheet come from a generator, which can be read only once, so these
  // sheets serve for a single call of `writeWorkbook`.
  return new DeferredAnswer(async () => {
    const type = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
    return new FileAnswer(type, await writeWorkbook(sheets, lang === 'ur'), `${name}.xlsx`)
  })
}

/** The sheet that the user fills in. */
function createEntrySheet(
  { title, columns }: SheetDefinition,
  choiceColumns: ChoiceColumn[],
  lang: DocumentLanguage,
  { rows, areSamples, emptyRowCount }: Content,
): WorkbookSheet {
  const styles = columns.map(({ kind }) => ({ ...(areSamples && { fill: 'FFF2A8' }), ...cellFormats[kind] }))
  const toCell = (value: Cell, index: number) => {
    // Only a day given as text is converted. An empty cell stays null.
    const isDay = columns[index]!.kind === 'day' && typeof value === 'string'
    return { value: isDay ? toWorkbookDate(value) : value, style: styles[index] }
  }
  // Format the empty cells of these columns as text: in a number cell, an IMEI is shown as 3.57E+14, and a phone number loses its
  // first 0.
  const emptyRow = columns.map(({ kind }) =>
    kind === 'code' ? { value: null, style: cellFormats.code } : null,
  )
  // The 1 is the heading row. With 3 samples and 2000 empty rows, the drop-downs reach down to row
  // 2004.
  const lastRow = 1 + rows.length + emptyRowCount
  // The drop-downs join two positions: `index` gives the column here, `listIndex` the one in the
  // Lists sheet. If the second choice column has 5 choices, its source is Lists!$B$2:$B$6, because
  // row 1 there holds the heading.
  return {
    name: title[lang],
    rows: (function* () {
      yield columns.map((column) => toHeadingCell(formatHeading(column, lang)))
      for (const row of rows) yield row.map(toCell)
      // The same array is yielded each time, so 2000 empty rows take no more memory than one.
      for (let row = 0; row < emptyRowCount; row++) yield emptyRow
    })(),
    widths: columns.map((column) =>
      Math.max(formatHeading(column, lang).length + 4, column.kind === 'number' ? 10 : 20),
    ),
    frozenRows: 1,
    dropDowns: choiceColumns.map(({ index, choices }, listIndex) => ({
      cells: `${columnLetters(index)}2:${columnLetters(index)}${lastRow}`,
      source: `Lists!$${columnLetters(listIndex)}$2:$${columnLetters(listIndex)}$${choices.length + 1}`,
    })),
  }
}

function createHelpSheet(
  { title, columns }: SheetDefinition,
  lang: DocumentLanguage,
  hasSamples: boolean,
): WorkbookSheet {
  // The title stands beside the first line only, and an empty row separates the general lines from
  // the help for each column.
  const rows = [
    ...listHelpLines(hasSamples).map((line, index) => [index ? '' : title[lang], line[lang]] as const),
    ['', ''] as const,
    ...columns.map((column) => [formatHeading(column, lang), column.help[lang]] as const),
  ]
  return {
    name: 'Help',
    rows: rows.map(([name, text]) => [
      { value: name, style: { bold: true, atTop: true } },
      { value: text, style: { wrap: true, atTop: true } },
    ]),
    widths: [28, 100],
  }
}

/** The choices of the drop-down lists, one column for each list. */
function createListsSheet(choiceColumns: ChoiceColumn[]): WorkbookSheet {
  // The longest list sets the number of rows, and shorter ones are filled up with nulls: lists of
  // 3 and 5 choices give 5 rows. The 0 is for a sheet without lists, where `Math.max` would
  // otherwise return -Infinity.
  const rowCount = Math.max(0, ...choiceColumns.map(({ choices }) => choices.length))
  // The drop-downs refer to this sheet by its name and by the order of its columns, so neither may
  // change without the `source` in `createEntrySheet`.
  return {
    name: 'Lists',
    rows: [
      choiceColumns.map(({ label }) => toHeadingCell(label)),
      ...Array.from({ length: rowCount }, (_, row) =>
        choiceColumns.map(({ choices }) => ({ value: choices[row] ?? null })),
      ),
    ],
    widths: choiceColumns.map(() => 26),
    frozenRows: 1,
  }
}

const toHeadingCell = (text: string) => ({ value: text, style: headingStyle })

const headingStyle: CellStyle = { bold: true, fill: 'E3EFE9', line: 'bottom' }

/**
 * The format @ marks a cell as text. The day format matches the order that `dateHelp` asks for:
 * day, month, year.
 */
const cellFormats: Record<Column['kind'], CellStyle> = {
  text: {},
  code: { format: '@' },
  number: {},
  day: { format: 'dd-mm-yyyy' },
}
