import { findImei } from '../format/identity.ts'
import { type BarcodeReader, loadBarcodeReader } from './barcodeReader.ts'

/*
 * Finds barcodes in pictures: with the browser's own detector where there is one, else with our decoder. That one is
 * shown one strip after another, so that it also finds a small barcode anywhere in a large photo.
 */

/** The detector that some browsers bring along. */
declare class BarcodeDetector {
  detect(picture: ImageBitmap): Promise<{ rawValue: string }[]>
}

interface Wanted {
  /** False: only the quick search, as for a camera that shows the next picture anyway. */
  allowWhole?: boolean
  /** True: codes as they are, not only IMEIs. */
  raw?: boolean
}

/** The distinct codes in a picture, in the order found. */
export async function decodeBarcodes(
  picture: ImageBitmap,
  { allowWhole = true, raw = false }: Wanted = {},
): Promise<string[]> {
  const codes = new Set<string>()
  const add = (text: string) => {
    const code = raw ? text.trim() : findImei(text)
    if (code) codes.add(code)
  }

  for (const text of await detectWithBrowser(picture)) add(text)
  if (codes.size) return [...codes]

  const [reader, patientReader] = await Promise.all([loadBarcodeReader(), loadBarcodeReader(true)])
  const scale = Math.min(2, Math.max(1, 1200 / picture.width))
  const height = Math.max(24, Math.round(picture.height / 16))
  let top = 0
  while (top + height / 2 < picture.height && codes.size < 2) {
    const text = await decodeStrip(reader, picture, top, height, scale)
    if (text) add(text)
    // Strips overlap until one is read: a barcode may lie across the border of two.
    top += text ? height : Math.round(height / 2)
  }

  if (!codes.size && allowWhole) {
    const text = await decodeStrip(patientReader, picture, 0, picture.height, scale)
    if (text) add(text)
  }
  return [...codes]
}

export async function decodeImageFile(file: Blob, raw = false): Promise<string[]> {
  const picture = await createImageBitmap(file)
  try {
    return await decodeBarcodes(picture, { raw })
  } finally {
    picture.close()
  }
}

async function detectWithBrowser(picture: ImageBitmap): Promise<string[]> {
  if (!('BarcodeDetector' in globalThis)) return []
  try {
    const found = await new BarcodeDetector().detect(picture)
    return found.map(({ rawValue }) => rawValue)
  } catch {
    // Some systems have a detector in name only.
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
  const band = Math.min(height, picture.height - top)
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(picture.width * scale)
  canvas.height = Math.round(band * scale)
  const pen = canvas.getContext('2d', { willReadFrequently: true })!
  pen.drawImage(picture, 0, top, picture.width, band, 0, 0, canvas.width, canvas.height)
  const strip = pen.getImageData(0, 0, canvas.width, canvas.height)
  // Safari counts the canvases that lie about unused, and soon gives no more: this one is let go at once.
  canvas.width = 0
  return reader(strip).catch(() => undefined)
}
