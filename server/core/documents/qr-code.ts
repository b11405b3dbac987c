import { toSVG } from 'bwip-js/node'
import { Html } from './html.ts'

/** A QR code for a printed page. */
export function drawQrCode(text: string): Html {
  // Three pixels to the smallest square. Only whole ones stay sharp when a device draws the page.
  const svg = toSVG({ bcid: 'qrcode', text, scale: 1.5 })
  return new Html(svg.replace(/viewBox="0 0 (\S+) (\S+)"/, '$& width="$1" height="$2"'))
}
