import { ScanLine } from 'lucide-react'
import { useEffect, useRef } from 'react'
import type { ItemRow } from '../../../contract/accessories/items.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import { isOnShelf } from '../../../contract/stock/values.ts'
import { availableQty } from '../../accessories/record.ts'
import { apiRequest } from '../../foundation/connection/requests.ts'
import { DotSeparated, ErrorNote, Notice } from '../../foundation/kit/index.ts'
import { lookupBarcode } from '../../foundation/scan/index.ts'
import { buildTextKey } from '../../foundation/text/translator.ts'
import { useUiLanguage } from '../../foundation/text/uiLanguage.ts'
import type { TextKey } from '../../texts/index.ts'
import { shortTimeout } from '../sale/cart/useCart.ts'
import { type ScanResult, useScanLookups } from '../scanLookups.ts'

type Goods = { unit: Device } | { item: ItemRow }
/** A scanned code whose goods can't be sent. `title`: the reason. `status`: the status of a unit. */
type UnusableCode = { code: string; title: TextKey; status?: string }
type MissedScan = UnusableCode | { error: unknown }

/**
 * Adds scanned goods to the transfer. The transfer must not be sent while `isLookingUp` is true. With `isLocked`, it is being
 * sent, and scans add no goods.
 */
export const useGoodsScans = (
  addUnit: (unit: Device) => void,
  addItem: (item: ItemRow) => void,
  { isLocked = false } = {},
) =>
  useScanLookups(
    findTransferableGoods,
    (goods) => ('unit' in goods ? addUnit(goods.unit) : addItem(goods.item)),
    isLocked,
  )

async function findTransferableGoods(code: string): Promise<ScanResult<Goods, UnusableCode>> {
  const { kind, device, item: matchedItem } = await lookupBarcode(code, shortTimeout)
  if (device) {
    const unit = await apiRequest('GET', `/api/v1/devices/${device.id}`, undefined, shortTimeout)
    return isOnShelf(unit.status)
      ? { match: { unit } }
      : { missed: { code, title: 'transfer.cannotGo', status: unit.status } }
  }
  if (!matchedItem)
    return { missed: { code, title: kind === 'items' ? 'barcode.shared' : 'barcode.notFound' } }
  const item = await apiRequest('GET', `/api/v1/accessories/${matchedItem.id}`, undefined, shortTimeout)
  return availableQty(item) > 0 ? { match: { item } } : { missed: { code, title: 'barcode.noQty' } }
}

export function MissedScanNote({ missedScan }: { missedScan: MissedScan }) {
  const noteRef = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls to the note of each new code, because the list may be long
  useEffect(() => void noteRef.current!.scrollIntoView({ block: 'center' }), [missedScan])
  const { pick } = useUiLanguage()
  if ('error' in missedScan)
    return (
      <div ref={noteRef}>
        <ErrorNote error={missedScan.error} />
      </div>
    )
  const { code, title, status } = missedScan
  return (
    <div ref={noteRef} role="alert">
      <Notice tone="payable" icon={<ScanLine size={20} />} title={title}>
        <p className="break-words">
          <DotSeparated>
            <span className="number">{code}</span>
            {status && pick(buildTextKey('stock.status.', status))}
          </DotSeparated>
        </p>
      </Notice>
    </div>
  )
}
