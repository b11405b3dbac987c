import { addDays, type Day, daysBetween, shopDay } from '../../contract/days.ts'
import { type Paisa, sumOf, toPaisa } from '../../contract/money.ts'
import type { ReminderRow } from '../../contract/settings/messages.ts'
import { listLong, sql, type Transaction } from '../core/database/database.ts'
import { isReminder, writeMessages } from '../core/messages.ts'
import { readVoice, whoOwes } from '../money/reminders.ts'
import { dailyWorker } from '../settings/daily.ts'
import { sayPlan } from './installments/installments.ts'
import { listRunningPlans, type StandingPlan } from './installments/plans.ts'

/** Days between two reminders of money that is due. */
const pause = 3

/**
 * Every day, one message to each who owes the shop, whatever it is: an installment is due tomorrow or late, len-den should
 * have come back, or his khata has sat for the days that the owner has set.
 */
export const remindersWorker = dailyWorker(
  'khata_reminders',
  async (tx, shop, day, { reminder_after_days: patience }) => {
    // A day that the server slept through is not made up for, perhaps in the middle of the night.
    if (day < shopDay(new Date())) return
    const voice = await readVoice(tx, shop)
    const { words, money } = voice
    const lending = await readDatedLending(tx, shop, day)
    const plans = new Map<string, StandingPlan[]>()
    for (const plan of await listRunningPlans(tx, { shop, day }))
      plans.set(plan.party_id, [...(plans.get(plan.party_id) ?? []), plan])
    const reminded = await readLastReminders(tx, shop)
    const daysSince = (last?: Day | null) => (last ? daysBetween(last, day) : Number.POSITIVE_INFINITY)

    const owing = await listLong<ReminderRow>(tx, whoOwes({ shop, day }, { min_days: 0 }))
    const messages = owing.flatMap(({ party_id, name, phone, balance, days_since }) => {
      const last = reminded.get(party_id)
      if (!phone || daysSince(last?.ever) < 1) return []
      const owed = toPaisa(balance)
      const { due_paisa = 0, dated_paisa = 0 } = lending.get(party_id) ?? {}
      const his = plans.get(party_id) ?? []
      const mayRepeat = daysSince(last?.of_due) >= pause
      const due = his.filter((plan) => (plan.overdue_count ? mayRepeat : plan.next_due === addDays(day, 1)))
      const lent = mayRepeat ? Math.min(due_paisa, owed) : 0
      // What has a day of its own is not asked for before it.
      const rest = owed - dated_paisa - sumOf(his, (plan) => plan.khata_paisa)
      const hasSat = rest > 0 && (days_since ?? 0) >= patience && daysSince(last?.ever) >= patience

      // Money of his that the shop holds has paid no bill yet, and still he is asked for no more than he owes.
      let left = owed - lent
      const lines = due.flatMap((plan) => {
        const asked = Math.min(plan.khata_paisa, left)
        left -= asked
        return asked ? sayPlan(voice, plan, asked) : []
      })
      if (lent) lines.push(words.lending(money(lent)))
      if (hasSat) lines.push(rest === owed ? words.khata(money(owed)) : words.restOfKhata(money(rest)))
      const topic = lent ? 'lending_reminder' : due.length ? 'installment_reminder' : 'khata_reminder'
      const body = words.letter(name, ...lines)
      return lines.length ? { topic, about: party_id, party: party_id, recipient: phone, body } : []
    })
    await writeMessages(tx, shop, messages)
  },
)

interface DatedLending {
  party_id: string
  /** Should have come back. */
  due_paisa: Paisa
  /** With a return date, passed or not. */
  dated_paisa: Paisa
}

async function readDatedLending(tx: Transaction, shop: string, day: Day) {
  const rows = await listLong<DatedLending>(
    tx,
    sql`
    select party_id, coalesce(sum(open_paisa) filter (where due_date < ${day}), 0)::bigint as due_paisa,
      sum(open_paisa)::bigint as dated_paisa
    from payment
    where shop_id = ${shop} and is_lending and direction = 'out' and open_paisa > 0 and due_date is not null
      and voided_at is null
    group by party_id`,
  )
  return new Map(rows.map((row) => [row.party_id, row]))
}

/** When each party was last reminded, by hand too. A reminder that never left is none, nor is one dated by a clock that ran ahead. */
async function readLastReminders(tx: Transaction, shop: string) {
  const rows = await listLong<{ party_id: string; ever: string; of_due: string | null }>(
    tx,
    sql`
    select coalesce(sale.party_id, about_id) as party_id, moment(max(sent_at)) as ever,
      moment(max(sent_at) filter (where topic <> 'khata_reminder')) as of_due
    from message
      left join installment_plan plan on plan.shop_id = message.shop_id and plan.id = about_id
      left join sale on sale.shop_id = plan.shop_id and sale.id = plan.sale_id
    where message.shop_id = ${shop} and ${isReminder} and sent_at <= now()
    group by 1`,
  )
  return new Map(
    rows.map(({ party_id, ever, of_due }) => [
      party_id,
      { ever: shopDay(new Date(ever)), of_due: of_due && shopDay(new Date(of_due)) },
    ]),
  )
}
