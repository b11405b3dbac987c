import { useLayoutEffect } from 'react'
import { useLocation, useNavigationType } from 'react-router'

/** The scroll position of each history entry. */
const places = new Map<string, number>()

/** Opens new pages at their top, and restores the scroll position after going back. */
export function useScrollRestoration() {
  const { key, pathname } = useLocation()
  const move = useNavigationType()

  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each entry of the history
  useLayoutEffect(() => {
    if (move === 'PUSH') window.scrollTo(0, 0)
    if (move === 'POP') window.scrollTo(0, places.get(key) ?? 0)
  }, [key])
  // This runs only when the path changes. A new filter or step must not scroll the page.
  // biome-ignore lint/correctness/useExhaustiveDependencies: as above
  useLayoutEffect(() => {
    if (move === 'REPLACE') window.scrollTo(0, 0)
  }, [pathname])

  // A layout effect stops listening before the next page is rendered. Otherwise the next page's scroll position would be saved
  // for this one.
  useLayoutEffect(() => {
    history.scrollRestoration = 'manual'
    const note = () => places.set(key, window.scrollY)
    const done = new AbortController()
    window.addEventListener('scroll', note, { passive: true, signal: done.signal })
    return () => done.abort()
  }, [key])
}
