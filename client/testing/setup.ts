import { cleanup, configure } from '@testing-library/react'
import { afterEach, vi } from 'vitest'
import { slowdownFactor, testTimeouts } from '../../scripts/test-timeouts.ts'
import { loadLanguage } from '../foundation/text/dictionary.ts'

configure({
  // Wait longer than the default second, because loading a file may take longer on a busy machine.
  asyncUtilTimeout: 15_000 * slowdownFactor(),
  // Find a text only on the screen. On a busy machine, screen readers may announce the same text before the test looks for it.
  defaultIgnore: 'script, style, body > .sr-only *',
})
vi.setConfig(testTimeouts(60))

// Load all languages. In the browser, this happens later, while the app is idle.
await Promise.all((['en', 'roman', 'ur'] as const).map(loadLanguage))

// Replace the functions for scrolling: those of the test environment only print errors.
window.scrollTo = () => {}
Element.prototype.scrollIntoView = () => {}
window.ResizeObserver ??= class {
  observe() {}
  unobserve() {}
  disconnect() {}
}
// Give rows a height, because long lists find the first visible row by its position.
Object.defineProperty(HTMLElement.prototype, 'offsetHeight', {
  configurable: true,
  get(this: HTMLElement) {
    return this.dataset.index ? 24 : 0
  },
})

afterEach(() => {
  cleanup()
  localStorage.clear()
  sessionStorage.clear()
})
