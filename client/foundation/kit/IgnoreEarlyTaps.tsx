import { type KeyboardEvent, type ReactNode, useEffect, useState } from 'react'

/** For this many milliseconds after new content has appeared, taps on it are ignored. */
export const earlyTapMs = 700

/**
 * Ignores taps and Enter for a moment after its content has appeared. Use it only for content that opens by itself: a tap that
 * was meant for the previous screen could confirm an amount that nobody has read.
 */
export function IgnoreEarlyTaps({ children }: { children: ReactNode }) {
  const [isFresh, setFresh] = useState(true)
  useEffect(() => {
    const timer = setTimeout(() => setFresh(false), earlyTapMs)
    return () => clearTimeout(timer)
  }, [])
  const ignoreEarlyEnter = (event: KeyboardEvent) => {
    if (!isFresh || event.key !== 'Enter') return
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <div className={`contents ${isFresh ? 'pointer-events-none' : ''}`} onKeyDownCapture={ignoreEarlyEnter}>
      {children}
    </div>
  )
}
