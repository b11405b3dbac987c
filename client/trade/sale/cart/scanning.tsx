import { ScanLine } from 'lucide-react'
import { useEffect, useRef, useState } from 'react'
import { useNavigate } from 'react-router'
import type { Device } from '../../../../contract/stock/devices.ts'
import { isOnShelf } from '../../../../contract/stock/values.ts'
import { matchesCode } from '../../../accessories/record.ts'
import { isRetryable } from '../../../foundation/connection/entries.ts'
import { isOnline } from '../../../foundation/connection/online.ts'
import { apiRequest } from '../../../foundation/connection/requests.ts'
import { ChipButton, Facts, Notice } from '../../../foundation/kit/index.ts'
import {
  beep,
  canAddCode,
  codeNotFoundText,
  lookupBarcode,
  useBarcodeScan,
} from '../../../foundation/scan/index.ts'
import { keyOf } from '../../../foundation/text/translator.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { findCachedItem, findCachedUnit } from './cachedStock.ts'
import { type Cart, counterRequest, type PickedItem } from './useCart.ts'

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

type Scanned = { unit: Device } | { item: PickedItem } | { missed: MissedScan }

interface Options {
  /** Whether scanned goods are added to the bill. `false`: a scan opens the page of the goods, as on other screens. */
  listens: boolean
  /** A sheet of this bill is open. A scan adds the goods and closes the sheet. */
  underSheet: boolean
  /** True while the bill is being saved. Scans are then refused, because the goods would be missing on the saved bill. */
  isLocked: () => boolean
  sellsPastZero: boolean
}

/** Adds scanned goods to the bill. Returns the last code that couldn't be added, and the codes that are still being looked up. */
export function useCartScans(cart: Cart, { listens, underSheet, isLocked, sellsPastZero }: Options) {
  const [missed, setMissed] = useState<MissedScan>()
  const [awaited, setAwaited] = useState<string[]>([])

  async function take(code: string) {
    if (isLocked()) return beep('error')
    const before = missed
    const fromDevice = () => lookUpOnDevice(code, sellsPastZero)
    setAwaited((codes) => [...codes, code])
    const scanned = isOnline()
      ? await cart
          .waitFor(lookUp(code))
          .catch((error) => (isRetryable(error) ? fromDevice() : { missed: { code } }))
      : fromDevice()
    setAwaited((codes) => codes.filter((_, at) => at !== codes.indexOf(code)))
    beep('missed' in scanned ? 'error' : 'ok')
    // A successful scan clears the error of an earlier one.
    setMissed((now) => ('missed' in scanned ? scanned.missed : now === before ? undefined : now))
    if ('unit' in scanned) cart.addUnits([scanned.unit], true)
    if ('item' in scanned) cart.addItemLine(scanned.item)
  }

  // `untyped` removes the scanned code from the focused field, which is usually a price.
  useBarcodeScan(listens ? take : undefined, { untyped: true, underSheet })
  return { missed, awaited, forget: () => setMissed(undefined) }
}

async function lookUp(code: string): Promise<Scanned> {
  const {
    device,
    item,
    sale,
    sellable,
    status,
    in_branch: branch,
  } = await lookupBarcode(code, counterRequest)
  if (device && sellable)
    return { unit: await apiRequest('GET', `/api/v1/devices/${device.id}`, undefined, counterRequest) }
  if (device) return { missed: { code, unit: { id: device.id, status } } }
  if (sale) return { missed: { code: sale.no, sale } }
  return item && sellable ? { item } : { missed: { code, branch, ...(item && { qty: item.qty }) } }
}

function lookUpOnDevice(code: string, sellsPastZero: boolean): Scanned {
  const unit = findCachedUnit(code)
  if (unit) return isOnShelf(unit.status) ? { unit } : { missed: { code, unit } }
  const item = findCachedItem(matchesCode(code))
  return item && (item.qty > 0 || sellsPastZero)
    ? { item }
    : { missed: { code, ...(item && { qty: item.qty }) } }
}

/** Shows the codes that are still being looked up, so that nobody scans the same box again. */
export const AwaitedScans = ({ codes }: { codes: string[] }) =>
  codes.length > 0 && (
    <div role="status" className="card flex flex-wrap gap-x-4 px-4 py-2 text-muted">
      {codes.map((code, at) => (
        <span key={`${at} ${code}`} className="number">{`${code} …`}</span>
      ))}
    </div>
  )

export function ScanNote({ missed }: { missed: MissedScan }) {
  const { code, unit, qty, sale, branch } = missed
  const note = useRef<HTMLDivElement>(null)
  // biome-ignore lint/correctness/useExhaustiveDependencies: each miss comes into sight, however far down the bill is
  useEffect(() => void note.current!.scrollIntoView({ block: 'center' }), [missed])
  const navigate = useNavigate()
  const { pick } = useUiLanguage()
  return (
    <div ref={note} role="alert">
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
          <Facts>
            <span className="number">{code}</span>
            {unit?.status && pick(keyOf('stock.status.', unit.status))}
          </Facts>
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
