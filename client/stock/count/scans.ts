import { useState, useSyncExternalStore } from 'react'
import { createPersistentList } from '../../foundation/connection/persistentList.ts'

export interface Scan {
  code: string
  /** The time of the scan in milliseconds. It is different for each scan, and identifies it. */
  at: number
}

interface StoredCount {
  begun: number
  scans: ([code: string, at: number, isGone?: 1] | LegacyScan)[]
}

/** The format in which release 1.0.0 saved the scans. */
interface LegacyScan extends Scan {
  isGone?: true
}

const buildScanId = ({ code, at }: Scan) => `${at} ${code}`
const parseScanId = (id: string): Scan => ({
  code: id.slice(id.indexOf(' ') + 1),
  at: Number.parseInt(id, 10),
})

/** The time of the latest scan in this tab. */
let lastScanTime = 0

/** The scanned codes of an unfinished stock count. They are saved on this device. */
export function useScans(storageKey: string) {
  const [list] = useState(() =>
    createPersistentList<Scan, StoredCount>(storageKey, {
      read: ({ begun, scans }) => ({
        begun,
        entries: scans.map((scan) => {
          const [code, at, isGone] = Array.isArray(scan) ? scan : [scan.code, scan.at, scan.isGone]
          const id = buildScanId({ code, at })
          return isGone ? { id, at: at + 1, value: null } : { id, at, value: { code, at } }
        }),
      }),
      write: ({ begun, entries }) => ({
        begun,
        scans: entries.map(({ id, value }) => {
          const { code, at } = value ?? parseScanId(id)
          return value ? [code, at] : [code, at, 1]
        }),
      }),
    }),
  )
  return {
    scans: useSyncExternalStore(list.follow, list.values),
    add(code: string) {
      // Make the time unique, because two codes may be scanned within a millisecond.
      const at = Math.max(Date.now(), lastScanTime + 1)
      lastScanTime = at
      list.change(buildScanId({ code, at }), () => ({ code, at }), at)
    },
    remove: (scan: Scan) => void list.change(buildScanId(scan), () => null, scan.at),
    clear: list.clear,
  }
}
