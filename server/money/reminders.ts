import { type Paisa, toPaisa } from '../../contract/money.ts'
import type { ReminderRow } from '../../contract/settings/messages.ts'
import type { ShopSettings } from '../../contract/settings/settings.ts'
import { readKhata } from '../books/khata.ts'
import { listLong, listTexts, noSql, sql, type Transaction } from '../core/database/database.ts'
import { moneyText } from '../core/documents/format.ts'
import { JsonAnswer } from '../core/http/answers.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, type RequestTo, shopStaff, subject } from '../core/http/requests.ts'
import { dropMessages, isReminder, writeMessage, writeMessages } from '../core/messages.ts'
import { readNotificationSettings, readShopSettings } from '../core/shop-settings.ts'
import { partyKnownBy } from '../parties/parties.ts'
import { sumLending } from './lending.ts'

/** What the shop writes to people about their khata. */
export const reminders = subject((on) => {
  on.get(
    '/notifications/reminders',
    { who: shopStaff },
    async (tx, asker, query) => new JsonAnswer(await listTexts(tx, whoOwes(asker, query))),
  )
  on.post('/notifications/reminders', { who: shopStaff, once: true, quiet: true }, remindOfKhatas)
  on.post('/payments/lending/:party_id/remind', { who: shopStaff, once: true, quiet: true }, remindOfLending)
})

/** Who owes the shop, those who were quiet longest first: the morning's call list. People who are named come anyhow. */
export function whoOwes(
  { shop, day }: Pick<Asker, 'shop' | 'day'>,
  { party_ids, min_days }: { party_ids?: string[] | null; min_days: number },
) {
  return sql`
    with reminded as (
      select about_id, max(sent_at) as at from message
      where shop_id = ${shop} and ${isReminder} and status = 'sent' group by about_id
    )
    select id as party_id, name, phone, ${partyKnownBy} as known_by, rupees(balance_paisa) as balance, ${day}::date - last_entry_on as days_since,
      moment(reminded.at) as last_reminded_at
    from party left join reminded on about_id = party.id
    where shop_id = ${shop} and balance_paisa > 0
      ${party_ids ? sql`and id = any(${party_ids}::uuid[])` : noSql}
      ${!party_ids && min_days ? sql`and ${day}::date - last_entry_on > ${min_days}` : noSql}
    order by last_entry_on, balance_paisa desc, id`
}

async function remindOfKhatas(
  tx: Transaction,
  asker: Asker,
  request: RequestTo<'POST /notifications/reminders'>,
) {
  const owing = await listLong<ReminderRow>(tx, whoOwes(asker, request))
  if (request.party_ids?.length === 1)
    await readDebtor(tx, asker.shop, request.party_ids[0]!, toPaisa(owing[0]?.balance ?? 0))
  return writeReminders(tx, asker.shop, owing)
}

async function writeReminders(tx: Transaction, shop: string, owing: ReminderRow[]) {
  const { words, money } = await readVoice(tx, shop)
  return writeMessages(
    tx,
    shop,
    owing.flatMap(({ party_id, name, phone, balance }) => {
      const body = words.letter(name, words.khata(money(toPaisa(balance))))
      return phone
        ? { topic: 'khata_reminder', about: party_id, party: party_id, recipient: phone, body }
        : []
    }),
  )
}

async function remindOfLending(
  tx: Transaction,
  asker: Asker,
  { party_id }: RequestTo<'POST /payments/lending/:party_id/remind'>,
) {
  const { open_paisa: open } = await sumLending(tx, asker.shop, party_id)
  const { name, phone, owed } = await readDebtor(tx, asker.shop, party_id, open)
  const { words, money } = await readVoice(tx, asker.shop)
  const body = words.letter(name, words.lending(money(owed)))
  return writeMessage(tx, asker.shop, {
    topic: 'lending_reminder',
    about: party_id,
    party: party_id,
    recipient: phone,
    body,
  })
}

/** Whom to write to, and for how much: never more than he owes in all. Who owes nothing, or has no number, is refused. */
async function readDebtor(tx: Transaction, shop: string, id: string, open: Paisa) {
  const party = await readKhata(tx, shop, id)
  const owed = Math.min(open, party.balance_paisa)
  if (owed <= 0) throw new Refusal('owes_nothing', { name: party.name })
  if (!party.phone) throw new Refusal('no_phone', { name: party.name })
  return { name: party.name, phone: party.phone, owed }
}

