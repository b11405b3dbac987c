import englishAddress from '@tesseract.js-data/eng/4.0.0_best_int/eng.traineddata.gz?url'
import workerAddress from 'tesseract.js/dist/worker.min.js?url'
import coreAddress from 'tesseract.js-core/tesseract-core-simd-lstm.wasm.js?url'
import { type CnicReading, parseCnicText } from './parseCnicText.ts'

/** Reads the photo of an identity card on the device, without the server. `onProgress` receives the progress, from 0 to 1. */
export async function readCnicOnDevice(
  photo: Blob,
  onProgress: (share: number) => void,
): Promise<CnicReading> {
  const prepared = await prepareCnicImage(photo)
  const recogniser = await startRecogniser(onProgress)
  const read = async (picture: Blob) => parseCnicText((await recogniser.recognize(picture)).data.text)
  try {
    const reading = await read(prepared)
    return reading.cnic || reading.name ? reading : await read(photo)
  } finally {
    await recogniser.terminate()
  }
}

/** Loads the text recognition when the first card is read, because it is several megabytes. It comes from our own server only. */
async function startRecogniser(onProgress: (share: number) => void) {
  const { createWorker, OEM } = await import('tesseract.js')
  return new Promise<Awaited<ReturnType<typeof createWorker>>>((resolve, reject) => {
    createWorker('eng', OEM.LSTM_ONLY, {
      workerPath: workerAddress,
      workerBlobURL: false,
      corePath: coreAddress,
      // The library appends a file name to this path. After a `#`, the appended name has no effect.
      langPath: `${englishAddress}#`,
      logger: ({ status, progress }) => status === 'recognizing text' && onProgress(progress),
      // Reject here, because the promise of `createWorker` never settles if the language data can't be loaded.
      errorHandler: reject,
    }).then(resolve, reject)
  })
}

/** Returns a black-and-white copy of the photo, without the pattern behind the text of the card. */
export async function prepareCnicImage(photo: Blob): Promise<Blob> {
  const picture = await createImageBitmap(photo)
  const scale = Math.min(2, 2000 / picture.width)
  const canvas = document.createElement('canvas')
  canvas.width = Math.round(picture.width * scale)
  canvas.height = Math.round(picture.height * scale)
  const pen = canvas.getContext('2d', { willReadFrequently: true })!
  pen.drawImage(picture, 0, 0, canvas.width, canvas.height)
  picture.close()

  const image = pen.getImageData(0, 0, canvas.width, canvas.height)
  const { data } = image
  for (let i = 0; i < data.length; i += 4) {
    const light = 0.299 * data[i]! + 0.587 * data[i + 1]! + 0.114 * data[i + 2]!
    data.fill(light < 110 ? 0 : 255, i, i + 3)
  }
  pen.putImageData(image, 0, 0)
  const copy = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
  // Free the memory of the canvas now: Safari also counts unused canvases, and soon refuses new ones.
  canvas.width = 0
  if (!copy) throw new Error('The picture is too large for this device')
  return copy
}
