import { cleanup, configure } from '@testing-library/react'
import { afterEach } from 'vitest'

// What is loaded on first need takes more than the usual second on a busy machine.
configure({ asyncUtilTimeout: 15_000 })

// The test's page has no size and nothing to scroll; it only complains.
window.scrollTo = () => {}
Element.prototype.scrollIntoView = () => {}

afterEach(() => {
  cleanup()
  localStorage.clear()
  sessionStorage.clear()
})
