import { toGreyPng } from './grey.ts'

/** A page that was laid out, as a picture that stays sharp at any size, and where the rows of its tables stand. */
export interface Layout {
  picture: HTMLImageElement
  rows: {
    top: number
    bottom: number
    head: DOMRect | undefined
    /** It goes to the next page whole even where that leaves much of this one white. */
    staysWhole?: boolean
  }[]
  /** It has laid itself out in whole pages, and is cut exactly between them. */
  isPaged?: boolean
}

/** Pixels of a strip for each one of the layout: sharp on paper, and still small enough to send. */
const sharpness = 2
/** So many white rows of pixels are a gap between lines, and not the one between a letter and its dots. */
const lineGap = 4 * sharpness

/**
 * Cuts a page into strips of at most this height, and nothing through. Each is drawn by itself: a canvas holds a few dozen
 * pages at most, and on a phone fewer. A table that goes on in the next strip has its head there again.
 */
export async function* cutIntoStrips({ picture, rows, isPaged }: Layout, fullHeight: number) {
  const canvas = document.createElement('canvas')
  const paper = canvas.getContext('2d', { willReadFrequently: true })!
  const { width } = picture
  const draw = (from: number, height: number, to: number) =>
    paper.drawImage(picture, 0, from, width, height, 0, to * sharpness, width * sharpness, height * sharpness)
  const rowAt = (y: number) => rows.find(({ top, bottom }) => top < y && y < bottom)
  /** The head of the table that goes on here, unless it would leave the table no room. */
  const headAt = (y: number) => {
    const head = rowAt(y)?.head
    return head && head.height < fullHeight / 4 ? head : undefined
  }

  // A full page is over half a megabyte as a JPEG, and a long list is still to be sent from a phone.
  const isLong = picture.height > 2 * fullHeight

  let top = 0
  while (top < picture.height - 1) {
    const head = headAt(top)
    const start = head ? Math.ceil(head.height) + 1 : 0
    const height = Math.min(picture.height - top, fullHeight - start)
    canvas.width = width * sharpness
    canvas.height = Math.round((start + height) * sharpness)
    paper.fillStyle = '#fff'
    paper.fillRect(0, 0, canvas.width, canvas.height)
    if (head) draw(Math.floor(head.top), start, 0)
    draw(top, height, start)

    let end = start + height
    if (!isPaged && top + height < picture.height) {
      // A row that reaches over the end goes to the next strip whole, cut off just below the line above it.
      const row = rowAt(top + height)
      const isShort =
        row && row.top > top + height / (row.staysWhole ? 8 : 2) && row.bottom - row.top < height
      // Browsers draw lines on whole pixels, wherever the row begins.
      if (isShort) end = start + Math.ceil(row.top) + 2 - top
      const drawn = paper.getImageData(0, 0, canvas.width, Math.round(end * sharpness))
      end = findPageBreak(drawn, isShort ? 2 : lineGap) / sharpness
      paper.fillRect(0, end * sharpness, canvas.width, canvas.height)
    }
    const grey = isLong && (await toGreyPng(paper.getImageData(0, 0, canvas.width, canvas.height)))
    yield { top, height: start + height, type: grey ? 'PNG' : 'JPEG', image: grey || (await toJpeg(canvas)) }
    top += end - start
  }
}

async function toJpeg(canvas: HTMLCanvasElement): Promise<Uint8Array> {
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/jpeg', 0.92))
  if (!blob) throw new Error('Could not draw the page')
  return new Uint8Array(await blob.arrayBuffer())
}

/**
 * The row of pixels at which the next page begins: in the lowest white gap, so that no line is cut through. Only what has
 * no gap in its lower half, such as a tall photo, is cut at its end.
 */
export function findPageBreak(
  { data, width, height }: Pick<ImageData, 'data' | 'width' | 'height'>,
  gap = lineGap,
): number {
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
