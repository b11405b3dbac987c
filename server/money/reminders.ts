import { addDays, type Day, daysBetween } from '../../contract/days.ts'
import {
  NotificationSettings,
  ReminderFilter,
  ReminderRequest,
  type ReminderRow,
} from '../../contract/messages.ts'
import { type Paisa, toRupees } from '../../contract/money.ts'
import type { ShopSettings } from '../../contract/settings.ts'
import { findParty } from '../books/khata.ts'
import { note } from '../core/activity.ts'
import { listLong, noSql, sql, type Transaction } from '../core/database.ts'
import { dropMessages, writeMessage, writeMessages } from '../core/messages.ts'
import { moneyText } from '../core/money-text.ts'
import { Refusal } from '../core/refusal.ts'
import { type Asker, everyone, owner, subject } from '../core/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import { sumLending } from './lending.ts'

/** What the shop writes to people about their khata. Each message waits with a link that sends it by hand. */
export const reminders = subject((on) => {
  on.get(
    '/notifications/reminders',
    { who: everyone, query: ReminderFilter },
    async (tx, asker, { min_days }) => (await listOwing(tx, asker.shop, asker.day, min_days)).map(toRow),
  )
  on.post('/notifications/reminders', { who: everyone, quiet: true, body: ReminderRequest }, remindOfKhatas)
  on.post('/payments/lending/:party_id/remind', { who: everyone, quiet: true }, remindOfLending)

  on.get('/notifications/settings', { who: owner }, (tx, asker) => readSettings(tx, asker.shop))
  on.put(
    '/notifications/settings',
    { who: owner, body: NotificationSettings },
    async (tx, asker, settings) => {
      await tx.run(sql`update shop set notifications = ${JSON.stringify(settings)} where id = ${asker.shop}`)
      await note(tx, asker, { action: 'notification_settings', entity: 'shop' })
      return settings
    },
  )
})

const readSettings = async (tx: Transaction, shop: string): Promise<NotificationSettings> => {
  const { notifications } = await tx.one<{ notifications: object }>(
    sql`select notifications from shop where id = ${shop}`,
  )
  return NotificationSettings.parse(notifications)
}

type Owing = Omit<ReminderRow, 'balance' | 'last_reminded_at'> & {
  balance_paisa: Paisa
  last_reminded_at: string | null
}

/** Who owes the shop, those who were quiet longest first: the morning's call list. */
async function listOwing(
  tx: Transaction,
  shop: string,
  today: Day,
  minDays: number,
  only?: string[] | null,
): Promise<Owing[]> {
  const rows = await listLong<Owing & { last_entry_on: Day | null }>(
    tx,
    sql`
    with reminded as (
      select about_id, max(sent_at) as last_reminded_at from message
      where shop_id = ${shop} and topic = 'khata_reminder' and status = 'sent' group by about_id
    )
    select id as party_id, name, phone, balance_paisa, last_entry_on, last_reminded_at
    from party left join reminded on about_id = party.id
    where shop_id = ${shop} and balance_paisa > 0
      ${only ? sql`and id = any(${only}::uuid[])` : noSql}
      ${!only && minDays ? sql`and last_entry_on < ${addDays(today, -minDays)}` : noSql}
    order by last_entry_on, balance_paisa desc, id`,
  )
  return rows.map(({ last_entry_on, ...row }) => ({
    ...row,
    days_since: last_entry_on ? daysBetween(last_entry_on, today) : null,
  }))
}

const toRow = ({ balance_paisa, last_reminded_at, ...row }: Owing): ReminderRow => ({
  ...row,
  balance: toRupees(balance_paisa),
  last_reminded_at: last_reminded_at && new Date(last_reminded_at).toISOString(),
})

async function remindOfKhatas(
  tx: Transaction,
  asker: Asker,
  { party_ids, min_days }: ReturnType<typeof ReminderRequest.parse>,
) {
  const owing = await listOwing(tx, asker.shop, asker.day, min_days, party_ids)
  if (party_ids?.length === 1)
    await refuseHopeless(tx, asker.shop, party_ids[0]!, owing[0]?.balance_paisa ?? 0)
  const { words, money } = await readVoice(tx, asker.shop)
  return writeMessages(
    tx,
    asker.shop,
    owing.flatMap(({ party_id, name, phone, balance_paisa }) =>
      phone
        ? {
            topic: 'khata_reminder',
            about: party_id,
            recipient: phone,
            body: words.khata(name, money(balance_paisa)),
          }
        : [],
    ),
  )
}

