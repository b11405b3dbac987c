import type { z } from 'zod'
import type { StickerQuery } from '../../../contract/documents.ts'
import { DeferredAnswer } from '../http/answers.ts'
import { barcode, type CodeSymbol } from './codes.ts'
import { type Html, html } from './html.ts'
import { renderDocument } from './page.ts'
import { canShow, type Paper, type Secrecy, type Text } from './paper.ts'
import { estimateWidth } from './tables.ts'

export interface StickerField<Row> extends Secrecy {
  /** `title`, `large` and `line` get a line each. Consecutive `small` fields share a line. */
  look: keyof typeof scales | 'barcode'
  /** Returns nothing if the record has no value for this field. */
  text: (row: Row) => Text | false | null | undefined
  /** Printed even on stickers below 22 mm, which have no room for the other fields. */
  essential?: true
  /** Always printed, even if the user didn't choose it. For example, that a phone is locked. */
  always?: true
}

/**
 * Prints stickers: one per page for a sticker printer, or 65 on an A4 page. `fields`: all possible fields, in their order on the
 * sticker. `inAskedOrder`: use the order in which the user chose them.
 */
export function printStickers<Row extends { id: string }>(
  paper: Paper,
  query: z.output<typeof StickerQuery>,
  rows: Row[],
  fields: Record<string, StickerField<NoInfer<Row>>>,
  { inAskedOrder = false, symbol = 'code128' as CodeSymbol } = {},
): DeferredAnswer {
  const size = measureSticker(query)
  const asked = query.fields ?? Object.keys(fields)
  const chosen = Object.entries(fields)
    .filter(
      ([name, field]) =>
        canShow(paper, { en: name, ur: name }, field) && (field.always || asked.includes(name)),
    )
    .filter(([, field]) => size.isSheet || size.height >= 22 || field.essential || field.always)
  if (inAskedOrder) chosen.sort(([one], [other]) => asked.indexOf(one) - asked.indexOf(other))
  const byId = new Map(rows.map((row) => [row.id, row]))

  return new DeferredAnswer(async () => {
    const stickers = query.ids.flatMap((id) => {
      const row = byId.get(id)
      if (!row) return []
      const lines = chosen.flatMap(([, { look, text }]) => {
        const said = text(row)
        return said ? { look, text: paper.say(said) } : []
      })
      return Array<Html>(query.copies).fill(writeSticker(lines, size, symbol))
    })
    return renderDocument(paper, {
      title: paper.say({ en: 'Stickers', ur: 'اسٹیکر' }),
      size: size.isSheet ? 'stickers' : 'a4',
      style: writeStyle(size),
      body: size.isSheet && !query.preview ? fillSheets(stickers) : html`<main>${stickers}</main>`,
    })
  })
}

/** The size of a sticker in millimetres. */
interface Size {
  width: number
  height: number
  isSheet: boolean
}

/** The common A4 sheet of 65 stickers: five columns with a gap between them, and thirteen rows without. */
const sheet = { width: 38.1, height: 21.2, gap: 2.5, top: 10.7, across: 5, holds: 65 }

function measureSticker({ size, w, h }: z.output<typeof StickerQuery>): Size {
  if (w && h) return { width: w, height: h, isSheet: false }
  if (size === 'a4') return { width: sheet.width, height: sheet.height, isSheet: true }
  const [width, height] = size.split('x').map(Number) as [number, number]
  return { width, height, isSheet: false }
}

const fillSheets = (stickers: Html[]) =>
  html`${Array.from(
    { length: Math.ceil(stickers.length / sheet.holds) },
    (_, page) => html`<section>${stickers.slice(page * sheet.holds, (page + 1) * sheet.holds)}</section>`,
  )}`

interface StickerLine {
  look: StickerField<never>['look']
  text: string
}

const scales = { large: 1.4, title: 1.15, line: 1, small: 0.9 }
/** The empty margin of a sticker: stickers never run through a printer quite straight. */
const edge = 1
const smallestLetters = 1.1
const leadingOf = (text: string) => (/\p{Script=Arabic}/u.test(text) ? 2 : 1.15)

