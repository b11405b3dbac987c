import { useSyncExternalStore } from 'react'

/** The breakpoint `wide` in `theme.css`. */
export const isWideScreen = () => window.innerWidth >= 1024

function onWindowResize(listener: () => void) {
  const controller = new AbortController()
  window.addEventListener('resize', listener, { signal: controller.signal })
  return () => controller.abort()
}

/**
 * Whether the screen is wide, for components that then have a different structure. If only the CSS classes differ, use `wide:`.
 */
export const useIsWideScreen = () => useSyncExternalStore(onWindowResize, isWideScreen)