async function remindOfLending(tx: Transaction, asker: Asker, { party_id }: { party_id: string }) {
  const open = await sumLending(tx, asker.shop, party_id)
  const { name, phone } = await refuseHopeless(tx, asker.shop, party_id, open)
  const { words, money } = await readVoice(tx, asker.shop)
  const body = words.lending(name, money(open))
  return writeMessage(tx, asker.shop, { topic: 'lending_reminder', about: party_id, recipient: phone, body })
}

async function refuseHopeless(tx: Transaction, shop: string, id: string, owed: Paisa) {
  const party = await findParty(tx, shop, id)
  if (owed <= 0) throw new Refusal('owes_nothing', { name: party.name })
  if (!party.phone) throw new Refusal('no_phone', { name: party.name })
  return { name: party.name, phone: party.phone }
}

/** Writes the customer a receipt with his new balance, when the owner wants that. */
export async function thankForPayment(
  tx: Transaction,
  shop: string,
  party: string,
  payment: { id: string; no: string; amount_paisa: Paisa },
) {
  if (!(await readSettings(tx, shop)).customer_on_payment_whatsapp) return
  const { name, phone, balance_paisa: balance } = await findParty(tx, shop, party)
  if (!phone) return
  const { words, money } = await readVoice(tx, shop)
  const khata =
    balance > 0 ? words.owes(money(balance)) : balance < 0 ? words.advance(money(-balance)) : words.clear
  const body = words.received(name, money(payment.amount_paisa), payment.no, khata)
  await writeMessage(tx, shop, { topic: 'payment_receipt', about: payment.id, recipient: phone, body })
}

/** The receipt of a deleted payment is never sent: it would prove money that did not come. */
export const dropThanks = (tx: Transaction, shop: string, payment: string) =>
  dropMessages(tx, shop, 'payment_receipt', payment)

async function readVoice(tx: Transaction, shop: string) {
  const settings = await readShopSettings(tx, shop)
  const language = (await readSettings(tx, shop)).language ?? settings.default_locale
  return {
    words: language === 'ur' ? inUrdu(settings) : inEnglish(settings),
    money: (paisa: Paisa) => moneyText(paisa, settings.currency),
  }
}

const inEnglish = ({ name: shop }: ShopSettings) => ({
  khata: (name: string, amount: string) =>
    `Assalam o Alaikum ${name},\nyour khata at ${shop} stands at ${amount}. Please pay it when you can.\nThank you.`,
  lending: (name: string, amount: string) =>
    `Assalam o Alaikum ${name},\n${amount} that you took from ${shop} has not come back yet. Please return it when you can.\nThank you.`,
  received: (name: string, amount: string, no: string, khata: string) =>
    `Assalam o Alaikum ${name},\n${shop} has received ${amount} from you (${no}). ${khata}\nThank you.`,
  owes: (amount: string) => `Your khata now stands at ${amount}.`,
  advance: (amount: string) => `${amount} of your money is kept as an advance.`,
  clear: 'Your khata is clear.',
})

const inUrdu = ({ name, name_ur }: ShopSettings): ReturnType<typeof inEnglish> => {
  const shop = name_ur ?? name
  return {
    khata: (name, amount) =>
      `السلام علیکم ${name}،\n${shop} میں آپ کے کھاتے کا بقایا ${amount} ہے۔ براہِ کرم سہولت سے ادا کر دیں۔\nشکریہ`,
    lending: (name, amount) =>
      `السلام علیکم ${name}،\n${shop} سے لیے ہوئے ${amount} ابھی واپس نہیں آئے۔ براہِ کرم سہولت سے واپس کر دیں۔\nشکریہ`,
    received: (name, amount, no, khata) =>
      `السلام علیکم ${name}،\n${shop} کو آپ سے ${amount} مل گئے (${no})۔ ${khata}\nشکریہ`,
    owes: (amount) => `اب آپ کے کھاتے کا بقایا ${amount} ہے۔`,
    advance: (amount) => `آپ کے ${amount} ایڈوانس رکھے ہیں۔`,
    clear: 'آپ کا کھاتہ صاف ہے۔',
  }
}
