import { expect, onTestFinished, test, vi } from 'vitest'
import { serve } from '../../testing/server.ts'
import { readPhotoWithAi } from './files.ts'

test('a photo that is sent to be read is made smaller first', async () => {
  onTestFinished(() => void vi.unstubAllGlobals())
  const requests = serve({ 'POST /ai/read-photo': { imei1: '', imei2: '' } })
  const sides: number[][] = []
  vi.stubGlobal('createImageBitmap', async () => ({ width: 4000, height: 3000, close() {} }))
  vi.stubGlobal(
    'OffscreenCanvas',
    class {
      constructor(...size: number[]) {
        sides.push(size)
      }
      getContext = () => ({ drawImage() {} })
      convertToBlob = async () => new Blob(['small'])
    },
  )
  await readPhotoWithAi(new File([new Uint8Array(700_000)], 'camera.jpg'), 'imei')
  expect(sides).toEqual([[2000, 1500]])
  expect(requests[0]!.body.get('file').size).toBe(5)
})
