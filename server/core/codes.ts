import { toSVG } from 'bwip-js/node'
import { Html } from './html.ts'

/** A QR code or barcode for a printed page. It holds numbers and addresses: letters that scanners read. */
export function drawCode(type: 'qrcode' | 'code128' | 'ean13', text: string): Html {
  // Three pixels to the smallest square of a QR code. Only whole ones stay sharp when a device draws the page.
  const svg = toSVG({ bcid: type, text, scale: 1.5 })
  return new Html(svg.replace(/viewBox="0 0 (\S+) (\S+)"/, '$& width="$1" height="$2"'))
}
