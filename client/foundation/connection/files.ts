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

/** Offered only where the server can read photos (`useAiStatusQuery`). */
export async function readPhotoWithAi<Kind extends keyof PhotoReadings>(
  photo: File | Blob,
  kind: Kind,
): Promise<PhotoReadings[Kind]> {
  const name = (photo instanceof File && photo.name) || 'photo.jpg'
  const answer = await sendFile(`/api/v1/ai/read-photo?kind=${kind}`, photo, name, [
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
