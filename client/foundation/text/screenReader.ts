import { useEffect } from 'react'
import { isPassiveFocus } from '../kit/firstField.ts'
import { type TextValue, translator } from './translator.ts'
import { pickFrom } from './uiLanguage.ts'

let liveRegion: HTMLElement | undefined

/**
 * Creates the element whose texts are announced by screen readers. It must exist before its first text. It is outside the page's
 * content, which an open sheet hides from screen readers.
 */
export function createLiveRegion() {
  if (!liveRegion) {
    liveRegion = document.createElement('div')
    liveRegion.className = 'sr-only'
    liveRegion.setAttribute('role', 'status')
    // biome-ignore lint/plugin: for as long as the page is open
    window.addEventListener('scan', () => {
      lastScan = { at: Date.now(), page: location.pathname }
    })
  }
  if (!liveRegion.isConnected) document.body.append(liveRegion)
  return liveRegion
}

/** How many milliseconds to wait until a sheet has closed and the next screen is drawn. */
const screenChangeMs = 200
/** Texts to announce. Each is a new element, because a screen reader doesn't repeat an unchanged one. */
const pendingTexts = new Map<string, HTMLElement>()

/**
 * Announces something to users of screen readers, for example that an entry was saved. `whenShown`: a promise that resolves when
 * the screen shows the result.
 */
export async function announceToScreenReader(text: TextValue, whenShown?: Promise<unknown>) {
  const container = createLiveRegion()
  const message = pickFrom(translator.language, text)
  pendingTexts.set(message, Object.assign(document.createElement('p'), { textContent: message }))
  await whenShown
  await new Promise((resolve) => setTimeout(resolve, screenChangeMs))
  if (!pendingTexts.has(message)) return
  container.replaceChildren(...pendingTexts.values())
  pendingTexts.clear()
}

/** Drops announcements that are still waiting. Call this before an alert is shown, which screen readers announce themselves. */
export const cancelAnnouncements = () => pendingTexts.clear()

/** The time of the last scan, and the page on which it happened. */
let lastScan = { at: 0, page: '' }
/** How long after a scan the user still waits for its result, in milliseconds. */
const scanResultTimeoutMs = 5000

/** Whether the user is searching: he has scanned a code or typed into a field, or the URL contains a search. */
function isSearching() {
  if (location.pathname === lastScan.page && Date.now() - lastScan.at < scanResultTimeoutMs) return true
  const field = document.activeElement
  const hasTyped = field instanceof HTMLInputElement ? field.value : !isPassiveFocus(field)
  return Boolean(hasTyped) || new URLSearchParams(location.search).has('q')
}

/** Announces a note such as "Nothing found", but only after a search. On a new page, the screen reader reads the note anyway. */
export function useAnnouncement(text: TextValue) {
  const message = pickFrom(translator.language, text)
  useEffect(() => {
    if (isSearching()) announceToScreenReader({ en: message })
    return () => void pendingTexts.delete(message)
  }, [message])
}
