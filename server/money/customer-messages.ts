import type { Day } from '../../contract/days.ts'
import type { Paisa } from '../../contract/money.ts'
import { formatMoney } from '../../contract/money-text.ts'
import type { ShopSettings } from '../../contract/settings/settings.ts'
import { type Khata, readKhata } from '../books/khata.ts'
import type { Transaction } from '../core/database/database.ts'
import { formatDay } from '../core/documents/format.ts'
import { cancelMessages, queueMessage } from '../core/messages.ts'
import { readNotificationSettings, readShopSettings } from '../core/shop-settings.ts'

/* Messages to people about their money, and the language and phrases for them. */

/** Writes the customer a receipt message with the new balance, if the owner has switched these messages on. */
export async function queueReceiptMessage(
  tx: Transaction,
  shop: string,
  partyId: string,
  payment: { id: string; no: string; amount_paisa: Paisa },
) {
  if (!(await readNotificationSettings(tx, shop)).customer_on_payment_whatsapp) return
  const { phone, balance_paisa, ...customer } = await readKhata(tx, shop, partyId)
  if (!phone) return
  const messageLocale = await readMessageLocale(tx, shop)
  const balanceText = describeBalance(messageLocale, balance_paisa)
  const body = messageLocale.words.received(
    messageLocale.nameOf(customer),
    messageLocale.money(payment.amount_paisa),
    payment.no,
    balanceText,
  )
  await queueMessage(tx, shop, {
    topic: 'payment_receipt',
    about: payment.id,
    recipient: phone,
    body,
    party: partyId,
    khata_sentence: ` ${balanceText}`,
  })
}

/** Deletes the unsent receipt message of a voided payment: the customer could use it as proof of money that he hasn't paid. */
export const cancelReceiptMessage = (tx: Transaction, shop: string, paymentId: string) =>
  cancelMessages(tx, shop, 'payment_receipt', paymentId)

/** How the shop writes to its customers: the language, the phrases, and the formats of money, dates and names. */
export async function readMessageLocale(tx: Transaction, shop: string) {
  const settings = await readShopSettings(tx, shop)
  const language = (await readNotificationSettings(tx, shop)).language ?? settings.default_locale
  return {
    language,
    shopName: (language === 'ur' && settings.name_ur) || settings.name,
    words: language === 'ur' ? createUrduPhrases(settings) : createEnglishPhrases(settings),
    money: (paisa: Paisa) => formatMoney(paisa, settings.currency),
    // The left-to-right mark keeps the parts of a date in order inside Urdu text.
    day: (day: Day) => (language === 'ur' ? '\u200e' : '') + formatDay(day),
    nameOf: ({ name, name_ur }: Pick<Khata, 'name' | 'name_ur'>) => (language === 'ur' && name_ur) || name,
  }
}

export type MessageLocale = Awaited<ReturnType<typeof readMessageLocale>>

/** A khata's balance as a sentence: the customer owes, the shop owes, or the khata is clear. */
const describeBalance = ({ words: phrases, money: formatPaisa }: MessageLocale, balance: Paisa) =>
  balance > 0
    ? phrases.youOwe(formatPaisa(balance))
    : balance < 0
      ? phrases.weOwe(formatPaisa(-balance))
      : phrases.clear

/** The end of a message: thanks, and the shop's phone number for somebody who reads the message a month later. */
const closingLines = (thanks: string, shopName: string, { phone, whatsapp }: ShopSettings) =>
  [thanks, (phone || whatsapp) && `${shopName}: ${phone || whatsapp}`].filter(Boolean).join('\n')

function createEnglishPhrases(settings: ShopSettings) {
  const shopName = settings.name
  const thanks = closingLines('Thank you.', shopName, settings)
  return {
    thanks,
    /** The whole message: the greeting, these lines, and the thanks. */
    letter: (name: string, ...lines: string[]) =>
      `Assalam o Alaikum ${name},\n${lines.join('\n')}\n${thanks}`,
    khata: (amount: string) => `your khata at ${shopName} stands at ${amount}. Please pay it when you can.`,
    /** A khata of which nothing is due before this day. */
    khataBy: (amount: string, day: string) =>
      `your khata at ${shopName} stands at ${amount}. The next payment is due on ${day}.`,
    /** Asks for the rest of the khata, in a reminder that already names installments or len-den. */
    restOfKhata: (amount: string) =>
      `${amount} is open on your khata at ${shopName}. Please pay it when you can.`,
    lending: (amount: string) =>
      `${amount} that you took from ${shopName} has not come back yet. Please return it when you can.`,
    /** Len-den whose due date isn't over yet. */
    lendingBy: (amount: string, day: string) =>
      `${amount} that you took from ${shopName} is to come back by ${day}.`,
    received: (name: string, amount: string, no: string, balanceText: string) =>
      `Assalam o Alaikum ${name},\n${shopName} has received ${amount} from you (${no}). ${balanceText}\n${thanks}`,
    youOwe: (amount: string) => `Your khata now stands at ${amount}.`,
    weOwe: (amount: string) => `${shopName} owes you ${amount}.`,
    clear: 'Your khata is clear.',
    plan: (bill: string, dueText: string, unpaid: string) =>
      `about your installments at ${shopName} (${bill}): ${dueText} In all ${unpaid} is left.`,
    installment: (amount: string, day: string) => `${amount} is due on ${day}.`,
    lateInstallment: (amount: string, day: string) => `${amount} is late, since ${day}.`,
  }
}

function createUrduPhrases(settings: ShopSettings): ReturnType<typeof createEnglishPhrases> {
  const shopName = settings.name_ur ?? settings.name
  const thanks = closingLines('شکریہ', shopName, settings)
  return {
    thanks,
    letter: (name, ...lines) => `السلام علیکم ${name}،\n${lines.join('\n')}\n${thanks}`,
    khata: (amount) => `${shopName} میں آپ کے کھاتے کا بقایا ${amount} ہے۔ براہِ کرم سہولت سے ادا کر دیں۔`,
    khataBy: (amount, day) =>
      `${shopName} میں آپ کے کھاتے کا بقایا ${amount} ہے۔ اگلی ادائیگی ${day} کو کرنی ہے۔`,
    restOfKhata: (amount) =>
      `${shopName} میں آپ کے کھاتے پر ${amount} باقی ہیں۔ براہِ کرم سہولت سے ادا کر دیں۔`,
    lending: (amount) =>
      `${shopName} سے لیے ہوئے ${amount} ابھی واپس نہیں آئے۔ براہِ کرم سہولت سے واپس کر دیں۔`,
    lendingBy: (amount, day) => `${shopName} سے لیے ہوئے ${amount} کی واپسی ${day} تک ہونی ہے۔`,
    received: (name, amount, no, balanceText) =>
      `السلام علیکم ${name}،\n${shopName} کو آپ سے ${amount} مل گئے (${no})۔ ${balanceText}\n${thanks}`,
    youOwe: (amount) => `اب آپ کے کھاتے کا بقایا ${amount} ہے۔`,
    weOwe: (amount) => `${shopName} نے آپ کو ${amount} دینے ہیں۔`,
    clear: 'آپ کا کھاتہ صاف ہے۔',
    plan: (bill, dueText, unpaid) =>
      `${shopName} کی قسطوں کی یاد دہانی (${bill}): ${dueText} کل ${unpaid} باقی ہیں۔`,
    installment: (amount, day) => `${amount} کی قسط ${day} کو ادا کرنی ہے۔`,
    lateInstallment: (amount, day) => `${amount} کی قسط ${day} سے باقی ہے۔`,
  }
}
