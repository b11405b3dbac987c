import type { z } from 'zod'
import type { DeviceDetails } from '../../contract/stock/devices.ts'
import { isImei, isSerial, lockCheckItems, takesImei } from '../../contract/stock/values.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { nameOf, type Unit } from './units.ts'

/** The details of a unit as a form sends them. */
export type UnitInput = Omit<z.output<typeof DeviceDetails>, 'lock_checked'> & { lock_checked?: boolean }

/**
 * Removes details that a unit of this category and condition can't have. Forms keep the values of fields that they have hidden.
 */
export function cleanDetails({ lock_checked, ...said }: UnitInput): Omit<UnitInput, 'lock_checked'> {
  const { category } = said
  const isPhone = category === 'phone'
  const hasImei = takesImei(said)
  const condition = said.condition === 'patched' && !isPhone ? 'used' : said.condition
  const ifUsed = <Value>(value: Value) => (condition === 'box_pack' ? null : value)
  const ofPhonesOnly = said.pta_status === 'jv' || said.pta_status === 'cpid'
  const pta_status = !hasImei ? 'unknown' : ofPhonesOnly && !isPhone ? 'non_pta' : said.pta_status
  const allCleared = Object.fromEntries(lockCheckItems[category].map((item) => [item, 'cleared' as const]))
  const isAnswered = Object.keys(said.lock_checks ?? {}).length > 0
  return {
    ...said,
    condition,
    pta_status,
    cellular: category === 'tablet' || category === 'watch' ? hasImei : null,
    imei1: hasImei ? said.imei1 : null,
    imei2: isPhone ? said.imei2 : null,
    serial: said.serial?.toUpperCase() ?? null,
    patch_details: condition === 'patched' ? said.patch_details : null,
    battery_health: ifUsed(said.battery_health),
    battery_cycles: ifUsed(said.battery_cycles),
    grade: ifUsed(said.grade),
    lock_checks: ifUsed(isAnswered ? said.lock_checks : lock_checked ? allCleared : null),
    sim_type: hasImei ? said.sim_type : null,
    sim_lock: hasImei ? said.sim_lock : null,
    sim_lock_carrier: hasImei && said.sim_lock === 'locked' ? said.sim_lock_carrier : null,
    sim_time_months: pta_status === 'non_pta' || pta_status === 'jv' ? said.sim_time_months : null,
    faults: [...new Set(said.faults)],
    specs: Object.keys(said.specs ?? {}).length ? said.specs : null,
  }
}

/** Refuses missing or invalid numbers. A phone that is locked, or was locked when the shop bought it, may lack its IMEI. */
export function checkUnitNumbers(unit: UnitInput, label: string, old?: Unit) {
  const { imei1, imei2, serial } = unit
  const named = { unit: nameOf({ label, imei1: imei1 ?? serial }) }
  const hasImei = takesImei(unit)
  const mayLackImei = unit.lock_type || (old && takesImei(old) && !isImei(old.imei1))
  if (hasImei && !isImei(imei1) && (imei1 || !mayLackImei)) throw new Refusal('bad_imei', named)
  if (imei2 && (!isImei(imei2) || imei2 === imei1)) throw new Refusal('bad_imei', named)
  const isSound = serial ? isSerial(serial) : hasImei || unit.category === 'laptop'
  if (!isSound) throw new Refusal('bad_serial', named)
}

type CatalogueIds = Pick<UnitInput, 'brand_id' | 'model_id' | 'storage_id' | 'colour_id'>

/** Returns the names of the units from the catalogue. Refuses catalogue rows of another shop, and a model of another brand. */
export async function readLabels(tx: Transaction, shop: string, units: CatalogueIds[]): Promise<string[]> {
  const ids = [
    ...new Set(units.flatMap((unit) => [unit.brand_id, unit.model_id, unit.storage_id, unit.colour_id])),
  ]
  const offered = sql`id = any(${ids}::uuid[]) and (shop_id is null or shop_id = ${shop})`
  const rows = await tx.list<{ key: string; name: string }>(sql`
    select 'brand ' || id as key, name from brand where ${offered}
    union all select 'model ' || id || brand_id, name from model where ${offered}
    union all select 'storage ' || id, name from storage where ${offered}
    union all select 'colour ' || id, name from colour where ${offered}`)
  const names = new Map(rows.map(({ key, name }) => [key, name]))
  const name = (key: string) => {
    if (!names.has(key)) throw new Refusal('not_found')
    return names.get(key)
  }
  return units.map(({ brand_id, model_id, storage_id, colour_id }) => {
    if (colour_id) name(`colour ${colour_id}`)
    const storage = storage_id ? [name(`storage ${storage_id}`)] : []
    return [name(`brand ${brand_id}`), name(`model ${model_id}${brand_id}`), ...storage].join(' ')
  })
}

/** Saves typed faults, region codes and SIM types, so that forms suggest them later. */
export async function saveDeviceWords(
  tx: Transaction,
  shop: string,
  units: Partial<Pick<UnitInput, 'faults' | 'region_code' | 'sim_type'>>[],
) {
  const words = units
    .flatMap(({ faults = [], region_code, sim_type }) => [
      ...faults.map((word) => ({ kind: 'fault', word })),
      { kind: 'region_code', word: region_code },
      { kind: 'sim_type', word: sim_type },
    ])
    .filter(({ word }) => word)
  if (words.length)
    await tx.run(sql`
      insert into device_word (shop_id, kind, word)
      select ${shop}::uuid, kind, word from jsonb_to_recordset(${JSON.stringify(words)}::jsonb) as said (kind text, word text)
      on conflict do nothing`)
}
