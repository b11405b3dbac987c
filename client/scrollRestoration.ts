import { useLayoutEffect } from 'react'
import { useLocation, useNavigationType } from 'react-router'

/** How far each entry of the browser's history was scrolled. */
const places = new Map<string, number>()

/** A new screen begins at its top; going back finds the list where it was left. */
export function useScrollRestoration() {
  const { key, pathname } = useLocation()
  const move = useNavigationType()

  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each entry of the history
  useLayoutEffect(() => {
    if (move === 'PUSH') window.scrollTo(0, 0)
    if (move === 'POP') window.scrollTo(0, places.get(key) ?? 0)
  }, [key])
  // A replaced entry is the same screen with another filter or step, unless it leads elsewhere.
  // biome-ignore lint/correctness/useExhaustiveDependencies: as above
  useLayoutEffect(() => {
    if (move === 'REPLACE') window.scrollTo(0, 0)
  }, [pathname])

  // Ended before the next screen is drawn: its shorter page must not count as scrolling on this one.
  useLayoutEffect(() => {
    history.scrollRestoration = 'manual'
    const note = () => places.set(key, window.scrollY)
    const done = new AbortController()
    window.addEventListener('scroll', note, { passive: true, signal: done.signal })
    return () => done.abort()
  }, [key])
}
