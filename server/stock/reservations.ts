import { readKhata } from '../books/khata.ts'
import { logActivity } from '../core/activity.ts'
import type { Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { applyUnitEvents } from './moves.ts'
import { formatUnitName, readUnit } from './units.ts'

export const unitReservations = defineRoutes((on) => {
  on.post('/devices/:id/reserve', { who: shopStaff, idempotent: true }, reserveUnit)
  on.post('/devices/:id/release', { who: shopStaff, idempotent: true }, releaseUnit)
})

/** Reserves a unit for a customer. Nobody else can buy it until he does or somebody releases it. */
async function reserveUnit(
  tx: Transaction,
  asker: Asker,
  { id, party_id, until = null, note }: RequestTo<'POST /devices/:id/reserve'>,
) {
  const unit = await readUnit(tx, asker.shop, id)
  const customer = await readKhata(tx, asker.shop, party_id)
  const changes = { reserved_party_id: customer.id, reserved_until: until, reserved_note: note }
  await applyUnitEvents(tx, asker, [
    { unit, type: 'reserved', party: customer.id, changes, data: { until, note } },
  ])
  await logActivity(tx, asker, { action: 'update', entity: 'device', ref: formatUnitName(unit) })
}

async function releaseUnit(tx: Transaction, asker: Asker, { id }: RequestTo<'POST /devices/:id/release'>) {
  const unit = await readUnit(tx, asker.shop, id)
  if (!unit.reserved_party_id) throw new Refusal('not_reserved')
  const changes = { reserved_party_id: null, reserved_until: null, reserved_note: null }
  await applyUnitEvents(tx, asker, [{ unit, type: 'unreserved', party: unit.reserved_party_id, changes }])
  await logActivity(tx, asker, { action: 'update', entity: 'device', ref: formatUnitName(unit) })
}
