import { onTestFinished, vi } from 'vitest'

/** Replaces the browser's image functions, which the test environment lacks. Returns a list of what was drawn. */
export function mockPictures(width = 4000, height = 3000) {
  const drawn: { size: [number, number]; ground: unknown }[] = []
  vi.stubGlobal('createImageBitmap', async (photo: File) => {
    if (photo.name.startsWith('half')) throw new DOMException('', 'InvalidStateError')
    return { width, height, close() {} }
  })
  const pen = {
    fillStyle: '',
    fillRect() {},
    drawImage() {},
    beginPath() {},
    moveTo() {},
    lineTo() {},
    stroke() {},
  }
  const context = vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(pen as never)
  const toBlob = vi.spyOn(HTMLCanvasElement.prototype, 'toBlob').mockImplementation(function (this, done) {
    drawn.push({ size: [this.width, this.height], ground: pen.fillStyle })
    done(new Blob(['small']))
  })
  onTestFinished(() => {
    context.mockRestore()
    toBlob.mockRestore()
    vi.unstubAllGlobals()
  })
  return drawn
}
