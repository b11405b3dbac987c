import { once } from 'node:events'
import { Worker } from 'node:worker_threads'
import type { z } from 'zod'
import type { DocumentLanguage, ExportQuery, PeriodExportQuery } from '../../../contract/documents.ts'
import { toRupees } from '../../../contract/money.ts'
import type { ShopSettings } from '../../../contract/settings/settings.ts'
import type { Transaction } from '../database/database.ts'
import { FileAnswer, LateAnswer } from '../http/answers.ts'
import type { Asker } from '../http/requests.ts'
import { readShopSettings } from '../shop-settings.ts'
import { dayText, moneyText } from './format.ts'
import { html } from './html.ts'
import { ltr, printPage } from './page.ts'

/** A list that can leave the shop: on paper, as a workbook or as plain text. */
interface Sheet {
  file: string
  title: Words
  /** Under the title: whom or which days it is about. */
  about?: string | undefined
  columns: Column[]
  rows: { cells: Cell[]; gone?: boolean }[]
  /** The last lines. */
  sums?: Cell[][]
}

/** A text in both languages of documents. */
type Words = Record<DocumentLanguage, string>

interface Column {
  name: Words
  /** Money is whole paisa, a day `YYYY-MM-DD`. A `code` (phone, number) reads from left to right. */
  kind: 'text' | 'code' | 'money' | 'day'
}
export const column = (kind: Column['kind'], en: string, ur: string): Column => ({ kind, name: { en, ur } })

type Cell = string | number | null

/** Answers the list in the format that was asked for. */
export async function exportSheet(
  tx: Transaction,
  asker: Asker,
  { format, lang }: z.output<typeof ExportQuery>,
  sheet: Sheet,
) {
  const settings = await readShopSettings(tx, asker.shop)
  return new LateAnswer(async (files) => {
    if (format === 'xlsx')
      return new FileAnswer(excelType, await writeWorkbook(sheet, lang), `${sheet.file}.xlsx`)
    if (format === 'csv')
      return new FileAnswer('text/csv; charset=utf-8', writeCsv(sheet, lang), `${sheet.file}.csv`)
    const body = writeTable(sheet, lang, settings)
    return printPage(asker.shop, settings, { title: sheet.title[lang], lang, size: 'a4', body }).write(files)
  })
}

/** The days that a list is about, or nothing when it holds everything. */
export const periodText = ({ date_from, date_to }: z.output<typeof PeriodExportQuery>) =>
  date_from || date_to ? [date_from, date_to].map((day) => (day ? dayText(day) : '…')).join(' – ') : undefined

function writeTable(
  { title, about, columns, rows, sums }: Sheet,
  lang: DocumentLanguage,
  { currency }: ShopSettings,
) {
  const align = ({ kind }: Column) => (kind === 'money' ? 'end' : kind === 'text' ? '' : 'code')
  const write = (cell: Cell, { kind }: Column) => {
    if (cell === null) return ''
    if (kind === 'money') return typeof cell === 'number' ? ltr(moneyText(cell, currency)) : cell
    // Notes are written in either script, and each reads in its own direction.
    if (kind === 'text') return html`<bdi>${cell}</bdi>`
    return ltr(kind === 'day' ? dayText(String(cell)) : cell)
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

/** In a thread of its own: twenty thousand rows take seconds on a shop's machine, and its tills must not wait for them. */
async function writeWorkbook(sheet: Sheet, lang: DocumentLanguage): Promise<Buffer> {
  const writer = new Worker(new URL('./workbook.mjs', import.meta.url), {
    execArgv: [],
    workerData: {
      title: sheet.title[lang],
      isUrdu: lang === 'ur',
      columns: sheet.columns.map(({ name, kind }) => ({ name: name[lang], kind })),
      rows: sheet.rows,
      sums: sheet.sums ?? [],
    },
  })
  const [workbook] = await once(writer, 'message')
  return Buffer.from(workbook)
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
