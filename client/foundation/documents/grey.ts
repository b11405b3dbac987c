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
  for (let y = 0, at = 0; y < height; y++) {
    for (let x = 0; x < width; x++, at += 4) {
      const green = data[at + 1]!
      if (Math.abs(data[at]! - green) > 24 || Math.abs(data[at + 2]! - green) > 24) return undefined
      rows[y * rowLength + 1 + (x >> 1)]! |= Math.round(green / 17) << (x % 2 ? 0 : 4)
    }
  }
  const packed = new Blob([rows]).stream().pipeThrough(new CompressionStream('deflate'))
  const bitsPerPixel = 4
  return join(
    [0x89, 0x50, 0x4e, 0x47, 0x0d, 0x0a, 0x1a, 0x0a],
    chunk('IHDR', [...fourBytes(width), ...fourBytes(height), bitsPerPixel, 0, 0, 0, 0]),
    chunk('IDAT', new Uint8Array(await new Response(packed).arrayBuffer())),
    chunk('IEND', []),
  )
}

function chunk(name: string, content: ArrayLike<number>): Uint8Array {
  const named = join(new TextEncoder().encode(name), content)
  let check = -1
  for (const byte of named) {
    check ^= byte
    for (let bit = 0; bit < 8; bit++) check = (check >>> 1) ^ (check & 1 ? 0xedb88320 : 0)
  }
  return join(fourBytes(content.length), named, fourBytes(~check))
}

const fourBytes = (value: number) => [24, 16, 8, 0].map((shift) => (value >>> shift) & 0xff)

function join(...parts: ArrayLike<number>[]): Uint8Array {
  const whole = new Uint8Array(parts.reduce((length, part) => length + part.length, 0))
  let at = 0
  for (const part of parts) {
    whole.set(part, at)
    at += part.length
  }
  return whole
}
