import { useEffect } from 'react'
import { isIdle } from '../kit/firstField.ts'
import { type TextValue, translator } from './translator.ts'
import { pickFrom } from './uiLanguage.ts'

let region: HTMLElement | undefined

/**
 * Lasting, and there before its first words: what comes together with them stays unheard. It stands beside the page, which
 * can't be heard under an open sheet.
 */
function findRegion() {
  if (!region) {
    region = document.createElement('div')
    region.className = 'sr-only'
    region.setAttribute('aria-live', 'polite')
  }
  if (!region.isConnected) document.body.append(region)
  return region
}

/** Meanwhile a sheet closes and the next screen is drawn. */
const pause = 200
let waiting: ReturnType<typeof setTimeout> | undefined

/** Tells those who hear the screen what others see at a glance: it was saved, nothing was found. */
export function speak(text: TextValue) {
  const place = findRegion()
  // In a new element, or the same words would not be heard a second time.
  const words = document.createElement('p')
  words.textContent = pickFrom(translator.language, text)
  hush()
  waiting = setTimeout(() => place.replaceChildren(words), pause)
}

/** For an alert: it is heard by itself, and says more than "saved". */
export const hush = () => clearTimeout(waiting)

/** Speaks a note that has come in the place of a list, if the user searches there: a new page is read from its heading. */
export function useSpoken(text: TextValue) {
  const words = pickFrom(translator.language, text)
  useEffect(() => {
    if (!isIdle(document.activeElement)) speak({ en: words, ur: words, roman: words })
  }, [words])
}
