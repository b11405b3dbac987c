import { pipeline, Readable } from 'node:stream'
import { crc32, createDeflateRaw } from 'node:zlib'
import { Zip, type ZipInputFile } from 'fflate'

export interface Entry {
  path: string
  pieces: Pieces<string | Uint8Array>
  /** A picture gets no smaller. */
  isPacked?: boolean
}
type Pieces<One> = Iterable<One> | AsyncIterable<One>

/**
 * One archive of all entries, in pieces that may leave while the rest is still being read. The packing itself is done in
 * Node's own threads, beside the tills.
 */
export async function* zip(entries: Pieces<Entry>): AsyncGenerator<Uint8Array> {
  const ready: Uint8Array[] = []
  const archive = new Zip((error, bytes) => {
    if (error) throw error
    ready.push(bytes)
  })
  for await (const { path, pieces, isPacked } of entries) {
    const entry: ZipInputFile = { filename: path, size: 0, crc: 0, compression: isPacked ? 0 : 8 }
    archive.add(entry)
    async function* measure() {
      for await (const piece of pieces) {
        const bytes = typeof piece === 'string' ? Buffer.from(piece) : piece
        entry.size += bytes.length
        entry.crc = crc32(bytes, entry.crc)
        yield bytes
      }
    }
    // A failure ends the packer too, and with it the archive.
    const packed = isPacked ? measure() : pipeline(Readable.from(measure()), createDeflateRaw(), () => {})
    for await (const bytes of packed as AsyncIterable<Uint8Array<ArrayBuffer>>) {
      entry.ondata!(null, bytes, false)
      yield* ready.splice(0)
    }
    entry.ondata!(null, new Uint8Array(), true)
  }
  archive.end()
  yield* ready
}
