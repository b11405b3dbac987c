/*
 * Prepares the details of units for saving: drops values that contradict each other, refuses bad
 * numbers, resolves catalogue names and remembers typed words. Cleaning and number checks work on
 * the form input alone, while the catalogue and suggestion functions run in the caller's
 * transaction. The number check looks at imei2 whatever the category, so a value left in a hidden
 * field is ignored only if cleanDetails has run first.
 */
import type { z } from 'zod'
import type { DeviceDetails } from '../../contract/stock/devices.ts'
import { isImei, isSerial, lockCheckItems, takesImei } from '../../contract/stock/values.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { formatUnitName, type Unit } from './units.ts'

/** The details of a unit as a form sends them. */
export type UnitInput = Omit<z.output<typeof DeviceDetails>, 'lock_checked'> & { lock_checked?: boolean }

/**
 * Removes details that a unit of this category and condition can't have. Forms keep the values of fields that they have hidden.
 */
export function cleanDetails({ lock_checked, ...input }: UnitInput): Omit<UnitInput, 'lock_checked'> {
  const { category } = input
  const isPhone = category === 'phone'
  const hasImei = takesImei(input)
  // Only phones can be patched. A patched tablet becomes used, and so loses its patch_details
  // below as well.
  const condition = input.condition === 'patched' && !isPhone ? 'used' : input.condition
  const nullIfBoxPack = <Value>(value: Value) => (condition === 'box_pack' ? null : value)
  const isPhoneOnlyStatus = input.pta_status === 'jv' || input.pta_status === 'cpid'
  // The statuses jv and cpid exist for phones only. A tablet with an IMEI that is sent as jv with
  // 3 months is saved as non_pta and keeps the 3 months; without an IMEI it becomes unknown and
  // the months are dropped.
  const pta_status = !hasImei ? 'unknown' : isPhoneOnlyStatus && !isPhone ? 'non_pta' : input.pta_status
  // One tick in lock_checked stands for the answer "cleared" to each question of the category.
  const clearedLockChecks = Object.fromEntries(
    lockCheckItems[category].map((question) => [question, 'cleared' as const]),
  )
  // Single answers win over the tick, so a not_cleared answer is not overwritten by lock_checked.
  // An empty object counts as no answers.
  const hasLockChecks = Object.keys(input.lock_checks ?? {}).length > 0
  // The input is spread first so that the corrected values below replace it.
  return {
    ...input,
    condition,
    pta_status,
    cellular: category === 'tablet' || category === 'watch' ? hasImei : null,
    imei1: hasImei ? input.imei1 : null,
    imei2: isPhone ? input.imei2 : null,
    serial: input.serial?.toUpperCase() ?? null,
    patch_details: condition === 'patched' ? input.patch_details : null,
    battery_health: nullIfBoxPack(input.battery_health),
    battery_cycles: nullIfBoxPack(input.battery_cycles),
    grade: nullIfBoxPack(input.grade),
    lock_checks: nullIfBoxPack(hasLockChecks ? input.lock_checks : lock_checked ? clearedLockChecks : null),
    sim_type: hasImei ? input.sim_type : null,
    sim_lock: hasImei ? input.sim_lock : null,
    sim_lock_carrier: hasImei && input.sim_lock === 'locked' ? input.sim_lock_carrier : null,
    sim_time_months: pta_status === 'non_pta' || pta_status === 'jv' ? input.sim_time_months : null,
    faults: [...new Set(input.faults)],
    specs: Object.keys(input.specs ?? {}).length ? input.specs : null,
  }
}

