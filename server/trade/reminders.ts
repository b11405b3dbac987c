import { addDays, type Day } from '../../contract/days.ts'
import { type Paisa, sumOf, toRupees } from '../../contract/money.ts'
import type { ReminderRow } from '../../contract/settings/messages.ts'
import { readKhata } from '../books/khata.ts'
import { emptySql, listViaJson, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { isReminderSql, type NewMessage, queueMessage, queueMessages } from '../core/messages.ts'
import { type MessageLocale, readMessageLocale } from '../money/customer-messages.ts'
import { listLeftToPay } from '../money/left-to-pay.ts'
import { sumLending } from '../money/lending.ts'
import { isAdvanceSql } from '../money/open-debts.ts'
import { phoneOrCitySql } from '../parties/parties.ts'
import { formatPlanReminder, paisaAskedByReminder } from './installments/installments.ts'
import { isPlanRunningSql, listPlans, type PlanWithStatus } from './installments/plans.ts'

/** Reminds parties of what they owe. Users send reminders here; `daily-reminders.ts` sends them automatically. */
export const reminders = defineRoutes((on) => {
  on.get('/notifications/reminders', { who: shopStaff }, async (tx, asker, query) =>
    (await listDebtors(tx, asker, query)).map(toReminderRow),
  )
  on.post('/notifications/reminders', { who: shopStaff, idempotent: true, unlogged: true }, remindDebtors)
  on.post(
    '/payments/lending/:party_id/remind',
    { who: shopStaff, idempotent: true, unlogged: true },
    remindOfLending,
  )
})

type ShopAndDay = Pick<Asker, 'shop' | 'day'>

/** What a party may be reminded of. */
interface Claims {
  /** Plans with an installment that is late, or due by tomorrow. */
  plans: PlanWithStatus[]
  /** Len-den that is due. */
  lending_paisa: Paisa
  /** What is due besides `plans` and `lending_paisa`: bills whose due date is over, and everything that has no due date. */
  khata_paisa: Paisa
}

interface OwingParty {
  party_id: string
  name: string
  name_ur: string | null
  phone: string | null
  phone_or_city: string | null
  days_since: number | null
  last_reminded_at: string | null
  owed_paisa: Paisa
  /** The next day for which the party has promised a further payment. */
  promised_on: Day | null
}
export type Debtor = OwingParty & Claims

/** Nobody is asked for less than a rupee. It remains if a bill with tax is paid in whole rupees. */
export const minReminderPaisa = 100

/**
 * Lists the parties that owe the shop money that is due. The party whose khata has been without a new entry for longest comes
 * first.
 */
export async function listDebtors(
  tx: Transaction,
  shopAndDay: ShopAndDay,
  { party_ids, min_days }: { party_ids?: string[] | null; min_days: number },
): Promise<Debtor[]> {
  const { shop, day } = shopAndDay
  const partyFilterSql = (partyColumn: typeof emptySql) =>
    party_ids ? sql`and ${partyColumn} = any(${party_ids}::uuid[])` : emptySql
  const owingParties = await listViaJson<OwingParty & PromisedAmounts>(
    tx,
    sql`
    with promised as (
      select party_id, min(due_date) filter (where document_type = 'lending' and ${isNotOverdueSql(day)}) as promised_on,
        coalesce(json_agg(json_build_object('id', document_id, 'due_date', due_date)) filter (where document_type <> 'lending'), '[]') as promised_bills,
        coalesce(sum(due_paisa) filter (where document_type = 'lending' and ${isNotOverdueSql(day)}), 0)::bigint as promised_lending_paisa,
        coalesce(sum(due_paisa) filter (where not ${isNotOverdueSql(day)}), 0)::bigint as overdue_lending_paisa
      from debt
      where shop_id = ${shop} and direction = 'in' and due_paisa > 0 and due_date is not null and (document_type = 'lending' or ${isNotOverdueSql(day)})
        and not exists (select from installment_plan plan where plan.shop_id = debt.shop_id and sale_id = document_id and cancelled_at is null)
        ${partyFilterSql(sql`party_id`)}
      group by party_id
    ),
    -- For whom the shop has paid in advance: what the party owes without the advance, because it owes goods for that, not money.
    owed as (
      select party_id, sum(case when ${isAdvanceSql(shop)} then 0 when direction = 'in' then due_paisa else credit_paisa end)::bigint as paisa
      from debt where shop_id = ${shop} and settled_paisa <> amount_paisa and party_id in (
        select party_id from debt where shop_id = ${shop} and due_paisa > 0 and ${isAdvanceSql(shop)} ${partyFilterSql(sql`party_id`)}
      )
      group by party_id
    ),
    reminded as (
      select record_id, max(sent_at) as at from message
      where shop_id = ${shop} and ${isReminderSql} and status = 'sent' group by record_id
    )
    select id as party_id, name, name_ur, phone, ${phoneOrCitySql} as phone_or_city, least(balance_paisa, owed.paisa) as owed_paisa, ${day}::date - last_entry_on as days_since,
      moment(reminded.at) as last_reminded_at, coalesce(promised_lending_paisa, 0) as promised_lending_paisa,
      coalesce(overdue_lending_paisa, 0) as overdue_lending_paisa, promised_on, coalesce(promised_bills, '[]') as promised_bills
    from party left join owed on owed.party_id = party.id left join reminded on record_id = party.id left join promised on promised.party_id = party.id
    where shop_id = ${shop} and least(balance_paisa, owed.paisa) >= ${minReminderPaisa} ${partyFilterSql(sql`id`)}
      ${!party_ids && min_days ? sql`and ${day}::date - last_entry_on > ${min_days}` : emptySql}
    order by last_entry_on, balance_paisa desc, id`,
  )
  const promisingPartyIds = owingParties.flatMap((party) =>
    party.promised_bills.length ? party.party_id : [],
  )
  const leftToPayByBill = await listLeftToPay(
    tx,
    shop,
    sql`debt.party_id = any(${promisingPartyIds}::uuid[])`,
  )
  const plansByParty = new Map<string, PlanWithStatus[]>()
  for (const plan of await listPlans(
    tx,
    shopAndDay,
    sql`${isPlanRunningSql} ${partyFilterSql(sql`sale.party_id`)}`,
  ))
    plansByParty.set(plan.party_id, [...(plansByParty.get(plan.party_id) ?? []), plan])
  const tomorrow = addDays(day, 1)
  return owingParties.map(({ promised_bills, promised_lending_paisa, overdue_lending_paisa, ...debtor }) => {
    const partyPlans = plansByParty.get(debtor.party_id) ?? []
    const plans = partyPlans.filter((plan) => plan.next_due && plan.next_due <= tomorrow)
    const unpaidBills = promised_bills.filter(({ id }) => leftToPayByBill.get(id))
    const duePlansPaisa = sumOf(plans, paisaAskedByReminder)
    const promisedPaisa =
      promised_lending_paisa +
      sumOf(unpaidBills, ({ id }) => leftToPayByBill.get(id)!) +
      sumOf(partyPlans, (plan) => plan.remaining_paisa) -
      duePlansPaisa
    // Everything on the khata is due, except what the party has promised for later.
    const duePaisa = Math.max(0, debtor.owed_paisa - promisedPaisa)
    const lending_paisa = Math.min(overdue_lending_paisa, duePaisa)
    const khataPaisa = duePaisa - lending_paisa - duePlansPaisa
    const [nextDueDay] = partyPlans.flatMap((plan) => plan.next_due ?? [])
    // Don't copy the objects: with thousands of parties, that takes longer than the query.
    return Object.assign(debtor, {
      promised_on:
        [debtor.promised_on ?? [], nextDueDay ?? [], ...unpaidBills.map((bill) => bill.due_date)]
          .flat()
          .sort()[0] ?? null,
      plans,
      lending_paisa,
      khata_paisa: khataPaisa < minReminderPaisa ? 0 : khataPaisa,
    })
  })
}

/** Whether a due date isn't over yet. A payment that was promised for a day may still arrive on that day. */
const isNotOverdueSql = (day: Day) => sql`due_date >= ${day}`

interface PromisedAmounts {
  /** The bills whose due date isn't over yet. */
  promised_bills: { id: string; due_date: Day }[]
  /** Len-den whose due date isn't over yet. */
  promised_lending_paisa: Paisa
  overdue_lending_paisa: Paisa
}

const toReminderRow = ({
  plans,
  lending_paisa,
  khata_paisa,
  owed_paisa,
  promised_on,
  name_ur,
  ...row
}: Debtor): ReminderRow => {
  const duePaisa = lending_paisa + khata_paisa + sumOf(plans, paisaAskedByReminder)
  return Object.assign(row, {
    balance: toRupees(owed_paisa),
    due: toRupees(Math.min(duePaisa, owed_paisa)),
    due_on: duePaisa ? null : promised_on,
  })
}

/** Writes one reminder that lists all claims. Returns none if there are no claims or the party has no phone number. */
export function composeReminder(
  messageLocale: MessageLocale,
  { party_id, phone, owed_paisa: balance, ...debtor }: Debtor,
  { plans, lending_paisa: dueLending, khata_paisa: dueOnKhata }: Claims,
): NewMessage[] {
  const { words: phrases, money: formatPaisa } = messageLocale
  const lines = plans.map((plan) => formatPlanReminder(messageLocale, plan))
  if (dueLending) lines.push(phrases.lending(formatPaisa(dueLending)))
  if (dueOnKhata)
    lines.push(
      dueOnKhata === balance
        ? phrases.khata(formatPaisa(balance))
        : phrases.restOfKhata(formatPaisa(dueOnKhata)),
    )
  const topic = dueLending ? 'lending_reminder' : plans.length ? 'installment_reminder' : 'khata_reminder'
  const body = phrases.letter(messageLocale.nameOf(debtor), ...lines)
  return phone && lines.length ? [{ topic, about: party_id, party: party_id, recipient: phone, body }] : []
}

async function remindDebtors(
  tx: Transaction,
  asker: Asker,
  request: RequestTo<'POST /notifications/reminders'>,
) {
  const debtors = await listDebtors(tx, asker, request)
  const messageLocale = await readMessageLocale(tx, asker.shop)
  // Remind each debtor of everything that is due. The daily reminders pass on only a part of it.
  const reminderMessages = debtors.flatMap((debtor) => composeReminder(messageLocale, debtor, debtor))
  if (request.party_ids?.length === 1 && !reminderMessages.length) {
    // The user chose this party himself, so remind it of what it has promised for later, too.
    const party = request.party_ids[0]!
    const [debtor] = debtors
    const { phone, owed, ...recipient } = await readReminderRecipient(
      tx,
      asker.shop,
      party,
      debtor?.owed_paisa ?? 0,
    )
    const { words: phrases, money: formatPaisa, day, nameOf } = messageLocale
    const line = phrases.khataBy(formatPaisa(owed), day(debtor!.promised_on!))
    const body = phrases.letter(nameOf(recipient), line)
    reminderMessages.push({ topic: 'khata_reminder', about: party, party, recipient: phone, body })
  }
  return queueMessages(tx, asker.shop, reminderMessages)
}

/** Reminds a party of len-den only. */
async function remindOfLending(
  tx: Transaction,
  asker: Asker,
  { party_id }: RequestTo<'POST /payments/lending/:party_id/remind'>,
) {
  const { open_paisa: openLending } = await sumLending(tx, asker.shop, party_id)
  const { phone, owed, ...debtor } = await readReminderRecipient(tx, asker.shop, party_id, openLending)
  const promisedPayments = await tx.list<{ paisa: Paisa; day: Day }>(sql`
    select sum(due_paisa)::bigint as paisa, due_date as day from debt
    where shop_id = ${asker.shop} and party_id = ${party_id} and document_type = 'lending' and direction = 'in' and due_paisa > 0
      and ${isNotOverdueSql(asker.day)}
    group by due_date order by due_date`)
  const { words: phrases, money: formatPaisa, day, nameOf } = await readMessageLocale(tx, asker.shop)
  const dueLending = owed - sumOf(promisedPayments, ({ paisa }) => paisa)
  const [nextPayment] = promisedPayments
  const reminderLine =
    dueLending > 0
      ? phrases.lending(formatPaisa(dueLending))
      : phrases.lendingBy(formatPaisa(Math.min(owed, nextPayment!.paisa)), day(nextPayment!.day))
  return queueMessage(tx, asker.shop, {
    topic: 'lending_reminder',
    about: party_id,
    party: party_id,
    recipient: phone,
    body: phrases.letter(nameOf(debtor), reminderLine),
  })
}

/** Returns the party's phone number and the amount for a reminder. Refuses if the party owes nothing or has no number. */
async function readReminderRecipient(tx: Transaction, shop: string, id: string, openAmount: Paisa) {
  const party = await readKhata(tx, shop, id)
  const owed = Math.min(openAmount, party.balance_paisa)
  if (owed <= 0) throw new Refusal('owes_nothing', { name: party.name })
  if (!party.phone) throw new Refusal('no_phone', { name: party.name })
  return { name: party.name, name_ur: party.name_ur, phone: party.phone, owed }
}
