import { useState } from 'react'
import type { DeviceChanges } from '../../../../contract/stock/changes.ts'
import type { Device } from '../../../../contract/stock/devices.ts'
import { takesImei } from '../../../../contract/stock/values.ts'
import { useShopMutation } from '../../../foundation/connection/shopMutation.ts'
import { BottomSheet } from '../../../foundation/kit/index.ts'
import { changedFields } from '../../../foundation/mergeChanges.ts'
import { DeviceForm } from '../../form/DeviceForm.tsx'
import { type DeviceFormLine, deviceLineFromUnit, deviceLinePayload } from '../../form/line.ts'
import type { DeviceSheetProps } from '../actions.ts'

export function EditSheet({ unit, onClose }: DeviceSheetProps) {
  const [initialLine] = useState(() => deviceToFormLine(unit))
  const changeUnit = useShopMutation('PATCH', () => `/api/v1/devices/${unit.id}`)
  const saveDeviceEdit = (editedLine: DeviceFormLine) =>
    changeUnit.mutate(
      changedFields(extractEditableDetails(editedLine), extractEditableDetails(initialLine)),
      {
        onSuccess: onClose,
      },
    )
  return (
    <BottomSheet open onClose={onClose} title="crud.editDetails">
      <DeviceForm isStockEdit initialLine={initialLine} requestState={changeUnit} onSave={saveDeviceEdit} />
    </BottomSheet>
  )
}

/**
 * Converts a unit into the values of the form. `imei1` stays as it is stored: for a locked phone without an IMEI, it is the
 * barcode.
 */
const deviceToFormLine = (unit: Device): DeviceFormLine => ({
  ...deviceLineFromUnit(unit),
  imei1: takesImei(unit) ? unit.imei1 : '',
})

/**
 * Returns the details that this form changes. The category, first IMEI, faults, lock checks and prices have sheets of their own.
 */
function extractEditableDetails(line: DeviceFormLine): DeviceChanges {
  const {
    category,
    cellular,
    imei1,
    manufacturer_code,
    barcode,
    model_number,
    faults,
    lock_type,
    lock_checks,
    lock_checked,
    serial,
    size_mm,
    ...details
  } = deviceLinePayload(line).device
  return { ...details, ...(takesImei(line) && { serial }), ...(category === 'watch' && { size_mm }) }
}
