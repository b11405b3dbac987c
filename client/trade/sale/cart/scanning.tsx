import { ScanLine } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import type { Device } from '../../../../contract/stock/devices.ts'
import { isOnShelf } from '../../../../contract/stock/values.ts'
import { findItemsByCode } from '../../../accessories/record.ts'
import { isRetryable } from '../../../foundation/connection/entries.ts'
import { isOnline } from '../../../foundation/connection/online.ts'
import { apiRequest } from '../../../foundation/connection/requests.ts'
import { ChipButton, DotSeparated, Notice } from '../../../foundation/kit/index.ts'
import {
  beep,
  canAddCode,
  codeNotFoundText,
  lookupBarcode,
  useBarcodeScan,
} from '../../../foundation/scan/index.ts'
import { buildTextKey } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { findCachedUnit, listCachedItems } from './cachedStock.ts'
import { type Cart, type PickedItem, shortTimeout } from './useCart.ts'

/** A scanned code that added nothing to the bill. */
export interface MissedScan {
  code: string
  unit?: { id: string; status: string | undefined }
  /** The pieces in stock, if the item can't be sold because all of them are reserved. */
  qty?: number
  /** The sale whose receipt was scanned. */
  sale?: { id: string; no: string }
  /** The other branch that has the phone, has sold it, or has printed the receipt. */
  branch?: string | undefined
}

/** `isShared`: several items have the code. */
type ScanResult = { unit: Device } | { item: PickedItem } | { isShared: true } | { missed: MissedScan }

interface Options {
  /** Whether scanned goods are added to the bill. `false`: a scan opens the page of the goods, as on other screens. */
  isEnabled: boolean
  /** A sheet of this bill is open. A scan adds the goods and closes the sheet. */
  underSheet: boolean
  /** True while the bill is being saved. Scans are then refused, because the goods would be missing on the saved bill. */
  isLocked: () => boolean
  allowsNegativeStock: boolean
}

/** Adds scanned goods to the bill. Returns the last code that couldn't be added, and the codes that are still being looked up. */
export function useCartScans(cart: Cart, { isEnabled, underSheet, isLocked, allowsNegativeStock }: Options) {
  const [missedScan, setMissedScan] = useState<MissedScan>()
  const [pendingCodes, setPendingCodes] = useState<string[]>([])

  async function addScannedGoods(code: string) {
    if (isLocked()) return beep('error')
    const previousMiss = missedScan
    const searchCache = () => lookUpInCache(code, allowsNegativeStock)
    setPendingCodes((codes) => [...codes, code])
    const result = isOnline()
      ? await cart
          .trackLookup(lookUpSellableGoods(code))
          .catch((error) => (isRetryable(error) ? searchCache() : { missed: { code } }))
      : searchCache()
    setPendingCodes((codes) => codes.filter((_, index) => index !== codes.indexOf(code)))
    beep('unit' in result || 'item' in result ? 'ok' : 'error')
    // A successful scan clears the error of an earlier one.
    setMissedScan((latestMiss) =>
      'missed' in result ? result.missed : latestMiss === previousMiss ? undefined : latestMiss,
    )
    if ('unit' in result) cart.addUnits([result.unit], true)
    if ('item' in result) cart.addItemLine(result.item)
    // A line with the code offers its items. The sale can't be completed until the user has picked one, so no piece is forgotten.
    if ('isShared' in result) cart.addTypedLine(code)
  }

  // `restoresField` removes the scanned code from the focused field, which is usually a price. With `underSheet`, scans also add
  // goods while a sheet of this bill is open.
  useBarcodeScan(isEnabled ? addScannedGoods : undefined, { restoresField: true, underSheet })
  return {
    missed: missedScan,
    codesBeingLookedUp: pendingCodes,
    clearMissedScan: () => setMissedScan(undefined),
  }
}

async function lookUpSellableGoods(code: string): Promise<ScanResult> {
  const {
    kind,
    device,
    item,
    sale,
    sellable,
    status,
    in_branch: branch,
  } = await lookupBarcode(code, shortTimeout)
  if (kind === 'items') return { isShared: true }
  if (device && sellable)
    return { unit: await apiRequest('GET', `/api/v1/devices/${device.id}`, undefined, shortTimeout) }
  if (device) return { missed: { code, unit: { id: device.id, status } } }
  if (sale) return { missed: { code: sale.no, sale } }
  return item && sellable ? { item } : { missed: { code, branch, ...(item && { qty: item.qty }) } }
}

function lookUpInCache(code: string, allowsNegativeStock: boolean): ScanResult {
  const unit = findCachedUnit(code)
  if (unit) return isOnShelf(unit.status) ? { unit } : { missed: { code, unit } }
  const [item, otherItem] = findItemsByCode(listCachedItems(), code)
  if (otherItem) return { isShared: true }
  return item && (item.qty > 0 || allowsNegativeStock)
    ? { item }
    : { missed: { code, ...(item && { qty: item.qty }) } }
}

/** Shows the codes that are still being looked up, so that nobody scans the same box again. */
export const PendingScans = ({ codes }: { codes: string[] }) =>
  codes.length > 0 && (
    <div role="status" className="card flex flex-wrap gap-x-4 px-4 py-2 text-muted">
      {codes.map((code, index) => (
        <span key={`${index} ${code}`} className="number">{`${code} …`}</span>
      ))}
    </div>
  )

export function MissedScanNote({ missedScan }: { missedScan: MissedScan }) {
  const { code, unit, qty, sale, branch } = missedScan
  const noteRef = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: scrolls to the note of each new code, because the list may be long
  useEffect(() => void noteRef.current!.scrollIntoView({ block: 'center' }), [missedScan])
  const navigate = useNavigate()
  const { pick } = useUiLanguage()
  return (
    <div ref={noteRef} role="alert">
      <Notice
        tone="payable"
        icon={<ScanLine size={20} />}
        title={
          unit
            ? 'barcode.notSellable'
            : sale
              ? 'barcode.receipt'
              : qty === undefined
                ? codeNotFoundText(branch)
                : qty > 0
                  ? 'barcode.allReserved'
                  : 'barcode.noQty'
        }
      >
        <p className="break-words">
          <DotSeparated>
            <span className="number">{code}</span>
            {unit?.status && pick(buildTextKey('stock.status.', unit.status))}
          </DotSeparated>
        </p>
        <div className="flex flex-wrap gap-2">
          {unit ? (
            <ChipButton text="barcode.openHistory" onClick={() => navigate(`/stock/${unit.id}`)} />
          ) : sale ? (
            <>
              <ChipButton text="sale.viewSale" onClick={() => navigate(`/sales/${sale.id}`)} />
              <ChipButton
                text="counter.returnJob"
                onClick={() => navigate(`/return/new?invoice=${sale.id}`)}
              />
            </>
          ) : (
            canAddCode(code, branch) && (
              <ChipButton
                text="barcode.addIt"
                onClick={() => navigate(`/purchase/new?code=${encodeURIComponent(code)}`)}
              />
            )
          )}
          {unit?.status === 'sold' && (
            <ChipButton text="counter.returnJob" onClick={() => navigate(`/return/new?device=${unit.id}`)} />
          )}
        </div>
      </Notice>
    </div>
  )
}
