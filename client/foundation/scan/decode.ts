import { findImei } from '../format/identity.ts'
import { type BarcodeReader, loadBarcodeReader } from './barcodeReader.ts'

/* Finds barcodes in pictures with the browser's own detector. If that finds nothing, our own decoder searches the picture. */

/** The barcode detector that some browsers have. */
declare class BarcodeDetector {
  detect(picture: ImageBitmap): Promise<{ rawValue: string }[]>
}

interface DecodeOptions {
  /** `false`: skip the slow search of the whole picture, because the camera soon delivers the next one. */
  searchWholePicture?: boolean
  /** `true`: return all codes, not only IMEIs. */
  acceptsAnyCode?: boolean
}

/** Narrower pictures are enlarged to this width before they are searched, but at most to twice their size. In pixels. */
const minSearchWidth = 1200

/** Returns the different codes in a picture, in the order in which they were found. */
export async function decodeBarcodes(
  picture: ImageBitmap,
  { searchWholePicture = true, acceptsAnyCode = false }: DecodeOptions = {},
): Promise<string[]> {
  const codes = new Set<string>()
  const addCode = (text: string) => {
    const code = acceptsAnyCode ? text.trim() : findImei(text)
    if (code) codes.add(code)
  }

  for (const text of await detectWithBrowser(picture)) addCode(text)
  if (codes.size) return [...codes]

  const [reader, thoroughReader] = await Promise.all([loadBarcodeReader(), loadBarcodeReader(true)])
  const scale = Math.min(2, Math.max(1, minSearchWidth / picture.width))
  // Search strips of a sixteenth of the picture, because the decoder finds only one code at a time.
  const stripHeight = Math.max(24, Math.round(picture.height / 16))
  let top = 0
  while (top + stripHeight / 2 < picture.height && codes.size < 2) {
    const text = await decodeStrip(reader, picture, top, stripHeight, scale)
    if (text) addCode(text)
    // If no code was read, the next strip overlaps this one, because a barcode can be on the border between two.
    top += text ? stripHeight : Math.round(stripHeight / 2)
  }

  if (!codes.size && searchWholePicture) {
    const text = await decodeStrip(thoroughReader, picture, 0, picture.height, scale)
    if (text) addCode(text)
  }
  return [...codes]
}

export async function decodeImageFile(file: Blob, acceptsAnyCode = false): Promise<string[]> {
  const picture = await createImageBitmap(file)
  try {
    return await decodeBarcodes(picture, { acceptsAnyCode })
  } finally {
    picture.close()
  }
}

async function detectWithBrowser(picture: ImageBitmap): Promise<string[]> {
  if (!('BarcodeDetector' in globalThis)) return []
  try {
    const barcodes = await new BarcodeDetector().detect(picture)
    return barcodes.map(({ rawValue }) => rawValue)
  } catch {
    // On some systems the detector exists but doesn't work.
    return []
  }
}

async function decodeStrip(
  reader: BarcodeReader,
  picture: ImageBitmap,
  top: number,
  height: number,
  scale: number,
): Promise<string | undefined> {
  const stripHeight = Math.min(height, picture.height - top)
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(picture.width * scale)
  canvas.height = Math.round(stripHeight * scale)
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  context.drawImage(picture, 0, top, picture.width, stripHeight, 0, 0, canvas.width, canvas.height)
  const strip = context.getImageData(0, 0, canvas.width, canvas.height)
  // Free the memory of the canvas: Safari also counts unused canvases, and soon refuses new ones.
  canvas.width = 0
  return reader(strip).catch(() => undefined)
}
