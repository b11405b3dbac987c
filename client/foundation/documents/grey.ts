/** Up to this difference between red, green and blue (0 to 255), a pixel is grey. */
const maxColourDifference = 24

/**
 * Converts a page to a PNG with sixteen shades of grey, which is a sixth of the size of a JPEG. Returns undefined if the page has
 * colours, or if the browser is too old.
 */
export async function toGreyPng({
  data,
  width,
  height,
}: Pick<ImageData, 'data' | 'width' | 'height'>): Promise<Uint8Array | undefined> {
  if (typeof CompressionStream === 'undefined') return undefined
  // PNG format: two pixels per byte, and a 0 at the beginning of each row.
  const rowLength = 1 + Math.ceil(width / 2)
  const rows = new Uint8Array(rowLength * height)
  for (let y = 0, index = 0; y < height; y++) {
    for (let x = 0; x < width; x++, index += 4) {
      const green = data[index + 1]!
      const hasColour =
        Math.abs(data[index]! - green) > maxColourDifference ||
        Math.abs(data[index + 2]! - green) > maxColourDifference
      if (hasColour) return undefined
      // Reduce the brightness from 0 to 255 to a shade from 0 to 15: 255 / 17 = 15.
      rows[y * rowLength + 1 + (x >> 1)]! |= Math.round(green / 17) << (x % 2 ? 0 : 4)
    }
  }
  const compressedRows = new Blob([rows]).stream().pipeThrough(new CompressionStream('deflate'))
  const bitsPerPixel = 4
  return joinBytes(
    [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a],
    pngChunk('IHDR', [...toFourBytes(width), ...toFourBytes(height), bitsPerPixel, 0, 0, 0, 0]),
    pngChunk('IDAT', new Uint8Array(await new Response(compressedRows).arrayBuffer())),
    pngChunk('IEND', []),
  )
}

function pngChunk(name: string, content: ArrayLike<number>): Uint8Array {
  const nameAndContent = joinBytes(new TextEncoder().encode(name), content)
  let checksum = -1
  for (const byte of nameAndContent) {
    checksum ^= byte
    for (let bit = 0; bit < 8; bit++) checksum = (checksum >>> 1) ^ (checksum & 1 ? 0xedb88320 : 0)
  }
  return joinBytes(toFourBytes(content.length), nameAndContent, toFourBytes(~checksum))
}

const toFourBytes = (value: number) => [24, 16, 8, 0].map((shift) => (value >>> shift) & 0xff)

function joinBytes(...parts: ArrayLike<number>[]): Uint8Array {
  const bytes = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  let offset = 0
  for (const part of parts) {
    bytes.set(part, offset)
    offset += part.length
  }
  return bytes
}
