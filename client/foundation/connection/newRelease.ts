import { create } from 'zustand'

/** Whether this page belongs to an earlier release, and a file that it needed is gone: parts of it no longer work. */
export const useIsOutdated = create(() => false)

/** A file that can't be loaded may be missing for good, or only for lack of a connection: the server's page tells. */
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
