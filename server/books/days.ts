import { addDays, type Day, shopDay } from '../../contract/days.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'

/** The first day on which money can still be booked: the day after the last closed day. Today always stays open. */
export async function findFirstOpenDay(tx: Transaction, shop: string): Promise<Day> {
  const { created_at, last_closed_day } = await tx.one<{ created_at: Date; last_closed_day: Day | null }>(sql`
    select created_at, (select max(day) from day_close where shop_id = shop.id) as last_closed_day from shop where id = ${shop}`)
  if (!last_closed_day) return shopDay(created_at)
  const today = shopDay(new Date())
  return last_closed_day < today ? addDays(last_closed_day, 1) : today
}

export async function isDayOpen(tx: Transaction, shop: string, day: Day): Promise<boolean> {
  return day >= (await findFirstOpenDay(tx, shop))
}

/** The day on which a record's money is booked: the record's own day if that is still open, otherwise today. */
export const chooseBookingDay = async (tx: Transaction, shop: string, day: Day): Promise<Day> =>
  (await isDayOpen(tx, shop, day)) ? day : shopDay(new Date())

/** The timestamp at which a late write is booked: when it was made, or now if that day is closed. */
export const findLateWriteTimestamp = async (tx: Transaction, asker: Asker, madeAt: Date): Promise<Date> =>
  (await isDayOpen(tx, asker.shop, shopDay(madeAt))) ? madeAt : asker.at