/** Draws a sticker with the largest letters that fit. The barcode gets the remaining height. */
function writeSticker(all: StickerLine[], { width, height }: Size, symbol: CodeSymbol): Html {
  const lines: StickerLine[] = []
  for (const line of all) {
    const last = lines.at(-1)
    if (line.look === 'small' && last?.look === 'small') last.text += `\n${line.text}`
    else lines.push({ ...line })
  }
  const leastBars = lines.some(({ look }) => look === 'barcode')
    ? Math.max(3.5, height * (symbol === 'qr' ? 0.33 : 0.24))
    : 0
  const heightOf = (letters: number) =>
    lines.reduce((sum, { look, text }) => {
      if (look === 'barcode') return sum + 0.6
      const size = letters * scales[look]
      return sum + countLines(text, (width - 2 * edge) / size) * size * leadingOf(text)
    }, 0)
  const inside = height - (height < 15 ? edge : 2 * edge)
  let letters = Math.min(4.2, width / 14)
  while (letters > smallestLetters && heightOf(letters) + leastBars > inside) letters -= 0.05
  const bars = Math.min(Math.max(inside - heightOf(letters), leastBars), height * 0.5)

  const write = ({ look, text }: StickerLine) =>
    look === 'barcode'
      ? barcode(text, { widthMm: width, heightMm: bars, symbol })
      : html`<p class="${look}" style="line-height:${leadingOf(text)}">${text.split('\n').map((part, at) => html`${at > 0 && ' · '}<bdi>${keepDaysWhole(part)}</bdi>`)}</p>`
  return html`<div class="sticker" style="font-size:${letters.toFixed(2)}mm">${lines.map(write)}</div>`
}

/** Marks days, so that the browser doesn't break them at their hyphens or reverse them after an Urdu word. */
const keepDaysWhole = (text: string) =>
  text.split(/(\d\d-\d\d-\d{4})/).map((piece, at) => (at % 2 ? html`<time dir="ltr">${piece}</time>` : piece))

/**
 * Estimates how many lines a text needs. `room`: the width of a line in em. A word that doesn't fit in a line counts as ten
 * lines, so that smaller letters are chosen.
 */
function countLines(text: string, room: number): number {
  let [lines, used] = [1, 0]
  for (const word of text.replaceAll('\n', ' · ').split(' ')) {
    const width = estimateWidth(word) * 1.04
    if (width > room) lines += 10
    else if (used + width > room) [lines, used] = [lines + 1, 0]
    used += width + 0.28
  }
  return lines
}

// The CSS of a sticker. Sticker printers have no grey. If the user chose too many fields, texts are cut off, but never the
// barcode.
const writeStyle = ({ width, height, isSheet }: Size) => `
@page { size: ${isSheet ? 'A4' : `${width}mm ${height}mm`}; margin: 0 }
* { box-sizing: border-box; margin: 0 }
body { background: #fff; color: #000; font-family: Inter, 'Noto Nastaliq Urdu', sans-serif; font-weight: 500 }
.sticker { width: ${width}mm; height: ${height}mm; overflow: hidden; display: flex; flex-direction: column;
  align-items: center; justify-content: center; text-align: center; overflow-wrap: anywhere; break-inside: avoid }
.sticker p { padding: 0 ${edge}mm; max-width: 100%; min-height: 0; overflow-y: clip }
${Object.entries(scales)
  .map(([look, scale]) => `.${look} { font-size: ${scale}em }`)
  .join('\n')}
.title, .large { font-weight: 700 }
time { white-space: nowrap }
.bars { flex: none; margin: 0.3mm 0 }
section { width: 210mm; height: 296mm; padding-top: ${sheet.top}mm; direction: ltr; display: grid; justify-content: center;
  grid-template-columns: repeat(${sheet.across}, ${width}mm); align-content: start; column-gap: ${sheet.gap}mm }
[dir=rtl] section .sticker { direction: rtl }
@media print { section + section, main .sticker + .sticker { break-before: page } }
@media screen {
  section { height: 297mm }
  main { display: flex; flex-wrap: wrap; justify-content: center; gap: 4mm; padding: 2mm }
  main .sticker { outline: 1px solid #bbb; border-radius: 1.5mm }
}`
