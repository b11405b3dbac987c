import { type KeyboardEvent, type ReactNode, useEffect, useState } from 'react'

/** For this many milliseconds after new content has appeared, taps on it are ignored. */
export const earlyTapMs = 700

interface Props {
  /** Set this as soon as the user has changed something in the content: his Enter is then meant for it. */
  isContentEdited?: boolean
  children: ReactNode
}

/**
 * Ignores taps and Enter for a moment after its content has appeared. Use it only for content that opens by itself: a tap that
 * was meant for the previous screen could confirm an amount that nobody has read.
 */
export function IgnoreEarlyTaps({ isContentEdited = false, children }: Props) {
  const [hasJustAppeared, setHasJustAppeared] = useState(true)
  const isIgnoring = hasJustAppeared && !isContentEdited
  useEffect(() => {
    const timer = setTimeout(() => setHasJustAppeared(false), earlyTapMs)
    return () => clearTimeout(timer)
  }, [])
  const ignoreEarlyEnter = (event: KeyboardEvent) => {
    if (!isIgnoring || event.key !== 'Enter') return
    event.preventDefault()
    event.stopPropagation()
  }
  return (
    <div
      className={`contents ${isIgnoring ? 'pointer-events-none' : ''}`}
      onKeyDownCapture={ignoreEarlyEnter}
    >
      {children}
    </div>
  )
}
