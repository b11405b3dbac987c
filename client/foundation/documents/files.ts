import type { FilePath } from '../../../contract/paths.ts'
import { fetchWithSession } from '../connection/requests.ts'
import { isNativeApp, saveToDocumentsFolder, shareFromPhone } from '../native.ts'
import { stripInvisibleMarks } from '../text/invisibleMarks.ts'

/** A document that a screen offers. */
export interface DocumentRequest {
  /** The path with its query. The language is added when the file is made. */
  path: FilePath
  /** The file name without extension. */
  name: string
}

export interface DocumentFile {
  blob: Blob
  /** The file name with its extension. */
  name: string
}

/** Loads a page or file from the server. A refusal throws an error with the server's message. */
export const fetchDocument = (path: FilePath, idleTimeoutSignal?: AbortSignal): Promise<Response> =>
  fetchWithSession(path, { idleTimeoutSignal })

/** Downloads a file. If the server sends no name for it, the file gets `defaultName`. */
export async function fetchDocumentFile(path: FilePath, defaultName: string): Promise<DocumentFile> {
  const answer = await fetchDocument(path)
  const [, name] = /filename="([^"]+)"/.exec(answer.headers.get('content-disposition') ?? '') ?? []
  return { blob: await answer.blob(), name: name ?? stripInvisibleMarks(defaultName) }
}

/** Saves a file, and returns where: in the phone's Documents folder or in the browser's downloads. */
export async function saveDocumentFile(file: DocumentFile): Promise<'documents' | 'downloads'> {
  if (isNativeApp()) {
    await saveToDocumentsFolder(file.blob, file.name)
    return 'documents'
  }
  const link = document.createElement('a')
  link.href = URL.createObjectURL(file.blob)
  link.download = file.name
  link.hidden = true
  document.body.append(link)
  link.click()
  link.remove()
  // Wait before revoking the URL, because the browser reads the file after the click.
  setTimeout(() => URL.revokeObjectURL(link.href), 4000)
  return 'downloads'
}

/**
 * Opens the device's share menu. Returns `saved` if this browser can't share files and has downloaded the file instead. Throws a
 * `NotAllowedError` if the user's tap was too long ago.
 */
export async function shareDocumentFile(file: DocumentFile, title: string): Promise<'shared' | 'saved'> {
  try {
    if (isNativeApp()) {
      await shareFromPhone(file.blob, file.name, title)
      return 'shared'
    }
    const type = file.blob.type || 'application/octet-stream'
    const content = { title, files: [new File([file.blob], file.name, { type })] }
    if (navigator.canShare?.(content)) {
      await navigator.share(content)
      return 'shared'
    }
  } catch (error) {
    // The user has closed the share menu.
    if (isCancelError(error as Error)) return 'shared'
    throw error
  }
  await saveDocumentFile(file)
  return 'saved'
}

const isCancelError = ({ name, message }: Error) => name === 'AbortError' || /cancel/i.test(message)
