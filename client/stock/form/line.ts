import type { ModelSpecs } from '../../../contract/stock/checks.ts'
import type { BoxItemRequest, Device, DeviceLine } from '../../../contract/stock/devices.ts'
import {
  type DeviceCategory,
  type DeviceCondition,
  isApple,
  isImei,
  type LockCheck,
  type LockType,
  lockCheckItems,
  normalizeSerial,
  type PtaStatus,
  takesImei,
} from '../../../contract/stock/values.ts'
import { newUuid } from '../../foundation/connection/keys.ts'
import { type Specs, specFieldsFor } from '../units/specs.ts'

/** A unit as it stands in a form. Numbers are texts here, exactly as the user has typed them. */
export interface DeviceFormLine {
  /** Identifies the line in the caller's list. */
  key: string
  /** Set if the unit is on a saved bill that is being edited. Its own number then isn't a duplicate. */
  unit_id?: string
  category: DeviceCategory
  cellular: boolean
  imei1: string
  imei2: string
  serial: string
  manufacturer_code?: string
  barcode?: string
  brand_id: string
  brand_name: string
  model_id: string
  model_name: string
  storage_id: string
  colour_id: string
  ram_gb: string
  size_mm: string
  model_number: string
  region_code: string
  sim_type: string
  specs: Specs
  /**
   * The values that were copied from the shop's earlier units of this model. They are removed when the user chooses another
   * model.
   */
  from_library?: ModelSpecs & { model_id: string }
  condition: DeviceCondition
  patch_details: string
  battery_health: string
  battery_cycles: string
  grade: string
  pta_status: PtaStatus
  sim_lock: NonNullable<Device['sim_lock']> | ''
  sim_lock_carrier: string
  sim_time_months: string
  faults: string[]
  lock_checks: LockCheck
  lock_checked: boolean
  /** Set for phones that are bought locked. `LockedPhoneForm` edits these lines. */
  lock_type?: LockType
  cost: string
  asking_price: string
  location: string
  warranty_months: string
  warranty_by: NonNullable<Device['warranty_by']> | ''
  accessories: BoxItemRequest[]
  /** The IMEIs or serial numbers of further units with the same details. */
  extra_ids?: string[]
}

export interface LineProps {
  line: DeviceFormLine
  changeLine: (changes: Partial<DeviceFormLine>) => void
}

/**
 * Creates an empty line. Its defaults depend on `source`, the kind of seller: suppliers bring new phones with a year of warranty,
 * everybody else brings used ones.
 */
export const blankDeviceLine = (imei = '', source = 'supplier'): DeviceFormLine => ({
  key: newUuid(),
  category: 'phone',
  cellular: false,
  imei1: imei,
  imei2: '',
  serial: '',
  brand_id: '',
  brand_name: '',
  model_id: '',
  model_name: '',
  storage_id: '',
  colour_id: '',
  ram_gb: '',
  size_mm: '',
  model_number: '',
  region_code: '',
  sim_type: '',
  specs: {},
  condition: source === 'supplier' ? 'box_pack' : 'used',
  patch_details: '',
  battery_health: '',
  battery_cycles: '',
  grade: '',
  pta_status: 'pta_approved',
  sim_lock: '',
  sim_lock_carrier: '',
  sim_time_months: '',
  faults: [],
  lock_checks: {},
  lock_checked: false,
  cost: '',
  asking_price: '',
  location: '',
  warranty_months: source === 'supplier' ? '12' : '0',
  warranty_by: '',
  accessories: [],
})

/** Converts a saved unit into a line, so that it can be edited. When editing a bill, pass the price on the bill as `cost`. */
export function deviceLineFromUnit(unit: Device, cost = unit.cost_price): DeviceFormLine {
  const toText = (value: string | number | null | undefined) => String(value ?? '')
  return {
    key: unit.id,
    unit_id: unit.id,
    category: unit.category,
    cellular: unit.cellular ?? false,
    // Take `imei1` only if it is a real IMEI. For other units it contains the serial number, or the barcode of a locked phone.
    imei1: takesImei(unit) && isImei(unit.imei1) ? unit.imei1 : '',
    imei2: toText(unit.imei2),
    serial: toText(unit.serial),
    manufacturer_code: toText(unit.manufacturer_code),
    barcode: unit.barcode,
    brand_id: unit.brand_id,
    brand_name: unit.brand_name,
    model_id: unit.model_id,
    model_name: unit.model_name,
    storage_id: toText(unit.storage_id),
    colour_id: toText(unit.colour_id),
    ram_gb: toText(unit.ram_gb),
    size_mm: toText(unit.size_mm),
    model_number: toText(unit.model_number),
    region_code: toText(unit.region_code),
    sim_type: toText(unit.sim_type),
    specs: unit.specs ?? {},
    condition: unit.condition,
    patch_details: toText(unit.patch_details),
    battery_health: toText(unit.battery_health),
    battery_cycles: toText(unit.battery_cycles),
    grade: toText(unit.grade),
    pta_status: unit.pta_status,
    sim_lock: unit.sim_lock ?? '',
    sim_lock_carrier: toText(unit.sim_lock_carrier),
    sim_time_months: toText(unit.sim_time_months),
    faults: unit.faults,
    lock_checks: unit.lock_checks ?? {},
    lock_checked: false,
    ...(unit.lock_type && { lock_type: unit.lock_type }),
    cost: toText(cost),
    asking_price: toText(unit.asking_price),
    location: toText(unit.location),
    warranty_months: toText(unit.warranty_months),
    warranty_by: unit.warranty_by ?? '',
    accessories: unit.accessories
      .filter(({ came_with, pending_from }) => came_with || pending_from === 'vendor')
      .map(({ kind, label, came_with, expected_at }) =>
        came_with
          ? { kind, label, came_with, pending_from: 'none' }
          : { kind, label, came_with, pending_from: 'vendor', expected_at },
      ),
  }
}

