import { type RefObject, useEffect } from 'react'

/** In pixels. The bar ignores shorter movements, because a resting thumb moves slightly. */
const minScrollDistance = 24

/**
 * Hides the top bar on a phone while the user scrolls down, and shows it again when he scrolls up a little. The CSS variable
 * `--bar` is its visible height, and `--head` its full height.
 */
export function useSlidingBar(bar: RefObject<HTMLElement | null>) {
  useEffect(() => {
    // Keep a reference, because the size may be reported once more after the bar was removed.
    const barElement = bar.current!
    const { style } = document.documentElement
    let turnPosition = window.scrollY
    let lastPosition = turnPosition
    let isScrollingDown = false
    let isHidden = false
    const updateStyles = () => {
      barElement.toggleAttribute('data-away', isHidden)
      style.setProperty('--bar', isHidden ? '0px' : `${barElement.offsetHeight}px`)
      style.setProperty('--head', `${barElement.offsetHeight}px`)
    }
    const handleScroll = () => {
      const position = window.scrollY
      if (position !== lastPosition && position > lastPosition !== isScrollingDown)
        [isScrollingDown, turnPosition] = [position > lastPosition, lastPosition]
      lastPosition = position
      const shouldHide =
        position > barElement.offsetHeight &&
        (Math.abs(position - turnPosition) > minScrollDistance ? isScrollingDown : isHidden)
      if (shouldHide === isHidden) return
      isHidden = shouldHide
      updateStyles()
    }
    const observer = new ResizeObserver(updateStyles)
    observer.observe(barElement)
    const controller = new AbortController()
    window.addEventListener('scroll', handleScroll, { passive: true, signal: controller.signal })
    return () => {
      observer.disconnect()
      controller.abort()
      style.removeProperty('--bar')
      style.removeProperty('--head')
    }
  }, [bar])
}
