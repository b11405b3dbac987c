import { useEffect } from 'react'
import { isPassiveFocus } from '../kit/firstField.ts'
import { type TextValue, translator } from './translator.ts'
import { pickFrom } from './uiLanguage.ts'

let region: HTMLElement | undefined

/**
 * Creates the ARIA live region. It must exist before its first text, which would not be announced otherwise. It is outside the
 * page's content, because an open sheet hides that from screen readers.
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
 * Announces to the screen reader what others see: something was saved, nothing was found. Announcements at the same time are
 * combined. `shown` is a promise to wait for, until the screen shows the result.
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

/** Drops pending announcements, for example "saved", because an alert is shown that announces itself. */
export const cancelAnnouncements = () => unsaid.clear()

/** The last scan. While the user stays on that page, he is waiting for its result. */
let scan = { at: 0, page: '' }
/** How long after a scan the user still waits for its result, in milliseconds. */
const patience = 5000

/**
 * Whether the user is searching: he has scanned a code, typed into a field, or the URL contains a search. The focus alone doesn't
 * count, because a new page focuses an empty field.
 */
function isSearching() {
  if (location.pathname === scan.page && Date.now() - scan.at < patience) return true
  const place = document.activeElement
  const hasTyped = place instanceof HTMLInputElement ? place.value : !isPassiveFocus(place)
  return Boolean(hasTyped) || new URLSearchParams(location.search).has('q')
}

/** Announces a note that replaces a list, but only if the user has searched. A new page is read by the screen reader anyway. */
export function useAnnouncement(text: TextValue) {
  const words = pickFrom(translator.language, text)
  useEffect(() => {
    if (isSearching()) announceToScreenReader({ en: words })
    return () => void unsaid.delete(words)
  }, [words])
}
