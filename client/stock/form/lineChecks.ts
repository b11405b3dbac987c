import { takesImei } from '../../../contract/stock/values.ts'
import { useDeviceOptionsQuery } from '../reads.ts'
import type { FurtherUnits } from './FurtherUnits.tsx'
import { isImeiOrSerialTaken, useImeiOrSerialLookup } from './Identity.tsx'
import { type DeviceFormLine, hasLineWithNumber } from './line.ts'
import { listInvalidFields, needsLockCheck } from './rules.ts'

interface LineContext {
  initialLine: DeviceFormLine
  isStockEdit: boolean
  otherLines: DeviceFormLine[]
  furtherUnits: FurtherUnits
}

/**
 * Checks a line while the user types: whether its values are valid, and whether the shop or another line already has its IMEI or
 * serial number.
 */
export function useLineChecks(
  line: DeviceFormLine,
  { initialLine, isStockEdit, otherLines, furtherUnits }: LineContext,
) {
  const lookup = useImeiOrSerialLookup(line, !isStockEdit)
  const isDuplicate = hasLineWithNumber(otherLines, takesImei(line) ? line.imei1 : line.serial)
  const checksAllUsedUnits = useDeviceOptionsQuery().data?.require_lock_check
  const showsLockCheck = !isStockEdit && needsLockCheck(line, checksAllUsedUnits)
  const invalidFields = listInvalidFields(line, {
    isStockEdit,
    isImeiOptional: Boolean(initialLine.unit_id) && takesImei(initialLine) && !initialLine.imei1,
    isNumberInUse: isImeiOrSerialTaken(lookup) || isDuplicate,
    areFurtherUnitsInvalid: furtherUnits.areInvalid,
    showsLockCheck,
  })
  return { lookup, isDuplicate, showsLockCheck, invalidFields }
}
