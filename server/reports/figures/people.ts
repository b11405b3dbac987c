import { startOfDay } from '../../../contract/days.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import type { Period } from './periods.ts'

/** The timestamp at which the period ends: midnight after its last day. */
export const periodEndSql = ({ date_to }: Period) =>
  sql`(${startOfDay(date_to)}::timestamptz + interval '24 hours')`

/**
 * Counts the parties for each combination of kinds, such as customer and supplier. `current_count`: all of them. `count_at_end`:
 * those that existed at the end of the period. `added_count`: those that are new in the period.
 */
export function countPartiesByKinds(tx: Transaction, shop: string, period: Period) {
  const listedPartiesSql = sql`party where shop_id = ${shop} and deleted_at is null`
  const partiesWithSameKindsSql = sql`${listedPartiesSql} and kinds = combination.kinds`
  // Jump from one combination of kinds to the next through the index: `group by kinds` takes twice as long.
  return tx.list<{ kinds: string[]; current_count: number; count_at_end: number; added_count: number }>(sql`
    with recursive combination (kinds) as (
      select min(kinds) from ${listedPartiesSql}
      union all
      select (select min(kinds) from ${listedPartiesSql} and kinds > combination.kinds) from combination where kinds is not null
    )
    select kinds, current_count, current_count - later_count as count_at_end, added_count from combination,
      lateral (select count(*) as current_count from ${partiesWithSameKindsSql}) everybody,
      lateral (
        select count(*) filter (where created_at < ${periodEndSql(period)}) as added_count, count(*) filter (where created_at >= ${periodEndSql(period)}) as later_count
        from ${partiesWithSameKindsSql} and created_at >= ${startOfDay(period.date_from)}
      ) since
    where kinds is not null`)
}
