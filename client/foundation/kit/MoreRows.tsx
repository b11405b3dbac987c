import { useEffect, useRef } from 'react'
import type { More } from '../connection/paginatedLists.ts'
import { LoadState } from './LoadState.tsx'

/** The end of a paginated list. It loads the next page when the user scrolls near it. */
export function MoreRows({ more: { load, isBusy, error } }: { more: More }) {
  const end = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isBusy || error) return
    const watcher = new IntersectionObserver((seen) => seen.at(-1)?.isIntersecting && load(), {
      rootMargin: '1500px',
    })
    watcher.observe(end.current!)
    return () => watcher.disconnect()
  }, [load, isBusy, error])
  return (
    // Without `overflowAnchor: 'none'`, the browser would keep this element in view when rows are added above it, and would load page
    // after page.
    <div ref={end} className="min-h-px" style={{ overflowAnchor: 'none' }}>
      {(isBusy || Boolean(error)) && <LoadState error={isBusy ? undefined : error} retry={load} />}
    </div>
  )
}