/** Refuses missing or invalid numbers. A phone that is locked, or was locked when the shop bought it, may lack its IMEI. */
export function checkUnitNumbers(unit: UnitInput, label: string, existingUnit?: Unit) {
  const { imei1, imei2, serial } = unit
  const refusalValues = { unit: formatUnitName({ label, imei1: imei1 ?? serial }) }
  const shouldHaveImei = takesImei(unit)
  // A stored unit that already lacks a valid IMEI may go on lacking it, even after its lock_type
  // is removed. A unit that took no IMEI before gets no such exception when an edit makes it take
  // one.
  const canLackImei =
    unit.lock_type || (existingUnit && takesImei(existingUnit) && !isImei(existingUnit.imei1))
  // The exception covers a missing IMEI, not a wrong one: on a locked phone null passes, but 12345
  // is refused.
  if (shouldHaveImei && !isImei(imei1) && (imei1 || !canLackImei))
    throw new Refusal('bad_imei', refusalValues)
  if (imei2 && (!isImei(imei2) || imei2 === imei1)) throw new Refusal('bad_imei', refusalValues)
  // A serial may be missing if the unit takes an IMEI or is a laptop. Other units would have no
  // number at all.
  const hasValidSerial = serial ? isSerial(serial) : shouldHaveImei || unit.category === 'laptop'
  if (!hasValidSerial) throw new Refusal('bad_serial', refusalValues)
}

type CatalogueIds = Pick<UnitInput, 'brand_id' | 'model_id' | 'storage_id' | 'colour_id'>

/** Returns the names of the units from the catalogue. Refuses catalogue rows of another shop, and a model of another brand. */
export async function readUnitLabels(
  tx: Transaction,
  shop: string,
  units: CatalogueIds[],
): Promise<string[]> {
  // The ids of the four tables share one list, because each part of the query compares it with its
  // own table.
  const ids = [
    ...new Set(units.flatMap((unit) => [unit.brand_id, unit.model_id, unit.storage_id, unit.colour_id])),
  ]
  const isAvailableSql = sql`id = any(${ids}::uuid[]) and (shop_id is null or shop_id = ${shop})`
  // The kind in the key stops a storage id from passing as a colour id. The model key also
  // contains the brand id, so a model is found only together with its own brand.
  const rows = await tx.list<{ key: string; name: string }>(sql`
    select 'brand ' || id as key, name from brand where ${isAvailableSql}
    union all select 'model ' || id || brand_id, name from model where ${isAvailableSql}
    union all select 'storage ' || id, name from storage where ${isAvailableSql}
    union all select 'colour ' || id, name from colour where ${isAvailableSql}`)
  const namesByKey = new Map(rows.map(({ key, name }) => [key, name]))
  const requireName = (key: string) => {
    if (!namesByKey.has(key)) throw new Refusal('not_found')
    return namesByKey.get(key)
  }
  return units.map(({ brand_id, model_id, storage_id, colour_id }) => {
    // The colour is checked but is not part of the name.
    if (colour_id) requireName(`colour ${colour_id}`)
    const storage = storage_id ? [requireName(`storage ${storage_id}`)] : []
    return [requireName(`brand ${brand_id}`), requireName(`model ${model_id}${brand_id}`), ...storage].join(
      ' ',
    )
  })
}

/** Saves typed faults, region codes and SIM types, so that forms suggest them later. */
export async function saveFormSuggestions(
  tx: Transaction,
  shop: string,
  units: Partial<Pick<UnitInput, 'faults' | 'region_code' | 'sim_type'>>[],
) {
  const suggestions = units
    .flatMap(({ faults = [], region_code, sim_type }) => [
      ...faults.map((word) => ({ kind: 'fault', word })),
      { kind: 'region_code', word: region_code },
      { kind: 'sim_type', word: sim_type },
    ])
    .filter(({ word }) => word)
  // Words that are already saved, or that occur twice in this batch, are skipped by the conflict
  // clause.
  if (suggestions.length)
    await tx.run(sql`
      insert into device_word (shop_id, kind, word)
      select ${shop}::uuid, kind, word from jsonb_to_recordset(${JSON.stringify(suggestions)}::jsonb) as typed (kind text, word text)
      on conflict do nothing`)
}
