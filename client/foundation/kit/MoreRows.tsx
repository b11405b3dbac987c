import { useEffect, useRef } from 'react'
import type { More } from '../connection/paginatedLists.ts'
import { LoadState } from './LoadState.tsx'

/** Stands below a long list while the server has more, and asks for it when it comes near the screen. */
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
    // The browser must not keep it in sight when rows come above it: it would ask for ever more.
    <div ref={end} className="min-h-px" style={{ overflowAnchor: 'none' }}>
      {(isBusy || Boolean(error)) && <LoadState error={isBusy ? undefined : error} retry={load} />}
    </div>
  )
}
