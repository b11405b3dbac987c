import { useState } from 'react'
import { beep, useBarcodeScan } from '../foundation/scan/index.ts'

/** `missed` explains why the code can't be used. */
export type ScanResult<Match, Miss> = { match: Match } | { missed: Miss }

/**
 * Looks up each scanned code, and keeps the last one that can't be used. Several codes may be looked up at the same time: the
 * form must not be saved while `isLookingUp` is true. With `isLocked`, scans are refused.
 */
export function useScanLookups<Match, Miss>(
  lookUp: (code: string) => Promise<ScanResult<Match, Miss>>,
  onMatch: (match: Match) => void,
  isLocked: boolean,
) {
  const [missedScan, setMissedScan] = useState<Miss | { error: unknown }>()
  const [pendingCount, setPendingCount] = useState(0)
  useBarcodeScan(
    async (code) => {
      if (isLocked) return beep('error')
      const previousMiss = missedScan
      setPendingCount((count) => count + 1)
      const result = await lookUp(code).catch((error: unknown) => ({ missed: { error } }))
      setPendingCount((count) => count - 1)
      const isMatch = 'match' in result
      beep(isMatch ? 'ok' : 'error')
      // A successful scan clears the error of an earlier one.
      setMissedScan((latestMiss) =>
        isMatch ? (latestMiss === previousMiss ? undefined : latestMiss) : result.missed,
      )
      if (isMatch) onMatch(result.match)
    },
    // `restoresField` removes the scanned code from the focused field, such as a quantity.
    { restoresField: true },
  )
  return { missed: missedScan, isLookingUp: pendingCount > 0 }
}
