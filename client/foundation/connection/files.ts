import type { PhotoReadings } from '../../../contract/documents.ts'
import { ApiError, type Failure, fetchWithSession } from './requests.ts'

export type UploadPurpose = 'misc' | 'cnic' | 'seller' | 'device' | 'thumb' | 'signature'

/** Stores a file for the shop; the records that it belongs to keep the path that comes back. */
export async function uploadFile(file: File, purpose: UploadPurpose = 'misc'): Promise<string> {
  const path = `/api/v1/files?purpose=${encodeURIComponent(purpose)}`
  const answer = await sendFile(path, file, file.name, uploadFailed, sendWatched)
  return ((await answer.json()) as { path: string }).path
}

const longestStandstill = 60_000

/** As `fetch`, which can't tell whether a photo still moves: one that has not for a minute has lost its connection. */
function sendWatched(address: string, { method, headers, body }: RequestInit): Promise<Response> {
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest()
    let patience: ReturnType<typeof setTimeout>
    const waitOn = () => {
      clearTimeout(patience)
      patience = setTimeout(() => request.abort(), longestStandstill)
    }
    request.open(method!, address)
    for (const [name, value] of Object.entries(headers as Record<string, string>))
      request.setRequestHeader(name, value)
    request.upload.onprogress = waitOn
    request.onload = () => {
      const { status, statusText, responseText } = request
      resolve(new Response(responseText, { status, statusText }))
    }
    request.onerror = reject
    request.onabort = reject
    request.onloadend = () => clearTimeout(patience)
    waitOn()
    request.send(body as FormData)
  })
}

/** A local address at which a picture can show a stored file. The caller revokes it when done. */
export async function fileBlobUrl(path: string, shopId?: string): Promise<string> {
  const answer = await fetchWithSession(`/api/v1/files/${path}`, shopId ? { shopId } : {})
  return URL.createObjectURL(await answer.blob())
}

const longestSide = 2000

/**
 * A photo as the shop keeps it, drawn anew: small, since somebody waits while it goes up, yet with a card's small print still to be
 * read, and without the place where it was taken. Fails for half a picture.
 */
export async function shrinkPhoto(photo: File): Promise<File> {
  const picture = await createImageBitmap(photo).catch(() => null)
  if (!picture) throw unreadable()
  const scale = Math.min(1, longestSide / Math.max(picture.width, picture.height))
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(picture.width * scale))
  canvas.height = Math.max(1, Math.round(picture.height * scale))
  const pen = canvas.getContext('2d')!
  // What is see-through would be black.
  pen.fillStyle = 'white'
  pen.fillRect(0, 0, canvas.width, canvas.height)
  pen.drawImage(picture, 0, 0, canvas.width, canvas.height)
  picture.close()
  const small = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/jpeg', 0.85))
  // Safari counts the canvases that lie about unused, and soon gives no more.
  canvas.width = 0
  if (!small) throw unreadable()
  return new File([small], 'photo.jpg', { type: 'image/jpeg' })
}

const unreadable = () =>
  new ApiError(
    0,
    'unreadable_photo',
    'This photo can’t be read. Take it again.',
    'یہ تصویر پڑھی نہیں جا سکتی۔ دوبارہ لیں۔',
  )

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

export function sendFile(
  path: string,
  file: Blob,
  name: string,
  failure = uploadFailed,
  send?: typeof sendWatched,
) {
  const body = new FormData()
  body.append('file', file, name)
  return fetchWithSession(path, { method: 'POST', body, failure, send })
}
