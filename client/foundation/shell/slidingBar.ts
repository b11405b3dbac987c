import { type RefObject, useEffect } from 'react'

/** In pixels. The bar ignores shorter movements, because a resting thumb moves slightly. */
const slack = 24

/**
 * Hides the top bar on a phone while the user scrolls down, and shows it again when he scrolls up a little. The CSS variable
 * `--bar` is its visible height, and `--head` its full height.
 */
export function useSlidingBar(bar: RefObject<HTMLElement | null>) {
  useEffect(() => {
    // Keep a reference, because the size may be reported once more after the bar was removed.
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
