import { expect, test } from 'vitest'
import { mockPictures } from '../../testing/pictures.ts'
import { mockServer } from '../../testing/server.ts'
import { readPhotoWithAi, shrinkPhoto } from './files.ts'

test.each([
  { size: 'large', bytes: 700_000 },
  // A small photo must be re-encoded, too, because its metadata can contain the place where it was taken.
  { size: 'small', bytes: 70 },
])('a $size photo is re-encoded before it is uploaded for text recognition', async ({ bytes }) => {
  const requests = mockServer({ 'POST /ai/read-photo': { imei1: '', imei2: '' } })
  const drawn = mockPictures()
  await readPhotoWithAi(new File([new Uint8Array(bytes)], 'camera.jpg'), 'imei')
  expect(drawn).toEqual([{ size: [2000, 1500], ground: 'white' }])
  expect(requests[0]!.body.get('file').size).toBe(5)
})

test('a photo file that can’t be decoded is rejected', async () => {
  mockPictures()
  await expect(shrinkPhoto(new File(['x'], 'half.jpg'))).rejects.toThrow('can’t be read')
})
