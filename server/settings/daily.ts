import { addDays, type Day, shopDay, shopTimestamp } from '../../contract/days.ts'
import type { NotificationSettings } from '../../contract/settings/messages.ts'
import { type Database, sql, type Transaction } from '../core/database/database.ts'
import { lockBusinessForWrite } from '../core/http/gate.ts'
import { addJob, type JobWorker } from '../core/jobs.ts'
import type { IsClockRight } from '../core/machine.ts'
import { readNotificationSettings } from '../core/shop-settings.ts'

/*
 * Messages that are sent once a day. Each message is a job with the day as its key, so it is never sent twice on a day. The job
 * also schedules the message of the next day.
 */

/** The time of day at which each message is sent. `false`: switched off. */
const sendTimes = {
  night_report: (settings) =>
    (settings.owner_daily_report_whatsapp || settings.owner_daily_report_email) && settings.daily_report_time,
  khata_reminders: (settings) => settings.customer_reminder_whatsapp && settings.reminder_time,
} satisfies Record<string, (settings: NotificationSettings) => string | false>
type DailyKind = keyof typeof sendTimes

/**
 * Schedules the next message of each kind. If the job for that day is already done, it runs again, because the computer's clock may
 * have been ahead. The workers don't write the same message twice.
 */
export async function scheduleDailyMessages(tx: Transaction, shop: string, settings: NotificationSettings) {
  const now = new Date()
  const today = shopDay(now)
  for (const kind of dailyKinds) {
    const sendTime = sendTimes[kind](settings)
    if (!sendTime) continue
    const dueDay = shopTimestamp(today, sendTime) > now ? today : addDays(today, 1)
    await addJob(
      tx,
      { shop, kind, key: dueDay },
      { dueAt: shopTimestamp(dueDay, sendTime), redoesExisting: true },
    )
  }
}

const dailyKinds = Object.keys(sendTimes) as DailyKind[]

/**
 * Schedules the daily messages of all shops. Runs at every start and every few minutes. Shops for which the computer's clock is
 * behind are skipped: after a start with an empty clock battery, the messages would be about days before the shop began.
 */
export async function scheduleDailyMessagesOfAllShops(database: Database, isClockRight: IsClockRight) {
  const now = new Date()
  const shops = await database.transaction(async (tx) => {
    // Jobs that are due in more than two hours were saved while the clock was ahead, because the longest pause between two tries
    // is an hour. Run them now.
    await tx.run(sql`
      update later_job set due_at = ${now}
      where due_at > ${new Date(+now + 2 * 3_600_000)} and claim_id is null and kind <> all(${dailyKinds})`)
    return tx.list<{ id: string; business: string }>(
      sql`select id, business_id as business from shop where notification_settings <> '{}'`,
    )
  })
  for (const { id, business } of shops)
    await database.transaction(async (tx) => {
      if (await isClockRight(tx, business))
        await scheduleDailyMessages(tx, id, await readNotificationSettings(tx, id))
    })
}

/**
 * Creates the worker for a daily message: it schedules the next message, and calls `writeMessage` for this one. If the server
 * stops before the job is marked as done, `writeMessage` runs again for the same day.
 */
export const createDailyWorker =
  (
    kind: DailyKind,
    writeMessage: (
      tx: Transaction,
      shop: string,
      day: Day,
      settings: NotificationSettings,
    ) => Promise<unknown>,
  ): JobWorker =>
  (database, { shop, key: day }) =>
    database.transaction(async (tx) => {
      const { business, is_closed } = await tx.one<{ business: string; is_closed: boolean }>(sql`
        select business_id as business, deleted_at is not null as is_closed
        from shop join business on business.id = business_id where shop.id = ${shop}`)
      await lockBusinessForWrite(tx, business)
      const settings = await readNotificationSettings(tx, shop)
      const sendTime = sendTimes[kind](settings)
      if (!sendTime) return
      // After a week without power, send only today's message, not those of every missed day.
      const nextDay = [addDays(day, 1), shopDay(new Date())].sort()[1]!
      await addJob(tx, { shop, kind, key: nextDay }, { dueAt: shopTimestamp(nextDay, sendTime) })
      if (!is_closed) await writeMessage(tx, shop, day, settings)
    })
