import { create } from 'zustand'

/** True if the server has a newer release. Files of this page may then be gone, so that parts of it no longer work. */
export const useIsAppOutdated = create(() => false)

/** When a file can't be loaded, checks whether the server's start page belongs to a newer release. */
export function detectNewRelease() {
  // biome-ignore lint/plugin: for as long as the page is open
  addEventListener('vite:preloadError', async () => {
    const ownScript = document.querySelector('script[type=module]')?.getAttribute('src')
    const startPage = await fetch('/', { cache: 'no-store' })
      .then((answer) => (answer.ok ? answer.text() : ''))
      .catch(() => '')
    if (ownScript && startPage && !startPage.includes(ownScript)) useIsAppOutdated.setState(true)
  })
}
