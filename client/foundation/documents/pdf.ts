import type { jsPDF } from 'jspdf'
import type { FilePath } from '../../../contract/paths.ts'
import { toDataUrl } from '../dataUrl.ts'
import { stripInvisibleMarks } from '../text/invisibleMarks.ts'
import type { DocumentFile } from './files.ts'
import { withDocumentLanguage } from './language.ts'
import { readPage, showPage, waitForPage } from './page.ts'
import { cutIntoStrips, type PageLayout } from './strips.ts'

/* Creates PDFs from pictures of the page, because only browsers draw the Urdu script (Nastaliq) correctly. */

/** In millimetres. A receipt is a single page of any length. Everything else is cut into A4 pages. */
const receiptPaper = { width: 80, height: 277, margin: 0, minHeight: 40 }
const a4Paper = { width: 190, height: 277, margin: 10 }
/**
 * The papers that a page can request instead of upright A4: landscape for wide tables, and sheets of stickers without margins.
 */
const otherPapers: Record<string, typeof a4Paper> = {
  landscape: { width: 277, height: 190, margin: 10 },
  stickers: { width: 210, height: 297, margin: 0 },
}

const pixelsPerMillimetre = 96 / 25.4

/** Makes a PDF of a document: draws its page as a picture, and cuts the picture into sheets. */
export async function makeDocumentPdf(path: FilePath, name: string): Promise<DocumentFile> {
  const [{ jsPDF }, page] = await Promise.all([import('jspdf'), readPage(withDocumentLanguage(path))])
  const requestedPaper = page.body.dataset.paper ?? ''
  const isReceipt = path.includes('format=thermal') || requestedPaper === 'thermal'
  const paper = isReceipt ? receiptPaper : (otherPapers[requestedPaper] ?? a4Paper)
  const { width, margin } = paper
  // A page with stickers is already divided into sheets, which only need to be cut apart.
  const hasFixedSheets = paper === otherPapers.stickers
  const { picture, rows } = await drawPage(
    page,
    Math.round(width * pixelsPerMillimetre),
    hasFixedSheets ? 0 : 16,
  )
  const toMillimetres = (pixels: number) => (pixels / picture.width) * width

  const pageHeight = isReceipt
    ? Math.max(toMillimetres(picture.height), receiptPaper.minHeight)
    : paper.height
  const pdf = new jsPDF({
    unit: 'mm',
    format: isReceipt ? [width, pageHeight] : 'a4',
    // Pass the orientation explicitly. Otherwise the library would rotate a page that is wider than long.
    orientation: pageHeight < width ? 'landscape' : 'portrait',
  })

  // A receipt is one long page, so the head of a table is never repeated.
  const layout = { picture, rows: isReceipt ? [] : rows, hasFixedSheets }
  for await (const { top, height, type, image } of cutIntoStrips(
    layout,
    paper.height * pixelsPerMillimetre,
  )) {
    if (!isReceipt && top > 0) pdf.addPage()
    const y = isReceipt ? toMillimetres(top) : margin
    pdf.addImage(image, type, margin, y, width, toMillimetres(height), `strip ${top}`, 'FAST')
  }
  if (!hasFixedSheets) addPageNumbers(pdf)
  // Replace characters that file names can't contain: the name of a person or bill can have them.
  const fileName = stripInvisibleMarks(name)
    .replace(/\.pdf$/, '')
    .replace(/[\\/:*?"<>|]+/g, '-')
  return { blob: pdf.output('blob'), name: `${fileName}.pdf` }
}

/** Prints "3 / 18" in the lower margin, unless the document has only one page. */
function addPageNumbers(pdf: jsPDF) {
  const pageCount = pdf.getNumberOfPages()
  if (pageCount === 1) return
  const { pageSize } = pdf.internal
  pdf.setFontSize(8).setTextColor('#555555')
  for (let pageNumber = 1; pageNumber <= pageCount; pageNumber++)
    pdf
      .setPage(pageNumber)
      .text(`${pageNumber} / ${pageCount}`, pageSize.getWidth() / 2, pageSize.getHeight() - 5, {
        align: 'center',
      })
}

/** Draws the page at this width outside the visible screen, and returns it as an SVG picture. */
async function drawPage(page: Document, width: number, spaceBelow: number): Promise<PageLayout> {
  const frame = document.createElement('iframe')
  frame.sandbox.add('allow-same-origin')
  frame.style.cssText = `position: fixed; top: 0; left: -20000px; width: ${width}px; height: 100px; border: 0`
  document.body.append(frame)
  try {
    const frameWindow = frame.contentWindow!
    showPage(frameWindow, page)
    await waitForPage(frameWindow)
    const { documentElement: root, body } = frameWindow.document
    root.style.background = '#fff'
    body.style.background = '#fff'
    const height = Math.ceil(Math.max(root.scrollHeight, body.getBoundingClientRect().bottom + spaceBelow))
    const rows = Array.from(
      body.querySelectorAll('.closing, .figures, table.short, table:not(.short) > tbody > tr'),
      measureRow,
    )
    return { picture: await renderPicture(root, width, height), rows }
  } finally {
    frame.remove()
  }
}

/**
 * Measures a part that must not be cut, such as a table row or the signatures. The titles above a table belong to its first row.
 */
function measureRow(row: Element): PageLayout['rows'][number] {
  const { top, bottom } = row.getBoundingClientRect()
  const table = row.closest('table')
  if (row.matches('tr + tr')) return { top, bottom, head: table?.tHead?.getBoundingClientRect() }
  let firstElement: Element = table ?? row
  while (firstElement.previousElementSibling?.matches('h3, h4'))
    firstElement = firstElement.previousElementSibling
  const mustStayOnOnePage = row.matches('.closing')
  return { top: firstElement.getBoundingClientRect().top, bottom, head: undefined, mustStayOnOnePage }
}

async function renderPicture(root: Element, width: number, height: number): Promise<HTMLImageElement> {
  const markup = new XMLSerializer().serializeToString(root)
  const svg = `<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}"><foreignObject width="${width}" height="${height}">${markup}</foreignObject></svg>`
  const picture = new Image(width, height)
  // Use a data URL, because browsers refuse to read the pixels of a picture from any other URL.
  picture.src = await toDataUrl(new Blob([svg], { type: 'image/svg+xml' }))
  await new Promise((resolve, reject) => {
    picture.onload = resolve
    picture.onerror = () => reject(new Error('Could not draw the page'))
  })
  return picture
}
