import { isImei, takesImei } from '../../../contract/stock/values.ts'
import { logActivity } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../../core/http/requests.ts'
import { readDevice } from '../devices.ts'
import { applyUnitEvents, identifyingNumbersOf, listFlaggedNumbers } from '../moves.ts'
import { isNotRemovedSql } from '../unit-sql.ts'
import {
  describeUnitState,
  formatUnitName,
  listUnits,
  matchesNumbersSql,
  readUnit,
  type Unit,
} from '../units.ts'

/** Corrects a mistyped IMEI. The unit keeps its barcode and its bills, and its history records the old number. */
export const imeiCorrections = defineRoutes((on) => {
  on.post('/devices/:id/correct-imei', { who: ownerOrManager, idempotent: true }, correctImei)
})

async function correctImei(
  tx: Transaction,
  asker: Asker,
  request: RequestTo<'POST /devices/:id/correct-imei'>,
) {
  const unit = await readUnit(tx, asker.shop, request.id)
  const refusalValues = { unit: formatUnitName(unit) }
  if (!takesImei(unit)) throw new Refusal('has_no_imei', refusalValues)
  if (request.imei2 && !unit.imei2 && unit.category !== 'phone')
    throw new Refusal('imei2_of_phones', refusalValues)
  const newNumbers = {
    imei1: request.imei1 ?? unit.imei1,
    imei2: request.clear_imei2 ? null : (request.imei2 ?? unit.imei2),
  }
  const changedFields = await changeImeis(tx, asker, unit, newNumbers, request.reason)
  if (!changedFields.length) throw new Refusal('same_imei', refusalValues)
  await logActivity(tx, asker, {
    action: 'correct',
    entity: 'device',
    ref: formatUnitName({ ...unit, ...newNumbers }),
  })
  return readDevice(tx, asker.shop, unit.id)
}

/** Gives the unit these numbers, and returns the names of the fields that have changed. */
export async function changeImeis(
  tx: Transaction,
  asker: Asker,
  unit: Unit,
  numbers: Pick<Unit, 'imei1' | 'imei2'>,
  reason: string | null = null,
) {
  const changedFields = (['imei1', 'imei2'] as const).filter((field) => numbers[field] !== unit[field])
  for (const number of changedFields.flatMap((field) => numbers[field] ?? [])) {
    if (!isImei(number) || numbers.imei1 === numbers.imei2)
      throw new Refusal('bad_imei', { unit: formatUnitName(unit) })
    // Also refuse the IMEI of a phone that was sold: each phone has one record, and buying it again must find its history.
    const [otherUnit] = await listUnits(
      tx,
      asker.shop,
      sql`${matchesNumbersSql(asker.shop, [number])} and ${isNotRemovedSql} and id <> ${unit.id}`,
    )
    if (otherUnit) throw new Refusal('duplicate_imei', { number, ...describeUnitState(otherUnit) })
  }
  const flaggedNumbers = await listFlaggedNumbers(tx, asker, identifyingNumbersOf({ ...unit, ...numbers }))
  const changes = { ...numbers, ...(flaggedNumbers.length && { verification_status: 'flagged' as const }) }
  for (const field of changedFields) {
    const data = { field, from: unit[field], to: numbers[field], reason }
    // `changes` contains both IMEIs, because the correction may have swapped them.
    await applyUnitEvents(tx, asker, [{ unit, type: 'corrected', changes, data }])
  }
  return changedFields
}
