import { type Paisa, toPaisa } from '../../contract/money.ts'
import type { RepairStatus } from '../../contract/repairs/values.ts'
import { accountFor } from '../books/cash-accounts.ts'
import { credit, debit, postEntry } from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { createDebt } from '../money/debts.ts'
import { recordUnitEvents } from '../stock/moves.ts'
import { readUnit } from '../stock/units.ts'
import { tripsWithLab } from './job-sql.ts'
import { documentOf, entryOf, type Job, readJob, readOpenJob, refuseAtLab, setJobStatus } from './progress.ts'

/** Sends phones to outside labs and takes them back. Only the lab's final charge is posted, not its quote. */
export const trips = defineRoutes((on) => {
  on.post('/repairs/:id/lab', { who: shopStaff, once: true }, sendToLab)
  on.post('/repairs/:id/lab/:trip_id/back', { who: shopStaff, once: true }, takeBackFromLab)
  on.post('/repairs/:id/lab/:trip_id/cancel', { who: shopStaff, once: true }, cancelTrip)
})

async function sendToLab(tx: Transaction, asker: Asker, request: RequestTo<'POST /repairs/:id/lab'>) {
  const { shop, day, at, user } = asker
  const job = await readOpenJob(tx, shop, request.id)
  refuseAtLab(job)
  const lab = await tx.read<{ name: string; is_lab: boolean }>(sql`
    select name, 'technician' = any(kinds) as is_lab from party where shop_id = ${shop} and id = ${request.lab_party_id}`)
  if (!lab.is_lab) throw new Refusal('not_a_lab', { name: lab.name })

  const trip = await tx.one<{ id: string }>(sql`
    insert into lab_trip (shop_id, job_id, lab_party_id, job_status_before, unfixed_before, problem, notes, quoted_cost_paisa,
      sent_on, expected_back, user_id, created_at)
    values (${shop}, ${job.id}, ${request.lab_party_id}, ${job.status}, ${job.unfixed}, ${request.problem}, ${request.notes},
      ${toPaisa(request.quoted_cost)}, ${day}, ${request.expected_back ?? null}, ${user.id}, ${at})
    returning id`)
  await setJobStatus(tx, asker, job, 'in_progress', noteOf(`→ ${lab.name}`, request.notes))
  await logActivity(tx, asker, { action: 'update', entity: 'repair', paper: job.id, ref: job.no })
  return trip
}

async function takeBackFromLab(
  tx: Transaction,
  asker: Asker,
  { id, trip_id, outcome, note, ...request }: RequestTo<'POST /repairs/:id/lab/:trip_id/back'>,
) {
  const job = await readJob(tx, asker.shop, id)
  const trip = await readOpenTrip(tx, asker.shop, id, trip_id)
  const [charge, paid] = [toPaisa(request.final_cost), toPaisa(request.paid_now)]
  await tx.run(sql`
    update lab_trip set status = 'back', back_on = ${asker.day}, outcome = ${outcome}, back_note = ${note},
      final_cost_paisa = ${charge}, paid_now_paisa = ${paid}
    where shop_id = ${asker.shop} and id = ${trip_id}`)
  if (charge || paid) await bookCharge(tx, asker, job, trip, charge, paid)
  const status = outcome === 'fixed' ? 'repaired' : 'in_progress'
  await setJobStatus(
    tx,
    asker,
    job,
    status,
    noteOf(`${outcome === 'fixed' ? '✓' : '✗'} ${trip.lab_name}`, note),
  )
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'repair',
    paper: job.id,
    ref: job.no,
    amount_paisa: charge,
  })
}

/** Posts the lab's charge. For a customer's phone, it stays in the account `suspense` until the repair is closed. */
async function bookCharge(tx: Transaction, asker: Asker, job: Job, trip: Trip, charge: Paisa, paid: Paisa) {
  const party = trip.lab_party_id
  const khata = { party, movement: 'other' } as const
  if (job.device_id && charge) {
    const unit = await readUnit(tx, asker.shop, job.device_id)
    await recordUnitEvents(tx, asker, [
      {
        unit,
        type: 'note',
        document: documentOf(job),
        changes: { cost_paisa: unit.cost_paisa + charge },
        amount_paisa: charge,
        data: { note: `Lab: ${trip.lab_name}` },
      },
    ])
  }
  await postEntry(tx, asker, entryOf(job, party), [
    debit(job.device_id ? { unit: job.device_id } : 'suspense', charge),
    credit(khata, charge),
    debit(khata, paid),
    credit({ cash: await accountFor(tx, asker.shop, asker.day, null), reason: 'repair_parts' }, paid),
  ])
  await createDebt(tx, asker, {
    type: 'lab',
    document: { id: trip.id, no: job.no },
    party,
    amount_paisa: charge - paid,
  })
}

async function cancelTrip(
  tx: Transaction,
  asker: Asker,
  { id, trip_id, reason }: RequestTo<'POST /repairs/:id/lab/:trip_id/cancel'>,
) {
  const job = await readJob(tx, asker.shop, id)
  const trip = await readOpenTrip(tx, asker.shop, id, trip_id)
  await tx.run(sql`
    update lab_trip set status = 'cancelled', cancel_reason = ${reason} where shop_id = ${asker.shop} and id = ${trip_id}`)
  await setJobStatus(tx, asker, job, trip.job_status_before, noteOf(trip.lab_name, reason), {
    unfixed: trip.unfixed_before,
  })
  await logActivity(tx, asker, { action: 'update', entity: 'repair', paper: job.id, ref: job.no })
}

/** The note in the repair's history: only names and typed text, because users read it in three languages. */
const noteOf = (lab: string, typed: string | null) => (typed ? `${lab}: ${typed}` : lab)

interface Trip {
  id: string
  lab_party_id: string
  lab_name: string
  job_status_before: RepairStatus
  unfixed_before: boolean
}

async function readOpenTrip(tx: Transaction, shop: string, job: string, id: string): Promise<Trip> {
  const trip = await tx.read<Trip & { status: string }>(sql`
    select trip.id, lab_party_id, lab.name as lab_name, job_status_before, unfixed_before, trip.status from ${tripsWithLab}
    where trip.shop_id = ${shop} and job_id = ${job} and trip.id = ${id}`)
  if (trip.status !== 'at_lab') throw new Refusal('trip_over')
  return trip
}
