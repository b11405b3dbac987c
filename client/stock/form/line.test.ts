/*
 * Tests the path of a unit from form line to server payload, the checks before saving, and how
 * lines are split and merged into a list. Most cases start from one valid used phone and change
 * only what their rule is about, so a failure points to that rule. The functions run directly on
 * plain objects, without rendering a form or calling a server.
 */
import { expect, test } from 'vitest'
import { Device } from '../../../contract/stock/devices.ts'
import { aRecord } from '../../testing/blank.ts'
import {
  blankDeviceLine,
  type DeviceFormLine,
  deviceLineFromUnit,
  deviceLinePayload,
  splitManyPieces,
  upsertDeviceLine,
} from './line.ts'
import { listInvalidFields, listInvalidLockedFields } from './rules.ts'

const [imei, second, third] = ['356938035643809', '490154203237518', '356938035643817']
/**
 * A used phone without warranty, because "walk_in" isn't a supplier. `more` comes last and so
 * overrides any default. Each call makes a new `key`, so two results count as different units even
 * if their fields are equal.
 */
const aLine = (more: Partial<DeviceFormLine> = {}): DeviceFormLine => ({
  ...blankDeviceLine(imei, 'walk_in'),
  brand_id: 'samsung',
  model_id: 'a15',
  cost: '40000',
  ...more,
})
/**
 * `line` holds only the differences from `aLine()`, and `rule` goes into the test's name.
 */
type Case = { rule: string; line: Partial<DeviceFormLine> }

// `sent` lists only the fields that matter to the rule, as `toMatchObject` ignores the rest. The
// inputs are filled in on purpose, to show that values of hidden fields are dropped. The "0"
// entries guard the difference between zero and empty: "0" must arrive as 0, and only an empty
// text becomes null.
test.each<Case & { sent: object }>([
  {
    rule: 'no grade or lock check if box-packed',
    line: {
      condition: 'box_pack',
      battery_health: '90',
      grade: 'a',
      lock_checks: { frp: 'na' },
      lock_checked: true,
    },
    sent: { battery_health: null, grade: null, lock_checks: null, lock_checked: false },
  },
  {
    rule: 'no IMEI for a watch without a SIM',
    line: {
      category: 'watch',
      imei2: second,
      storage_id: 's',
      ram_gb: '2',
      size_mm: '44',
      sim_lock: 'locked',
    },
    sent: {
      cellular: false,
      imei1: null,
      imei2: null,
      storage_id: null,
      ram_gb: null,
      size_mm: 44,
      pta_status: 'unknown',
      sim_lock: null,
    },
  },
  {
    rule: 'an iPhone’s region and battery cycles',
    line: { model_name: 'iPhone 15', region_code: 'LL/A', battery_cycles: '0', sim_time_months: '0' },
    sent: { cellular: null, region_code: 'LL/A', battery_cycles: 0, sim_time_months: 0 },
  },
  {
    rule: 'no region or battery cycles on Android',
    line: { region_code: 'LL/A', sim_type: 'physical', battery_cycles: '9' },
    sent: { region_code: null, sim_type: null, battery_cycles: null },
  },
  {
    rule: 'no specs or locks of other categories',
    line: { specs: { cpu: 'M1' }, lock_checks: { bios: 'not_cleared' } },
    sent: { specs: null, lock_checks: null },
  },
])('a unit is saved only with the fields that apply: $rule', ({ line, sent }) =>
  expect(deviceLinePayload(aLine(line)).device).toMatchObject(sent),
)

