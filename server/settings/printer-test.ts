import type { PrinterKind, RollSize } from '../../contract/settings/printers.ts'
import { barcode } from '../core/documents/codes.ts'
import { html } from '../core/documents/html.ts'
import { renderHtmlPage, shopName } from '../core/documents/page.ts'
import { createPaper, type Paper } from '../core/documents/paper.ts'
import { defineRoutes, owner } from '../core/http/requests.ts'

export const printerTest = defineRoutes((on) => {
  on.get('/labels/printer-test', { who: owner }, async (tx, asker, { kind, size, lang }) =>
    renderTestPage(await createPaper(tx, asker, { lang }), choosePageLayout(kind, size)),
  )
})

/** All sizes are in millimetres. */
interface PageLayout {
  name: string
  /** The paper format of the PDF, if the device makes a PDF of this page. */
  pdfFormat: string
  cssPageSize: string
  width: number
  height: number
  /** The margin on which this kind of printer can't print. */
  margin: number
  fontSize: number
}

/** Returns the layout of the test page. */
function choosePageLayout(kind: PrinterKind, stickerSize: RollSize): PageLayout {
  if (kind === 'a4')
    return {
      name: 'A4',
      pdfFormat: 'a4',
      cssPageSize: 'A4',
      width: 210,
      height: 296,
      margin: 10,
      fontSize: 6,
    }
  if (kind === 'receipt')
    return {
      name: '80 mm',
      pdfFormat: 'thermal',
      cssPageSize: 'auto',
      width: 80,
      height: 80,
      margin: 4,
      fontSize: 3.6,
    }
  const [width, height] = stickerSize.split('x').map(Number) as [number, number]
  const cssPageSize = `${width}mm ${height}mm`
  return {
    name: `${width} × ${height} mm`,
    pdfFormat: 'a4',
    cssPageSize,
    width,
    height,
    margin: 1,
    fontSize: height / 13,
  }
}

const title = { en: 'Test print', ur: 'ٹیسٹ پرنٹ' }
const whatToCheck = {
  en: 'The whole frame should be on the paper, and the ruler as long as a real one.',
  ur: 'پورا فریم کاغذ پر آنا چاہیے، اور پیمانہ اصل پیمانے کے برابر ہونا چاہیے۔',
}

/**
 * Renders a page for testing a printer. The frame shows whether the edges are cut off, the ruler whether the page was scaled, and
 * the barcode whether the bars are sharp.
 */
function renderTestPage(
  paper: Paper,
  { name, pdfFormat, cssPageSize, width, height, margin, fontSize }: PageLayout,
) {
  const innerWidth = width - 2 * margin - 2
  const isSticker = height <= 40
  const body = html`<main><div class="frame">
${!isSticker && html`<h1><bdi>${shopName(paper)}</bdi></h1>`}
<p><b>${paper.localize(title)}</b> · <bdi dir="ltr">${name}</bdi></p>
${barcode('12345678', { widthMm: innerWidth, heightMm: Math.min(height * 0.26, 18) })}
${renderRuler(Math.floor((innerWidth - 3) / 10))}
${!isSticker && html`<p>${paper.localize(whatToCheck)}</p>`}
</div></main>`
  const style = `
@page { size: ${cssPageSize}; margin: 0 }
* { box-sizing: border-box; margin: 0 }
body { background: #fff; color: #000; font: 500 ${fontSize.toFixed(2)}mm/${paper.lang === 'ur' ? 2 : 1.3} Inter, 'Noto Nastaliq Urdu', sans-serif }
main { width: ${width}mm; height: ${height}mm; padding: ${margin}mm; margin: auto; overflow: hidden }
.frame { height: 100%; border: 0.5mm solid; display: flex; flex-direction: column; align-items: center;
  justify-content: space-evenly; text-align: center }
h1 { font-size: 1.3em }
h1, p { padding: 0 1mm }
svg { flex: none; direction: ltr }`
  return renderHtmlPage(paper, { title: paper.localize(title), size: pdfFormat, style, body })
}

/** One SVG unit is one millimetre. */
function renderRuler(centimetres: number) {
  const length = centimetres * 10
  const marks = Array.from(
    { length: length + 1 },
    (_, millimetre) => `M${millimetre} 0v${millimetre % 10 === 0 ? 2.6 : millimetre % 5 === 0 ? 1.8 : 1}`,
  )
  const numbers = Array.from(
    { length: centimetres + 1 },
    (_, centimetre) => html`<text x="${centimetre * 10}" y="4.8">${centimetre}</text>`,
  )
  return html`<svg xmlns="http://www.w3.org/2000/svg" class="ruler" width="${length + 3}mm" height="5.2mm" viewBox="-1.5 -0.2 ${length + 3} 5.2" font-size="2.2" text-anchor="middle"><path d="M0 0h${length}${marks.join('')}" fill="none" stroke="#000" stroke-width="0.25"/>${numbers}</svg>`
}
