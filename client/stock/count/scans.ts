import { useState, useSyncExternalStore } from 'react'
import { openList } from '../../foundation/connection/keptList.ts'

export interface Scan {
  code: string
  /** In milliseconds. No two have the same: by it each is told from the others. */
  at: number
}

interface Written {
  begun: number
  scans: ([code: string, at: number, isGone?: 1] | EarlierScan)[]
}

/** So release 1.0.0 has them on the disk. */
interface EarlierScan extends Scan {
  isGone?: true
}

const idOf = ({ code, at }: Scan) => `${at} ${code}`

/** The codes of a count under way. */
export function useScans(place: string) {
  const [list] = useState(() =>
    openList<Scan, Written>(place, {
      read: ({ begun = 0, scans = [] }) => ({
        begun,
        entries: scans.map((scan) => {
          const [code, at, isGone] = Array.isArray(scan) ? scan : [scan.code, scan.at, scan.isGone]
          return { id: idOf({ code, at }), at, value: isGone ? null : { code, at } }
        }),
      }),
      write: ({ begun, entries }) => ({
        begun,
        scans: entries.map(({ id, at, value }) =>
          value ? [value.code, at] : [id.slice(idOf({ code: '', at }).length), at, 1],
        ),
      }),
    }),
  )
  return {
    scans: useSyncExternalStore(list.follow, list.values),
    add(code: string) {
      // Two may come before the next drawing.
      const at = Math.max(Date.now(), (list.values().at(-1)?.at ?? 0) + 1)
      list.put(idOf({ code, at }), at, { code, at })
    },
    remove: (scan: Scan) => list.put(idOf(scan), scan.at, null),
    clear: list.clear,
  }
}
