import type { Day } from '../../contract/days.ts'
import type { RepairLab, TripOfLab } from '../../contract/repairs/labs.ts'
import { emptySql, firstOrNotFound, listViaJson, sql, type Transaction } from '../core/database/database.ts'
import { type Asker, defineRoutes, shopStaff } from '../core/http/requests.ts'
import { dayInPeriodSql } from '../core/periods.ts'
import { isPartyListedSql } from '../parties/parties.ts'
import { belongsToRepairSql, isTripLateSql, tripColumns, tripsWithLab } from './repair-sql.ts'

/** Lists the labs, with how many phones each has fixed. What the shop owes a lab is on that party's khata. */
export const labs = defineRoutes((on) => {
  on.get('/repairs/labs', { who: shopStaff }, (tx, asker) => listLabs(tx, asker))
  on.get('/repairs/labs/:id', { who: shopStaff }, async (tx, asker, { id }) => {
    const lab = firstOrNotFound(await listLabs(tx, asker, { lab_id: id }))
    return { ...lab, trips: await listTrips(tx, asker, { lab_id: id }) }
  })
})

/** Filters by lab and by the day on which phones were sent. Default: all. */
interface TripFilter {
  lab_id?: string | undefined
  date_from?: Day | undefined
  date_to?: Day | undefined
}

/** Lists the labs. Includes parties that are no longer saved as labs, if they were ever sent a phone. */
export const listLabs = (tx: Transaction, { shop, day }: Asker, filter: TripFilter = {}) =>
  tx.list<RepairLab>(sql`
    with record as (
      select lab_party_id, count(*) as sent, count(*) filter (where status = 'at_lab') as at_lab,
        count(*) filter (where ${isTripLateSql(day)}) as late,
        count(*) filter (where outcome = 'fixed') as fixed, count(*) filter (where outcome = 'not_fixed') as not_fixed,
        round(avg(back_on - sent_on), 1)::float8 as avg_days,
        sum(final_cost_paisa)::bigint as cost_paisa, sum(paid_now_paisa)::bigint as paid_paisa
      from lab_trip trip where shop_id = ${shop} and status <> 'cancelled' and ${dayInPeriodSql(filter, 'sent_on')}
      group by lab_party_id
    )
    select id as party_id, name, phone, address, coalesce(sent, 0) as sent, coalesce(at_lab, 0) as at_lab,
      coalesce(late, 0) as late, coalesce(fixed, 0) as fixed, coalesce(not_fixed, 0) as not_fixed,
      round(100.0 * fixed / nullif(fixed + not_fixed, 0))::int as fix_rate, avg_days,
      rupees(coalesce(cost_paisa, 0)) as cost, rupees(coalesce(paid_paisa, 0)) as paid_now, rupees(balance_paisa) as balance
    from party left join record on lab_party_id = id
    where shop_id = ${shop} and ${
      filter.lab_id
        ? sql`id = ${filter.lab_id}`
        : sql`id = any(array(
            select lab_party_id from record
            union
            select id from party
            where shop_id = ${shop} and 'technician' = any(kinds) and ${isPartyListedSql}
          ))`
    }
    order by at_lab desc, sent desc, name, id`)

/** Lists the phones that were sent to labs, newest first. */
export const listTrips = (tx: Transaction, { shop, day }: Asker, filter: TripFilter) =>
  listViaJson<TripOfLab>(
    tx,
    sql`
    select ${tripColumns(day)}, job_id, repair_job.no as job_no, device_desc, customer.name as customer_name
    from ${tripsWithLab} join repair_job on ${belongsToRepairSql('trip')}
    left join party customer on customer.shop_id = repair_job.shop_id and customer.id = repair_job.party_id
    where trip.shop_id = ${shop} and ${dayInPeriodSql(filter, 'sent_on')} ${filter.lab_id ? sql`and lab_party_id = ${filter.lab_id}` : emptySql}
    order by sent_on desc, trip.created_at desc`,
  )
