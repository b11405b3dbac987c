import { useEffect, useRef, useState } from 'react'
import { keepRecord, onOtherTab, readRecord } from '../../foundation/connection/device.ts'

export interface Scan {
  code: string
  /** In milliseconds. Missing in a list of an earlier release. */
  at?: number | undefined
}

function readScans(place: string): Scan[] {
  const kept = readRecord(place)
  return (Array.isArray(kept) ? kept : []).flatMap((entry) => {
    const [code, at] = Array.isArray(entry) ? entry : [entry]
    return typeof code === 'string' ? { code, at: typeof at === 'number' ? at : undefined } : []
  })
}

/**
 * The codes of a count under way. They are kept on the device, for all its tabs and after a power cut: every change begins from
 * what is kept there now, so that no tab writes over what another has scanned.
 */
export function useScans(place: string) {
  const [scans, setScans] = useState(() => readScans(place))
  // A device that is full takes no more: then this tab counts on by itself.
  const isKept = useRef(true)
  useEffect(() => onOtherTab(place, () => setScans(readScans(place))), [place])

  function change(by: (scans: Scan[]) => Scan[]) {
    if (!isKept.current) return setScans(by)
    const next = by(readScans(place))
    isKept.current = keepRecord(
      place,
      next.map(({ code, at }) => [code, at]),
    )
    setScans(next)
  }
  return {
    scans,
    add: (code: string) => change((all) => [...all, { code, at: Date.now() }]),
    remove: (gone: Scan) =>
      change((all) => {
        const place = all.findLastIndex(({ code, at }) => code === gone.code && at === gone.at)
        return all.filter((_, index) => index !== place)
      }),
    clear: () => change(() => []),
  }
}
