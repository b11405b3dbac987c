import type { PhotoReadings } from '../../../contract/documents.ts'
import { ApiError, type FallbackError, fetchWithSession } from './requests.ts'

/** What the uploaded picture shows. `cnic`: an identity card. `thumb`: a thumbprint. */
export type UploadPurpose = 'misc' | 'cnic' | 'seller' | 'device' | 'thumb' | 'signature'

/** Uploads a file for the shop, and returns the path that the record stores. */
export async function uploadFile(file: File, purpose: UploadPurpose = 'misc'): Promise<string> {
  const path = `/api/v1/files?purpose=${encodeURIComponent(purpose)}`
  const answer = await sendFile(path, file, file.name, uploadFailure, uploadWithIdleTimeout)
  return ((await answer.json()) as { path: string }).path
}

const maxIdleMs = 60_000

/** Works like `fetch`, but aborts an upload that has made no progress for a minute. `fetch` doesn't report progress. */
function uploadWithIdleTimeout(url: string, { method, headers, body }: RequestInit): Promise<Response> {
  return new Promise((resolve, reject) => {
    const request = new XMLHttpRequest()
    let idleTimer: ReturnType<typeof setTimeout>
    const restartTimer = () => {
      clearTimeout(idleTimer)
      idleTimer = setTimeout(() => request.abort(), maxIdleMs)
    }
    request.open(method!, url)
    for (const [name, value] of Object.entries(headers as Record<string, string>))
      request.setRequestHeader(name, value)
    request.upload.onprogress = restartTimer
    request.onload = () => {
      const { status, statusText, responseText } = request
      resolve(new Response(responseText, { status, statusText }))
    }
    request.onerror = reject
    request.onabort = reject
    request.onloadend = () => clearTimeout(idleTimer)
    restartTimer()
    request.send(body as FormData)
  })
}

/** Loads a stored file and returns a local URL for displaying it. The caller must revoke the URL. */
export async function fileBlobUrl(path: string, shopId?: string): Promise<string> {
  const answer = await fetchWithSession(`/api/v1/files/${path}`, shopId ? { shopId } : {})
  return URL.createObjectURL(await answer.blob())
}

const maxSidePixels = 2000

/**
 * Makes a photo smaller, but keeps it large enough to read an identity card. This also removes the place where the photo was
 * taken. Throws if the photo is incomplete.
 */
export async function shrinkPhoto(photo: File): Promise<File> {
  const picture = await createImageBitmap(photo).catch(() => null)
  if (!picture) throw createUnreadablePhotoError()
  const scale = Math.min(1, maxSidePixels / Math.max(picture.width, picture.height))
  const canvas = document.createElement('canvas')
  canvas.width = Math.max(1, Math.round(picture.width * scale))
  canvas.height = Math.max(1, Math.round(picture.height * scale))
  const context = canvas.getContext('2d')!
  // Give the picture a white background, because transparent areas would become black.
  context.fillStyle = 'white'
  context.fillRect(0, 0, canvas.width, canvas.height)
  context.drawImage(picture, 0, 0, canvas.width, canvas.height)
  picture.close()
  const jpeg = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/jpeg', 0.85))
  // Free the memory of the canvas: Safari also counts unused canvases, and soon refuses new ones.
  canvas.width = 0
  if (!jpeg) throw createUnreadablePhotoError()
  return new File([jpeg], 'photo.jpg', { type: 'image/jpeg' })
}

const createUnreadablePhotoError = () =>
  new ApiError(
    0,
    'unreadable_photo',
    'This photo can’t be read. Take it again.',
    'یہ تصویر پڑھی نہیں جا سکتی۔ دوبارہ لیں۔',
  )

/** Reads a photo on the server. Offer it only if the server supports this (`useAiStatusQuery`). */
export async function readPhotoWithAi<Kind extends keyof PhotoReadings>(
  photo: File,
  kind: Kind,
): Promise<PhotoReadings[Kind]> {
  const smallPhoto = await shrinkPhoto(photo)
  const answer = await sendFile(
    `/api/v1/ai/read-photo?kind=${kind}`,
    smallPhoto,
    smallPhoto.name || 'photo.jpg',
    ['ai_failed', 'Could not read the photo', 'تصویر پڑھی نہیں جا سکی'],
  )
  return answer.json()
}

export const uploadFailure: FallbackError = ['upload_failed', 'Upload failed', 'اپ لوڈ ناکام']

export function sendFile(
  path: string,
  file: Blob,
  name: string,
  fallbackError = uploadFailure,
  customFetch?: typeof uploadWithIdleTimeout,
) {
  const body = new FormData()
  body.append('file', file, name)
  return fetchWithSession(path, { method: 'POST', body, fallbackError, customFetch })
}
