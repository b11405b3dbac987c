import { type ReactNode, type RefObject, useLayoutEffect, useRef, useState } from 'react'

const splits = {
  even: '@3xl:grid-cols-2',
  'narrow-wide': '@3xl:grid-cols-[minmax(0,1fr)_minmax(0,1.9fr)]',
  'wide-narrow': '@3xl:grid-cols-[minmax(0,1.9fr)_minmax(0,1fr)]',
}

/** A long page: two `Column`s, one under the other on a phone and side by side at a desk. */
export const Columns = ({
  split = 'even',
  children,
}: {
  split?: keyof typeof splits
  children: ReactNode
}) => (
  <div className="@container w-full">
    <div
      className={`flex flex-col gap-x-6 gap-y-2.5 @3xl:gap-y-4 @3xl:grid @3xl:items-start ${splits[split]}`}
    >
      {children}
    </div>
  </div>
)

/**
 * `stays`: a short column that remains in sight while the other one scrolls. On a phone it is no box of its own, so that its
 * search can stay in reach over the whole length of the page.
 */
export const Column = ({ stays = false, children }: { stays?: boolean; children: ReactNode }) => (
  <div
    className={`min-w-0 @3xl:space-y-4 ${stays ? 'top-24 contents @3xl:sticky @3xl:block' : 'space-y-2.5'}`}
  >
    {children}
  </div>
)

/**
 * The last child of a page, wizard or sheet: its buttons stay in reach of the thumb, however long it is. On a phone's page
 * it stands above the navigation; in a sheet its shadow covers the lower margin. In the middle of a page it holds the main
 * button, which waits at the lower edge until the page is scrolled to its place.
 */
export function BottomBar({ onCard = false, children }: { onCard?: boolean; children: ReactNode }) {
  const bar = useRef<HTMLDivElement>(null)
  const stays = useRoomFor(bar)
  return (
    <div
      ref={bar}
      // A sheet scrolls a field with the focus out from under this bar. Its own button is in sight: the sheet begins at its top.
      className={`in-data-sheet:**:-scroll-mb-28 no-print bottom-[calc(4rem+env(safe-area-inset-bottom))] z-10 -mx-1 flex items-center gap-2 px-1 py-1.5 *:min-w-0 in-data-sheet:bottom-0 in-data-sheet:bg-surface in-data-sheet:pb-0 in-data-sheet:shadow-[0_2.2rem_var(--surface)] wide:bottom-0 wide:py-2.5 ${stays ? 'sticky' : ''} ${onCard ? 'bg-surface' : 'bg-ground'}`}
    >
      {children}
    </div>
  )
}

/** A bar may cover a fifth of the screen. With large text, in a low window or over an open keyboard it would take more. */
function useRoomFor(bar: RefObject<HTMLElement | null>) {
  const [hasRoom, setRoom] = useState(true)
  useLayoutEffect(() => {
    const box = bar.current!
    const screen = window.visualViewport ?? window
    const { style } = document.documentElement
    const isOfPage = !box.closest('[data-sheet]')
    const measure = () => {
      const height = window.visualViewport
        ? window.visualViewport.height * window.visualViewport.scale
        : window.innerHeight
      const stays = box.offsetHeight <= height / 5
      setRoom(stays)
      if (isOfPage) style.setProperty('--foot', stays ? `${box.offsetHeight}px` : '0px')
    }
    const size = new ResizeObserver(measure)
    size.observe(box)
    const done = new AbortController()
    screen.addEventListener('resize', measure, { signal: done.signal })
    return () => {
      size.disconnect()
      if (isOfPage) style.removeProperty('--foot')
      done.abort()
    }
  }, [bar])
  return hasRoom
}
