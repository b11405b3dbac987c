import { useSyncExternalStore } from 'react'

/** The breakpoint `wide` in `theme.css`. */
export const isWideScreen = () => window.innerWidth >= 1024

function subscribe(tell: () => void) {
  const done = new AbortController()
  window.addEventListener('resize', tell, { signal: done.signal })
  return () => done.abort()
}

/** For screens with a different structure on wide screens. If different classes are enough, use `wide:`. */
export const useIsWideScreen = () => useSyncExternalStore(subscribe, isWideScreen)
