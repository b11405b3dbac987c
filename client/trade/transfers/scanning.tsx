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

/** A scanned code whose goods can't be sent. `isOut`: no pieces are left. */
type Missed = { code: string; status?: string; isOut?: boolean } | { error: unknown }
type Scanned = { unit: Device } | { item: ItemRow } | { missed: Missed }

/** Adds scanned goods to the transfer. The transfer must not be sent while `isLooking` is true. */
export function useGoodsScans(
  addUnit: (unit: Device) => void,
  addItem: (item: ItemRow) => void,
  { isLocked = false } = {},
) {
  const [missed, setMissed] = useState<Missed>()
  const [awaited, setAwaited] = useState(0)
  useBarcodeScan(
    async (code) => {
      // The transfer is being sent, so don't add goods.
      if (isLocked) return beep('error')
      const before = missed
      setAwaited((count) => count + 1)
      const scanned = await lookUp(code).catch((error: unknown): Scanned => ({ missed: { error } }))
      setAwaited((count) => count - 1)
      beep('missed' in scanned ? 'error' : 'ok')
      // A successful scan clears the error of an earlier one.
      setMissed((now) => ('missed' in scanned ? scanned.missed : now === before ? undefined : now))
      if ('unit' in scanned) addUnit(scanned.unit)
      if ('item' in scanned) addItem(scanned.item)
    },
    // `untyped` removes the scanned code from the focused field, such as a quantity.
    { untyped: true },
  )
  return { missed, isLooking: awaited > 0 }
}

async function lookUp(code: string): Promise<Scanned> {
  const found = await lookupBarcode(code, shortTimeout)
  if (found.device) {
    const unit = await apiRequest('GET', `/api/v1/devices/${found.device.id}`, undefined, shortTimeout)
    return isOnShelf(unit.status) ? { unit } : { missed: { code, status: unit.status } }
  }
  if (!found.item) return { missed: { code } }
  const item = await apiRequest('GET', `/api/v1/accessories/${found.item.id}`, undefined, shortTimeout)
  return item.qty > 0 ? { item } : { missed: { code, isOut: true } }
}

export function MissedScan({ missed }: { missed: Missed }) {
  const note = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each miss comes into sight, however long the list is
  useEffect(() => void note.current!.scrollIntoView({ block: 'center' }), [missed])
  const { pick } = useUiLanguage()
  if ('error' in missed)
    return (
      <div ref={note}>
        <ErrorNote error={missed.error} />
      </div>
    )
  const { code, status, isOut } = missed
  return (
    <div ref={note} role="alert">
      <Notice
        tone="payable"
        icon={<ScanLine size={20} />}
        title={status ? 'transfer.cannotGo' : isOut ? 'barcode.noQty' : 'barcode.notFound'}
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
