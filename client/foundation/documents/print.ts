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
 * Prints a document of the server. `prepare` runs before it is fetched. Fails, with nothing printed, when either fails.
 */
export async function printDocument(path: FilePath, prepare?: () => Promise<unknown>): Promise<void> {
  const address = withDocumentLanguage(path)
  if (isNativeApp()) {
    await prepare?.()
    return openWithAuthLink(address, true)
  }
  // Opened before anything is awaited: later the browser would take it for a window that nobody asked for.
  const paper = window.open('', '_blank')
  if (paper) showLoadingPage(paper)
  try {
    await prepare?.()
    const page = await readPage(address)
    if (!paper || paper.closed) return PrintOverlay(page)
    showPage(paper, page)
    paper.focus()
    printSoon(paper)
  } catch (error) {
    paper?.close()
    throw error
  }
}

async function printSoon(paper: Window) {
  // Some browsers print a page that has only just come in as an empty sheet.
  await Promise.all([waitForPage(paper), new Promise((resolve) => setTimeout(resolve, 600))])
  if (!paper.closed) paper.print()
}

/** The page inside the app, for browsers that open no window. */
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
  const bar = document.createElement('div')
  bar.style.cssText = 'display: flex; justify-content: flex-end; gap: 8px; padding: 8px'
  const addButton = (text: TextKey, colours: string, onClick: () => void) => {
    const button = document.createElement('button')
    button.type = 'button'
    button.textContent = translator.lookup(text, language)
    button.style.cssText = `min-height: 48px; padding: 0 20px; border-radius: 12px; font: 700 16px var(--font-sans), var(--font-urdu); ${colours}`
    button.onclick = onClick
    bar.append(button)
  }
  const close = () => {
    leave()
    overlay.remove()
  }
  addButton('common.print', 'background: #0e1613; color: #fff', () => frame.contentWindow?.print())
  addButton('common.close', 'background: #fff; color: #0e1613; border: 1px solid #ccc', close)

  overlay.append(bar, frame)
  document.body.append(overlay)
  showPage(frame.contentWindow!, page)
  // It may have been asked for from a sheet, which must not answer the Escape key meanwhile.
  const leave = stackSheet({ layer: overlay, close })
}

/** The phone's own browser fetches the document by a signed link, and prints or downloads it. */
async function openWithAuthLink(path: FilePath, autoprint: boolean) {
  const { url } = await apiPost('/api/v1/auth/link', {
    path: autoprint ? withQuery(path, 'autoprint=1') : path,
  })
  await openInPhoneBrowser(apiBase + url)
}

/** Downloads a file that the server makes. Its path names the language itself where the file has one. */
export async function downloadFile(path: FilePath, defaultName = 'export.csv'): Promise<void> {
  if (isNativeApp()) return openWithAuthLink(path, false)
  await saveDocumentFile(await fetchDocumentFile(path, defaultName))
}

/** The whole shop's data as one archive. */
export const downloadBackup = () => downloadFile('/api/v1/plan/backup', 'veltora-backup.zip')
