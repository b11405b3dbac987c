import { addDays, type Day, shopDay, shopMoment } from '../../contract/days.ts'
import type { NotificationSettings } from '../../contract/settings/messages.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { lockBusiness } from '../core/http/gate.ts'
import { addJob, dropJob, type JobWorker } from '../core/jobs.ts'
import { readNotificationSettings } from '../core/shop-settings.ts'

/*
 * Messages that go once a day. Each day is a job whose key is that day, and plans the next. A finished job keeps its key,
 * so neither a restart, nor a second server, nor another hour in the settings brings a day twice.
 */

/** The time of each, or false while it is off. */
const times = {
  night_report: (wishes) =>
    (wishes.owner_daily_report_whatsapp || wishes.owner_daily_report_email) && wishes.daily_report_time,
  khata_reminders: (wishes) => wishes.customer_reminder_whatsapp && wishes.reminder_time,
} satisfies Record<string, (wishes: NotificationSettings) => string | false>
type Daily = keyof typeof times

/** After the settings were saved. A time that has passed today counts from tomorrow. */
export async function planDaily(
  tx: Transaction,
  shop: string,
  before: NotificationSettings,
  wishes: NotificationSettings,
) {
  const now = new Date()
  const today = shopDay(now)
  const days = [today, addDays(today, 1)]
  for (const kind of Object.keys(times) as Daily[]) {
    const time = times[kind](wishes)
    if (time !== times[kind](before)) for (const key of days) await dropJob(tx, { shop, kind, key })
    if (!time) continue
    for (const key of days.filter((day) => shopMoment(day, time) > now))
      await addJob(tx, { shop, kind, key }, { at: shopMoment(key, time) })
  }
}

/** `write` may come twice for a day, when a server stops right after it. A business in the bin is passed over. */
export const dailyWorker =
  (
    kind: Daily,
    write: (tx: Transaction, shop: string, day: Day, wishes: NotificationSettings) => Promise<unknown>,
  ): JobWorker =>
  (database, { shop, key: day }) =>
    database.transaction(async (tx) => {
      const { business, is_closed } = await tx.one<{ business: string; is_closed: boolean }>(sql`
        select business_id as business, deleted_at is not null as is_closed
        from shop join business on business.id = business_id where shop.id = ${shop}`)
      await lockBusiness(tx, business)
      const wishes = await readNotificationSettings(tx, shop)
      const time = times[kind](wishes)
      if (!time) return
      // After a week without power it goes on with today, not with all the days between.
      const next = [addDays(day, 1), shopDay(new Date())].sort()[1]!
      await addJob(tx, { shop, kind, key: next }, { at: shopMoment(next, time) })
      if (!is_closed) await write(tx, shop, day, wishes)
    })
