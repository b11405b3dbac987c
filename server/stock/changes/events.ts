import { logActivity } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, type RequestTo, shopStaff, subject } from '../../core/http/requests.ts'
import { learnWords } from '../details.ts'
import { readDevice } from '../devices.ts'
import { recordUnitEvents, type UnitEvent } from '../moves.ts'
import { nameOf, readUnit, type Unit } from '../units.ts'

/** What happens to a unit without a bill: a note, a fault, its coming back. */
export const unitEvents = subject((on) => {
  on.post('/devices/:id/events', { who: shopStaff, once: true }, addDeviceEvent)
})

type Request = RequestTo<'POST /devices/:id/events'>

async function addDeviceEvent(tx: Transaction, asker: Asker, request: Request) {
  const unit = await readUnit(tx, asker.shop, request.id)
  const event = checkEvent(unit, request)
  if (event.type === 'repair_returned') await refuseOpenJob(tx, asker.shop, unit)
  await recordUnitEvents(tx, asker, [{ unit, ...event, data: { ...event.changes, note: request.note } }])
  await learnWords(tx, asker.shop, [event.changes ?? {}])
  await logActivity(tx, asker, { action: 'update', entity: 'device', ref: nameOf(unit) })
  return readDevice(tx, asker.shop, unit.id)
}

function checkEvent(unit: Unit, { type, note, data }: Request): Pick<UnitEvent, 'type' | 'changes'> {
  const named = { unit: nameOf(unit) }
  switch (type) {
    case 'note':
      if (!note) throw new Refusal('empty_note', named)
      return { type }
    case 'marked_faulty':
      if (!data?.faults?.length) throw new Refusal('no_fault_named', named)
      return { type, changes: { faults: [...new Set(data.faults)] } }
    case 'faulty_cleared':
      return { type, changes: { faults: [] } }
    case 'repair_returned':
    case 'approval_returned':
      return { type }
    default:
      throw new Refusal('event_not_allowed', named)
  }
}

/** The job's parts and charges become the unit's cost when it ends. Back on the shelf before that, it would be sold too cheaply. */
async function refuseOpenJob(tx: Transaction, shop: string, unit: Unit) {
  const job = await tx.find<{ no: string }>(sql`
    select no from repair_job where shop_id = ${shop} and device_id = ${unit.id} and closed_on is null`)
  if (job) throw new Refusal('repair_still_open', { unit: nameOf(unit), no: job.no })
}
