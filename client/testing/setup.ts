import { cleanup, configure } from '@testing-library/react'
import { afterEach, vi } from 'vitest'
import { slowness, testTimeouts } from '../../scripts/test-timeouts.ts'
import { loadLanguage } from '../foundation/text/dictionary.ts'

// What is loaded on first need takes more than the usual second on a busy machine.
configure({ asyncUtilTimeout: 15_000 * slowness() })
vi.setConfig(testTimeouts(60))

// In the browser these come in a quiet moment.
await Promise.all((['en', 'roman', 'ur'] as const).map(loadLanguage))

// The test's page has no size and nothing to scroll; it only complains.
window.scrollTo = () => {}
Element.prototype.scrollIntoView = () => {}
window.ResizeObserver ??= class {
  observe() {}
  unobserve() {}
  disconnect() {}
}
// Rows without a height would all stand at one place, and a long list could not tell which is the first in sight.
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
