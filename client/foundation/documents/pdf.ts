import { toDataAddress } from '../dataAddress.ts'
import type { DocumentFile } from './files.ts'
import { withDocumentLanguage } from './language.ts'
import { pageIsReady, readPage, showPage } from './page.ts'
import { cutIntoStrips, type Layout } from './strips.ts'

/*
 * A PDF is made on the device, from pictures of the page as the browser lays it out: only browsers join and stack the
 * letters of Nastaliq as they should be.
 */

/** In millimetres. A receipt is a single page, as long as it needs to be; everything else is cut into A4 pages. */
const receipt = { width: 80, shortest: 40 }
const a4 = { width: 190, height: 277, margin: 10 }

const pixelsPerMillimetre = 96 / 25.4

export async function makeDocumentPdf(path: string, name: string): Promise<DocumentFile> {
  const [{ jsPDF }, page] = await Promise.all([import('jspdf'), readPage(withDocumentLanguage(path))])
  const isReceipt = path.includes('format=thermal')
  const { width } = isReceipt ? receipt : a4
  const { picture, rows } = await layOut(page, Math.round(width * pixelsPerMillimetre))
  const millimetres = (pixels: number) => (pixels / picture.width) * width

  const length = Math.max(millimetres(picture.height), receipt.shortest)
  const pdf = isReceipt
    ? // The writer turns a page that is wider than long, unless it is said to lie on its side.
      new jsPDF({
        unit: 'mm',
        format: [width, length],
        orientation: length < width ? 'landscape' : 'portrait',
      })
    : new jsPDF({ unit: 'mm', format: 'a4' })

  // A receipt has its strips one below the other: no table's head may come again in them.
  const strips = cutIntoStrips({ picture, rows: isReceipt ? [] : rows }, (a4.height / width) * picture.width)
  for await (const { top, height, jpeg } of strips) {
    if (!isReceipt && top > 0) pdf.addPage()
    const [x, y] = isReceipt ? [0, millimetres(top)] : [a4.margin, a4.margin]
    pdf.addImage(jpeg, 'JPEG', x, y, width, millimetres(height), `strip ${top}`)
  }
  // Named after people and bills, who may be called what no file can be.
  const fileName = name.replace(/\.pdf$/, '').replace(/[\\/:*?"<>|]+/g, '-')
  return { blob: pdf.output('blob'), name: `${fileName}.pdf` }
}

/** Lays the page out at this width, off the screen, and makes a picture of it that stays sharp at any size. */
async function layOut(page: Document, width: number): Promise<Layout> {
  const frame = document.createElement('iframe')
  frame.sandbox.add('allow-same-origin')
  frame.style.cssText = `position: fixed; top: 0; left: -20000px; width: ${width}px; height: 100px; border: 0`
  document.body.append(frame)
  try {
    const view = frame.contentWindow!
    showPage(view, page)
    await pageIsReady(view)
    const { documentElement: root, body } = view.document
    root.style.background = '#fff'
    body.style.background = '#fff'
    const height = Math.ceil(Math.max(root.scrollHeight, body.getBoundingClientRect().bottom + 16))
    const rows = Array.from(body.querySelectorAll('tbody tr'), (row) => {
      const { top, bottom } = row.getBoundingClientRect()
      return { top, bottom, head: row.closest('table')?.tHead?.getBoundingClientRect() }
    })
    return { picture: await toPicture(root, width, height), rows }
  } finally {
    frame.remove()
  }
}

async function toPicture(root: Element, width: number, height: number): Promise<HTMLImageElement> {
  // Names pasted from elsewhere bring control characters along, and XML allows hardly any.
  const markup = new XMLSerializer().serializeToString(root).replace(/(?![\t\n\r])\p{Cc}/gu, '')
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><foreignObject width="${width}" height="${height}">${markup}</foreignObject></svg>`
  const picture = new Image(width, height)
  // A data address: from any other, browsers would not let us read the drawn pixels.
  picture.src = await toDataAddress(new Blob([svg], { type: 'image/svg+xml' }))
  await new Promise((resolve, reject) => {
    picture.onload = resolve
    picture.onerror = () => reject(new Error('Could not draw the page'))
  })
  return picture
}
