import type { FilePath } from '../../../contract/paths.ts'
import type { TextKey } from '../../texts/index.ts'
import { apiBase } from '../connection/apiBase.ts'
import { apiPost } from '../connection/requests.ts'
import { stackSheet } from '../kit/sheetStack.ts'
import { isNativeApp, openInPhoneBrowser } from '../native.ts'
import { translator } from '../text/translator.ts'
import { fetchDocumentFile, saveDocumentFile } from './files.ts'
import { withDocumentLanguage, withQuery } from './language.ts'
import { readPage, showLoadingPage, showPage, waitForPage } from './page.ts'

/**
 * Prints a document of the server. `prepare` runs before the document is loaded. If either fails, nothing is printed and the
 * error is thrown.
 */
export async function printDocument(path: FilePath, prepare?: () => Promise<unknown>): Promise<void> {
  const documentPath = withDocumentLanguage(path)
  if (isNativeApp()) {
    await prepare?.()
    return openWithAuthLink(documentPath, 'print')
  }
  // Open the window before any `await`. Later, the browser would block it as a popup.
  const printWindow = window.open('', '_blank')
  if (printWindow) showLoadingPage(printWindow)
  try {
    await prepare?.()
    const page = await readPage(documentPath)
    if (!printWindow || printWindow.closed) return PrintOverlay(page)
    showPage(printWindow, page)
    printWindow.focus()
    printWhenReady(printWindow)
  } catch (error) {
    printWindow?.close()
    throw error
  }
}

async function printWhenReady(printWindow: Window) {
  // Wait at least 600 ms: some browsers print a page that has just arrived as an empty sheet.
  await Promise.all([waitForPage(printWindow), new Promise((resolve) => setTimeout(resolve, 600))])
  if (!printWindow.closed) printWindow.print()
}

/**
 * Shows the page inside the app, for browsers that open no window. This function isn't a React component: it creates the elements
 * itself.
 */
function PrintOverlay(page: Document) {
  const overlay = document.createElement('div')
  overlay.className = 'print-overlay'
  overlay.dir = page.documentElement.dir || 'ltr'
  overlay.style.cssText =
    'position: fixed; inset: 0; z-index: 1000; display: flex; flex-direction: column; background: #fff'

  const frame = document.createElement('iframe')
  frame.sandbox.add('allow-same-origin', 'allow-modals')
  frame.style.cssText = 'flex: 1; width: 100%; border: 0'

  const language = page.documentElement.lang === 'ur' ? 'ur' : 'en'
  const buttonBar = document.createElement('div')
  buttonBar.style.cssText = 'display: flex; justify-content: flex-end; gap: 8px; padding: 8px'
  const addButton = (text: TextKey, colours: string, onClick: () => void) => {
    const button = document.createElement('button')
    button.type = 'button'
    button.textContent = translator.lookup(text, language)
    button.style.cssText = `min-height: 48px; padding: 0 20px; border-radius: 12px; font: 700 16px var(--font-sans), var(--font-urdu); ${colours}`
    button.onclick = onClick
    buttonBar.append(button)
  }
  const close = () => {
    removeFromStack()
    overlay.remove()
  }
  addButton('common.print', 'background: #0e1613; color: #fff', () => frame.contentWindow?.print())
  addButton('common.close', 'background: #fff; color: #0e1613; border: 1px solid #ccc', close)

  overlay.append(buttonBar, frame)
  document.body.append(overlay)
  showPage(frame.contentWindow!, page)
  // Register the overlay like a sheet, so that Escape closes it and not the sheet below.
  const removeFromStack = stackSheet({ layer: overlay, close })
}

/**
 * Opens the document in the phone's own browser, which prints or downloads it. The link contains a token, because that browser
 * isn't signed in.
 */
async function openWithAuthLink(path: FilePath, purpose: 'print' | 'download') {
  const { url } = await apiPost('/api/v1/auth/link', {
    path: purpose === 'print' ? withQuery(path, 'autoprint=1') : path,
  })
  await openInPhoneBrowser(apiBase + url)
}

/** Downloads a file that the server creates. If the file exists in several languages, `path` must name one. */
export async function downloadFile(path: FilePath, defaultName = 'export.csv'): Promise<void> {
  if (isNativeApp()) return openWithAuthLink(path, 'download')
  await saveDocumentFile(await fetchDocumentFile(path, defaultName))
}

/** Downloads all data of the shop as an archive. */
export const downloadBackup = () => downloadFile('/api/v1/plan/backup', 'veltora-backup.zip')
