import { type DeviceCategory, isApple, isImei, isSerial, takesImei } from '../../../contract/stock/values.ts'
import type { TextKey } from '../../texts/index.ts'
import { lockCheckState } from '../units/LockCheckFields.tsx'
import { applicableLockChecks, type DeviceFormLine } from './line.ts'

type Line = DeviceFormLine

/** Returns the changes when the user chooses another category. Values that only the old category has are cleared. */
export const changesForNewCategory = (line: Line, category: DeviceCategory): Partial<Line> => ({
  category,
  cellular: false,
  imei2: '',
  brand_id: '',
  brand_name: '',
  model_id: '',
  model_name: '',
  size_mm: '',
  battery_health: '',
  accessories: [],
  ...(category === 'watch' && { storage_id: '' }),
  // Only phones can be `patched`, which means that some of their parts were replaced.
  ...(category !== 'phone' && {
    pta_status: 'pta_approved',
    condition: line.condition === 'patched' ? 'used' : line.condition,
  }),
})

const isOutOfRange = (typedNumber: string, min: number, max: number) =>
  typedNumber !== '' && !(Number(typedNumber) >= min && Number(typedNumber) <= max)

export const isSerialInvalid = ({ serial }: Line) => serial.trim() !== '' && !isSerial(serial)

export const isAskingBelowCost = ({ cost, asking_price }: Line) =>
  cost !== '' && asking_price !== '' && Number(asking_price) < Number(cost)

export const isBatteryHealthInvalid = (line: Line) =>
  line.condition !== 'box_pack' && isOutOfRange(line.battery_health, 1, 100)

export const hasBatteryCyclesField = (line: Line) => line.condition !== 'box_pack' && isApple(line)
export const areBatteryCyclesInvalid = (line: Line) =>
  hasBatteryCyclesField(line) &&
  (isOutOfRange(line.battery_cycles, 0, 5000) || !Number.isInteger(Number(line.battery_cycles)))

export const isWarrantyInvalid = (line: Line) => isOutOfRange(line.warranty_months, 0, 60)

/**
 * Whether the unit needs a lock check. Used tablets and watches always do. If the shop has chosen `checksAllUsedUnits`, all used
 * units do.
 */
export const needsLockCheck = ({ condition, category }: Line, checksAllUsedUnits = false) =>
  condition !== 'box_pack' && (checksAllUsedUnits || category === 'tablet' || category === 'watch')

/** Returns why the lock check prevents saving the unit, or `undefined` if it doesn't. */
export function findLockCheckError(line: Line) {
  const state = lockCheckState(applicableLockChecks(line))
  if (state === 'bad') return 'devx.lock.blocked'
  if (state === 'none' && !line.lock_checked) return 'devx.lock.required'
}

interface FormContext {
  /** A unit in stock is edited. Its number and its prices can't be changed in this form. */
  isStockEdit: boolean
  /** The unit was bought locked, so its IMEI may still be unknown. */
  isImeiOptional: boolean
  /** Another unit in the shop or in the caller's list has the same IMEI or serial number. */
  isNumberInUse: boolean
  areFurtherUnitsInvalid: boolean
  showsLockCheck: boolean
}

/** Lists the labels of the fields that prevent the line from being saved, in the order of the form. */
export function listInvalidFields(
  line: Line,
  { isStockEdit, isImeiOptional, isNumberInUse, areFurtherUnitsInvalid, showsLockCheck }: FormContext,
) {
  const hasImei = takesImei(line)
  const needsImei = hasImei && !isStockEdit && !(isImeiOptional && !line.imei1)
  const isSerialMissingOrInvalid =
    isSerialInvalid(line) || (line.category !== 'laptop' && !line.serial.trim())
  return listInvalidLabels([
    ['stock.imei', needsImei && (!isImei(line.imei1) || isNumberInUse)],
    [
      'devcat.serial',
      hasImei ? isSerialInvalid(line) : !isStockEdit && (isSerialMissingOrInvalid || isNumberInUse),
    ],
    [hasImei ? 'many.next' : 'many.nextSerial', areFurtherUnitsInvalid],
    ['stock.brand', !line.brand_id],
    ['stock.model', !line.model_id],
    ['stock.patchDetails', line.condition === 'patched' && !line.patch_details.trim()],
    ['devx.battery', isBatteryHealthInvalid(line)],
    ['devx.cycles', areBatteryCyclesInvalid(line)],
    ['purchase.cost', !isStockEdit && line.cost === ''],
    ['stock.asking', !isStockEdit && isAskingBelowCost(line)],
    ['stock.warranty', isWarrantyInvalid(line)],
    ['devx.lock.button', showsLockCheck && Boolean(findLockCheckError(line))],
  ])
}

export const isImeiInvalid = ({ imei1 }: Line) => imei1 !== '' && !isImei(imei1)

/**
 * Lists the fields that prevent a locked phone from being saved. Its IMEI and serial number may be empty. `isDuplicate`: the
 * caller's list already has a phone with the same number.
 */
export const listInvalidLockedFields = (line: Line, isDuplicate = false) =>
  listInvalidLabels([
    ['stock.brand', !line.brand_id],
    ['stock.model', !line.model_id],
    ['purchase.cost', line.cost === ''],
    ['stock.asking', isAskingBelowCost(line)],
    ['stock.imei', isImeiInvalid(line) || (isDuplicate && line.imei1 !== '')],
    ['devcat.serial', isSerialInvalid(line) || (isDuplicate && line.imei1 === '')],
  ])

const listInvalidLabels = (fields: [label: TextKey, isInvalid: boolean][]) =>
  fields.filter(([, isInvalid]) => isInvalid).map(([label]) => label)
