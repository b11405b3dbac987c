import type { FilePath } from '../../../contract/paths.ts'
import { apiBase } from '../connection/apiBase.ts'
import { createIdleTimeout } from '../connection/requests.ts'
import { toDataUrl } from '../dataUrl.ts'
import { fetchDocument } from './files.ts'

/** In milliseconds. The server may work for a while at a page of some years. */
const longestStandstill = 60_000

/** A printable page of the server, with its fonts inside: nothing of it has to be fetched later. */
export async function readPage(path: FilePath): Promise<Document> {
  const { signal, textOf, end } = createIdleTimeout(longestStandstill)
  const text = await fetchDocument(path, signal).then(textOf).finally(end)
  const page = new DOMParser().parseFromString(text, 'text/html')
  await inlineWebFonts(page)
  return page
}

/**
 * Puts a page into a window or frame of ours. Such a window stands as near to the session as the app itself, and a page
 * holds what customers and suppliers typed. So the policy is in force before the first letter of the page comes in: it
 * runs no script and reaches no address, and can only be looked at and printed.
 */
export function showPage(target: Window, page: Document): void {
  openSealed(target)
  const { document } = target
  document.replaceChild(document.importNode(page.documentElement, true), document.documentElement)
}

/** What stands in a window that was opened before its page arrived. */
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

/** Waits until a shown page looks as it will on paper, but not for ever: it is better printed in another face than not. */
export async function waitForPage({ document }: Window): Promise<void> {
  // Fonts are asked for by the first layout, and until then none is missing.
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
      // Without its fonts a page is still readable in those of the device.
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

/** A font file as a data address, read once for as long as the app is open. */
function readFont(address: string): Promise<string> {
  const known = webFontCache.get(address)
  if (known) return known
  const font = fetchFont(address).then(async (answer) => toDataUrl(await answer.blob()))
  webFontCache.set(address, font)
  // A failure is not remembered: the connection may be back at the next document.
  font.catch(() => webFontCache.delete(address))
  return font
}

async function fetchFont(address: string | URL) {
  const { signal, end } = createIdleTimeout()
  const answer = await fetch(address, { signal }).finally(end)
  if (!answer.ok) throw new Error(`No font at ${address}`)
  return answer
}
