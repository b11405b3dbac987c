import { useEffect } from 'react'
import { isPassiveFocus } from '../kit/firstField.ts'
import { type TextValue, translator } from './translator.ts'
import { pickFrom } from './uiLanguage.ts'

let region: HTMLElement | undefined

/**
 * Lasting, and there before its first words: what comes together with them stays unheard. It stands beside the page, which
 * can't be heard under an open sheet.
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

/** Meanwhile a sheet closes and the next screen is drawn. */
const pause = 200
/** By their words. In new elements, or the same words would not be heard a second time. */
const unsaid = new Map<string, HTMLElement>()

/**
 * Tells those who hear the screen what others see at a glance: it was saved, nothing was found. What comes together is heard
 * together, and once. `shown`: until the screen knows of it, too.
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

/** For an alert: it is heard by itself, and says more than "saved". */
export const cancelAnnouncements = () => unsaid.clear()

/** Who has scanned looks for something on this page; another one, to which the scan led, he reads himself. */
let scan = { at: 0, page: '' }
/** In milliseconds: as long as an answer may take. */
const patience = 5000

/** A page that has just been opened has its cursor in an empty field. */
function isSearching() {
  if (location.pathname === scan.page && Date.now() - scan.at < patience) return true
  const place = document.activeElement
  const hasTyped = place instanceof HTMLInputElement ? place.value : !isPassiveFocus(place)
  return Boolean(hasTyped) || new URLSearchParams(location.search).has('q')
}

/** Speaks a note that has come in the place of a list, if the user has looked for something: a new page he reads himself. */
export function useAnnouncement(text: TextValue) {
  const words = pickFrom(translator.language, text)
  useEffect(() => {
    if (isSearching()) announceToScreenReader({ en: words })
    return () => void unsaid.delete(words)
  }, [words])
}
