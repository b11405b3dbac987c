import { isImei, takesImei } from '../../../contract/stock/values.ts'
import { findImei } from '../../foundation/format/index.ts'
import { beep, useBarcodeScan } from '../../foundation/scan/index.ts'
import { typedSerial } from './Identity.tsx'
import type { DeviceFormLine, LineProps } from './line.ts'
import type { Pieces } from './ManyPieces.tsx'

/** Puts each scanned code into the right field, so that an IMEI never ends up in the price. */
export function useScannedCodes({ line, change }: LineProps, pieces: Pieces, edit: boolean) {
  function put(changes: Partial<DeviceFormLine>) {
    beep('ok')
    change(changes)
  }
  // A different sound for a box that was already scanned: nobody looks at the screen after each box.
  const addPiece = (code: string) => beep(pieces.add(code) ? 'ok' : 'error')

  function take(code: string) {
    const cursor = document.activeElement?.getAttribute('name')
    const isMeantAsImei = ['imei1', 'imei2', 'next'].includes(cursor ?? '') && isImei(code)
    const imei = findImei(code) ?? (isMeantAsImei ? code : undefined)
    if (imei) return takeImei(imei)

    // Serial numbers, the shop's barcodes and the manufacturer's codes look alike, so the focused field decides.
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
