import { type RefObject, useEffect } from 'react'

/** So far the page moves one way before the bar follows: a resting thumb is never quite still. */
const slack = 24

/**
 * On a phone the top bar leaves while the user reads on, and comes back as soon as he scrolls up a little. `--bar` says
 * how much of the screen's top it covers, for what stays below it, and `--head` how much it covers when it is there.
 */
export function useSlidingBar(bar: RefObject<HTMLElement | null>) {
  useEffect(() => {
    // Kept: it may be told of its size once more when it is gone already.
    const box = bar.current!
    const { style } = document.documentElement
    let turnedAt = window.scrollY
    let last = turnedAt
    let isDown = false
    let isAway = false
    const show = () => {
      box.toggleAttribute('data-away', isAway)
      style.setProperty('--bar', isAway ? '0px' : `${box.offsetHeight}px`)
      style.setProperty('--head', `${box.offsetHeight}px`)
    }
    const follow = () => {
      const place = window.scrollY
      if (place !== last && place > last !== isDown) [isDown, turnedAt] = [place > last, last]
      last = place
      const next = place > box.offsetHeight && (Math.abs(place - turnedAt) > slack ? isDown : isAway)
      if (next === isAway) return
      isAway = next
      show()
    }
    const size = new ResizeObserver(show)
    size.observe(box)
    const done = new AbortController()
    window.addEventListener('scroll', follow, { passive: true, signal: done.signal })
    return () => {
      size.disconnect()
      done.abort()
      style.removeProperty('--bar')
      style.removeProperty('--head')
    }
  }, [bar])
}
