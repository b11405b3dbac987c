import { type Day, shopDay } from '../../contract/days.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'

/**
 * Whether money may still be booked on a past day. Not once that day or a later one is closed: its drawer was counted,
 * and a late entry could hide what was missing. And not before the shop's first day.
 */
export async function isDayOpen(tx: Transaction, shop: string, day: Day): Promise<boolean> {
  const { created_at, is_closed } = await tx.one<{ created_at: Date; is_closed: boolean }>(sql`
    select created_at, exists (select 1 from day_close where shop_id = shop.id and day >= ${day}) as is_closed
    from shop where id = ${shop}`)
  return !is_closed && day >= shopDay(created_at)
}

/** The day on which money of a past day counts: that one while it is open, else today. */
export const bookingDay = async (tx: Transaction, shop: string, day: Day): Promise<Day> =>
  (await isDayOpen(tx, shop, day)) ? day : shopDay(new Date())

/** When a write counts that waited on a phone. */
export const dateLateEntry = async (tx: Transaction, asker: Asker, madeAt: Date): Promise<Date> =>
  (await isDayOpen(tx, asker.shop, shopDay(madeAt))) ? madeAt : asker.at
