import { useEffect } from 'react'
import { type TextValue, translator } from './translator.ts'
import { pickInLanguage } from './uiLanguage.ts'

let liveRegion: HTMLElement | undefined

/**
 * Creates the element whose texts are announced by screen readers. Screen readers miss the first text if the element is created
 * together with it. The element is outside the page's content, which an open sheet hides from screen readers.
 */
export function createLiveRegion() {
  if (!liveRegion) {
    liveRegion = document.createElement('div')
    liveRegion.className = 'sr-only'
    liveRegion.setAttribute('role', 'status')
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
  const message = pickInLanguage(translator.language, text)
  pendingTexts.set(message, Object.assign(document.createElement('p'), { textContent: message }))
  await whenShown
  await new Promise((resolve) => setTimeout(resolve, screenChangeMs))
  if (!pendingTexts.has(message)) return
  container.replaceChildren(...pendingTexts.values())
  pendingTexts.clear()
}

/** Drops announcements that are still waiting. Call this before an alert is shown, which screen readers announce themselves. */
export const cancelAnnouncements = () => pendingTexts.clear()

/** Announces a note such as "Nothing found" when it appears. */
export function useAnnouncement(text: TextValue) {
  const message = pickInLanguage(translator.language, text)
  useEffect(() => {
    announceToScreenReader({ en: message })
    return () => void pendingTexts.delete(message)
  }, [message])
}
