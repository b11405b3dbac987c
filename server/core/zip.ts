import { pipeline, Readable } from 'node:stream'
import { crc32, createDeflateRaw } from 'node:zlib'
import { Zip, type ZipInputFile } from 'fflate'

export interface ZipEntry {
  path: string
  content: Pieces<string | Uint8Array>
  /** True for pictures, which are compressed already: the archive stores them as they are. */
  isAlreadyCompressed?: boolean
}
type Pieces<Piece> = Iterable<Piece> | AsyncIterable<Piece>

/** Creates a zip archive in pieces, which are sent while the rest is still being read. */
export async function* zip(entries: Pieces<ZipEntry>): AsyncGenerator<Uint8Array> {
  const finishedChunks: Uint8Array[] = []
  const archive = new Zip((error, bytes) => {
    if (error) throw error
    finishedChunks.push(bytes)
  })
  for await (const { path, content, isAlreadyCompressed } of entries) {
    const entry: ZipInputFile = { filename: path, size: 0, crc: 0, compression: isAlreadyCompressed ? 0 : 8 }
    archive.add(entry)
    async function* readAndMeasure() {
      for await (const piece of content) {
        const bytes = typeof piece === 'string' ? Buffer.from(piece) : piece
        entry.size += bytes.length
        entry.crc = crc32(bytes, entry.crc)
        yield bytes
      }
    }
    // If the input fails, the compressor and the archive end, too.
    const compressed = isAlreadyCompressed
      ? readAndMeasure()
      : pipeline(Readable.from(readAndMeasure()), createDeflateRaw(), () => {})
    for await (const bytes of compressed as AsyncIterable<Uint8Array<ArrayBuffer>>) {
      entry.ondata!(null, bytes, false)
      yield* finishedChunks.splice(0)
    }
    entry.ondata!(null, new Uint8Array(), true)
  }
  archive.end()
  yield* finishedChunks
}
