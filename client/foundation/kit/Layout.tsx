import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from 'react'
import { flushSync } from 'react-dom'

const splitClasses = {
  even: '@columns:grid-cols-2',
  'narrow-wide': '@columns:grid-cols-[minmax(0,1fr)_minmax(0,1.9fr)]',
  'wide-narrow': '@columns:grid-cols-[minmax(0,1.9fr)_minmax(0,1fr)]',
}

/** The layout for long pages: two `Column`s, side by side on a wide screen and below each other on a phone. */
export const Columns = ({
  split = 'even',
  children,
}: {
  split?: keyof typeof splitClasses
  children: ReactNode
}) => (
  <div className="@container w-full">
    <div
      className={`flex flex-col gap-x-6 gap-y-2.5 @columns:gap-y-4 @columns:grid @columns:items-start ${splitClasses[split]}`}
    >
      {children}
    </div>
  </div>
)

/**
 * A column of a page. With `isSticky`, it remains visible while the other column scrolls. On a phone, where the columns are below
 * each other, only a search field in it remains visible.
 */
export const Column = ({ isSticky = false, children }: { isSticky?: boolean; children: ReactNode }) => (
  <div
    className={`min-w-0 @columns:space-y-4 ${isSticky ? 'top-24 contents @columns:sticky @columns:block' : 'space-y-2.5'}`}
  >
    {children}
  </div>
)

/** A bar that keeps buttons visible at the bottom of a long page, wizard or sheet. Use it as the last child. */
export function BottomBar({ isOnCard = false, children }: { isOnCard?: boolean; children: ReactNode }) {
  const bar = useRef<HTMLDivElement>(null)
  const isSticky = useHasRoomFor(bar)
  return (
    <div
      ref={bar}
      // In a sheet, this margin keeps a focused field from being hidden by this bar.
      className={`in-data-sheet:**:-scroll-mb-28 no-print bottom-[calc(4rem+env(safe-area-inset-bottom))] z-10 -mx-1 flex items-center gap-2 px-1 py-1.5 *:min-w-0 in-data-sheet:bottom-0 in-data-sheet:bg-surface in-data-sheet:pb-0 in-data-sheet:shadow-[0_2.2rem_var(--surface)] wide:bottom-0 wide:py-2.5 ${isSticky ? 'sticky' : ''} ${isOnCard ? 'bg-surface' : 'bg-ground'}`}
    >
      {children}
    </div>
  )
}

/**
 * Whether the screen has room for a bar that is always visible. The bar must not cover more than a fifth of the screen, for
 * example above an open keyboard.
 */
function useHasRoomFor(bar: RefObject<HTMLElement | null>) {
  const [hasRoom, setRoom] = useState(true)
  useLayoutEffect(() => {
    const element = bar.current!
    const viewport = window.visualViewport ?? window
    const { style } = document.documentElement
    const isOnPage = !element.closest('[data-sheet]')
    const measure = () => {
      const height = window.visualViewport
        ? window.visualViewport.height * window.visualViewport.scale
        : window.innerHeight
      const fits = element.offsetHeight <= height / 5
      setRoom(fits)
      if (isOnPage) style.setProperty('--foot', fits ? `${element.offsetHeight}px` : '0px')
      return fits
    }
    const observer = new ResizeObserver(() => {
      // An error message can make the bar too tall to stay visible. The bar is then at the end of the page, so scroll there. Don't
      // scroll when a keyboard opens, because the user is correcting a field.
      if (!flushSync(measure) && element.querySelector('[role=alert]'))
        element.scrollIntoView({ block: 'nearest' })
    })
    observer.observe(element)
    const controller = new AbortController()
    viewport.addEventListener('resize', measure, { signal: controller.signal })
    return () => {
      observer.disconnect()
      if (isOnPage) style.removeProperty('--foot')
      controller.abort()
    }
  }, [bar])
  return hasRoom
}
