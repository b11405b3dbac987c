import type { ReclassifyTarget } from '../../../contract/stock/lists.ts'
import type { ReclassifyPreviewRow } from '../../../contract/stock/shelf.ts'
import { type DeviceCategory, isImei } from '../../../contract/stock/values.ts'
import { changeModelCategory } from '../../catalogue/catalogue.ts'
import { logActivity } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../../core/http/requests.ts'
import { applyUnitEvents } from '../moves.ts'
import { isNotRemovedSql } from '../unit-sql.ts'
import { formatUnitName, readUnits, type Unit } from '../units.ts'

/**
 * Changes the category of units that were entered wrongly, such as a tablet entered as a phone. Their numbers, history and money
 * stay.
 */
export const reclassifying = defineRoutes((on) => {
  on.post('/devices/reclassify/preview', { who: shopStaff, unlogged: true }, async (tx, asker, request) =>
    (await checkReclassification(tx, asker, request)).map(({ unit: { id, imei1 }, problems }) => ({
      id,
      imei1,
      problems,
    })),
  )
  on.post('/devices/reclassify/apply', { who: shopStaff, idempotent: true }, reclassify)
})

type ReclassifyRequest = RequestTo<'POST /devices/reclassify/apply'>

async function reclassify(tx: Transaction, asker: Asker, request: ReclassifyRequest) {
  const { to_category: newCategory } = request
  const checkedUnits = await checkReclassification(tx, asker, request)
  const unfitUnit = checkedUnits.find(({ problems }) => problems.length)
  if (unfitUnit) throw new Refusal('type_does_not_fit', { unit: formatUnitName(unfitUnit.unit) })

  const units = checkedUnits.map(({ unit }) => unit).filter(({ category }) => category !== newCategory)
  await changeModelCategory(
    tx,
    asker.shop,
    units.map((unit) => unit.model_id),
    newCategory,
  )
  await applyUnitEvents(
    tx,
    asker,
    units.map((unit) => ({
      unit,
      type: 'reclassified',
      // A phone that becomes a tablet or watch is still identified by its IMEI.
      changes: {
        category: newCategory,
        cellular: newCategory === 'phone' ? null : unit.category === 'phone' || unit.cellular,
      },
      data: { from: unit.category, to: newCategory },
    })),
  )
  const ref =
    checkedUnits.length === 1
      ? formatUnitName(checkedUnits[0]!.unit)
      : `${checkedUnits.length} → ${newCategory}`
  await logActivity(tx, asker, { action: 'update', entity: 'device', ref })
}

interface Model {
  id: string
  category: DeviceCategory | null
  /** True if the model changes its category, too, because it is the shop's own and no other unit uses it. */
  changes_too: boolean
}

async function checkReclassification(
  tx: Transaction,
  { shop }: Asker,
  { device_ids, to_category: newCategory }: ReclassifyRequest,
) {
  const units = await readUnits(tx, shop, [...new Set(device_ids)])
  // `changes_too`: the model can get the new category, too: it is the shop's own, and its other units have that category already.
  const models = await tx.list<Model>(sql`
    select id, category, shop_id is not null and not exists (
      select from device where device.shop_id = ${shop} and model_id = model.id and ${isNotRemovedSql}
        and device.category <> ${newCategory} and device.id <> all(${device_ids}::uuid[])
    ) as changes_too
    from model where id = any(${units.map((unit) => unit.model_id)}::uuid[])`)
  return units.map((unit) => ({
    unit,
    problems: listProblems(
      unit,
      models.find(({ id }) => id === unit.model_id),
      newCategory,
    ),
  }))
}

function listProblems(unit: Unit, model: Model | undefined, newCategory: ReclassifyTarget) {
  const problems: ReclassifyPreviewRow['problems'] = []
  if (unit.category === newCategory) return problems
  if (unit.category === 'laptop') problems.push('model_is_laptop')
  else if (!model) problems.push('model_not_found')
  else if (model.category && model.category !== newCategory && !model.changes_too)
    problems.push(`model_is_${model.category}`)
  if (newCategory === 'phone' && !isImei(unit.imei1)) problems.push('phone_needs_imei')
  if (newCategory !== 'phone' && unit.condition === 'patched') problems.push('patched_is_phone_only')
  return problems
}
