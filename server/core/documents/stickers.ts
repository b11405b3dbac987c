import type { z } from 'zod'
import type { StickerQuery } from '../../../contract/documents.ts'
import { logActivity } from '../activity.ts'
import type { Transaction } from '../database/database.ts'
import { DeferredAnswer } from '../http/answers.ts'
import type { Asker } from '../http/requests.ts'
import { type BarcodeType, barcode } from './codes.ts'
import { type Html, html } from './html.ts'
import { renderHtmlPage } from './page.ts'
import { canShow, type Paper, type Secrecy, type Text } from './paper.ts'
import { estimateWidth } from './tables.ts'

export interface StickerField<Row> extends Secrecy {
  /** `title`, `large` and `line` get a line each. Consecutive `small` fields share a line. */
  style: keyof typeof fontScales | 'barcode'
  /** Returns nothing if the record has no value for this field. */
  text: (row: Row) => Text | false | null | undefined
  /** Printed even on stickers below 22 mm, which have no room for the other fields. */
  isOnSmallStickers?: true
  /** Always printed, even if the user didn't choose it. For example, that a phone is locked. */
  isMandatory?: true
}

/**
 * Prints stickers: one per page for a sticker printer, or 65 on an A4 page. `fields`: all possible fields, in their order on the
 * sticker. `keepsChosenOrder`: use the order in which the user chose them.
 */
export function printStickers<Row extends { id: string }>(
  paper: Paper,
  query: z.output<typeof StickerQuery>,
  rows: Row[],
  fields: Record<string, StickerField<NoInfer<Row>>>,
  { keepsChosenOrder = false, symbol: barcodeType = 'code128' as BarcodeType } = {},
): DeferredAnswer {
  const size = parseStickerSize(query)
  const fieldNames = query.fields ?? Object.keys(fields)
  const chosenFields = Object.entries(fields)
    .filter(
      ([name, field]) =>
        canShow(paper, { en: name, ur: name }, field) && (field.isMandatory || fieldNames.includes(name)),
    )
    .filter(
      ([, field]) =>
        size.isSheet || size.height >= minHeightForAllFields || field.isOnSmallStickers || field.isMandatory,
    )
  if (keepsChosenOrder) chosenFields.sort(([a], [b]) => fieldNames.indexOf(a) - fieldNames.indexOf(b))
  const rowById = new Map(rows.map((row) => [row.id, row]))

  return new DeferredAnswer(async () => {
    const stickers = query.ids.flatMap((id) => {
      const row = rowById.get(id)
      if (!row) return []
      const lines = chosenFields.flatMap(([, { style, text: getText }]) => {
        const value = getText(row)
        return value ? { style, text: paper.localize(value) } : []
      })
      return Array<Html>(query.copies).fill(renderSticker(lines, size, barcodeType))
    })
    return renderHtmlPage(paper, {
      title: paper.localize({ en: 'Stickers', ur: 'اسٹیکر' }),
      size: size.isSheet ? 'stickers' : 'a4',
      style: stickerCss(size),
      body: size.isSheet && !query.preview ? renderSheets(stickers) : html`<main>${stickers}</main>`,
    })
  })
}

/**
 * Saves in the activity log who printed the stickers of these goods or repairs. A preview on the screen is no print. Call this
 * after the last query: a read that starts again would log the same print twice.
 */
export async function logStickers(
  tx: Transaction,
  asker: Asker,
  { preview }: z.output<typeof StickerQuery>,
  [name, ...otherNames]: string[],
) {
  const ref = otherNames.length ? `${name} + ${otherNames.length}` : name
  if (!preview) await logActivity(tx, asker, { action: 'print', entity: 'sticker', ref: ref! })
}

/** In millimetres. */
const minHeightForAllFields = 22

/** The size of a sticker in millimetres. */
interface Size {
  width: number
  height: number
  isSheet: boolean
}

/** The common A4 sheet of 65 stickers: five columns with a gap between them, and thirteen rows without. */
const a4Sheet = { width: 38.1, height: 21.2, gap: 2.5, top: 10.7, columnCount: 5, stickerCount: 65 }

function parseStickerSize({ size, w, h }: z.output<typeof StickerQuery>): Size {
  if (w && h) return { width: w, height: h, isSheet: false }
  if (size === 'a4') return { width: a4Sheet.width, height: a4Sheet.height, isSheet: true }
  const [width, height] = size.split('x').map(Number) as [number, number]
  return { width, height, isSheet: false }
}

const renderSheets = (stickers: Html[]) =>
  html`${Array.from(
    { length: Math.ceil(stickers.length / a4Sheet.stickerCount) },
    (_, page) =>
      html`<section>${stickers.slice(page * a4Sheet.stickerCount, (page + 1) * a4Sheet.stickerCount)}</section>`,
  )}`

interface StickerLine {
  style: StickerField<never>['style']
  text: string
}

