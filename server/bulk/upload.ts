import { RanOut, runAside } from '../core/aside.ts'
import { cleanTexts } from '../core/http/content.ts'
import { Refusal } from '../core/http/refusal.ts'
import { mapInTurns } from '../core/turns.ts'
import { type Column, type Lists, mostRows, plain, say } from './columns.ts'
import { Row } from './row.ts'
import type { Sheet } from './sheet.ts'

/** A row that holds something, and its number in the sheet. */
interface Line {
  no: number
  cells: string[]
}

/** What stands in an uploaded file under its headings. */
export interface Table {
  headings: Line
  lines: Line[]
}

/** A title or two may stand above the headings. */
const headingsWithin = 10

/** The first sheet of the file that has the columns which this kind needs. */
export async function readTable(sheet: Sheet, bytes: Buffer): Promise<Table> {
  const pages = await runAside<Line[][] | 'bulk_too_large' | 'bulk_unreadable'>(
    new URL('./files/read.mjs', import.meta.url),
    // Enough to see that there are too many.
    { bytes, mostRows: 2 * mostRows },
    { megabytes: 256, seconds: 15 },
  ).catch((error) => {
    throw error instanceof RanOut ? new Refusal('bulk_too_large') : error
  })
  if (typeof pages === 'string') throw new Refusal(pages)

  let fewest = sheet.columns.filter(({ required }) => required)
  for (const page of cleanTexts(pages) as Line[][])
    for (const [at, headings] of page.slice(0, headingsWithin).entries()) {
      const missing = sheet.columns.filter(
        (column) => column.required && !headings.cells.some(isHeadingOf(column)),
      )
      if (!missing.length) return { headings, lines: page.slice(at + 1) }
      if (missing.length < fewest.length) fewest = missing
    }
  throw new Refusal('bulk_columns_missing', {
    columns: fewest.map(({ label }) => label.en).join(', '),
    columns_ur: fewest.map(({ label }) => label.ur).join('، '),
  })
}

const isHeadingOf =
  ({ key, label }: Column) =>
  (heading: string) =>
    [key, label.en, label.ur].map(plain).includes(plain(heading))

/** Every row down to the last filled one. Samples and empty rows are skipped already. */
export async function toRows(sheet: Sheet, { headings, lines }: Table, lists: Lists): Promise<Row[]> {
  const places = sheet.columns.map((column) => headings.cells.findIndex(isHeadingOf(column)))
  const rows = await mapInTurns(lines, ({ no, cells }) => {
    const filled = sheet.columns.map(({ key }, at) => [key, cells[places[at]!]]).filter(([, text]) => text)
    const row = new Row(no, Object.fromEntries(filled), sheet.columns, lists)
    if (isSample(sheet, row)) row.skip('A sample row.', 'نمونے کی قطار۔')
    // A column of balances under a name of the shop's own must not be lost in silence.
    const unread = cells.flatMap((text, at) =>
      text && !places.includes(at) ? headings.cells[at] || text : [],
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
  if (rows.filter((row) => row.isSound).length > mostRows)
    throw new Refusal('bulk_too_many_rows', { most: mostRows.toLocaleString('en') })

  // One stray cell far down the sheet would make a million empty rows.
  const last = Math.min(lines.at(-1)?.no ?? 0, 2 * mostRows)
  const taken = new Set(lines.map(({ no }) => no))
  for (let no = headings.no + 1; no < last; no++) {
    if (taken.has(no)) continue
    const empty = new Row(no, {}, sheet.columns, lists)
    empty.skip('An empty row.', 'خالی قطار۔')
    rows.push(empty)
  }
  return rows.sort((a, b) => a.no - b.no)
}

/** By what it says, not by its place or colour: people write over the samples. Saving may rewrite days and drop a 0. */
function isSample({ samples, columns }: Sheet, { values }: Row) {
  const bare = (text: string) => plain(text).replace(/^0/, '')
  return samples.some((cells) =>
    (['en', 'ur'] as const).some((lang) =>
      columns.every(({ key, kind }, at) => {
        const cell = cells[at] ?? ''
        return (
          kind === 'day' ||
          bare(values[key] ?? '') === bare(typeof cell === 'number' ? String(cell) : say(cell, lang))
        )
      }),
    ),
  )
}
