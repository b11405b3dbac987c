import { useEffect, useRef } from 'react'
import type { NextPage } from '../connection/paginatedLists.ts'
import { LoadState } from './LoadState.tsx'

/** The end of a paginated list. It loads the next page when the user scrolls near it. */
export function LoadMoreOnScroll({ nextPage: { load, isBusy, error } }: { nextPage: NextPage }) {
  const listEnd = useRef<HTMLDivElement>(null)
  useEffect(() => {
    if (isBusy || error) return
    const observer = new IntersectionObserver((entries) => entries.at(-1)?.isIntersecting && load(), {
      rootMargin: '1500px',
    })
    observer.observe(listEnd.current!)
    return () => observer.disconnect()
  }, [load, isBusy, error])
  return (
    // Without `overflowAnchor: 'none'`, the browser would keep this element in view when rows are added above it, and would load
    // page after page.
    <div ref={listEnd} className="min-h-px" style={{ overflowAnchor: 'none' }}>
      {(isBusy || Boolean(error)) && <LoadState error={isBusy ? undefined : error} retry={load} />}
    </div>
  )
}