const fontScales = { large: 1.4, title: 1.15, line: 1, small: 0.9 }
/** The empty margin of a sticker: stickers never run through a printer quite straight. */
const stickerMargin = 1
const minFontSize = 1.1
/** The space above and below a barcode together (`.bars` in the CSS below). */
const barcodeSpacing = 0.6
const lineHeight = (text: string) => (/\p{Script=Arabic}/u.test(text) ? 2 : 1.15)

/** Draws a sticker with the largest letters that fit. The barcode gets the remaining height. */
function renderSticker(stickerLines: StickerLine[], { width, height }: Size, barcodeType: BarcodeType): Html {
  const mergedLines: StickerLine[] = []
  for (const line of stickerLines) {
    const previousLine = mergedLines.at(-1)
    if (line.style === 'small' && previousLine?.style === 'small') previousLine.text += `\n${line.text}`
    else mergedLines.push({ ...line })
  }
  const minBarcodeHeight = mergedLines.some(({ style }) => style === 'barcode')
    ? Math.max(3.5, height * (barcodeType === 'qr' ? 0.33 : 0.24))
    : 0
  const computeTextHeight = (fontSize: number) =>
    mergedLines.reduce((sum, { style, text }) => {
      if (style === 'barcode') return sum + barcodeSpacing
      const size = fontSize * fontScales[style]
      return sum + countLines(text, (width - 2 * stickerMargin) / size) * size * lineHeight(text)
    }, 0)
  const innerHeight = height - (height < 15 ? stickerMargin : 2 * stickerMargin)
  let fontSize = Math.min(4.2, width / 14)
  while (fontSize > minFontSize && computeTextHeight(fontSize) + minBarcodeHeight > innerHeight)
    fontSize -= 0.05
  const barcodeHeight = Math.min(
    Math.max(innerHeight - computeTextHeight(fontSize), minBarcodeHeight),
    height * 0.5,
  )

  const renderLine = ({ style, text }: StickerLine) =>
    style === 'barcode'
      ? barcode(text, { widthMm: width, heightMm: barcodeHeight, symbol: barcodeType })
      : html`<p class="${style}" style="line-height:${lineHeight(text)}">${text.split('\n').map((part, index) => html`${index > 0 && ' · '}<bdi>${protectDays(part)}</bdi>`)}</p>`
  return html`<div class="sticker" style="font-size:${fontSize.toFixed(2)}mm">${mergedLines.map(renderLine)}</div>`
}

/** Marks days, so that the browser doesn't break them at their hyphens or reverse them after an Urdu word. */
const protectDays = (text: string) =>
  text
    .split(/(\d\d-\d\d-\d{4})/)
    .map((piece, index) => (index % 2 ? html`<time dir="ltr">${piece}</time>` : piece))

/**
 * Estimates how many lines a text needs. `lineWidth`: the width of a line in em. For a word that is wider than a line, it adds ten
 * lines, so that smaller letters are chosen.
 */
function countLines(text: string, lineWidth: number): number {
  let [lineCount, usedWidth] = [1, 0]
  for (const word of text.replaceAll('\n', ' · ').split(' ')) {
    const width = estimateWidth(word) * 1.04
    if (width > lineWidth) lineCount += 10
    else if (usedWidth + width > lineWidth) [lineCount, usedWidth] = [lineCount + 1, 0]
    usedWidth += width + 0.28
  }
  return lineCount
}

// The CSS of a sticker. Sticker printers have no grey. If the user chose too many fields, texts are cut off, but never the
// barcode.
const stickerCss = ({ width, height, isSheet }: Size) => `
@page { size: ${isSheet ? 'A4' : `${width}mm ${height}mm`}; margin: 0 }
* { box-sizing: border-box; margin: 0 }
body { background: #fff; color: #000; font-family: Inter, 'Noto Nastaliq Urdu', sans-serif; font-weight: 500 }
.sticker { width: ${width}mm; height: ${height}mm; overflow: hidden; display: flex; flex-direction: column;
  align-items: center; justify-content: center; text-align: center; overflow-wrap: anywhere; break-inside: avoid }
.sticker p { padding: 0 ${stickerMargin}mm; max-width: 100%; min-height: 0; overflow-y: clip }
${Object.entries(fontScales)
  .map(([style, scale]) => `.${style} { font-size: ${scale}em }`)
  .join('\n')}
.title, .large { font-weight: 700 }
time { white-space: nowrap }
.bars { flex: none; margin: 0.3mm 0 }
section { width: 210mm; height: 296mm; padding-top: ${a4Sheet.top}mm; direction: ltr; display: grid; justify-content: center;
  grid-template-columns: repeat(${a4Sheet.columnCount}, ${width}mm); align-content: start; column-gap: ${a4Sheet.gap}mm }
[dir=rtl] section .sticker { direction: rtl }
@media print { section + section, main .sticker + .sticker { break-before: page } }
@media screen {
  section { height: 297mm }
  main { display: flex; flex-wrap: wrap; justify-content: center; gap: 4mm; padding: 2mm }
  main .sticker { outline: 1px solid #bbb; border-radius: 1.5mm }
}`
