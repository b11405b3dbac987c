import { ScanLine } from 'lucide-react'
import { useEffect, useRef } from 'react'
import { ErrorNote, Notice } from '../../foundation/kit/index.ts'
import { lookupBarcode } from '../../foundation/scan/index.ts'
import type { TextKey } from '../../texts/index.ts'
import { shortTimeout } from '../sale/cart/useCart.ts'
import { type ScanResult, useScanLookups } from '../scanLookups.ts'

interface Line {
  id: string
  device_id: string | null
  accessory_id: string | null
  imei1: string | null
}

/**
 * Calls `selectLine` with the id of each scanned line. The return must not be saved while `isLookingUp` is true. With `isLocked`,
 * it is being saved, and scans don't change its goods.
 */
export const useLineScans = (lines: Line[], selectLine: (id: string) => void, { isLocked = false } = {}) =>
  useScanLookups((code) => findScannedLine(lines, code), selectLine, isLocked)

type MissedScan = NonNullable<ReturnType<typeof useLineScans>['missed']>

/** Adds a line to the selection. `null`: nothing was selected yet. */
export const addToSelection = (selectedIds: string[] | null, id: string) => [...new Set(selectedIds).add(id)]

/** `title`: why the code selects no line. */
type UnusableCode = { code: string; title: TextKey }

async function findScannedLine(lines: Line[], code: string): Promise<ScanResult<string, UnusableCode>> {
  const lineWithImei = lines.find(({ imei1 }) => imei1 === code)
  if (lineWithImei) return { match: lineWithImei.id }
  // Look the code up on the server, because it may be the phone's second IMEI or the shop's own barcode.
  const { kind, device, item } = await lookupBarcode(code, shortTimeout)
  const line = lines.find(
    (line) => (device && line.device_id === device.id) || (item && line.accessory_id === item.id),
  )
  return line
    ? { match: line.id }
    : { missed: { code, title: kind === 'items' ? 'barcode.shared' : 'ret.notOnBill' } }
}

export function MissedScanNote({ missedScan }: { missedScan: MissedScan | undefined }) {
  const noteRef = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls to the note of each new code, because the list may be long
  useEffect(() => void noteRef.current?.scrollIntoView({ block: 'center' }), [missedScan])
  if (!missedScan) return null
  return (
    <div ref={noteRef} role="alert">
      {'error' in missedScan ? (
        <ErrorNote error={missedScan.error} />
      ) : (
        <Notice tone="payable" icon={<ScanLine size={20} />} title={missedScan.title}>
          <span className="number break-words">{missedScan.code}</span>
        </Notice>
      )}
    </div>
  )
}
