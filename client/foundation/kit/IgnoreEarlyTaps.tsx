import { type KeyboardEvent, type ReactNode, useEffect, useState } from 'react'

/** In milliseconds. */
export const earlyTapMs = 700

/**
 * Stands around what opens by itself after a tap or an Enter: what comes at once was meant for the screen before, and would hand
 * over a phone or take money that nobody has looked at. Where the user opens a thing to confirm it, he is quicker than this.
 */
export function IgnoreEarlyTaps({ children }: { children: ReactNode }) {
  const [isFresh, setFresh] = useState(true)
  useEffect(() => {
    const timer = setTimeout(() => setFresh(false), earlyTapMs)
    return () => clearTimeout(timer)
  }, [])
  const heedKey = (event: KeyboardEvent) => {
    if (!isFresh || event.key !== 'Enter') return
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <div className={`contents ${isFresh ? 'pointer-events-none' : ''}`} onKeyDownCapture={heedKey}>
      {children}
    </div>
  )
}
