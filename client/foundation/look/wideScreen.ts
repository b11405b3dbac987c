import { useSyncExternalStore } from 'react'

/** The breakpoint `wide` in `theme.css`. */
export const isWideScreen = () => window.innerWidth >= 1024

function subscribe(tell: () => void) {
  const done = new AbortController()
  window.addEventListener('resize', tell, { signal: done.signal })
  return () => done.abort()
}

/**
 * Whether the screen is wide, for components that then have a different structure. If only the CSS classes differ, use `wide:`.
 */
export const useIsWideScreen = () => useSyncExternalStore(subscribe, isWideScreen)
