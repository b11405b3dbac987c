import wasmAddress from 'zxing-wasm/reader/zxing_reader.wasm?url'

/** Reads one barcode out of a picture, or nothing. */
export type BarcodeReader = (picture: ImageData) => Promise<string | undefined>

/** The decoder for browsers without one of their own. Its megabyte is loaded when first needed, from our own server. */
export async function loadBarcodeReader(tryHarder = false): Promise<BarcodeReader> {
  const { readBarcodes } = await loadLibrary()
  return async (picture) => {
    const [found] = await readBarcodes(picture, {
      formats: ['Code128', 'Code39'],
      maxNumberOfSymbols: 1,
      tryHarder,
      tryRotate: tryHarder,
      tryInvert: tryHarder,
      tryDownscale: tryHarder,
    })
    return found?.text
  }
}

type Library = typeof import('zxing-wasm/reader')
let library: Promise<Library> | undefined

function loadLibrary() {
  library ??= startLibrary().catch((error) => {
    // Tried again next time: the connection may be back.
    library = undefined
    throw error
  })
  return library
}

async function startLibrary() {
  const loaded = await import('zxing-wasm/reader')
  await loaded.prepareZXingModule({
    overrides: { locateFile: () => wasmAddress },
    fireImmediately: true,
  })
  return loaded
}
