import { takesImei } from '../../../contract/stock/values.ts'
import { useDeviceOptionsQuery } from '../reads.ts'
import { isNumberTaken, useNumberLookup } from './Identity.tsx'
import { type DeviceFormLine, hasLineWithNumber } from './line.ts'
import type { Pieces } from './ManyPieces.tsx'
import { listInvalidFields, needsLockCheck } from './rules.ts'

interface CheckedForm {
  initialLine: DeviceFormLine
  isStockEdit: boolean
  otherLines: DeviceFormLine[]
  pieces: Pieces
}

/** Checks a line while it is typed: with the server, with the caller's other lines, and with the rules of each field. */
export function useLineChecks(
  line: DeviceFormLine,
  { initialLine, isStockEdit, otherLines, pieces }: CheckedForm,
) {
  const lookup = useNumberLookup(line, !isStockEdit)
  const isDuplicate = hasLineWithNumber(otherLines, takesImei(line) ? line.imei1 : line.serial)
  const checksAllUsedUnits = useDeviceOptionsQuery().data?.require_lock_check
  const asksLockCheck = !isStockEdit && needsLockCheck(line, checksAllUsedUnits)
  const invalidFields = listInvalidFields(line, {
    isStockEdit,
    canLackImei: Boolean(initialLine.unit_id) && takesImei(initialLine) && !initialLine.imei1,
    isNumberInUse: isNumberTaken(lookup) || isDuplicate,
    arePiecesInvalid: pieces.areInvalid,
    asksLockCheck,
  })
  return { lookup, isDuplicate, asksLockCheck, invalidFields }
}
