import { addDays, type Day, daysBetween, shopDay } from '../../contract/days.ts'
import { listViaJson, sql, type Transaction } from '../core/database/database.ts'
import { isReminderSql, queueMessages } from '../core/messages.ts'
import { readMessageLocale } from '../money/customer-messages.ts'
import { createDailyWorker } from '../settings/daily.ts'
import { composeReminder, listDebtors } from './reminders.ts'

/** The number of days between two reminders about money that is due. */
const daysBetweenReminders = 3

/** Reminds parties of money that is due. Each party gets at most one reminder a day. */
export const remindersWorker = createDailyWorker(
  'khata_reminders',
  async (tx, shop, day, { reminder_after_days: reminderAfterDays }) => {
    // Skip days on which the server was off: catching up could send messages in the middle of the night.
    if (day < shopDay(new Date())) return
    const messageLocale = await readMessageLocale(tx, shop)
    const lastReminders = await readLastReminders(tx, shop)
    const daysSince = (lastDay?: Day | null) =>
      lastDay ? daysBetween(lastDay, day) : Number.POSITIVE_INFINITY
    const reminderMessages = (await listDebtors(tx, { shop, day }, { min_days: 0 })).flatMap((debtor) => {
      const lastReminder = lastReminders.get(debtor.party_id)
      if (daysSince(lastReminder?.any_reminder_on) < 1) return []
      const daysSinceDueReminder = daysSince(lastReminder?.due_reminder_on)
      const plans = debtor.plans.filter(({ overdue_count, next_due }) =>
        // Remind the customer on the day before an installment is due. If he got no reminder then, for example because the server
        // was off, remind him on the due day.
        overdue_count
          ? daysSinceDueReminder >= daysBetweenReminders
          : next_due === addDays(day, 1) || daysSinceDueReminder > 1,
      )
      const lending_paisa = daysSinceDueReminder >= daysBetweenReminders ? debtor.lending_paisa : 0
      const hasOtherClaims = plans.length > 0 || lending_paisa > 0
      const isKhataIncluded =
        (debtor.days_since ?? 0) >= reminderAfterDays &&
        (hasOtherClaims || daysSince(lastReminder?.any_reminder_on) >= reminderAfterDays)
      return composeReminder(messageLocale, debtor, {
        plans,
        lending_paisa,
        khata_paisa: isKhataIncluded ? debtor.khata_paisa : 0,
      })
    })
    await queueMessages(tx, shop, reminderMessages)
  },
)

/**
 * Reads on which day each party was last reminded, automatically or by a user.
 * `any_reminder_on`: of anything. `due_reminder_on`: of installments or len-den.
 */
async function readLastReminders(tx: Transaction, shop: string) {
  const rows = await listViaJson<{
    party_id: string
    any_reminder_on: string
    due_reminder_on: string | null
  }>(
    tx,
    sql`
    select coalesce(sale.party_id, record_id) as party_id, moment(max(sent_at)) as any_reminder_on,
      moment(max(sent_at) filter (where topic <> 'khata_reminder')) as due_reminder_on
    from message
      left join installment_plan plan on plan.shop_id = message.shop_id and plan.id = record_id
      left join sale on sale.shop_id = plan.shop_id and sale.id = plan.sale_id
    where message.shop_id = ${shop} and ${isReminderSql} and sent_at <= now()
    group by 1`,
  )
  return new Map(
    rows.map(({ party_id, any_reminder_on, due_reminder_on }) => [
      party_id,
      {
        any_reminder_on: shopDay(new Date(any_reminder_on)),
        due_reminder_on: due_reminder_on && shopDay(new Date(due_reminder_on)),
      },
    ]),
  )
}
