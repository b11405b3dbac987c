import type { ModelSpecs } from '../../contract/stock/checks.ts'
import { isImei, lockCheckItems, takesImei } from '../../contract/stock/values.ts'
import { logActivity } from '../core/activity.ts'
import { rawSql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { readDevice } from './devices.ts'
import { applyUnitEvents } from './moves.ts'
import { isNotRemovedSql } from './unit-sql.ts'
import { formatUnitName, readUnit } from './units.ts'

/** Routes for what is found out about a unit: from the PTA, from the device's settings, and from earlier units of its model. */
export const checks = defineRoutes((on) => {
  on.post('/devices/:id/pta-check', { who: shopStaff, idempotent: true }, savePtaCheck)
  on.post('/devices/:id/lock-check', { who: shopStaff, idempotent: true }, saveLockCheck)
  on.get('/devices/model-specs/:id', { who: shopStaff }, readModelSpecs)
})

/**
 * Saves the PTA's answer about a unit. The answer "blocked" is only recorded in the history, because there is no PTA status for
 * it.
 */
async function savePtaCheck(
  tx: Transaction,
  asker: Asker,
  { id, result, via }: RequestTo<'POST /devices/:id/pta-check'>,
) {
  const unit = await readUnit(tx, asker.shop, id)
  if (!takesImei(unit) || !isImei(unit.imei1))
    throw new Refusal('pta_needs_imei', { unit: formatUnitName(unit) })

  const changes = {
    ...(result !== 'blocked' && { pta_status: result }),
    // An approved phone has no SIM time limit anymore.
    ...(result === 'pta_approved' && { sim_time_months: null }),
  }
  await applyUnitEvents(tx, asker, [{ unit, type: 'pta_checked', changes, data: { result, via } }])
  await logActivity(tx, asker, { action: 'update', entity: 'device', ref: formatUnitName(unit) })
  return readDevice(tx, asker.shop, id)
}

/** Saves a unit's lock check in place of the previous one. */
async function saveLockCheck(
  tx: Transaction,
  asker: Asker,
  { id, note, ...request }: RequestTo<'POST /devices/:id/lock-check'>,
) {
  const unit = await readUnit(tx, asker.shop, id)
  if (unit.condition === 'box_pack') throw new Refusal('box_pack_has_no_lock', { unit: formatUnitName(unit) })
  const questions: readonly string[] = lockCheckItems[unit.category]
  const answers = Object.entries(request.checks).filter(([question]) => questions.includes(question))
  // An empty check would delete a lock that was found earlier.
  if (!answers.length) throw new Refusal('lock_check_empty', { unit: formatUnitName(unit) })

  const checks = Object.fromEntries(answers)
  await applyUnitEvents(tx, asker, [
    { unit, type: 'lock_checked', changes: { lock_checks: checks }, data: { checks, note } },
  ])
  await logActivity(tx, asker, { action: 'update', entity: 'device', ref: formatUnitName(unit) })
  return readDevice(tx, asker.shop, id)
}

/** Matches the brands and series of gaming laptops. */
const gamingLaptopPattern = `^(${[
  'HP (Omen|Victus|Pavilion Gaming)',
  'Dell (Alienware|G[0-9])',
  'Lenovo (Legion|LOQ|IdeaPad Gaming|IdeaPad Y)',
  'Acer (Nitro|Predator)',
  'Asus (ROG|TUF)',
  'MSI (?!Creator|Prestige|Summit|Modern)',
  'Razer Blade',
  'Gigabyte (Aorus|[AG][0-9])',
  'Infinix GT',
].join('|')})`

/**
 * Reads the specifications of a model. Each value comes from the newest unit that has it. Gaming laptops are also recognised by
 * their name.
 */
async function readModelSpecs(
  tx: Transaction,
  { shop }: Asker,
  { id }: RequestTo<'GET /devices/model-specs/:id'>,
): Promise<ModelSpecs> {
  const isOfModelSql = sql`device.shop_id = ${shop} and model_id = ${id} and ${isNotRemovedSql}`
  const newestValueSql = (column: 'model_number' | 'ram_gb') => sql`(
    select ${rawSql(column)} from device where ${isOfModelSql} and ${rawSql(column)} is not null order by came_in_at desc limit 1
  )`
  const { is_gaming, ...modelSpecs } = await tx.one<ModelSpecs & { is_gaming: boolean }>(sql`
    with spec as (
      select distinct on (key) key, value from device, jsonb_each(device.specs)
      where ${isOfModelSql} and jsonb_typeof(specs) = 'object' and key <> 'battery_hours'
      order by key, came_in_at desc
    )
    select ${newestValueSql('model_number')} as model_number, ${newestValueSql('ram_gb')} as ram_gb,
      (select jsonb_object_agg(key, value) from spec) as specs,
      exists (
        select from model join brand on brand.id = brand_id
        where model.id = ${id} and category = 'laptop' and concat_ws(' ', brand.name, model.name) ~* ${gamingLaptopPattern}
      ) as is_gaming`)
  return is_gaming ? { ...modelSpecs, specs: { gaming: true, ...modelSpecs.specs } } : modelSpecs
}
