import type { Day } from '../../contract/days.ts'
import { rawSql, sql } from '../core/database/database.ts'
import { stateTokenSql } from '../core/state-tokens.ts'

/* SQL expressions that all answers about repairs share. They refer to rows named `repair_job` and `trip`. */

/** After this many days, a ready phone that nobody has collected gets the status `unclaimed`. */
const daysUntilUnclaimed = 30

/** The status on a day. `unclaimed` depends on the date, so it is never stored. */
export const repairStatusSql = (day: Day) => sql`case
  when repair_job.status = 'repaired' and ready_on <= ${day}::date - ${rawSql(String(daysUntilUnclaimed))} then 'unclaimed'
  else repair_job.status end`

/** A repair is overdue until the phone is given back, also if the phone is ready. */
export const isRepairOverdueSql = (day: Day) =>
  sql`coalesce(closed_on is null and promised_at < ${day}, false)`

export const isTripLateSql = (day: Day) =>
  sql`coalesce(trip.status = 'at_lab' and trip.expected_back < ${day}, false)`

export const belongsToRepairSql = (table: string) =>
  rawSql(`${table}.shop_id = repair_job.shop_id and ${table}.job_id = repair_job.id`)

/** A JSON array of `RepairPart`s. */
export const partsJsonSql = sql`(
  select coalesce(json_agg(json_build_object(
    'description', description, 'accessory_id', item_id, 'qty', qty, 'unit_price', rupees(unit_price_paisa)
  ) order by position), '[]')
  from repair_part part where ${belongsToRepairSql('part')}
)`
export const partsTokenSql = stateTokenSql(partsJsonSql)
/** The state token of the bill, checked when the phone is given back. */
export const billTokenSql = stateTokenSql(sql`json_build_array(total_paisa, advance_paisa)`)

/** The total that labs have charged for the repair, whether they fixed the phone or not. */
export const labChargesSql = sql`(
  select coalesce(sum(final_cost_paisa), 0)::bigint from lab_trip trip where ${belongsToRepairSql('trip')}
)`

/** Repairs with their customer and, once they are closed, their debt. */
export const repairsWithKhata = sql`repair_job
  left join party on party.shop_id = repair_job.shop_id and party.id = repair_job.party_id
  left join debt on debt.shop_id = repair_job.shop_id and debt.document_id = repair_job.id and closed_on is not null`

/** SQL for everything that was paid for a repair. The query must read from `repairsWithKhata`. */
export const totalPaidSql = sql`case when repair_job.status = 'cancelled' then 0
  else advance_paisa + paid_paisa + coalesce(greatest(debt.amount_paisa, 0) - debt.due_paisa, 0) end`

export const tripsWithLab = sql`lab_trip trip join party lab on lab.shop_id = trip.shop_id and lab.id = lab_party_id`

/** The lab that fixed the phone, or that had it last. `null`: the shop's technician did the work. */
export const repairingLabNameSql = sql`(
  select lab.name from ${tripsWithLab} where ${belongsToRepairSql('trip')} and trip.status <> 'cancelled'
    and (outcome is distinct from 'not_fixed' or repair_job.status not in ('repaired', 'delivered'))
  order by trip.created_at desc limit 1
)`

/** The columns of a `LabTrip`, for a row of `tripsWithLab`. */
export const tripColumns = (
  day: Day,
) => sql`trip.id, lab_party_id, lab.name as lab_name, lab.phone as lab_phone,
  trip.status, outcome, sent_on, back_on, expected_back, ${isTripLateSql(day)} as late, problem,
  case when trip.status = 'cancelled' then 0 else coalesce(back_on, ${day}) - sent_on end as days,
  rupees(quoted_cost_paisa) as quoted_cost, rupees(final_cost_paisa) as final_cost`
