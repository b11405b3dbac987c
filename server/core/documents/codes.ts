import bwip from 'bwip-js/node'
import { Html, html } from './html.ts'

export function qrCode(text: string): Html {
  // Use whole pixels, so that the code stays sharp when a device draws the page.
  const svg = bwip.toSVG({ bcid: 'qrcode', text, scale: 1.5 })
  return new Html(svg.replace(/viewBox="0 0 (\S+) (\S+)"/, '$& width="$1" height="$2"'))
}

/** Sticker and receipt printers have 203 dots per inch. */
const dotSizeMm = 25.4 / 203
const dotSizePixels = 96 / 203
/** The white margin that a scanner needs on both sides, in widths of the narrowest bar. */
const quietZone = 8

/** The type of code that the shop chose. A text that doesn't fit the type, such as an IMEI in an EAN-13, becomes a Code 128. */
export type BarcodeType = 'code128' | 'ean13' | 'qr'

const isEan13 = (text: string) =>
  /^\d{13}$/.test(text) &&
  [...text].reduce((sum, digit, index) => sum + Number(digit) * (index % 2 ? 3 : 1), 0) % 10 === 0

/** The white margin around a QR code, in squares. */
const qrMargin = 2

/** Draws a QR code in whole printer dots, with a white margin. Returns undefined if its squares would be too small to scan. */
function drawQrCode(text: string, maxSizeMm: number): Html | undefined {
  const { pixs, pixx: squaresPerSide } = bwip.raw('qrcode', text, {})[0] as { pixs: number[]; pixx: number }
  const dotsPerSquare = Math.floor(maxSizeMm / dotSizeMm / (squaresPerSide + 2 * qrMargin))
  if (dotsPerSquare < 2) return
  const squares = pixs.map((isBlack, index) =>
    isBlack
      ? `M${(index % squaresPerSide) + qrMargin} ${Math.floor(index / squaresPerSide) + qrMargin}h1v1h-1z`
      : '',
  )
  const size = Math.ceil((squaresPerSide + 2 * qrMargin) * dotsPerSquare * dotSizePixels)
  return html`<svg xmlns="http://www.w3.org/2000/svg" class="bars" width="${size}" height="${size}"><path shape-rendering="crispEdges" transform="scale(${(dotsPerSquare * dotSizePixels).toFixed(6)})" d="${squares.join('')}"/></svg>`
}

/**
 * Draws a barcode as wide as possible. If there is no room for it, the text is printed instead.
 *
 * Each bar is a whole number of printer dots wide, because rounded bars can't be scanned.
 */
export function barcode(
  text: string,
  { widthMm = 70, heightMm = 12, symbol: barcodeType = 'code128' as BarcodeType } = {},
): Html {
  const qrSvg = barcodeType === 'qr' && drawQrCode(text, Math.min(widthMm, heightMm))
  if (qrSvg) return qrSvg
  const printedType = barcodeType === 'ean13' && isEan13(text) ? barcodeType : 'code128'
  const barWidths = /^[ -~]{1,80}$/.test(text)
    ? (bwip.raw(printedType, text, {})[0] as { sbs: number[] }).sbs
    : []
  const totalWidth = barWidths.reduce((sum, width) => sum + width, 0)
  const dotsPerBar = Math.min(3, Math.floor(widthMm / dotSizeMm / (totalWidth + 2 * quietZone)))
  if (!totalWidth || !dotsPerBar) return html`<p class="no-bars" dir="auto">${text}</p>`
  let x = 0
  let bars = ''
  for (const [index, width] of barWidths.entries()) {
    if (index % 2 === 0) bars += `M${x} 0h${width}v1h-${width}z`
    x += width
  }
  // Don't use a viewBox: browsers would stretch the bars to whole pixels.
  const [barPixels, height] = [dotsPerBar * dotSizePixels, (heightMm / dotSizeMm) * dotSizePixels]
  return html`<svg xmlns="http://www.w3.org/2000/svg" class="bars" width="${Math.ceil(totalWidth * barPixels) + 1}" height="${Math.floor(height)}"><path shape-rendering="crispEdges" transform="translate(0.3) scale(${barPixels.toFixed(6)} ${Math.ceil(height)})" d="${bars}"/></svg>`
}
