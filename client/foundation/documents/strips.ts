import { toGreyPng } from './grey.ts'

/** A page as a picture that stays sharp at any size, with the positions of its table rows. */
export interface PageLayout {
  picture: HTMLImageElement
  rows: {
    top: number
    bottom: number
    head: DOMRect | undefined
    /** Never cut this part, even if much of the page stays white. */
    mustStayOnOnePage?: boolean
  }[]
  /** The page already consists of whole sheets, and is cut exactly between them. */
  hasFixedSheets?: boolean
}

/** The number of pixels per CSS pixel: sharp on paper, and still small enough to send. */
const pixelsPerCssPixel = 2
/**
 * The minimum height of the white gap between two lines of text, in pixels. A smaller gap may be between a letter and its dots.
 */
const minLineGap = 4 * pixelsPerCssPixel
/** From this brightness of red, green and blue (0 to 255), a pixel is white. */
const minWhiteBrightness = 235

/**
 * Cuts a page into strips of at most this height, without cutting through a line of text. If a table continues in the next strip,
 * its head is repeated.
 */
export async function* cutIntoStrips({ picture, rows, hasFixedSheets }: PageLayout, maxStripHeight: number) {
  const canvas = document.createElement('canvas')
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  // Use greyscale for long documents. In colour, each page takes over half a megabyte, and the file would be too large to send.
  const isLongDocument = picture.height > 2 * maxStripHeight

  let top = 0
  while (top < picture.height - 1) {
    const tableHead = findRowAt(rows, top)?.head
    // A very tall head isn't repeated.
    const head = tableHead && tableHead.height < maxStripHeight / 4 ? tableHead : undefined
    const headHeight = head ? Math.ceil(head.height) + 1 : 0
    const strip = {
      top,
      height: Math.min(picture.height - top, maxStripHeight - headHeight),
      head,
      headHeight,
    }
    const fullStripEnd = headHeight + strip.height
    drawStrip(context, picture, strip)

    const isLastStrip = top + strip.height >= picture.height
    const stripEnd = hasFixedSheets || isLastStrip ? fullStripEnd : findStripEnd(context, rows, strip)
    if (stripEnd < fullStripEnd)
      context.fillRect(0, stripEnd * pixelsPerCssPixel, canvas.width, canvas.height)
    const png = isLongDocument && (await toGreyPng(context.getImageData(0, 0, canvas.width, canvas.height)))
    yield { top, height: fullStripEnd, type: png ? 'PNG' : 'JPEG', image: png || (await toJpeg(canvas)) }
    top += stripEnd - headHeight
  }
}

interface Strip {
  top: number
  /** Without the repeated head. */
  height: number
  /** The head of the table that continues in this strip. */
  head: DOMRect | undefined
  headHeight: number
}

const findRowAt = (rows: PageLayout['rows'], y: number) =>
  rows.find(({ top, bottom }) => top < y && y < bottom)

function drawStrip(
  context: CanvasRenderingContext2D,
  picture: HTMLImageElement,
  { top, height, head, headHeight }: Strip,
) {
  const { canvas } = context
  const { width } = picture
  const draw = (sourceTop: number, height: number, targetTop: number) =>
    context.drawImage(
      picture,
      0,
      sourceTop,
      width,
      height,
      0,
      targetTop * pixelsPerCssPixel,
      width * pixelsPerCssPixel,
      height * pixelsPerCssPixel,
    )
  canvas.width = width * pixelsPerCssPixel
  canvas.height = Math.round((headHeight + height) * pixelsPerCssPixel)
  context.fillStyle = '#fff'
  context.fillRect(0, 0, canvas.width, canvas.height)
  if (head) draw(Math.floor(head.top), headHeight, 0)
  draw(top, height, headHeight)
}

/** Finds the height at which the drawn strip can end without cutting through a table row or a line of text. */
function findStripEnd(
  context: CanvasRenderingContext2D,
  rows: PageLayout['rows'],
  { top, height, headHeight }: Strip,
): number {
  // If a table row doesn't fit, move it to the next strip, unless more than half of this strip would then be empty. Signatures are
  // moved even if most of this strip is empty then.
  const row = findRowAt(rows, top + height)
  const canMoveRow =
    row && row.top > top + height / (row.mustStayOnOnePage ? 8 : 2) && row.bottom - row.top < height
  // `row.top` can be a fraction, but browsers draw lines on whole pixels. So round it up.
  const maxEnd = headHeight + (canMoveRow ? Math.ceil(row.top) + 2 - top : height)
  const drawnPixels = context.getImageData(0, 0, context.canvas.width, Math.round(maxEnd * pixelsPerCssPixel))
  return findPageBreak(drawnPixels, canMoveRow ? 2 : minLineGap) / pixelsPerCssPixel
}

async function toJpeg(canvas: HTMLCanvasElement): Promise<Uint8Array> {
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/jpeg', 0.92))
  if (!blob) throw new Error('Could not draw the page')
  return new Uint8Array(await blob.arrayBuffer())
}

/**
 * Finds the pixel row at which the next page begins: the lowest white gap between two lines of text. If there is none, for example
 * because of a tall photo, the page is cut at its end. A pixel has four values. Checking every second pixel is enough.
 */
export function findPageBreak(
  { data, width, height }: Pick<ImageData, 'data' | 'width' | 'height'>,
  minGap = minLineGap,
): number {
  const isWhiteRow = (row: number) => {
    for (let index = row * width * 4; index < (row + 1) * width * 4; index += 8) {
      if (
        data[index]! < minWhiteBrightness ||
        data[index + 1]! < minWhiteBrightness ||
        data[index + 2]! < minWhiteBrightness
      )
        return false
    }
    return true
  }
  let whiteRows = 0
  for (let row = height - 1; row >= height / 2; row--) {
    whiteRows = isWhiteRow(row) ? whiteRows + 1 : 0
    if (whiteRows === minGap) return row
  }
  return height
}
