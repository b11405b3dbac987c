import englishDataUrl from '@tesseract.js-data/eng/4.0.0_best_int/eng.traineddata.gz?url'
import workerUrl from 'tesseract.js/dist/worker.min.js?url'
import coreUrl from 'tesseract.js-core/tesseract-core-simd-lstm.wasm.js?url'
import { type CnicReading, parseCnicText } from './parseCnicText.ts'

/** Reads the photo of an identity card on the device, without the server. `onProgress` receives the progress, from 0 to 1. */
export async function readCnicOnDevice(
  photo: Blob,
  onProgress: (fraction: number) => void,
): Promise<CnicReading> {
  const preparedPhoto = await prepareCnicImage(photo)
  const recogniser = await createRecogniser(onProgress)
  const read = async (picture: Blob) => parseCnicText((await recogniser.recognize(picture)).data.text)
  try {
    const cardDetails = await read(preparedPhoto)
    return cardDetails.cnic || cardDetails.name ? cardDetails : await read(photo)
  } finally {
    await recogniser.terminate()
  }
}

/** Loads the text recognition when the first card is read, because it is several megabytes. It comes from our own server only. */
async function createRecogniser(onProgress: (fraction: number) => void) {
  const { createWorker, OEM } = await import('tesseract.js')
  return new Promise<Awaited<ReturnType<typeof createWorker>>>((resolve, reject) => {
    createWorker('eng', OEM.LSTM_ONLY, {
      workerPath: workerUrl,
      workerBlobURL: false,
      corePath: coreUrl,
      // The library appends a file name to this path. After a `#`, the appended name has no effect.
      langPath: `${englishDataUrl}#`,
      logger: ({ status, progress }) => status === 'recognizing text' && onProgress(progress),
      // Reject here, because the promise of `createWorker` never settles if the language data can't be loaded.
      errorHandler: reject,
    }).then(resolve, reject)
  })
}

/** The width to which a photo is scaled for the text recognition, in pixels. */
const recognitionWidth = 2000
const maxEnlargement = 2
/** Darker points are text, and all others are paper. 0 is black, 255 is white. */
const minPaperBrightness = 110

/** Returns a black-and-white copy of the photo, without the pattern behind the text of the card. */
async function prepareCnicImage(photo: Blob): Promise<Blob> {
  const bitmap = await createImageBitmap(photo)
  const scale = Math.min(maxEnlargement, recognitionWidth / bitmap.width)
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(bitmap.width * scale)
  canvas.height = Math.round(bitmap.height * scale)
  const context = canvas.getContext('2d', { willReadFrequently: true })!
  context.drawImage(bitmap, 0, 0, canvas.width, canvas.height)
  bitmap.close()

  const image = context.getImageData(0, 0, canvas.width, canvas.height)
  const { data } = image
  for (let i = 0; i < data.length; i += 4) {
    const brightness = 0.299 * data[i]! + 0.587 * data[i + 1]! + 0.114 * data[i + 2]!
    data.fill(brightness < minPaperBrightness ? 0 : 255, i, i + 3)
  }
  context.putImageData(image, 0, 0)
  const copy = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
  // Free the memory of the canvas now: Safari also counts unused canvases, and soon refuses new ones.
  canvas.width = 0
  if (!copy) throw new Error('The picture is too large for this device')
  return copy
}
