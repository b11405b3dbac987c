import { addDays, type Day, shopDay, shopMoment } from '../../contract/days.ts'
import type { NotificationSettings } from '../../contract/settings/messages.ts'
import { type Database, sql, type Transaction } from '../core/database/database.ts'
import { lockBusiness } from '../core/http/gate.ts'
import { Refusal } from '../core/http/refusal.ts'
import { addJob, cancelJob, type JobWorker } from '../core/jobs.ts'
import type { CheckMachine } from '../core/machine.ts'
import { isReminderSql } from '../core/messages.ts'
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
 * Schedules today's and tomorrow's daily messages. If the time of a message has changed since the old settings
 * (`previousSettings`), its jobs are replaced.
 */
export async function scheduleDailyMessages(
  tx: Transaction,
  shop: string,
  previousSettings: NotificationSettings,
  settings: NotificationSettings,
) {
  const now = new Date()
  const today = shopDay(now)
  const days = [today, addDays(today, 1)]
  for (const kind of Object.keys(sendTimes) as DailyKind[]) {
    const time = sendTimes[kind](settings)
    if (time !== sendTimes[kind](previousSettings))
      for (const key of days) await cancelJob(tx, { shop, kind, key })
    if (!time) continue
    for (const key of days.filter((day) => shopMoment(day, time) > now))
      await addJob(tx, { shop, kind, key }, { at: shopMoment(key, time) })
  }
}

const dailyKinds = Object.keys(sendTimes)

/**
 * If this computer's clock was ahead, some jobs are due too late, and daily messages were sent too early. This function plans
 * them again. It runs at every start and every few minutes.
 */
export async function rescheduleJobs(database: Database, checkMachine: CheckMachine) {
  const now = new Date()
  const today = shopDay(now)
  const tomorrow = addDays(today, 1)
  const inTwoHours = new Date(+now + 2 * 3_600_000)
  const isDueTooLateSql = sql`due_at > ${inTwoHours} and claim is null and (kind <> all(${dailyKinds}) or key > ${tomorrow})`
  // Find daily messages that were sent too early: today's is finished, although its time hasn't come yet. It hasn't come if
  // tomorrow's is due in more than 24 hours.
  const ranTooEarlySql = sql`key = ${tomorrow} and kind = any(${dailyKinds}) and due_at > ${new Date(+now + 24 * 3_600_000)} and exists (
    select from later_job past
    where past.shop_id = job.shop_id and past.kind = job.kind and past.key = ${today} and past.due_at is null)`
  const shops = await database.snapshot((tx) =>
    tx.list<{ id: string; business: string }>(sql`
      select distinct shop.id, business_id as business from later_job job join shop on shop.id = shop_id
      where ${isDueTooLateSql} or ${ranTooEarlySql}`),
  )
  for (const { id: shop, business } of shops) {
    const rescheduled = database.transaction(async (tx) => {
      await checkMachine(tx, business)
      await lockBusiness(tx, business)
      await tx.run(sql`
        update later_job set due_at = ${now} where shop_id = ${shop} and ${isDueTooLateSql} and kind <> all(${dailyKinds})`)
      await tx.run(sql`
        delete from message
        where shop_id = ${shop} and status <> 'sent' and created_at > ${inTwoHours} and (${isReminderSql} or topic like 'night_report %')`)
      // Delete the jobs of daily messages whose time is still to come, and schedule them again. This includes finished jobs,
      // because their messages were sent too early.
      const settings = await readNotificationSettings(tx, shop)
      for (const kind of dailyKinds as DailyKind[]) {
        const time = sendTimes[kind](settings)
        const firstDay = time && shopMoment(today, time) > now ? today : tomorrow
        await tx.run(sql`
          delete from later_job where shop_id = ${shop} and kind = ${kind} and key >= ${firstDay} and claim is null`)
      }
      await scheduleDailyMessages(tx, shop, settings, settings)
    })
    // `checkMachine` refuses if this computer's clock is behind. The jobs then only seem to be due too late, so leave them
    // unchanged.
    await rescheduled.catch((error) => {
      if (!(error instanceof Refusal)) throw error
    })
  }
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
      await lockBusiness(tx, business)
      const settings = await readNotificationSettings(tx, shop)
      const time = sendTimes[kind](settings)
      if (!time) return
      // After a week without power, send only today's message, not those of every missed day.
      const next = [addDays(day, 1), shopDay(new Date())].sort()[1]!
      await addJob(tx, { shop, kind, key: next }, { at: shopMoment(next, time) })
      if (!is_closed) await writeMessage(tx, shop, day, settings)
    })
