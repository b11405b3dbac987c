import { useSyncExternalStore } from 'react'

/** The breakpoint `wide` of theme.css. */
export const isWideScreen = () => window.innerWidth >= 1024

function subscribe(tell: () => void) {
  const done = new AbortController()
  window.addEventListener('resize', tell, { signal: done.signal })
  return () => done.abort()
}

/** For screens that are put together differently at a desk. Where classes are enough, take `wide:`. */
export const useIsWideScreen = () => useSyncExternalStore(subscribe, isWideScreen)
