import { onTestFinished, vi } from 'vitest'

/** Replaces the browser's image functions, which the test environment lacks. Returns a list of what was drawn. */
export function mockPictures(width = 4000, height = 3000) {
  const drawnPictures: { size: [number, number]; ground: unknown }[] = []
  vi.stubGlobal('createImageBitmap', async (photo: File) => {
    if (photo.name.startsWith('half')) throw new DOMException('', 'InvalidStateError')
    return { width, height, close() {} }
  })
  const mockContext = {
    fillStyle: '',
    fillRect() {},
    drawImage() {},
    beginPath() {},
    moveTo() {},
    lineTo() {},
    stroke() {},
  }
  const context = vi.spyOn(HTMLCanvasElement.prototype, 'getContext').mockReturnValue(mockContext as never)
  const toBlob = vi.spyOn(HTMLCanvasElement.prototype, 'toBlob').mockImplementation(function (this, done) {
    drawnPictures.push({ size: [this.width, this.height], ground: mockContext.fillStyle })
    done(new Blob(['small']))
  })
  onTestFinished(() => {
    context.mockRestore()
    toBlob.mockRestore()
    vi.unstubAllGlobals()
  })
  return drawnPictures
}
