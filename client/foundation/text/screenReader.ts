import { useEffect } from 'react'
import { isPassiveFocus } from '../kit/firstField.ts'
import { type TextValue, translator } from './translator.ts'
import { pickFrom } from './uiLanguage.ts'

let region: HTMLElement | undefined

/**
 * Creates the element whose texts are announced by screen readers. It must exist before its first text. It is outside the page's
 * content, which an open sheet hides from screen readers.
 */
export function createLiveRegion() {
  if (!region) {
    region = document.createElement('div')
    region.className = 'sr-only'
    region.setAttribute('role', 'status')
    // biome-ignore lint/plugin: for as long as the page is open
    window.addEventListener('scan', () => {
      scan = { at: Date.now(), page: location.pathname }
    })
  }
  if (!region.isConnected) document.body.append(region)
  return region
}

/** How many milliseconds to wait until a sheet has closed and the next screen is drawn. */
const pause = 200
/** Texts to announce. Each is a new element, because a screen reader doesn't repeat an unchanged one. */
const unsaid = new Map<string, HTMLElement>()

/**
 * Announces something to users of screen readers, for example that an entry was saved. `shown`: a promise that resolves when the
 * screen shows the result.
 */
export async function announceToScreenReader(text: TextValue, shown?: Promise<unknown>) {
  const place = createLiveRegion()
  const words = pickFrom(translator.language, text)
  unsaid.set(words, Object.assign(document.createElement('p'), { textContent: words }))
  await shown
  await new Promise((later) => setTimeout(later, pause))
  if (!unsaid.has(words)) return
  place.replaceChildren(...unsaid.values())
  unsaid.clear()
}

/** Drops announcements that are still waiting. Call this before an alert is shown, which screen readers announce themselves. */
export const cancelAnnouncements = () => unsaid.clear()

/** The time of the last scan, and the page on which it happened. */
let scan = { at: 0, page: '' }
/** How long after a scan the user still waits for its result, in milliseconds. */
const patience = 5000

/** Whether the user is searching: he has scanned a code or typed into a field, or the URL contains a search. */
function isSearching() {
  if (location.pathname === scan.page && Date.now() - scan.at < patience) return true
  const place = document.activeElement
  const hasTyped = place instanceof HTMLInputElement ? place.value : !isPassiveFocus(place)
  return Boolean(hasTyped) || new URLSearchParams(location.search).has('q')
}

/** Announces a note such as "Nothing found", but only after a search. On a new page, the screen reader reads the note anyway. */
export function useAnnouncement(text: TextValue) {
  const words = pickFrom(translator.language, text)
  useEffect(() => {
    if (isSearching()) announceToScreenReader({ en: words })
    return () => void unsaid.delete(words)
  }, [words])
}
