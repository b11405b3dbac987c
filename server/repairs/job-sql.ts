import type { Day } from '../../contract/days.ts'
import { rawSql, sql } from '../core/database/database.ts'
import { stateTokenSql } from '../core/state-tokens.ts'

/* What every answer about repairs must count alike. The job is `repair_job`, a trip `trip`. */

/** A ready phone that nobody fetched for so long is unclaimed. */
const daysUntilUnclaimed = 30

/** `unclaimed` comes with the calendar, so no row holds it. */
export const statusOn = (day: Day) => sql`case
  when repair_job.status = 'repaired' and ready_on <= ${day}::date - ${rawSql(String(daysUntilUnclaimed))} then 'unclaimed'
  else repair_job.status end`

/** What is late is not done yet: a phone that waits for its owner is late no more. */
export const isOverdue = (day: Day) =>
  sql`coalesce(closed_on is null and repair_job.status <> 'repaired' and unfixed_on is null and promised_at < ${day}, false)`

export const isLate = (day: Day) =>
  sql`coalesce(trip.status = 'at_lab' and trip.expected_back < ${day}, false)`

export const ofJob = (table: string) =>
  rawSql(`${table}.shop_id = repair_job.shop_id and ${table}.job_id = repair_job.id`)

/** Each a `RepairPart`. */
export const partsOfJob = sql`(
  select coalesce(json_agg(json_build_object(
    'description', description, 'accessory_id', item_id, 'qty', qty, 'unit_price', rupees(unit_price_paisa)
  ) order by position), '[]')
  from repair_part part where ${ofJob('part')}
)`
export const partsToken = stateTokenSql(partsOfJob)
/** The bill with which the phone is given back. */
export const jobToken = stateTokenSql(sql`json_build_array(total_paisa, advance_paisa)`)

/** What labs have charged for the job, whether they fixed it or not. */
export const labCharges = sql`(
  select coalesce(sum(final_cost_paisa), 0)::bigint from lab_trip trip where ${ofJob('trip')}
)`

/** The job with its customer and, once it is closed, its debt. */
export const jobsWithKhata = sql`repair_job
  left join party on party.shop_id = repair_job.shop_id and party.id = repair_job.party_id
  left join debt on debt.shop_id = repair_job.shop_id and debt.document_id = repair_job.id`

/** Of `jobsWithKhata`: the advance, what was taken at the giving back, and what came later. */
export const paidInAll = sql`case when repair_job.status = 'cancelled' then 0
  else advance_paisa + paid_paisa + coalesce(greatest(debt.amount_paisa, 0) - debt.due_paisa, 0) end`

export const tripsWithLab = sql`lab_trip trip join party lab on lab.shop_id = trip.shop_id and lab.id = lab_party_id`

/** The lab that has fixed the job; of one that is not fixed yet, the last that had it. Else it is the technician's work. */
export const labOfJob = sql`(
  select lab.name from ${tripsWithLab} where ${ofJob('trip')} and trip.status <> 'cancelled'
    and (outcome is distinct from 'not_fixed' or repair_job.status not in ('repaired', 'delivered'))
  order by trip.created_at desc limit 1
)`

/** Of `tripsWithLab`: a `LabTrip`. */
export const tripColumns = (
  day: Day,
) => sql`trip.id, lab_party_id, lab.name as lab_name, lab.phone as lab_phone,
  trip.status, outcome, sent_on, back_on, expected_back, ${isLate(day)} as late, problem,
  case when trip.status = 'cancelled' then 0 else coalesce(back_on, ${day}) - sent_on end as days,
  rupees(quoted_cost_paisa) as quoted_cost, rupees(final_cost_paisa) as final_cost`
