import type { Day } from '../../contract/days.ts'
import type { Paisa } from '../../contract/money.ts'
import type { Device } from '../../contract/stock/devices.ts'
import type { DeviceStatus } from '../../contract/stock/values.ts'
import { listViaJson, type Sql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'
import { blocksNumberReuseSql, isNotRemovedSql, partyNameSql, unitLabelSql } from './unit-sql.ts'

/** The details that are entered when a unit arrives. The table and the API use the same names. */
export const detailColumns = [
  'category',
  'cellular',
  'imei1',
  'imei2',
  'serial',
  'barcode',
  'manufacturer_code',
  'brand_id',
  'model_id',
  'storage_id',
  'colour_id',
  'model_number',
  'ram_gb',
  'size_mm',
  'region_code',
  'sim_type',
  'specs',
  'condition',
  'patch_details',
  'grade',
  'battery_health',
  'battery_cycles',
  'pta_status',
  'sim_lock',
  'sim_lock_carrier',
  'sim_time_months',
  'warranty_months',
  'warranty_by',
  'faults',
  'lock_type',
  'lock_checks',
  'location',
  'notes',
] as const
export type UnitDetails = Pick<Device, (typeof detailColumns)[number]>

export interface UnitState {
  status: DeviceStatus | 'removed'
  verification_status: Device['verification_status']
  cost_paisa: Paisa
  asking_paisa: Paisa | null
  round: number
  times_bought: number
  source_type: 'purchase' | 'opening_stock' | 'branch_transfer' | 'other'
  source_id: string
  source_party_id: string | null
  first_asking_paisa: Paisa | null
  came_in_at: string
  current_party_id: string | null
  reserved_party_id: string | null
  reserved_until: Day | null
  reserved_note: string | null
}
export const stateColumns = [
  'status',
  'verification_status',
  'cost_paisa',
  'asking_paisa',
  'round',
  'times_bought',
  'source_type',
  'source_id',
  'source_party_id',
  'first_asking_paisa',
  'came_in_at',
  'current_party_id',
  'reserved_party_id',
  'reserved_until',
  'reserved_note',
] as const satisfies (keyof UnitState)[]

/** A unit: its row, with its name and the names of its parties. */
export interface Unit extends UnitDetails, UnitState {
  shop_id: string
  id: string
  last_seq: number
  label: string
  current_party_name: string | null
  reserved_party_name: string | null
}

/** Lists the shop's units that match `filter`, including removed ones. */
export const listUnits = (tx: Transaction, shop: string, filter: Sql) =>
  listViaJson<Unit>(
    tx,
    sql`
    select device.*, ${unitLabelSql} as label, ${partyNameSql('current_party_id')} as current_party_name,
      ${partyNameSql('reserved_party_id')} as reserved_party_name
    from device where shop_id = ${shop} and ${filter}`,
  )

/** Returns the units in the order of `ids`. */
export async function readUnits(tx: Transaction, shop: string, ids: string[]): Promise<Unit[]> {
  if (!ids.length) return []
  const rows = await listUnits(tx, shop, sql`id = any(${ids}::uuid[]) and ${isNotRemovedSql}`)
  const unitsById = new Map(rows.map((unit) => [unit.id, unit]))
  return ids.map((id, index) => {
    const unit = unitsById.get(id)
    if (!unit) throw new Refusal('not_found')
    if (ids.indexOf(id) < index) throw new Refusal('unit_twice', { unit: formatUnitName(unit) })
    return unit
  })
}

export const readUnit = async (tx: Transaction, shop: string, id: string) =>
  (await readUnits(tx, shop, [id]))[0]!

/** SQL for the units with one of these IMEIs or serial numbers, normalized by `normalizeSerial`. Each `select` uses an index. */
export const matchesNumbersSql = (shop: string, numbers: string[]) => sql`device.id = any(array(
  select id from device where shop_id = ${shop} and imei1 = any(${numbers}::text[])
  union all select id from device where shop_id = ${shop} and imei2 = any(${numbers}::text[])
  union all select id from device where shop_id = ${shop} and serial_key = any(${numbers}::text[])
))`

/**
 * Finds another branch that has a unit with one of these numbers. `filter` is `isOwnedByShopSql`, or `blocksNumberReuseSql` to
 * include missing units.
 */
export const findBranchWithUnit = (
  tx: Transaction,
  { shop, business }: Asker,
  numbers: string[],
  filter: Sql,
) =>
  tx.find<{ name: string }>(sql`
    select name from shop where business_id = ${business} and id <> ${shop} and exists (
      select from device where shop_id = shop.id and ${filter} and ${hasNumberSql(numbers)}
    ) order by name limit 1`)

/** Lists all records that the business has of the phones with these numbers, in all its shops. */
export const listRecordsByNumber = (tx: Transaction, business: string, numbers: string[]) =>
  tx.list<
    Pick<Unit, 'shop_id' | 'id' | 'round' | 'status' | 'verification_status' | 'imei1' | 'imei2' | 'serial'>
  >(sql`
    select shop_id, device.id, round, device.status, verification_status, imei1, imei2, serial
    from shop join device on shop_id = shop.id where business_id = ${business} and ${hasNumberSql(numbers)}`)

const hasNumberSql = (numbers: string[]) =>
  sql`(imei1 = any(${numbers}::text[]) or imei2 = any(${numbers}::text[]) or serial_key = any(${numbers}::text[]))`

/** Refuses numbers that another unit has. Call this before a unit gets another number or comes back with its old one. */
export async function refuseTakenNumbers(
  tx: Transaction,
  shop: string,
  numbers: string[],
  exceptUnitId: string,
) {
  for (const number of numbers) {
    const [unitWithSameNumber] = await listUnits(
      tx,
      shop,
      sql`${matchesNumbersSql(shop, [number])} and ${blocksNumberReuseSql} and id <> ${exceptUnitId}`,
    )
    if (unitWithSameNumber)
      throw new Refusal('duplicate_imei', { number, ...describeUnitState(unitWithSameNumber) })
  }
}

export const formatUnitName = ({ label, imei1 }: { label: string; imei1: string | null }) =>
  imei1 ? `${label} (${imei1})` : label

/** Returns how an entry of the owner's security list names a unit and links to it. */
export const describeUnit = ({ id, label, imei1 }: Unit) =>
  ({ label, ref: imei1, link: { type: 'device', id } }) as const

/** What a refusal says about a unit: its name, and where it is or why it is reserved. */
export function describeUnitState(unit: Unit, [state, state_ur] = describeStatus(unit)) {
  return { unit: formatUnitName(unit), state, state_ur }
}

export const describeReservation = ({ reserved_party_name: name }: Unit): [string, string] => [
  `reserved for ${name}`,
  `${name} کے لیے رکھا ہوا ہے`,
]

function describeStatus({ status, lock_type, current_party_name: name }: Unit): [string, string] {
  const textsByStatus: Record<Unit['status'], [string, string]> = {
    in_stock: ['in stock', 'اسٹاک میں ہے'],
    faulty: ['in stock as faulty', 'خراب اسٹاک میں ہے'],
    on_loan: [`on amanat with ${name}`, `${name} کے پاس امانت ہے`],
    with_customer_for_approval: ['with a customer', 'گاہک کے پاس ہے'],
    in_repair: ['in repair', 'مرمت میں ہے'],
    sold: ['already sold', 'بک چکا ہے'],
    returned_to_supplier: ['back with its seller', 'بیچنے والے کو واپس ہو چکا ہے'],
    transferred: ['already sent to another branch', 'دوسری برانچ کو بھیجا جا چکا ہے'],
    // Only locked phones are taken apart. All others with this status are missing.
    used_for_parts: lock_type
      ? ['taken apart for parts', 'پرزوں کے لیے کھولا جا چکا ہے']
      : ['written off as missing', 'گم ہونے پر اسٹاک سے نکالا جا چکا ہے'],
    removed: ['no longer in stock', 'اب اسٹاک میں نہیں'],
  }
  return textsByStatus[status]
}
