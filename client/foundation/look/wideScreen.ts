import { useSyncExternalStore } from 'react'

/** The breakpoint `wide` of theme.css. */
export const isWideScreen = () => window.innerWidth >= 1024

function subscribe(tell: () => void) {
  window.addEventListener('resize', tell)
  return () => window.removeEventListener('resize', tell)
}

/** For screens that are put together differently at a desk. Where classes are enough, take `wide:`. */
export const useIsWideScreen = () => useSyncExternalStore(subscribe, isWideScreen)
