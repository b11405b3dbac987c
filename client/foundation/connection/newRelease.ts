import { create } from 'zustand'

/** Whether this page belongs to an earlier release whose files are gone, so that parts of it no longer work. */
export const useIsOutdated = create(() => false)

/**
 * When a file can't be loaded, finds out the reason from the server's start page: there is a new release, or just no connection.
 */
export function detectNewRelease() {
  // biome-ignore lint/plugin: for as long as the page is open
  addEventListener('vite:preloadError', async () => {
    const own = document.querySelector('script[type=module]')?.getAttribute('src')
    const page = await fetch('/', { cache: 'no-store' })
      .then((answer) => (answer.ok ? answer.text() : ''))
      .catch(() => '')
    if (own && page && !page.includes(own)) useIsOutdated.setState(true)
  })
}