test.each<Case & { edit?: boolean; waits: string[] }>([
  { rule: 'a cost of 0 is valid', line: { cost: '0' }, waits: [] },
  { rule: 'an asking price equal to cost is valid', line: { asking_price: '40000' }, waits: [] },
  { rule: 'an asking price below cost is invalid', line: { asking_price: '39999' }, waits: ['stock.asking'] },
  { rule: 'an IMEI with 14 digits is invalid', line: { imei1: '35693803564380' }, waits: ['stock.imei'] },
  { rule: 'a laptop needs no serial number', line: { category: 'laptop' }, waits: [] },
  {
    rule: 'a laptop’s 2-letter serial is invalid',
    line: { category: 'laptop', serial: 'AB' },
    waits: ['devcat.serial'],
  },
  { rule: 'a Wi-Fi tablet needs a serial number', line: { category: 'tablet' }, waits: ['devcat.serial'] },
  {
    rule: 'a patched phone needs patch details',
    line: { condition: 'patched' },
    waits: ['stock.patchDetails'],
  },
  { rule: 'a battery health of 150 is invalid', line: { battery_health: '150' }, waits: ['devx.battery'] },
  {
    rule: 'a hidden field is not validated',
    line: { battery_health: '150', condition: 'box_pack' },
    waits: [],
  },
  { rule: 'a phone without IMEI can be edited', line: { imei1: '', cost: '' }, edit: true, waits: [] },
  { rule: 'a tablet without serial can be edited', line: { category: 'tablet' }, edit: true, waits: [] },
])('validation before saving: $rule', ({ line, edit = false, waits }) => {
  // `toEqual` compares the whole list, so an unexpected extra entry fails too. Only `isStockEdit`
  // varies: it lets a unit in stock be saved without the number or cost that a new one needs.
  expect(
    listInvalidFields(aLine(line), {
      isStockEdit: edit,
      isImeiOptional: false,
      isNumberInUse: false,
      areFurtherUnitsInvalid: false,
      showsLockCheck: false,
    }),
  ).toEqual(waits)
})

// A missing IMEI is accepted here, but one that is entered must still be complete. The last case
// has two faults and also fixes their order: model before serial number.
test.each<[Partial<DeviceFormLine>, string[]]>([
  [{ imei1: '' }, []],
  [{ imei1: '35693803564380' }, ['stock.imei']],
  [{ serial: 'ABC', model_id: '' }, ['stock.model', 'devcat.serial']],
])('a locked phone with %j has the invalid fields %j', (line, waits) =>
  expect(listInvalidLockedFields(aLine(line))).toEqual(waits),
)

test('further units on a line copy all details of the first except IMEIs, serial number and barcode', () => {
  // The line has an IMEI, so `extra_ids` are read as IMEIs. `manufacturer_code` is shared by all
  // pieces, while `barcode` stays with the first.
  const pieces = splitManyPieces(
    aLine({ imei2: second, serial: 'R58X', barcode: 'OWN', manufacturer_code: 'BOX', extra_ids: [third] }),
  )
  expect(pieces).toMatchObject([
    { imei1: imei, imei2: second, serial: 'R58X', extra_ids: [] },
    {
      imei1: third,
      imei2: '',
      serial: '',
      barcode: '',
      manufacturer_code: 'BOX',
      cost: '40000',
      extra_ids: [],
    },
  ])
  // `upsertDeviceLine` finds lines by `key`, so a shared key would make one piece overwrite
  // another.
  expect(pieces[0]!.key).not.toBe(pieces[1]!.key)
  // Without an IMEI on the first unit, the further numbers go into `serial`.
  expect(splitManyPieces(aLine({ imei1: '', serial: 'AAAA', extra_ids: ['BBBB'] }))[1]).toMatchObject({
    imei1: '',
    serial: 'BBBB',
  })
})

test('a list accepts each IMEI once, but several units without an IMEI', () => {
  const first = aLine()
  // `imei` is already in the list under another key, so that piece is left out and only `second`
  // and `third` are added.
  const list = upsertDeviceLine([first], aLine({ imei1: second, extra_ids: [imei, third] }))
  expect(list.map((line) => line.imei1)).toEqual([imei, second, third])
  // The copy keeps the key of `first`, so it replaces that line in its place and the list stays at
  // three.
  expect(upsertDeviceLine(list, { ...first, cost: '1' }).map((line) => line.cost)).toEqual([
    '1',
    '40000',
    '40000',
  ])
  // With neither IMEI nor serial number there is nothing to compare, so both lines are kept.
  expect(upsertDeviceLine([aLine({ imei1: '' })], aLine({ imei1: '' }))).toHaveLength(2)
})

test('a locked phone’s barcode that is stored in place of its IMEI is not sent as an IMEI', () => {
  // "VQ000012" fails `isImei`, so `deviceLineFromUnit` leaves `imei1` empty and the payload turns
  // that into null. The code still arrives as `barcode`. The 5000 stands for the price on a bill
  // and is used instead of the unit's `cost_price`.
  const unit = aRecord(Device, { imei1: 'VQ000012', barcode: 'VQ000012', lock_type: 'google' })
  expect(deviceLinePayload(deviceLineFromUnit(unit, 5000))).toMatchObject({
    cost: 5000,
    device: { imei1: null, barcode: 'VQ000012', lock_type: 'google' },
  })
})
