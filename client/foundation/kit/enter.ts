import type { KeyboardEvent } from 'react'
import { findTopmostScope } from './focusMissingField.ts'

/** The `onKeyDown` of a field in which Enter calls `handleEnter` instead of submitting the form. */
export const onEnter = (handleEnter: () => unknown) => (event: KeyboardEvent) => {
  if (event.key !== 'Enter' || event.nativeEvent.isComposing) return
  event.preventDefault()
  handleEnter()
}

/** Clicks the main button (`data-main`) of the page or sheet. A click does nothing while the button is disabled. */
export const clickMainButton = () => findTopmostScope().querySelector<HTMLElement>('[data-main]')?.click()

/**
 * Ignores the repetitions of an Enter key that is held down. Otherwise each one would save again, or confirm a dialog that has
 * just opened.
 */
export function ignoreRepeatedEnter() {
  const handleKeydown = (event: globalThis.KeyboardEvent) => {
    if (event.key !== 'Enter' || !event.repeat || event.target instanceof HTMLTextAreaElement) return
    event.preventDefault()
    event.stopImmediatePropagation()
  }
  // biome-ignore lint/plugin: the listener stays until the page is closed
  window.addEventListener('keydown', handleKeydown, { capture: true })
}
