import type { KeyboardEvent } from 'react'
import { topmostScope } from './focusMissingField.ts'

/** The `onKeyDown` of a field whose Enter does something of its own, instead of sending the form around it. */
export const onEnter = (act: () => unknown) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
  event.preventDefault()
  act()
}

/**
 * Where no form stands around the fields, Enter presses the page's or sheet's button with `data-main`. It calls nothing
 * itself: what holds the button back would not hold the key.
 */
export const clickMainButton = () => topmostScope().querySelector<HTMLElement>('[data-main]')?.click()

/** A key that is held down counts once: else each repetition saves again, or answers what has opened meanwhile. */
export function ignoreRepeatedEnter() {
  const heed = (event: globalThis.KeyboardEvent) => {
    if (event.key !== 'Enter' || !event.repeat || event.target instanceof HTMLTextAreaElement) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  // biome-ignore lint/plugin: for as long as the page is open
  window.addEventListener('keydown', heed, { capture: true })
}
