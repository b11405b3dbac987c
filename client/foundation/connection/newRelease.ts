import { create } from 'zustand'

/** The release of this page. The server refuses requests from a page of another release, except entries from the outbox. */
export const release: string = import.meta.env.VITE_RELEASE ?? ''

/** True if the server has a newer release. Parts of this page may then no longer work. */
export const useIsAppOutdated = create(() => false)

/** Checks whether the server's start page belongs to a newer release. Call this when a page can't be loaded or rendered. */
export async function checkForNewRelease() {
  const ownScript = document.querySelector('script[type=module]')?.getAttribute('src')
  const startPage = await fetch('/', { cache: 'no-store' })
    .then((answer) => (answer.ok ? answer.text() : ''))
    .catch(() => '')
  if (ownScript && startPage && !startPage.includes(ownScript)) useIsAppOutdated.setState(true)
}
