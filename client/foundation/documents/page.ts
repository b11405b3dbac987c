import type { FilePath } from '../../../contract/paths.ts'
import { apiBase } from '../connection/apiBase.ts'
import { createIdleTimeout } from '../connection/requests.ts'
import { toDataUrl } from '../dataUrl.ts'
import { fetchDocument } from './files.ts'

/** How long to wait for data, in milliseconds. The server needs a while for a document that covers several years. */
const longestStandstill = 60_000

/** Loads a printable page and embeds its fonts, so that nothing has to be loaded later. */
export async function readPage(path: FilePath): Promise<Document> {
  const { signal, textOf, end } = createIdleTimeout(longestStandstill)
  const text = await fetchDocument(path, signal).then(textOf).finally(end)
  const page = new DOMParser().parseFromString(text, 'text/html')
  await inlineWebFonts(page)
  return page
}

/**
 * Shows a page in a window or frame. Its scripts and requests are blocked, because the page contains text that customers typed,
 * and the window can access the session.
 */
export function showPage(target: Window, page: Document): void {
  openSealed(target)
  const { document } = target
  document.replaceChild(document.importNode(page.documentElement, true), document.documentElement)
}

/** Shows a placeholder in a window that was opened before its page arrived. */
export function showLoadingPage(target: Window): void {
  openSealed(target)
  const line = target.document.createElement('p')
  line.textContent = '…'
  line.style.cssText = 'margin: 24px; font: 16px sans-serif'
  target.document.body.append(line)
}

const policy =
  "default-src 'none'; style-src 'unsafe-inline'; img-src data:; font-src data:; form-action 'none'; base-uri 'none'"

function openSealed({ document }: Window) {
  document.open()
  document.write(`<!doctype html><meta http-equiv="content-security-policy" content="${policy}"><body>`)
  document.close()
}

/** Waits until the fonts and pictures of a page are ready, but at most six seconds. */
export async function waitForPage({ document }: Window): Promise<void> {
  // Force a layout, because browsers only start to load fonts then.
  document.body.getBoundingClientRect()
  const pictures = Array.from(document.images, (picture) => picture.decode().catch(() => {}))
  const complete = Promise.all([document.fonts.ready, ...pictures])
  await Promise.race([complete, new Promise((resolve) => setTimeout(resolve, 6000))])
}

async function inlineWebFonts(page: Document) {
  const links = page.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"]')
  await Promise.all(
    Array.from(links, async (link) => {
      const style = page.createElement('style')
      // If the fonts can't be loaded, show the page in the device's own fonts.
      style.textContent = await readFonts(link.getAttribute('href') ?? '').catch(() => '')
      link.replaceWith(style)
    }),
  )
}

const serverAddress = () => new URL(apiBase || '/', window.location.href)

async function readFonts(href: string): Promise<string> {
  const sheet = new URL(href, serverAddress())
  const css = await (await fetchFont(sheet)).text()
  const addresses = new Set(
    Array.from(css.matchAll(/url\(["']?([^"')]+)["']?\)/g), ([, address]) => address!),
  )
  const embedded = await Promise.all(
    Array.from(
      addresses,
      async (address) => [address, await readFont(new URL(address, sheet).href)] as const,
    ),
  )
  return embedded.reduce((text, [address, data]) => text.replaceAll(address, data), css)
}

const webFontCache = new Map<string, Promise<string>>()

/** Returns a font file as a data URL. Each font is loaded once while the app is open. */
function readFont(address: string): Promise<string> {
  const known = webFontCache.get(address)
  if (known) return known
  const font = fetchFont(address).then(async (answer) => toDataUrl(await answer.blob()))
  webFontCache.set(address, font)
  // If the font couldn't be loaded, remove it from the cache, so that the next document tries again.
  font.catch(() => webFontCache.delete(address))
  return font
}

async function fetchFont(address: string | URL) {
  const { signal, end } = createIdleTimeout()
  const answer = await fetch(address, { signal }).finally(end)
  if (!answer.ok) throw new Error(`No font at ${address}`)
  return answer
}
