import { logActivity } from '../../core/activity.ts'
import type { Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import type { Asker, RequestTo } from '../../core/http/requests.ts'
import { saveFormSuggestions } from '../details.ts'
import { readDevice } from '../devices.ts'
import { applyUnitEvents, type UnitEvent } from '../moves.ts'
import { formatUnitName, readUnit, type Unit } from '../units.ts'

type UnitEventRequest = RequestTo<'POST /devices/:id/events'>

/** Records a note or a fault of a unit, or that the unit came back from a repair or from a customer who was trying it. */
export async function addDeviceEvent(tx: Transaction, asker: Asker, request: UnitEventRequest) {
  const unit = await readUnit(tx, asker.shop, request.id)
  const event = checkEvent(unit, request)
  await applyUnitEvents(tx, asker, [{ unit, ...event, data: { ...event.changes, note: request.note } }])
  await saveFormSuggestions(tx, asker.shop, [event.changes ?? {}])
  await logActivity(tx, asker, { action: 'update', entity: 'device', ref: formatUnitName(unit) })
  return readDevice(tx, asker.shop, unit.id)
}

/**
 * Refuses an event that isn't allowed here or lacks its note or fault. Returns its type and the fields of the unit that it changes.
 */
function checkEvent(unit: Unit, { type, note, data }: UnitEventRequest): Pick<UnitEvent, 'type' | 'changes'> {
  const refusalValues = { unit: formatUnitName(unit) }
  switch (type) {
    case 'note':
      if (!note) throw new Refusal('empty_note', refusalValues)
      return { type }
    case 'marked_faulty':
      if (!data?.faults?.length) throw new Refusal('no_fault_named', refusalValues)
      return { type, changes: { faults: [...new Set(data.faults)] } }
    case 'faulty_cleared':
      return { type, changes: { faults: [] } }
    case 'repair_returned':
    case 'approval_returned':
      return { type }
    default:
      throw new Refusal('event_not_allowed', refusalValues)
  }
}
