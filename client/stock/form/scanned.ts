import { isImei, takesImei } from '../../../contract/stock/values.ts'
import { findImei } from '../../foundation/format/index.ts'
import { beep, useBarcodeScan } from '../../foundation/scan/index.ts'
import type { FurtherUnits } from './FurtherUnits.tsx'
import { cleanSerialInput } from './Identity.tsx'
import type { DeviceFormLine, LineProps } from './line.ts'

/** Puts each scanned code into the right field, so that an IMEI never ends up in the price. */
export function useFillScannedCodes(
  { line, changeLine }: LineProps,
  furtherUnits: FurtherUnits,
  isStockEdit: boolean,
) {
  function fillField(changes: Partial<DeviceFormLine>) {
    beep('ok')
    changeLine(changes)
  }
  // Play a different sound if the box was already scanned, because nobody looks at the screen after each box.
  const addFurtherUnit = (code: string) => beep(furtherUnits.add(code) ? 'ok' : 'error')

  function handleCode(code: string) {
    const focusedFieldName = document.activeElement?.getAttribute('name')
    const isMeantAsImei = ['imei1', 'imei2', 'next'].includes(focusedFieldName ?? '') && isImei(code)
    const imei = findImei(code) ?? (isMeantAsImei ? code : undefined)
    if (imei) return handleImei(imei)

    // Serial numbers, the shop's barcodes and the manufacturer's codes look alike, so the focused field decides.
    if (focusedFieldName === 'barcode') return fillField({ barcode: code.slice(0, 64) })
    if (focusedFieldName === 'serial' && !(furtherUnits.isEnteringMany && line.serial))
      return fillField({ serial: cleanSerialInput(code) })
    if (furtherUnits.isEnteringMany && !takesImei(line)) return addFurtherUnit(code)
    fillField({ manufacturer_code: code.slice(0, 64) })
  }

  function handleImei(imei: string) {
    if (!line.imei1 && !isStockEdit) return fillField({ imei1: imei })
    if (furtherUnits.isEnteringMany) return addFurtherUnit(imei)
    if (line.imei1 === imei) return beep('ok')
    if (line.imei2) return beep(line.imei2 === imei ? 'ok' : 'error')
    fillField({ imei2: imei })
  }

  useBarcodeScan(handleCode, { restoresField: true })
}
