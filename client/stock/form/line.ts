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
  type PtaStatus,
  serialKey,
  takesImei,
} from '../../../contract/stock/values.ts'
import { newUuid } from '../../foundation/connection/keys.ts'
import { type Specs, specFieldsFor } from '../units/specs.ts'

/** Set if the line belongs to a saved unit that is being edited. The check for duplicate numbers then ignores this unit. */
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
  /** The IMEIs or serial numbers of further pieces with the same details. */
  extra_ids?: string[]
}

export interface LineProps {
  line: DeviceFormLine
  change: (changes: Partial<DeviceFormLine>) => void
}

/**
 * Creates an empty line. Its defaults depend on the source: suppliers bring new phones with a year of warranty, everybody else
 * brings used ones.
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
  const typed = (value: string | number | null | undefined) => String(value ?? '')
  return {
    key: unit.id,
    unit_id: unit.id,
    category: unit.category,
    cellular: unit.cellular ?? false,
    // Take `imei1` only if it is a real IMEI. For other units it contains the serial number, or the barcode of a locked phone.
    imei1: takesImei(unit) && isImei(unit.imei1) ? unit.imei1 : '',
    imei2: typed(unit.imei2),
    serial: typed(unit.serial),
    manufacturer_code: typed(unit.manufacturer_code),
    barcode: unit.barcode,
    brand_id: unit.brand_id,
    brand_name: unit.brand_name,
    model_id: unit.model_id,
    model_name: unit.model_name,
    storage_id: typed(unit.storage_id),
    colour_id: typed(unit.colour_id),
    ram_gb: typed(unit.ram_gb),
    size_mm: typed(unit.size_mm),
    model_number: typed(unit.model_number),
    region_code: typed(unit.region_code),
    sim_type: typed(unit.sim_type),
    specs: unit.specs ?? {},
    condition: unit.condition,
    patch_details: typed(unit.patch_details),
    battery_health: typed(unit.battery_health),
    battery_cycles: typed(unit.battery_cycles),
    grade: typed(unit.grade),
    pta_status: unit.pta_status,
    sim_lock: unit.sim_lock ?? '',
    sim_lock_carrier: typed(unit.sim_lock_carrier),
    sim_time_months: typed(unit.sim_time_months),
    faults: unit.faults,
    lock_checks: unit.lock_checks ?? {},
    lock_checked: false,
    ...(unit.lock_type && { lock_type: unit.lock_type }),
    cost: typed(cost),
    asking_price: typed(unit.asking_price),
    location: typed(unit.location),
    warranty_months: typed(unit.warranty_months),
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

const only = <Value>(map: Record<string, Value>, keys: readonly string[]) =>
  Object.fromEntries(Object.entries(map).filter(([key]) => keys.includes(key)))

/**
 * Returns the answers of the lock check that apply to the unit's category. The user may have changed the category after he
 * answered.
 */
export const applicableLockChecks = (line: DeviceFormLine) =>
  only(line.lock_checks, lockCheckItems[line.category])

/** Converts the line into the form that the server accepts. Values of fields that are hidden now are left out. */
export function deviceLinePayload(line: DeviceFormLine) {
  const { category = 'phone' } = line
  const hasImei = takesImei(line)
  const isWatch = category === 'watch'
  const isOpened = line.condition !== 'box_pack'
  const text = <Word extends string>(typed: Word | '' | undefined, applies = true) =>
    (applies && typed) || null
  const number = (typed: string, applies = true) => (applies && typed !== '' ? Number(typed) : null)
  const filled = <Map extends object>(map: Map) => (Object.keys(map).length ? map : null)
  const specKeys = specFieldsFor(category).map(({ key }) => key)
  return {
    device: {
      category,
      cellular: isWatch || category === 'tablet' ? line.cellular : null,
      imei1: text(line.imei1, hasImei),
      imei2: text(line.imei2, category === 'phone'),
      serial: text(line.serial.trim()),
      manufacturer_code: text(line.manufacturer_code),
      barcode: text(line.barcode),
      brand_id: line.brand_id,
      model_id: line.model_id,
      storage_id: text(line.storage_id, !isWatch),
      colour_id: text(line.colour_id),
      ram_gb: number(line.ram_gb, !isWatch),
      size_mm: number(line.size_mm, isWatch),
      model_number: text(line.model_number),
      region_code: text(line.region_code, isApple(line)),
      sim_type: text(line.sim_type, isApple(line) && hasImei),
      condition: line.condition,
      patch_details: text(line.patch_details),
      battery_health: number(line.battery_health, isOpened),
      battery_cycles: number(line.battery_cycles, isOpened && isApple(line)),
      grade: text(line.grade, isOpened),
      pta_status: hasImei ? line.pta_status : 'unknown',
      sim_lock: text(line.sim_lock, hasImei),
      sim_lock_carrier: text(line.sim_lock_carrier.trim(), hasImei && line.sim_lock === 'locked'),
      sim_time_months: number(line.sim_time_months),
      warranty_months: Number(line.warranty_months),
      warranty_by: text(line.warranty_by),
      location: text(line.location),
      faults: line.faults,
      lock_type: line.lock_type ?? null,
      specs: filled(only(line.specs, specKeys)),
      lock_checks: isOpened ? filled(applicableLockChecks({ ...line, category })) : null,
      lock_checked: isOpened && line.lock_checked,
    },
    cost: Number(line.cost),
    asking_price: number(line.asking_price),
    accessories: line.accessories,
  } satisfies DeviceLine
}

/** Returns a line for each piece. `extra_ids` contains the numbers of all pieces except the first. */
export function splitManyPieces(line: DeviceFormLine): DeviceFormLine[] {
  if (!line.extra_ids?.length) return [line]
  const { unit_id, ...alike } = { ...line, extra_ids: [], imei1: '', imei2: '', serial: '', barcode: '' }
  const further = line.extra_ids.map((number) => ({
    ...alike,
    key: newUuid(),
    [line.imei1 ? 'imei1' : 'serial']: number,
  }))
  return [{ ...line, extra_ids: [] }, ...further]
}

/** Whether one of the lines contains this number, as an IMEI, second IMEI or serial number. */
export const hasNumber = (lines: DeviceFormLine[], number: string) =>
  number.trim() !== '' &&
  lines.some(({ imei1, imei2, serial }) =>
    [imei1, imei2, serial].some((known) => serialKey(known) === serialKey(number)),
  )

/**
 * Adds the saved line to the list, or replaces its old version. New pieces whose IMEI or serial number is already in the list are
 * left out.
 */
export function upsertDeviceLine(lines: DeviceFormLine[], saved: DeviceFormLine): DeviceFormLine[] {
  const [first = saved, ...further] = splitManyPieces(saved)
  const isKnown = lines.some(({ key }) => key === saved.key)
  const list = lines.map((line) => (line.key === saved.key ? first : line))
  for (const piece of isKnown ? further : [first, ...further]) {
    const field = piece.imei1 ? 'imei1' : 'serial'
    if (!piece[field] || !list.some((line) => line[field] === piece[field])) list.push(piece)
  }
  return list
}
