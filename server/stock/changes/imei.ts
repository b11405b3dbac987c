import { isImei, takesImei } from '../../../contract/stock/values.ts'
import { logActivity } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../../core/http/requests.ts'
import { readDevice } from '../devices.ts'
import { identifyingNumbersOf, listFlaggedNumbers, recordUnitEvents } from '../moves.ts'
import { isKnown } from '../unit-sql.ts'
import { describeUnitState, listUnits, matchesNumbers, nameOf, readUnit, type Unit } from '../units.ts'

/** Corrects a mistyped IMEI. The unit keeps its barcode and its bills, and its history records the old number. */
export const imeiCorrections = defineRoutes((on) => {
  on.post('/devices/:id/correct-imei', { who: ownerOrManager, once: true }, correctImei)
})

async function correctImei(
  tx: Transaction,
  asker: Asker,
  request: RequestTo<'POST /devices/:id/correct-imei'>,
) {
  const unit = await readUnit(tx, asker.shop, request.id)
  const named = { unit: nameOf(unit) }
  if (!takesImei(unit)) throw new Refusal('has_no_imei', named)
  if (request.imei2 && !unit.imei2 && unit.category !== 'phone') throw new Refusal('imei2_of_phones', named)
  const numbers = {
    imei1: request.imei1 ?? unit.imei1,
    imei2: request.clear_imei2 ? null : (request.imei2 ?? unit.imei2),
  }
  const changed = await changeImeis(tx, asker, unit, numbers, request.reason)
  if (!changed.length) throw new Refusal('same_imei', named)
  await logActivity(tx, asker, { action: 'correct', entity: 'device', ref: nameOf({ ...unit, ...numbers }) })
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
  const changed = (['imei1', 'imei2'] as const).filter((field) => numbers[field] !== unit[field])
  for (const number of changed.flatMap((field) => numbers[field] ?? [])) {
    if (!isImei(number) || numbers.imei1 === numbers.imei2)
      throw new Refusal('bad_imei', { unit: nameOf(unit) })
    // Also refuse the IMEI of a phone that was sold: each phone has one record, and buying it again must find its history.
    const [other] = await listUnits(
      tx,
      asker.shop,
      sql`${matchesNumbers(asker.shop, [number])} and ${isKnown} and id <> ${unit.id}`,
    )
    if (other) throw new Refusal('duplicate_imei', { number, ...describeUnitState(other) })
  }
  const flagged = await listFlaggedNumbers(tx, asker, identifyingNumbersOf({ ...unit, ...numbers }))
  const changes = { ...numbers, ...(flagged.length && { verification_status: 'flagged' as const }) }
  for (const field of changed) {
    const data = { field, from: unit[field], to: numbers[field], reason }
    // `changes` contains both IMEIs, because the correction may have swapped them.
    await recordUnitEvents(tx, asker, [{ unit, type: 'corrected', changes, data }])
  }
  return changed
}
