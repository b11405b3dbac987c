import { toDataAddress } from '../dataAddress.ts'
import type { DocumentFile } from './files.ts'
import { withDocumentLanguage } from './language.ts'
import { pageIsReady, readPage, showPage } from './page.ts'

/*
 * A PDF is made on the device, from pictures of the page as the browser lays it out: only browsers join and stack the
 * letters of Nastaliq as they should be.
 */

/** In millimetres. A receipt is a single page, as long as it needs to be; everything else is cut into A4 pages. */
const receipt = { width: 80, shortest: 40 }
const a4 = { width: 190, height: 277, margin: 10 }

const pixelsPerMillimetre = 96 / 25.4
/** Pixels of the pictures for each one of the layout: sharp on paper, and still small enough to send. */
const sharpness = 2

export async function makeDocumentPdf(path: string, name: string): Promise<DocumentFile> {
  const [{ jsPDF }, page] = await Promise.all([import('jspdf'), readPage(withDocumentLanguage(path))])
  const isReceipt = path.includes('format=thermal')
  const { width } = isReceipt ? receipt : a4
  const picture = await drawPage(page, Math.round(width * pixelsPerMillimetre))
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

  for await (const { top, height, jpeg } of cutIntoStrips(picture, (a4.height / width) * picture.width)) {
    if (isReceipt) {
      pdf.addImage(jpeg, 'JPEG', 0, millimetres(top), width, millimetres(height), `strip ${top}`)
      continue
    }
    if (top > 0) pdf.addPage()
    pdf.addImage(jpeg, 'JPEG', a4.margin, a4.margin, width, millimetres(height), `strip ${top}`)
  }
  return { blob: pdf.output('blob'), name: name.endsWith('.pdf') ? name : `${name}.pdf` }
}

/** Lays the page out at this width, off the screen, and turns it into a picture that stays sharp at any size. */
async function drawPage(page: Document, width: number): Promise<HTMLImageElement> {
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
    return await toPicture(root, width, height)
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

/**
 * The picture in strips of at most this height, from the top. Each is drawn by itself: a canvas holds some dozen pages at
 * most, and a phone less.
 */
async function* cutIntoStrips(picture: HTMLImageElement, fullHeight: number) {
  const canvas = document.createElement('canvas')
  const paper = canvas.getContext('2d', { willReadFrequently: true })!
  let top = 0
  while (top < picture.height - 1) {
    const height = Math.min(fullHeight, picture.height - top)
    canvas.width = picture.width * sharpness
    canvas.height = Math.round(height * sharpness)
    paper.fillStyle = '#fff'
    paper.fillRect(0, 0, canvas.width, canvas.height)
    paper.setTransform(sharpness, 0, 0, sharpness, 0, -top * sharpness)
    paper.drawImage(picture, 0, 0, picture.width, picture.height)
    paper.resetTransform()

    let end = canvas.height
    const isLast = top + height >= picture.height
    if (!isLast) {
      end = findPageBreak(paper.getImageData(0, 0, canvas.width, canvas.height))
      // What lies below the break comes again at the top of the next strip.
      paper.fillRect(0, end, canvas.width, canvas.height - end)
    }
    yield { top, height, jpeg: await toJpeg(canvas) }
    top += end / sharpness
  }
}

async function toJpeg(canvas: HTMLCanvasElement): Promise<Uint8Array> {
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/jpeg', 0.92))
  if (!blob) throw new Error('Could not draw the page')
  return new Uint8Array(await blob.arrayBuffer())
}

/** So many white rows are a gap between lines, and not the one between a letter and its dots. */
const gap = 4 * sharpness

/**
 * The row at which the next page begins: in the lowest gap of this one, so that no line is cut through. Only a page
 * without any gap in its lower half, such as a tall photo, is cut at its end.
 */
export function findPageBreak({ data, width, height }: Pick<ImageData, 'data' | 'width' | 'height'>): number {
  const isWhite = (row: number) => {
    for (let at = row * width * 4; at < (row + 1) * width * 4; at += 8) {
      if (data[at]! < 235 || data[at + 1]! < 235 || data[at + 2]! < 235) return false
    }
    return true
  }
  let white = 0
  for (let row = height - 1; row >= height / 2; row--) {
    white = isWhite(row) ? white + 1 : 0
    if (white === gap) return row
  }
  return height
}
