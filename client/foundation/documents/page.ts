import type { FilePath } from '../../../contract/paths.ts'
import { apiBase } from '../connection/apiBase.ts'
import { createIdleTimeout } from '../connection/requests.ts'
import { toDataUrl } from '../dataUrl.ts'
import { fetchDocument } from './files.ts'

/** How long to wait for data, in milliseconds. The server needs a while for a document that covers several years. */
const maxIdleMs = 60_000

/** Loads a printable page and embeds its fonts, so that nothing has to be loaded later. */
export async function readPage(path: FilePath): Promise<Document> {
  const { signal, readText, end: stopTimer } = createIdleTimeout(maxIdleMs)
  const text = await fetchDocument(path, signal).then(readText).finally(stopTimer)
  const page = new DOMParser().parseFromString(text, 'text/html')
  await inlineWebFonts(page)
  return page
}

/**
 * Shows a page in a window or frame. Its scripts and requests are blocked, because the page contains text that customers typed,
 * and the window can access the session.
 */
export function showPage(target: Window, page: Document): void {
  openWithoutScripts(target)
  const { document } = target
  document.replaceChild(document.importNode(page.documentElement, true), document.documentElement)
}

/** Shows a placeholder in a window that was opened before its page arrived. */
export function showLoadingPage(target: Window): void {
  openWithoutScripts(target)
  const placeholder = target.document.createElement('p')
  placeholder.textContent = '…'
  placeholder.style.cssText = 'margin: 24px; font: 16px sans-serif'
  target.document.body.append(placeholder)
}

const contentSecurityPolicy =
  "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:; form-action 'none'; base-uri 'none'"

function openWithoutScripts({ document }: Window) {
  document.open()
  document.write(
    `<!doctype html><meta http-equiv="content-security-policy" content="${contentSecurityPolicy}"><body>`,
  )
  document.close()
}

/** Waits until the fonts and pictures of a page are ready, but at most six seconds. */
export async function waitForPage({ document }: Window): Promise<void> {
  // Force a layout, because browsers only start to load fonts then.
  document.body.getBoundingClientRect()
  const pictures = Array.from(document.images, (picture) => picture.decode().catch(() => {}))
  const assetsReady = Promise.all([document.fonts.ready, ...pictures])
  await Promise.race([assetsReady, new Promise((resolve) => setTimeout(resolve, 6000))])
}

async function inlineWebFonts(page: Document) {
  const links = page.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"]')
  await Promise.all(
    Array.from(links, async (link) => {
      const style = page.createElement('style')
      // If the fonts can't be loaded, show the page in the device's own fonts.
      style.textContent = await loadCssWithFonts(link.getAttribute('href') ?? '').catch(() => '')
      link.replaceWith(style)
    }),
  )
}

const serverUrl = () => new URL(apiBase || '/', window.location.href)

async function loadCssWithFonts(href: string): Promise<string> {
  const stylesheetUrl = new URL(href, serverUrl())
  const css = await (await fetchFontResource(stylesheetUrl)).text()
  const fontUrls = new Set(Array.from(css.matchAll(/url\(["']?([^"')]+)["']?\)/g), ([, fontUrl]) => fontUrl!))
  const embeddedFonts = await Promise.all(
    Array.from(
      fontUrls,
      async (fontUrl) => [fontUrl, await loadFontAsDataUrl(new URL(fontUrl, stylesheetUrl).href)] as const,
    ),
  )
  return embeddedFonts.reduce((text, [fontUrl, data]) => text.replaceAll(fontUrl, data), css)
}

const webFontCache = new Map<string, Promise<string>>()

/** Returns a font file as a data URL. Each font is loaded once while the app is open. */
function loadFontAsDataUrl(fontUrl: string): Promise<string> {
  const cachedFont = webFontCache.get(fontUrl)
  if (cachedFont) return cachedFont
  const font = fetchFontResource(fontUrl).then(async (answer) => toDataUrl(await answer.blob()))
  webFontCache.set(fontUrl, font)
  // If the font couldn't be loaded, remove it from the cache, so that the next document tries again.
  font.catch(() => webFontCache.delete(fontUrl))
  return font
}

async function fetchFontResource(fontUrl: string | URL) {
  const { signal, end: stopTimer } = createIdleTimeout()
  const answer = await fetch(fontUrl, { signal }).finally(stopTimer)
  if (!answer.ok) throw new Error(`No font at ${fontUrl}`)
  return answer
}
