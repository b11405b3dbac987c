import { useEffect, useEffectEvent, useRef, useState } from 'react'
import { keepRecord, onOtherTab, readRecord, readText } from '../../foundation/connection/device.ts'
import { beginOnDisk, keepOnDisk, readFromDisk } from '../../foundation/connection/disk.ts'

export interface Scan {
  code: string
  /** In milliseconds. */
  at: number
  /** Taken back. It stays in the list, or another tab would bring it in again. */
  isGone?: true
}

interface Count {
  /** When the list was last cleared: a count that was begun later takes the place of an earlier one. */
  begun: number
  scans: Scan[]
}

type Kept = [code: string, at: number, isGone?: 1]

function readCount(place: string): Count {
  const { begun = 0, scans = [] } = readRecord<{ begun: number; scans: Kept[] }>(place) ?? {}
  return {
    begun,
    scans: scans.map(([code, at, isGone]) => ({ code, at, ...(isGone && { isGone: true }) })),
  }
}

/** Each scan by itself: what a power cut has taken from the list is put back from here. */
const saveScan = (place: string, begun: number, scan: Scan) =>
  keepOnDisk(place, [[`${scan.at} ${scan.code}`, { begun, scans: [scan] }]])

async function readSaved(place: string): Promise<Count> {
  const saved = await readFromDisk<Count>(place)
  const begun = saved.reduce((latest, count) => Math.max(latest, count.begun), 0)
  return { begun, scans: saved.flatMap((count) => (count.begun === begun ? count.scans : [])) }
}

const keepCount = (place: string, { begun, scans }: Count) =>
  keepRecord(place, { begun, scans: scans.map(({ code, at, isGone }) => [code, at, ...(isGone ? [1] : [])]) })

/** All that either of two lists has. */
function join(one: Count, other: Count): Count {
  if (one.begun !== other.begun) return one.begun > other.begun ? one : other
  const all = new Map<string, Scan>()
  for (const { scans } of [one, other])
    for (const scan of scans) {
      const key = `${scan.code} ${scan.at}`
      if (scan.isGone || !all.has(key)) all.set(key, scan)
    }
  return { begun: one.begun, scans: [...all.values()].sort((a, b) => a.at - b.at) }
}

const sizeOf = ({ scans }: Count) => scans.length + scans.filter(({ isGone }) => isGone).length

/**
 * The codes of a count under way. They are kept on the device, for all its tabs and after a power cut. Two people may scan in two
 * tabs: what both keep at one moment only one of them has kept, so each tab holds on to what it knows, and puts back what is lacking.
 */
export function useScans(place: string) {
  const [count, setCount] = useState(() => readCount(place))
  const known = useRef(count)
  /** What this tab has kept last. */
  const written = useRef<string | null>(null)

  function know(next: Count) {
    known.current = next
    setCount(next)
  }
  const follow = useEffectEvent((saved?: Count) => {
    const kept = readCount(place)
    const here = join(kept, known.current)
    const all = saved ? join(here, saved) : here
    know(all)
    if (all.begun !== kept.begun || sizeOf(all) !== sizeOf(kept)) keepCount(place, all)
  })
  useEffect(() => {
    let isHere = true
    void readSaved(place).then((saved) => isHere && follow(saved))
    const leave = onOtherTab(place, () => follow())
    return () => {
      isHere = false
      leave()
    }
  }, [place])

  function change(by: (count: Count) => Count) {
    // Joining the list of a whole shop at every scan would make a cheap phone stutter.
    const isOwn = readText(place) === written.current
    const next = by(isOwn ? known.current : join(readCount(place), known.current))
    know(next)
    keepCount(place, next)
    written.current = readText(place)
    return next
  }
  return {
    scans: count.scans.filter(({ isGone }) => !isGone),
    add(code: string) {
      const { begun, scans } = change(({ begun, scans }) => ({
        begun,
        // No two at one moment: by its own each is told from the others.
        scans: [...scans, { code, at: Math.max(Date.now(), (scans.at(-1)?.at ?? 0) + 1) }],
      }))
      saveScan(place, begun, scans.at(-1)!)
    },
    remove(gone: Scan) {
      const { begun } = change(({ begun, scans }) => {
        const place = scans.findLastIndex(
          ({ code, at, isGone }) => !isGone && code === gone.code && at === gone.at,
        )
        return {
          begun,
          scans: scans.map((scan, index) => (index === place ? { ...scan, isGone: true } : scan)),
        }
      })
      saveScan(place, begun, { ...gone, isGone: true })
    },
    clear() {
      const { begun } = change(({ begun }) => ({ begun: Math.max(Date.now(), begun + 1), scans: [] }))
      beginOnDisk(place, 'begun', { begun, scans: [] })
    },
  }
}
