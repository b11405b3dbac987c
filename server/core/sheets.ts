import writeExcelFile, { type Cell as ExcelCell } from 'write-excel-file/node'
import type { Day } from '../../contract/days.ts'
import type { DocumentLanguage } from '../../contract/documents.ts'
import { toRupees } from '../../contract/money.ts'
import type { ShopSettings } from '../../contract/settings.ts'
import type { Database, Transaction } from './database.ts'
import { ltr, type WritePage } from './documents.ts'
import { html } from './html.ts'
import { moneyText } from './money-text.ts'
import { type Asker, FileAnswer } from './requests.ts'
import { readShopSettings } from './shop-settings.ts'

/** A text in both languages of documents. */
export type Words = Record<DocumentLanguage, string>

export interface Column {
  name: Words
  /** Money is whole paisa, a day `YYYY-MM-DD`. A `code` (phone, number) reads from left to right. */
  kind: 'text' | 'code' | 'money' | 'day'
}

type Cell = string | number | null

/** A list that can leave the shop: on paper, as a workbook or as plain text. */
export interface Sheet {
  file: string
  title: Words
  /** Under the title: whom or which days it is about. */
  about?: string | undefined
  columns: Column[]
  rows: { cells: Cell[]; gone?: boolean }[]
  /** The last lines. */
  sums?: Cell[][]
}

interface Asked {
  format: 'pdf' | 'xlsx' | 'csv'
  lang: DocumentLanguage
}

/**
 * The rule of an export's route (with `ownTransactions`): the list is read in one transaction and written after it,
 * since a long one takes its time.
 */
export const exporter =
  (writePage: WritePage) =>
  <Request>(read: (tx: Transaction, asker: Asker, request: Request) => Promise<Sheet>) =>
  async (database: Database, asker: Asker, request: Request & Asked): Promise<FileAnswer> => {
    const { sheet, settings } = await database.transaction(async (tx) => ({
      sheet: await read(tx, asker, request),
      settings: await readShopSettings(tx, asker.shop),
    }))
    const { format, lang } = request
    if (format === 'xlsx')
      return new FileAnswer(excelType, await writeWorkbook(sheet, lang), `${sheet.file}.xlsx`)
    if (format === 'csv')
      return new FileAnswer('text/csv; charset=utf-8', writeCsv(sheet, lang), `${sheet.file}.csv`)
    const body = writeTable(sheet, lang, settings)
    return writePage(asker.shop, settings, { title: sheet.title[lang], lang, size: 'a4', body })
  }

export const dayText = (day: Day) => day.split('-').reverse().join('-')

function writeTable(
  { title, about, columns, rows, sums }: Sheet,
  lang: DocumentLanguage,
  { currency }: ShopSettings,
) {
  const align = ({ kind }: Column) => (kind === 'money' ? 'end' : kind === 'text' ? '' : 'code')
  const write = (cell: Cell, { kind }: Column) => {
    if (cell === null) return ''
    if (kind === 'money') return typeof cell === 'number' ? ltr(moneyText(cell, currency)) : cell
    return kind === 'day' ? ltr(dayText(String(cell))) : kind === 'code' ? ltr(cell) : cell
  }
  const line = (cells: Cell[], style = '') =>
    html`<tr class="${style}">${columns.map((column, at) => html`<td class="${align(column)}">${write(cells[at] ?? null, column)}</td>`)}</tr>\n`
  return html`<h2>${title[lang]}</h2>
${about && html`<p class="note">${about}</p>`}
<table>
<thead><tr>${columns.map((column) => html`<th class="${align(column)}">${column.name[lang]}</th>`)}</tr></thead>
<tbody>
${rows.map(({ cells, gone }) => line(cells, gone ? 'gone' : ''))}${sums?.map((cells) => line(cells, 'sum'))}</tbody>
</table>`
}

const excelType = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'

function writeWorkbook({ title, columns, rows, sums }: Sheet, lang: DocumentLanguage): Promise<Buffer> {
  const write = (cell: Cell, column: Column | undefined, style: object): ExcelCell => {
    if (cell === null || cell === '') return null
    if (column?.kind === 'money' && typeof cell === 'number') {
      return { ...style, value: toRupees(cell), type: Number, format: cell % 100 ? '#,##0.00' : '#,##0' }
    }
    if (column?.kind === 'day')
      return { ...style, value: new Date(`${cell}T00:00:00Z`), type: Date, format: 'dd-mm-yyyy' }
    // Typed as a text, it is none of the workbook's formulas, whatever it begins with.
    return { ...style, value: String(cell), type: String }
  }
  const bold = { fontWeight: 'bold' } as const
  const data = [
    columns.map((column) => ({ ...bold, value: column.name[lang], type: String })),
    ...rows.map(({ cells, gone }) =>
      cells.map((cell, at) => write(cell, columns[at], gone ? { strikethrough: true } : {})),
    ),
    ...(sums ?? []).map((cells) => cells.map((cell, at) => write(cell, columns[at], bold))),
  ]
  const widths = { text: 28, code: 18, money: 14, day: 12 }
  return writeExcelFile(data, {
    sheet: title[lang].slice(0, 31),
    columns: columns.map(({ kind }) => ({ width: widths[kind] })),
    stickyRowsCount: 1,
    rightToLeft: lang === 'ur',
  }).toBuffer()
}

function writeCsv({ columns, rows, sums }: Sheet, lang: DocumentLanguage): string {
  const write = (cell: Cell, column?: Column) => {
    if (typeof cell === 'number') return String(column?.kind === 'money' ? toRupees(cell) : cell)
    // A spreadsheet would run a text that begins like a formula.
    const text = (cell ?? '').replace(/^(?=[=+\-@\t\r])/, "'")
    return /[",\r\n]/.test(text) ? `"${text.replaceAll('"', '""')}"` : text
  }
  const lines = [...rows.map((row) => row.cells), ...(sums ?? [])]
  const text = [
    columns.map((column) => write(column.name[lang])),
    ...lines.map((cells) => cells.map((cell, at) => write(cell, columns[at]))),
  ]
  // With the mark in front, spreadsheets read the Urdu.
  return `\uFEFF${text.map((cells) => cells.join(',')).join('\r\n')}\r\n`
}
