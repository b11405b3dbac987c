import { startOfDay } from '../../../contract/days.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import type { Period } from './periods.ts'

/** The timestamp at which the period ends: midnight after its last day. */
export const periodEndSql = ({ date_to }: Period) =>
  sql`(${startOfDay(date_to)}::timestamptz + interval '24 hours')`

/**
 * Counts the parties for each combination of kinds, such as customer and supplier. `today`: all of them. `by_then`: those that
 * existed at the end of the period. `added`: those that are new in the period.
 */
export function countPartiesByKinds(tx: Transaction, shop: string, period: Period) {
  const listedPartiesSql = sql`party where shop_id = ${shop} and deleted_at is null`
  const partiesWithSameKindsSql = sql`${listedPartiesSql} and kinds = mix.kinds`
  // Jump from one combination of kinds to the next through the index: `group by kinds` takes twice as long.
  return tx.list<{ kinds: string[]; today: number; by_then: number; added: number }>(sql`
    with recursive mix (kinds) as (
      select min(kinds) from ${listedPartiesSql}
      union all
      select (select min(kinds) from ${listedPartiesSql} and kinds > mix.kinds) from mix where kinds is not null
    )
    select kinds, today, today - later as by_then, added from mix,
      lateral (select count(*) as today from ${partiesWithSameKindsSql}) everybody,
      lateral (
        select count(*) filter (where created_at < ${periodEndSql(period)}) as added, count(*) filter (where created_at >= ${periodEndSql(period)}) as later
        from ${partiesWithSameKindsSql} and created_at >= ${startOfDay(period.date_from)}
      ) since
    where kinds is not null`)
}
