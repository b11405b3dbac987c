import { isImei, takesImei } from '../../../contract/stock/values.ts'
import { findImei } from '../../foundation/format/index.ts'
import { beep, useBarcodeScan } from '../../foundation/scan/index.ts'
import { typedSerial } from './Identity.tsx'
import type { DeviceFormLine, LineProps } from './line.ts'
import type { Pieces } from './ManyPieces.tsx'

/** Puts each scanned code into the right field, wherever the cursor is. So an IMEI never ends up in the price. */
export function useScannedCodes({ line, change }: LineProps, pieces: Pieces, edit: boolean) {
  function put(changes: Partial<DeviceFormLine>) {
    beep('ok')
    change(changes)
  }
  // Play another sound if a box was already scanned, because nobody looks at the screen for each of fifty boxes.
  const addPiece = (code: string) => beep(pieces.add(code) ? 'ok' : 'error')

  function take(code: string) {
    const cursor = document.activeElement?.getAttribute('name')
    const isMeantAsImei = ['imei1', 'imei2', 'next'].includes(cursor ?? '') && isImei(code)
    const imei = findImei(code) ?? (isMeantAsImei ? code : undefined)
    if (imei) return takeImei(imei)

    // A serial number and the shop's own barcode look like the manufacturer's code, so the focused field decides.
    if (cursor === 'barcode') return put({ barcode: code.slice(0, 64) })
    if (cursor === 'serial' && !(pieces.on && line.serial)) return put({ serial: typedSerial(code) })
    if (pieces.on && !takesImei(line)) return addPiece(code)
    put({ manufacturer_code: code.slice(0, 64) })
  }

  function takeImei(imei: string) {
    if (!line.imei1 && !edit) return put({ imei1: imei })
    if (pieces.on) return addPiece(imei)
    if (line.imei1 === imei) return beep('ok')
    if (line.imei2) return beep(line.imei2 === imei ? 'ok' : 'error')
    put({ imei2: imei })
  }

  useBarcodeScan(take, { untyped: true })
}
