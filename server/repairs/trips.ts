import { type Paisa, toPaisa } from '../../contract/money.ts'
import type { RepairStatus } from '../../contract/repairs/values.ts'
import { findOrCreateCashAccount } from '../books/cash-accounts.ts'
import { credit, debit, postEntry } from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { createDebt } from '../money/debts.ts'
import { applyUnitEvents } from '../stock/moves.ts'
import { readUnit } from '../stock/units.ts'
import {
  type Repair,
  readOpenRepair,
  readRepair,
  refuseIfAtLab,
  repairDocument,
  repairEntry,
  setRepairStatus,
} from './progress.ts'
import { tripsWithLab } from './repair-sql.ts'

/** Sends phones to outside labs and takes them back. Only the lab's final charge is posted, not its quote. */
export const trips = defineRoutes((on) => {
  on.post('/repairs/:id/lab', { who: shopStaff, idempotent: true }, sendToLab)
  on.post('/repairs/:id/lab/:trip_id/back', { who: shopStaff, idempotent: true }, takeBackFromLab)
  on.post('/repairs/:id/lab/:trip_id/cancel', { who: shopStaff, idempotent: true }, cancelTrip)
})

async function sendToLab(tx: Transaction, asker: Asker, request: RequestTo<'POST /repairs/:id/lab'>) {
  const { shop, day, at, user } = asker
  const repair = await readOpenRepair(tx, shop, request.id)
  refuseIfAtLab(repair)
  const lab = await tx.read<{ name: string; is_lab: boolean }>(sql`
    select name, 'technician' = any(kinds) as is_lab from party where shop_id = ${shop} and id = ${request.lab_party_id}`)
  if (!lab.is_lab) throw new Refusal('not_a_lab', { name: lab.name })

  const trip = await tx.one<{ id: string }>(sql`
    insert into lab_trip (shop_id, job_id, lab_party_id, repair_status_before, problem, notes, quoted_cost_paisa,
      sent_on, expected_back, user_id, created_at)
    values (${shop}, ${repair.id}, ${request.lab_party_id}, ${repair.status}, ${request.problem}, ${request.notes},
      ${toPaisa(request.quoted_cost)}, ${day}, ${request.expected_back ?? null}, ${user.id}, ${at})
    returning id`)
  await setRepairStatus(tx, asker, repair, 'in_progress', formatNote(`→ ${lab.name}`, request.notes))
  await logActivity(tx, asker, { action: 'update', entity: 'repair', ref: repair.no })
  return trip
}

async function takeBackFromLab(
  tx: Transaction,
  asker: Asker,
  { id, trip_id, outcome, note, ...request }: RequestTo<'POST /repairs/:id/lab/:trip_id/back'>,
) {
  const repair = await readRepair(tx, asker.shop, id)
  const trip = await readOpenTrip(tx, asker.shop, id, trip_id)
  const [charge, paid] = [toPaisa(request.final_cost), toPaisa(request.paid_now)]
  await tx.run(sql`
    update lab_trip set status = 'back', back_on = ${asker.day}, outcome = ${outcome}, back_note = ${note},
      final_cost_paisa = ${charge}, paid_now_paisa = ${paid}
    where shop_id = ${asker.shop} and id = ${trip_id}`)
  if (charge || paid) await bookLabCharge(tx, asker, repair, trip, charge, paid)
  const status = outcome === 'fixed' ? 'repaired' : 'in_progress'
  await setRepairStatus(
    tx,
    asker,
    repair,
    status,
    formatNote(`${outcome === 'fixed' ? '✓' : '✗'} ${trip.lab_name}`, note),
  )
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'repair',
    ref: repair.no,
    amount_paisa: charge,
  })
}

/** Posts the lab's charge. For a customer's phone, it stays in the account `suspense` until the repair is closed. */
async function bookLabCharge(
  tx: Transaction,
  asker: Asker,
  repair: Repair,
  trip: Trip,
  charge: Paisa,
  paid: Paisa,
) {
  const labPartyId = trip.lab_party_id
  const khataAccount = { party: labPartyId, movement: 'other' } as const
  if (repair.device_id && charge) {
    const unit = await readUnit(tx, asker.shop, repair.device_id)
    await applyUnitEvents(tx, asker, [
      {
        unit,
        type: 'note',
        document: repairDocument(repair),
        changes: { cost_paisa: unit.cost_paisa + charge },
        amount_paisa: charge,
        data: { note: `Lab: ${trip.lab_name}` },
      },
    ])
  }
  await postEntry(tx, asker, repairEntry(repair, labPartyId), [
    debit(repair.device_id ? { unit: repair.device_id } : 'suspense', charge),
    credit(khataAccount, charge),
    debit(khataAccount, paid),
    credit(
      { cash: await findOrCreateCashAccount(tx, asker.shop, asker.day, null), reason: 'repair_parts' },
      paid,
    ),
  ])
  await createDebt(tx, asker, {
    type: 'lab',
    document: { id: trip.id, no: repair.no },
    party: labPartyId,
    amount_paisa: charge - paid,
  })
}

async function cancelTrip(
  tx: Transaction,
  asker: Asker,
  { id, trip_id, reason }: RequestTo<'POST /repairs/:id/lab/:trip_id/cancel'>,
) {
  const repair = await readRepair(tx, asker.shop, id)
  const trip = await readOpenTrip(tx, asker.shop, id, trip_id)
  await tx.run(sql`
    update lab_trip set status = 'cancelled', cancel_reason = ${reason} where shop_id = ${asker.shop} and id = ${trip_id}`)
  await setRepairStatus(tx, asker, repair, trip.repair_status_before, formatNote(trip.lab_name, reason))
  await logActivity(tx, asker, { action: 'update', entity: 'repair', ref: repair.no })
}

/** The note in the repair's history: only names and typed text, because users read it in three languages. */
const formatNote = (labName: string, text: string | null) => (text ? `${labName}: ${text}` : labName)

interface Trip {
  id: string
  lab_party_id: string
  lab_name: string
  repair_status_before: RepairStatus
}

async function readOpenTrip(tx: Transaction, shop: string, repairId: string, tripId: string): Promise<Trip> {
  const trip = await tx.read<Trip & { status: string }>(sql`
    select trip.id, lab_party_id, lab.name as lab_name, repair_status_before, trip.status from ${tripsWithLab}
    where trip.shop_id = ${shop} and job_id = ${repairId} and trip.id = ${tripId}`)
  if (trip.status !== 'at_lab') throw new Refusal('trip_over')
  return trip
}
