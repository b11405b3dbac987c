/*
 * Plans a weekly round in which one salesman asks the server for the debtors, sorts them and
 * writes to at most five, with one request for each.
 */
import type { NotificationMessage, ReminderRow } from '../../contract/settings/messages.ts'
import type { DemoPart } from './days.ts'
import { createSeededRandom } from './seeded-random.ts'

/** Every Monday, a salesman sends reminders to people who haven't paid for a month. */
export const reminders: DemoPart = async ({ salesmen }) => {
  const salesman = salesmen[0]!
  const random = createSeededRandom('reminders')
  const remind = async () => {
    const debtors = await salesman.get<ReminderRow[]>('/notifications/reminders?min_days=30')
    // People without a phone or without anything due are left out before the five are taken. Those
    // with no reminder so far come first, then those whose last reminder is oldest. Between
    // equals, the longest wait decides, then the name.
    const nextDebtors = debtors
      .filter(({ phone, due }) => phone && due)
      .sort(
        (a, b) =>
          (a.last_reminded_at ?? '').localeCompare(b.last_reminded_at ?? '') ||
          (b.days_since ?? 0) - (a.days_since ?? 0) ||
          a.name.localeCompare(b.name),
      )
    for (const { party_id } of nextDebtors.slice(0, 5)) {
      const [message] = await salesman.post<NotificationMessage[]>('/notifications/reminders', {
        party_ids: [party_id],
      })
      // A few messages stay unsent.
      if (message && random.chance(0.9)) await salesman.post(`/notifications/${message.id}/mark-sent`)
    }
  }
  return (day) => {
    if (day.weekday === 'Mon') day.planAt(12.2, remind)
  }
}
