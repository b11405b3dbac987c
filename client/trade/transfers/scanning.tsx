import { ScanLine } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import type { ItemRow } from '../../../contract/accessories/items.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import { isOnShelf } from '../../../contract/stock/values.ts'
import { apiRequest } from '../../foundation/connection/requests.ts'
import { ErrorNote, Facts, Notice } from '../../foundation/kit/index.ts'
import { beep, lookupBarcode, useBarcodeScan } from '../../foundation/scan/index.ts'
import { buildTextKey } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import { shortTimeout } from '../sale/cart/useCart.ts'

/** A scanned code whose goods can't be sent. `isOutOfStock`: no pieces are left. */
type MissedScan = { code: string; status?: string; isOutOfStock?: boolean } | { error: unknown }
type ScanResult = { unit: Device } | { item: ItemRow } | { missed: MissedScan }

/** Adds scanned goods to the transfer. The transfer must not be sent while `isLookingUp` is true. */
export function useGoodsScans(
  addUnit: (unit: Device) => void,
  addItem: (item: ItemRow) => void,
  { isLocked = false } = {},
) {
  const [missedScan, setMissedScan] = useState<MissedScan>()
  const [pendingCount, setPendingCount] = useState(0)
  useBarcodeScan(
    async (code) => {
      // The transfer is being sent, so don't add goods.
      if (isLocked) return beep('error')
      const previousMiss = missedScan
      setPendingCount((count) => count + 1)
      const result = await lookUp(code).catch((error: unknown): ScanResult => ({ missed: { error } }))
      setPendingCount((count) => count - 1)
      beep('missed' in result ? 'error' : 'ok')
      // A successful scan clears the error of an earlier one.
      setMissedScan((latestMiss) =>
        'missed' in result ? result.missed : latestMiss === previousMiss ? undefined : latestMiss,
      )
      if ('unit' in result) addUnit(result.unit)
      if ('item' in result) addItem(result.item)
    },
    // `restoresField` removes the scanned code from the focused field, such as a quantity.
    { restoresField: true },
  )
  return { missed: missedScan, isLookingUp: pendingCount > 0 }
}

async function lookUp(code: string): Promise<ScanResult> {
  const match = await lookupBarcode(code, shortTimeout)
  if (match.device) {
    const unit = await apiRequest('GET', `/api/v1/devices/${match.device.id}`, undefined, shortTimeout)
    return isOnShelf(unit.status) ? { unit } : { missed: { code, status: unit.status } }
  }
  if (!match.item) return { missed: { code } }
  const item = await apiRequest('GET', `/api/v1/accessories/${match.item.id}`, undefined, shortTimeout)
  return item.qty > 0 ? { item } : { missed: { code, isOutOfStock: true } }
}

export function MissedScanNote({ missed }: { missed: MissedScan }) {
  const noteRef = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each miss comes into sight, however long the list is
  useEffect(() => void noteRef.current!.scrollIntoView({ block: 'center' }), [missed])
  const { pick } = useUiLanguage()
  if ('error' in missed)
    return (
      <div ref={noteRef}>
        <ErrorNote error={missed.error} />
      </div>
    )
  const { code, status, isOutOfStock } = missed
  return (
    <div ref={noteRef} role="alert">
      <Notice
        tone="payable"
        icon={<ScanLine size={20} />}
        title={status ? 'transfer.cannotGo' : isOutOfStock ? 'barcode.noQty' : 'barcode.notFound'}
      >
        <p className="break-words">
          <Facts>
            <span className="number">{code}</span>
            {status && pick(buildTextKey('stock.status.', status))}
          </Facts>
        </p>
      </Notice>
    </div>
  )
}
