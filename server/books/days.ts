import { addDays, type Day, shopDay } from '../../contract/days.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'

/**
 * The first day that still takes money. Not one that is closed, nor one before it: its drawer was counted, and a late entry
 * could hide what was missing. And none before the shop's first day here. Today does, also after it was closed.
 */
export async function firstOpenDay(tx: Transaction, shop: string): Promise<Day> {
  const { created_at, closed } = await tx.one<{ created_at: Date; closed: Day | null }>(sql`
    select created_at, (select max(day) from day_close where shop_id = shop.id) as closed from shop where id = ${shop}`)
  if (!closed) return shopDay(created_at)
  const today = shopDay(new Date())
  return closed < today ? addDays(closed, 1) : today
}

export async function isDayOpen(tx: Transaction, shop: string, day: Day): Promise<boolean> {
  return day >= (await firstOpenDay(tx, shop))
}

/** The day on which money of a past day counts: that one while it is open, else today. */
export const bookingDay = async (tx: Transaction, shop: string, day: Day): Promise<Day> =>
  (await isDayOpen(tx, shop, day)) ? day : shopDay(new Date())

/** When a write counts that waited on a phone. */
export const dateLateEntry = async (tx: Transaction, asker: Asker, madeAt: Date): Promise<Date> =>
  (await isDayOpen(tx, asker.shop, shopDay(madeAt))) ? madeAt : asker.at