/** Creates the line for a unit of which only a scanned code is known: its IMEI, or the manufacturer's code on its box. */
export const deviceLineFromCode = (code: string, source: string) =>
  isImei(code) ? blankDeviceLine(code, source) : { ...blankDeviceLine('', source), manufacturer_code: code }

const filterByKeys = <Value>(map: Record<string, Value>, keys: readonly string[]) =>
  Object.fromEntries(Object.entries(map).filter(([key]) => keys.includes(key)))

/**
 * Returns the answers of the lock check that apply to the unit's category. The user may have changed the category after he
 * answered.
 */
export const applicableLockChecks = (line: DeviceFormLine) =>
  filterByKeys(line.lock_checks, lockCheckItems[line.category])

/** Converts the line into the form that the server accepts. Values of fields that are hidden now are left out. */
export function deviceLinePayload(line: DeviceFormLine) {
  const { category = 'phone' } = line
  const hasImei = takesImei(line)
  const isWatch = category === 'watch'
  const isUsed = line.condition !== 'box_pack'
  const textOrNull = <Word extends string>(typedText: Word | '' | undefined, isApplicable = true) =>
    (isApplicable && typedText) || null
  const numberOrNull = (typedNumber: string, isApplicable = true) =>
    isApplicable && typedNumber !== '' ? Number(typedNumber) : null
  const nullIfEmpty = <Map extends object>(map: Map) => (Object.keys(map).length ? map : null)
  const specKeys = specFieldsFor(category).map(({ key }) => key)
  return {
    device: {
      category,
      cellular: isWatch || category === 'tablet' ? line.cellular : null,
      imei1: textOrNull(line.imei1, hasImei),
      imei2: textOrNull(line.imei2, category === 'phone'),
      serial: textOrNull(line.serial.trim()),
      manufacturer_code: textOrNull(line.manufacturer_code),
      barcode: textOrNull(line.barcode),
      brand_id: line.brand_id,
      model_id: line.model_id,
      storage_id: textOrNull(line.storage_id, !isWatch),
      colour_id: textOrNull(line.colour_id),
      ram_gb: numberOrNull(line.ram_gb, !isWatch),
      size_mm: numberOrNull(line.size_mm, isWatch),
      model_number: textOrNull(line.model_number),
      region_code: textOrNull(line.region_code, isApple(line)),
      sim_type: textOrNull(line.sim_type, isApple(line) && hasImei),
      condition: line.condition,
      patch_details: textOrNull(line.patch_details),
      battery_health: numberOrNull(line.battery_health, isUsed),
      battery_cycles: numberOrNull(line.battery_cycles, isUsed && isApple(line)),
      grade: textOrNull(line.grade, isUsed),
      pta_status: hasImei ? line.pta_status : 'unknown',
      sim_lock: textOrNull(line.sim_lock, hasImei),
      sim_lock_carrier: textOrNull(line.sim_lock_carrier.trim(), hasImei && line.sim_lock === 'locked'),
      sim_time_months: numberOrNull(line.sim_time_months),
      warranty_months: Number(line.warranty_months),
      warranty_by: textOrNull(line.warranty_by),
      location: textOrNull(line.location),
      faults: line.faults,
      lock_type: line.lock_type ?? null,
      specs: nullIfEmpty(filterByKeys(line.specs, specKeys)),
      lock_checks: isUsed ? nullIfEmpty(applicableLockChecks({ ...line, category })) : null,
      lock_checked: isUsed && line.lock_checked,
    },
    cost: Number(line.cost),
    asking_price: numberOrNull(line.asking_price),
    accessories: line.accessories,
  } satisfies DeviceLine
}

/** Splits a line with several units into one line for each. `extra_ids`: the IMEIs or serial numbers of all units but the first. */
export function splitManyPieces(line: DeviceFormLine): DeviceFormLine[] {
  if (!line.extra_ids?.length) return [line]
  const { unit_id, ...sharedFields } = {
    ...line,
    extra_ids: [],
    imei1: '',
    imei2: '',
    serial: '',
    barcode: '',
  }
  const furtherLines = line.extra_ids.map((number) => ({
    ...sharedFields,
    key: newUuid(),
    [line.imei1 ? 'imei1' : 'serial']: number,
  }))
  return [{ ...line, extra_ids: [] }, ...furtherLines]
}

/** Whether one of the lines contains this number, as an IMEI, second IMEI or serial number. */
export const hasLineWithNumber = (lines: DeviceFormLine[], number: string) =>
  number.trim() !== '' &&
  lines.some(({ imei1, imei2, serial }) =>
    [imei1, imei2, serial].some(
      (existingNumber) => normalizeSerial(existingNumber) === normalizeSerial(number),
    ),
  )

/**
 * Adds the saved line to the list, or replaces its old version. New units whose IMEI or serial number is already in the list are
 * left out.
 */
export function upsertDeviceLine(lines: DeviceFormLine[], savedLine: DeviceFormLine): DeviceFormLine[] {
  const [firstLine = savedLine, ...furtherLines] = splitManyPieces(savedLine)
  const isExistingLine = lines.some(({ key }) => key === savedLine.key)
  const newLines = lines.map((line) => (line.key === savedLine.key ? firstLine : line))
  for (const unitLine of isExistingLine ? furtherLines : [firstLine, ...furtherLines]) {
    const imeiOrSerialField = unitLine.imei1 ? 'imei1' : 'serial'
    if (
      !unitLine[imeiOrSerialField] ||
      !newLines.some((line) => line[imeiOrSerialField] === unitLine[imeiOrSerialField])
    )
      newLines.push(unitLine)
  }
  return newLines
}
