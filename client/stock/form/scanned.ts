import { takesImei } from '../../../contract/stock/values.ts'
import { findImei } from '../../foundation/format/index.ts'
import { beep, useBarcodeScan } from '../../foundation/scan/index.ts'
import { typedSerial } from './Identity.tsx'
import { isImei, type LineProps } from './line.ts'
import type { Pieces } from './ManyPieces.tsx'

/** Puts each scanned code where it belongs, wherever the cursor stands: an IMEI never ends up in the price. */
export function useScannedCodes({ line, change }: LineProps, pieces: Pieces, edit: boolean) {
  function take(code: string) {
    beep('ok')
    const cursor = document.activeElement?.getAttribute('name')
    const isMeantAsImei = ['imei1', 'imei2', 'next'].includes(cursor ?? '') && isImei(code)
    const imei = findImei(code) ?? (isMeantAsImei ? code : undefined)
    if (imei) return takeImei(imei)

    // Nothing tells a serial number or the shop's own code from the maker's, but the field that was chosen for it.
    if (cursor === 'barcode') return change({ barcode: code.slice(0, 64) })
    if (cursor === 'serial' && !(pieces.on && line.serial)) return change({ serial: typedSerial(code) })
    if (pieces.on && !takesImei(line)) return pieces.add(code)
    change({ manufacturer_code: code.slice(0, 64) })
  }

  function takeImei(imei: string) {
    if (line.imei1 === imei) return
    if (!line.imei1 && !edit) return change({ imei1: imei })
    if (pieces.on) return pieces.add(imei)
    if (!line.imei2) change({ imei2: imei })
  }

  useBarcodeScan(take, { untyped: true })
}
