import { startOfDay } from '../../../contract/days.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import type { Period } from './periods.ts'

/** The first moment after the period. */
export const endOf = ({ date_to }: Period) => sql`(${startOfDay(date_to)}::timestamptz + interval '24 hours')`

/** For each mix of kinds the people who are not deleted: all of them, those known by the period's end, those added in it. */
export function countPartiesByKinds(tx: Transaction, shop: string, period: Period) {
  const people = sql`party where shop_id = ${shop} and hidden_at is null`
  const ofMix = sql`${people} and kinds = mix.kinds`
  // The index leads from one mix to the next and counts each. `group by kinds` would compare the lists of all people, in twice the time.
  return tx.list<{ kinds: string[]; today: number; by_then: number; added: number }>(sql`
    with recursive mix (kinds) as (
      select min(kinds) from ${people}
      union all
      select (select min(kinds) from ${people} and kinds > mix.kinds) from mix where kinds is not null
    )
    select kinds, today, today - later as by_then, added from mix,
      lateral (select count(*) as today from ${ofMix}) everybody,
      lateral (
        select count(*) filter (where created_at < ${endOf(period)}) as added, count(*) filter (where created_at >= ${endOf(period)}) as later
        from ${ofMix} and created_at >= ${startOfDay(period.date_from)}
      ) since
    where kinds is not null`)
}
