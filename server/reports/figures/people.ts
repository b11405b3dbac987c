import { startOfDay } from '../../../contract/days.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import type { Period } from './periods.ts'

/** The first moment after the period. */
export const endOf = ({ date_to }: Period) => sql`(${startOfDay(date_to)}::timestamptz + interval '24 hours')`

/** For each mix of kinds the people who are not deleted: all of them, those known by the period's end, those added in it. */
export const countPartiesByKinds = (tx: Transaction, shop: string, period: Period) =>
  tx.list<{ kinds: string[]; today: number; by_then: number; added: number }>(sql`
    select kinds, count(*) as today, count(*) filter (where created_at < ${endOf(period)}) as by_then,
      count(*) filter (where created_at >= ${startOfDay(period.date_from)} and created_at < ${endOf(period)}) as added
    from party where shop_id = ${shop} and hidden_at is null group by kinds`)
