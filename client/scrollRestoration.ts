import { useLayoutEffect } from 'react'
import { useLocation, useNavigationType } from 'react-router'

/** The scroll position of each history entry. */
const scrollPositions = new Map<string, number>()

/** Opens new pages at their top, and restores the scroll position after going back. */
export function useScrollRestoration() {
  const { key: historyKey, pathname } = useLocation()
  const navigationType = useNavigationType()

  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each entry of the history
  useLayoutEffect(() => {
    if (navigationType === 'PUSH') window.scrollTo(0, 0)
    if (navigationType === 'POP') window.scrollTo(0, scrollPositions.get(historyKey) ?? 0)
  }, [historyKey])
  // This runs only when the path changes. A new filter or step must not scroll the page.
  // biome-ignore lint/correctness/useExhaustiveDependencies: as above
  useLayoutEffect(() => {
    if (navigationType === 'REPLACE') window.scrollTo(0, 0)
  }, [pathname])

  // A layout effect stops listening before the next page is rendered. Otherwise the next page's scroll position would be saved
  // for this one.
  useLayoutEffect(() => {
    history.scrollRestoration = 'manual'
    const savePosition = () => scrollPositions.set(historyKey, window.scrollY)
    const controller = new AbortController()
    window.addEventListener('scroll', savePosition, { passive: true, signal: controller.signal })
    return () => controller.abort()
  }, [historyKey])
}
