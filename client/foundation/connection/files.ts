import type { PhotoReadings } from '../../../contract/documents.ts'
import { type Failure, fetchWithSession } from './requests.ts'

export type UploadPurpose = 'misc' | 'cnic' | 'seller' | 'device' | 'thumb' | 'signature'

/** Stores a file for the shop; the records that it belongs to keep the path that comes back. */
export async function uploadFile(file: File, purpose: UploadPurpose = 'misc'): Promise<string> {
  const answer = await sendFile(`/api/v1/files?purpose=${encodeURIComponent(purpose)}`, file, file.name)
  return ((await answer.json()) as { path: string }).path
}

/** A local address at which a picture can show a stored file. The caller revokes it when done. */
export async function fileBlobUrl(path: string, shopId?: string): Promise<string> {
  const answer = await fetchWithSession(`/api/v1/files/${path}`, shopId ? { shopId } : {})
  return URL.createObjectURL(await answer.blob())
}

const longestSide = 2000

/** A camera's photo has many megabytes, and somebody waits while it goes up. This keeps a card's small print readable. */
export async function shrinkPhoto(photo: File): Promise<File> {
  if (photo.size < 600_000) return photo
  try {
    const picture = await createImageBitmap(photo)
    const scale = Math.min(1, longestSide / Math.max(picture.width, picture.height))
    const canvas = new OffscreenCanvas(Math.round(picture.width * scale), Math.round(picture.height * scale))
    canvas.getContext('2d')!.drawImage(picture, 0, 0, canvas.width, canvas.height)
    picture.close()
    return new File([await canvas.convertToBlob({ type: 'image/jpeg', quality: 0.85 })], 'photo.jpg')
  } catch {
    return photo
  }
}

/** Offered only where the server can read photos (`useAiStatusQuery`). */
export async function readPhotoWithAi<Kind extends keyof PhotoReadings>(
  photo: File,
  kind: Kind,
): Promise<PhotoReadings[Kind]> {
  const small = await shrinkPhoto(photo)
  const answer = await sendFile(`/api/v1/ai/read-photo?kind=${kind}`, small, small.name || 'photo.jpg', [
    'ai_failed',
    'Could not read the photo',
    'تصویر پڑھی نہیں جا سکی',
  ])
  return answer.json()
}

export const uploadFailed: Failure = ['upload_failed', 'Upload failed', 'اپ لوڈ ناکام']

export function sendFile(path: string, file: Blob, name: string, failure = uploadFailed) {
  const body = new FormData()
  body.append('file', file, name)
  return fetchWithSession(path, { method: 'POST', body, failure })
}
