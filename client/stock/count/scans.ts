import { useState, useSyncExternalStore } from 'react'
import { createPersistentList } from '../../foundation/connection/persistentList.ts'

export interface Scan {
  code: string
  /** The time of the scan in milliseconds. It is different for each scan, and identifies it. */
  at: number
}

interface Written {
  begun: number
  scans: ([code: string, at: number, isGone?: 1] | EarlierScan)[]
}

/** The format in which release 1.0.0 saved the scans. */
interface EarlierScan extends Scan {
  isGone?: true
}

const idOf = ({ code, at }: Scan) => `${at} ${code}`
const scanOf = (id: string): Scan => ({ code: id.slice(id.indexOf(' ') + 1), at: Number.parseInt(id, 10) })

/** The time of the latest scan in this tab. */
let lastAt = 0

/** The scanned codes of an unfinished stock count. They are saved on this device. */
export function useScans(place: string) {
  const [list] = useState(() =>
    createPersistentList<Scan, Written>(place, {
      read: ({ begun, scans }) => ({
        begun,
        entries: scans.map((scan) => {
          const [code, at, isGone] = Array.isArray(scan) ? scan : [scan.code, scan.at, scan.isGone]
          const id = idOf({ code, at })
          return isGone ? { id, at: at + 1, value: null } : { id, at, value: { code, at } }
        }),
      }),
      write: ({ begun, entries }) => ({
        begun,
        scans: entries.map(({ id, value }) => {
          const { code, at } = value ?? scanOf(id)
          return value ? [code, at] : [code, at, 1]
        }),
      }),
    }),
  )
  return {
    scans: useSyncExternalStore(list.follow, list.values),
    add(code: string) {
      // Make the time unique, because two codes may be scanned within a millisecond.
      const at = Math.max(Date.now(), lastAt + 1)
      lastAt = at
      list.change(idOf({ code, at }), () => ({ code, at }), at)
    },
    remove: (scan: Scan) => void list.change(idOf(scan), () => null, scan.at),
    clear: list.clear,
  }
}