/** Writes the customer a receipt with his new balance, when the owner wants that. */
export async function writeReceiptMessage(
  tx: Transaction,
  shop: string,
  party: string,
  payment: { id: string; no: string; amount_paisa: Paisa },
) {
  if (!(await readNotificationSettings(tx, shop)).customer_on_payment_whatsapp) return
  const { name, phone, balance_paisa: balance } = await readKhata(tx, shop, party)
  if (!phone) return
  const { words, money } = await readVoice(tx, shop)
  const khata =
    balance > 0 ? words.owes(money(balance)) : balance < 0 ? words.advance(money(-balance)) : words.clear
  const body = words.received(name, money(payment.amount_paisa), payment.no, khata)
  await writeMessage(tx, shop, {
    topic: 'payment_receipt',
    about: payment.id,
    recipient: phone,
    body,
    party,
    khata_words: ` ${khata}`,
  })
}

/** The receipt of a voided payment is never sent: it would prove money that did not come. */
export const dropReceiptMessage = (tx: Transaction, shop: string, payment: string) =>
  dropMessages(tx, shop, 'payment_receipt', payment)

/** How the shop speaks to its customers: its language, and its way to write money. */
export async function readVoice(tx: Transaction, shop: string) {
  const settings = await readShopSettings(tx, shop)
  const language = (await readNotificationSettings(tx, shop)).language ?? settings.default_locale
  return {
    language,
    shopName: (language === 'ur' && settings.name_ur) || settings.name,
    words: language === 'ur' ? inUrdu(settings) : inEnglish(settings),
    money: (paisa: Paisa) => moneyText(paisa, settings.currency),
  }
}

export type Voice = Awaited<ReturnType<typeof readVoice>>

const inEnglish = ({ name: shop }: ShopSettings) => ({
  letter: (name: string, ...lines: string[]) => `Assalam o Alaikum ${name},\n${lines.join('\n')}\nThank you.`,
  khata: (amount: string) => `your khata at ${shop} stands at ${amount}. Please pay it when you can.`,
  /** Beside money that has a day of its own. */
  restOfKhata: (amount: string) => `${amount} is open on your khata at ${shop}. Please pay it when you can.`,
  lending: (amount: string) =>
    `${amount} that you took from ${shop} has not come back yet. Please return it when you can.`,
  received: (name: string, amount: string, no: string, khata: string) =>
    `Assalam o Alaikum ${name},\n${shop} has received ${amount} from you (${no}). ${khata}\nThank you.`,
  owes: (amount: string) => `Your khata now stands at ${amount}.`,
  advance: (amount: string) => `${amount} of your money is kept as an advance.`,
  clear: 'Your khata is clear.',
  plan: (bill: string, due: string, left: string) =>
    `about your installments at ${shop} (${bill}): ${due} In all ${left} is left.`,
  installment: (amount: string, day: string) => `${amount} is due on ${day}.`,
  lateInstallment: (amount: string, day: string) => `${amount} is late, since ${day}.`,
})

const inUrdu = ({ name, name_ur }: ShopSettings): ReturnType<typeof inEnglish> => {
  const shop = name_ur ?? name
  return {
    letter: (name, ...lines) => `السلام علیکم ${name}،\n${lines.join('\n')}\nشکریہ`,
    khata: (amount) => `${shop} میں آپ کے کھاتے کا بقایا ${amount} ہے۔ براہِ کرم سہولت سے ادا کر دیں۔`,
    restOfKhata: (amount) => `${shop} میں آپ کے کھاتے پر ${amount} باقی ہیں۔ براہِ کرم سہولت سے ادا کر دیں۔`,
    lending: (amount) => `${shop} سے لیے ہوئے ${amount} ابھی واپس نہیں آئے۔ براہِ کرم سہولت سے واپس کر دیں۔`,
    received: (name, amount, no, khata) =>
      `السلام علیکم ${name}،\n${shop} کو آپ سے ${amount} مل گئے (${no})۔ ${khata}\nشکریہ`,
    owes: (amount) => `اب آپ کے کھاتے کا بقایا ${amount} ہے۔`,
    advance: (amount) => `آپ کے ${amount} ایڈوانس جمع ہیں۔`,
    clear: 'آپ کا کھاتہ صاف ہے۔',
    plan: (bill, due, left) => `${shop} کی قسطوں کی یاد دہانی (${bill}): ${due} کل ${left} باقی ہیں۔`,
    installment: (amount, day) => `${amount} کی قسط ${day} کو ادا کرنی ہے۔`,
    lateInstallment: (amount, day) => `${amount} کی قسط ${day} سے باقی ہے۔`,
  }
}
