import { addDays, type Day, shopDay, shopMoment } from '../../contract/days.ts'
import type { NotificationSettings } from '../../contract/settings/messages.ts'
import { type Database, sql, type Transaction } from '../core/database/database.ts'
import { lockBusiness } from '../core/http/gate.ts'
import { Refusal } from '../core/http/refusal.ts'
import { addJob, cancelJob, type JobWorker } from '../core/jobs.ts'
import type { CheckMachine } from '../core/machine.ts'
import { isReminder } from '../core/messages.ts'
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
export async function scheduleDaily(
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
    if (time !== times[kind](before)) for (const key of days) await cancelJob(tx, { shop, kind, key })
    if (!time) continue
    for (const key of days.filter((day) => shopMoment(day, time) > now))
      await addJob(tx, { shop, kind, key }, { at: shopMoment(key, time) })
  }
}

const daily = Object.keys(times)

/**
 * At every start and every few minutes. A clock that ran ahead, if only for seconds, has planned for its own days: nobody
 * would be reminded until then, and nothing be sent. What is planned for later than its next turn is planned anew, and what
 * came before its time comes again.
 */
export async function rescheduleJobs(database: Database, checkMachine: CheckMachine) {
  const now = new Date()
  const today = shopDay(now)
  const tomorrow = addDays(today, 1)
  const soon = new Date(+now + 2 * 3_600_000)
  const isTooFar = sql`due_at > ${soon} and claim is null and (kind <> all(${daily}) or key > ${tomorrow})`
  // Tomorrow's is planned for a time of day that today has not seen yet, and today's is over.
  const cameTooEarly = sql`key = ${tomorrow} and kind = any(${daily}) and due_at > ${new Date(+now + 24 * 3_600_000)} and exists (
    select from later_job past
    where past.shop_id = job.shop_id and past.kind = job.kind and past.key = ${today} and past.due_at is null)`
  const shops = await database.snapshot((tx) =>
    tx.list<{ id: string; business: string }>(sql`
      select distinct shop.id, business_id as business from later_job job join shop on shop.id = shop_id
      where ${isTooFar} or ${cameTooEarly}`),
  )
  for (const { id: shop, business } of shops) {
    const planned = database.transaction(async (tx) => {
      await checkMachine(tx, business)
      await lockBusiness(tx, business)
      await tx.run(sql`
        update later_job set due_at = ${now} where shop_id = ${shop} and ${isTooFar} and kind <> all(${daily})`)
      await tx.run(sql`
        delete from message
        where shop_id = ${shop} and status <> 'sent' and created_at > ${soon} and (${isReminder} or topic like 'night_report %')`)
      // Those that are over as well: their day is still to come.
      const wishes = await readNotificationSettings(tx, shop)
      for (const kind of daily as Daily[]) {
        const time = times[kind](wishes)
        const first = time && shopMoment(today, time) > now ? today : tomorrow
        await tx.run(sql`
          delete from later_job where shop_id = ${shop} and kind = ${kind} and key >= ${first} and claim is null`)
      }
      await scheduleDaily(tx, shop, wishes, wishes)
    })
    // To a clock that has fallen back every plan seems too far.
    await planned.catch((error) => {
      if (!(error instanceof Refusal)) throw error
    })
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
