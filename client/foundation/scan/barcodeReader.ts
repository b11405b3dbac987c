import wasmUrl from 'zxing-wasm/reader/zxing_reader.wasm?url'

/** Reads one barcode from a picture. Returns undefined if there is none. */
export type BarcodeReader = (picture: ImageData) => Promise<string | undefined>

/** Loads the decoder for browsers without their own. It is one megabyte, so it is only loaded when it is needed. */
export async function loadBarcodeReader(tryHarder = false): Promise<BarcodeReader> {
  const { readBarcodes } = await loadLibrary()
  return async (picture) => {
    const [barcode] = await readBarcodes(picture, {
      formats: ['Code128', 'Code39'],
      maxNumberOfSymbols: 1,
      tryHarder,
      tryRotate: tryHarder,
      tryInvert: tryHarder,
      tryDownscale: tryHarder,
    })
    return barcode?.text
  }
}

type Library = typeof import('zxing-wasm/reader')
let pendingLibrary: Promise<Library> | undefined

function loadLibrary() {
  pendingLibrary ??= startLibrary().catch((error) => {
    // Forget the failed load, so that the next scan tries again.
    pendingLibrary = undefined
    throw error
  })
  return pendingLibrary
}

async function startLibrary() {
  const library = await import('zxing-wasm/reader')
  await library.prepareZXingModule({
    overrides: { locateFile: () => wasmUrl },
    fireImmediately: true,
  })
  return library
}
