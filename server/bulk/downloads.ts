import Papa from 'papaparse'
import type { DocumentLanguage } from '../../contract/documents.ts'
import { logActivity } from '../core/activity.ts'
import { runAside } from '../core/aside.ts'
import type { Transaction } from '../core/database/database.ts'
import { FileAnswer, LateAnswer } from '../core/http/answers.ts'
import { type Asker, ownerOrManager, type RequestTo, subject } from '../core/http/requests.ts'
import { type Cell, type Column, type Lists, mostRows, type Sheet, say, words } from './sheet.ts'
import { readSheet } from './sheets/index.ts'

/** A sheet to fill in, and the shop's own rows in the same columns. */
export const downloads = subject((on) => {
  on.get('/bulk/template/:kind', { who: ownerOrManager, heavy: true }, async (tx, asker, { kind, lang }) => {
    const sheet = readSheet(kind)
    const rows = sheet.samples.map((cells) =>
      cells.map((cell) => (cell === null || typeof cell === 'number' ? cell : say(cell, lang))),
    )
    const lists = await sheet.listChoices(tx, asker.shop)
    return workbook(`${kind}-template`, sheet, lists, lang, { rows, areSamples: true, room: mostRows })
  })
  on.get('/bulk/export/:kind', { who: ownerOrManager }, exportSheet)
})

async function exportSheet(
  tx: Transaction,
  asker: Asker,
  { kind, lang, format }: RequestTo<'GET /bulk/export/:kind'>,
) {
  const sheet = readSheet(kind)
  const lists = await sheet.listChoices(tx, asker.shop)
  const named = (key: string, cell: Cell) =>
    lists[key]?.find(({ value }) => value === cell)?.name[lang] ?? cell
  const records = await sheet.listExported(tx, asker.shop)
  const rows = records.map((record) => sheet.columns.map(({ key }) => named(key, record[key] ?? null)))
  const name = `${kind}-export`
  await logActivity(tx, asker, { action: 'export', entity: 'bulk_import', ref: `${name}.${format}` })
  if (format === 'xlsx') return workbook(name, sheet, lists, lang, { rows, areSamples: false, room: 100 })

  const headings = sheet.columns.map((column) => headingOf(column, lang))
  const text = Papa.unparse([headings, ...rows], { escapeFormulae: /^[=+\-@\t\r]/ })
  // With the mark in front, spreadsheets read the Urdu.
  return new FileAnswer('text/csv; charset=utf-8', `\uFEFF${text}\r\n`, `${name}.csv`)
}

const headingOf = ({ label, required }: Column, lang: DocumentLanguage) =>
  `${label[lang]}${required ? ' *' : ''}`

const howTo = [
  words(
    'Leave the names at the top as they are. Columns with a * must be filled in.',
    'اوپر کے نام ویسے ہی رہنے دیں۔ جن کالموں پر * ہے وہ بھرنا ضروری ہیں۔',
  ),
  words(
    'The yellow rows are samples and are never imported. Write under them, or in their place.',
    'پیلی قطاریں نمونے ہیں اور امپورٹ نہیں ہوتیں۔ ان کے نیچے یا ان کی جگہ لکھیں۔',
  ),
  words(
    'Up to 2,000 rows in one file. You see a check first; nothing is saved until you press Import.',
    'ایک فائل میں 2,000 قطاروں تک۔ پہلے چیک نظر آتا ہے؛ "امپورٹ کریں" دبانے تک کچھ محفوظ نہیں ہوتا۔',
  ),
]

/** `room`: how many empty rows below them are made ready. */
function workbook(
  name: string,
  { title, columns }: Sheet,
  lists: Lists,
  lang: DocumentLanguage,
  content: { rows: Cell[][]; areSamples: boolean; room: number },
) {
  const data = {
    ...content,
    title: title[lang],
    isUrdu: lang === 'ur',
    columns: columns.map((column) => ({
      kind: column.kind,
      label: column.label[lang],
      heading: headingOf(column, lang),
      choices: lists[column.key]?.map((choice) => choice.name[lang]),
    })),
    help: [
      ...howTo.map((line, at) => [at ? '' : title[lang], line[lang]]),
      ['', ''],
      ...columns.map((column) => [headingOf(column, lang), column.help[lang]]),
    ],
  }
  return new LateAnswer(async () => {
    const bytes = await runAside<Uint8Array>(new URL('./files/write.mjs', import.meta.url), data, {
      megabytes: 768,
      seconds: 60,
    })
    const type = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
    return new FileAnswer(type, Buffer.from(bytes), `${name}.xlsx`)
  })
}
