import type { Day } from '../../contract/days.ts'
import { type Paisa, sumOf } from '../../contract/money.ts'
import { readKhata } from '../books/khata.ts'
import { rawSql, sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import {
  cancelMessages,
  isStillRelevantSql,
  type NewMessage,
  ownerRecipients,
  queueMessages,
} from '../core/messages.ts'
import { readNotificationSettings } from '../core/shop-settings.ts'
import { describeBalance, type MessageLocale, readMessageLocale } from '../money/customer-messages.ts'
import { khataSources, listKhataPayments } from '../money/khata-payments.ts'
import { readLeftToPay } from '../money/left-to-pay.ts'
import { type BillKind, billKinds } from './bill-kinds.ts'
import { duePaisaSql, pricedBySql } from './bill-sql.ts'
import { listPlans } from './installments/plans.ts'

/* Messages to the owner, the customer and the supplier about a new bill, as far as the owner's settings allow them. */

interface BillFacts {
  no: string
  /** The bill's total without returned goods. `lines` doesn't contain these either. */
  total_paisa: Paisa
  returned_paisa: Paisa
  /** The part of the total that the other phone of an exchange has paid. */
  set_off_paisa: Paisa
  due_paisa: Paisa
  due_date: Day | null
  party_id: string | null
  name: string | null
  name_ur: string | null
  phone: string | null
  /** The number of the bill that this one replaces. */
  replaces: string | null
  lines: string[]
  by_id: string
  by: string
}

/** Writes the messages about a bill. `selection`: just those with these topics and channels. */
export async function writeBillMessages(
  tx: Transaction,
  asker: Asker,
  kind: BillKind,
  id: string,
  selection?: Pick<NewMessage, 'topic' | 'channel'>[],
) {
  if (asker.skipsMessages) return
  const settings = await readNotificationSettings(tx, asker.shop)
  const owners = ownerRecipients(settings, {
    whatsapp: settings[`owner_on_${kind}_whatsapp`],
    email: settings[`owner_on_${kind}_email`],
  })
  const notifiesParty =
    kind === 'sale' ? settings.customer_on_sale_whatsapp : settings.seller_on_purchase_whatsapp
  if (!owners.length && !notifiesParty) return

  const bill = await readBillFacts(tx, asker.shop, kind, id)
  const voice = await readMessageLocale(tx, asker.shop)
  const { language, shopName, money, words: letterTexts } = voice
  const texts = textsByLanguage[language]
  const partyName = bill.name && voice.nameOf({ name: bill.name, name_ur: bill.name_ur })
  const summaryLines = [
    bill.replaces && texts.replaces(bill.replaces),
    ...bill.lines.slice(0, maxLines),
    bill.lines.length > maxLines && texts.more(bill.lines.length - maxLines),
    bill.lines.length ? `${texts.total}: ${money(bill.total_paisa)}` : texts.returned,
  ]
  const dueText =
    kind === 'sale' && bill.due_paisa > 0 && (await describeDueDate(tx, asker, voice, id, bill.due_date))
  const formatUnpaid = (paisa: Paisa) => paisa > 0 && joinLines(`${texts.left}: ${money(paisa)}`, dueText)
  const subject = `${shopName}: ${texts[kind].title} ${bill.no}`
  const body = joinLines(
    subject,
    ...summaryLines,
    formatUnpaid(bill.due_paisa),
    partyName && `${texts[kind].party}: ${partyName}`,
    `${texts.by}: ${bill.by}`,
  )
  const messages: NewMessage[] = owners.map((recipient) => ({
    ...recipient,
    topic: 'bill_to_owner',
    about: id,
    subject,
    body,
  }))

  if (notifiesParty && bill.party_id && partyName && bill.phone) {
    const { balance_paisa: balance } = await readKhata(tx, asker.shop, bill.party_id)
    const showsBalance = kind === 'sale' && (bill.due_paisa > 0 || balance !== 0)
    const leftToPay = await readLeftToPay(tx, asker.shop, id)
    const coveredPaisa = bill.due_paisa - leftToPay
    // After a return, these payments no longer add up to the total of what is left on the bill.
    const khataPayments =
      kind === 'sale' && !bill.returned_paisa ? await listKhataPayments(tx, asker.shop, [id]) : []
    const otherPaymentsPaisa = bill.total_paisa - bill.due_paisa - sumOf(khataPayments, ({ paisa }) => paisa)
    const exchangedPaisa = Math.min(bill.set_off_paisa, otherPaymentsPaisa)
    // If the message names what the khata has paid, it must also name the rest. Otherwise the rest would seem to be still unpaid.
    const namesPayments = khataPayments.length > 0 || coveredPaisa > 0
    const khataText = joinLines(
      namesPayments && exchangedPaisa > 0 && `${texts.exchange}: ${money(exchangedPaisa)}`,
      namesPayments &&
        otherPaymentsPaisa > exchangedPaisa &&
        `${texts.paid}: ${money(otherPaymentsPaisa - exchangedPaisa)}`,
      ...khataPayments.map(({ source, paisa }) => `${khataSources[source][language]}: ${money(paisa)}`),
      coveredPaisa > 0 && `${texts[kind].held}: ${money(coveredPaisa)}`,
      formatUnpaid(leftToPay),
      showsBalance && describeBalance(voice, balance),
    )
    messages.push({
      topic: 'bill_to_party',
      about: id,
      recipient: bill.phone,
      body: joinLines(
        texts.hello(partyName),
        texts[kind].opening(shopName, bill.no),
        ...summaryLines,
        khataText,
        letterTexts.thanks,
      ),
      party: bill.party_id,
      khata_words: khataText && `${khataText}\n`,
      ...(kind === 'purchase' && { buyer: bill.by_id }),
    })
  }
  const selectedMessages = messages.filter(
    ({ topic, channel = 'whatsapp' }) =>
      !selection || selection.some((selected) => selected.topic === topic && selected.channel === channel),
  )
  if (selectedMessages.length) await queueMessages(tx, asker.shop, selectedMessages)
}

/** Says when the customer will pay: with the next installment, or on the day that he has promised. */
async function describeDueDate(
  tx: Transaction,
  asker: Asker,
  { language, words: letterTexts, money, day }: MessageLocale,
  saleId: string,
  promisedDay: Day | null,
) {
  const [plan] = await listPlans(tx, asker, sql`sale.id = ${saleId} and plan.cancelled_at is null`)
  if (plan?.next_due) return letterTexts.installment(money(plan.next_paisa!), day(plan.next_due))
  return promisedDay && `${textsByLanguage[language].promised}: ${day(promisedDay)}`
}

/**
 * After a bill has changed, rewrites its messages that haven't been sent yet. Messages that are more than a day old are deleted
 * instead.
 */
export async function rewriteBillMessages(tx: Transaction, asker: Asker, kind: BillKind, id: string) {
  const unsentMessages = await tx.list<
    Required<Pick<NewMessage, 'topic' | 'channel'>> & { is_news: boolean }
  >(sql`
    delete from message
    where shop_id = ${asker.shop} and topic in ('bill_to_owner', 'bill_to_party') and about_id = ${id}
      and status <> 'sent' and sent_at is null
    returning topic, channel, ${isStillRelevantSql} as is_news`)
  const recentMessages = unsentMessages.filter((message) => message.is_news)
  if (recentMessages.length) await writeBillMessages(tx, asker, kind, id, recentMessages)
}

/** Cancels the messages about a deleted bill that haven't been sent yet. */
export async function cancelBillMessages(tx: Transaction, shop: string, billId: string) {
  for (const topic of ['bill_to_owner', 'bill_to_party']) await cancelMessages(tx, shop, topic, billId)
}

const maxLines = 10

const joinLines = (...lines: (string | false | null)[]) => lines.filter(Boolean).join('\n')

function readBillFacts(tx: Transaction, shop: string, kind: BillKind, id: string) {
  const table = rawSql(kind)
  return tx.one<BillFacts>(sql`
    select no, total_paisa - returned_paisa as total_paisa, returned_paisa, set_off_paisa, ${duePaisaSql} as due_paisa, debt.due_date, bill.party_id, party.name, party.name_ur,
      coalesce(party.whatsapp, party.phone) as phone,
      (select no from ${table} where shop_id = bill.shop_id and id = bill.replaces_id) as replaces,
      array(
        -- Combines lines with the same text: "50 × …".
        select case when sum(pieces) > 1 then sum(pieces) || ' × ' else '' end || label
        from (select label, position, ${rawSql(billKinds[kind].pieces)} as pieces from ${table}_line
          where shop_id = bill.shop_id and ${table}_id = bill.id and return_id is null) line
        group by label order by min(position)
      ) as lines,
      by.id as by_id, by.name as by
    from ${table} bill join app_user by on by.id = ${pricedBySql}
    left join debt on debt.shop_id = bill.shop_id and debt.document_id = bill.id
    left join party on party.shop_id = bill.shop_id and party.id = bill.party_id
    where bill.shop_id = ${shop} and bill.id = ${id}`)
}

const en = {
  sale: {
    title: 'sale',
    party: 'Customer',
    opening: (shop: string, no: string) => `your bill ${no} from ${shop}:`,
    held: 'Your money with the shop',
  },
  purchase: {
    title: 'stock added',
    party: 'Seller',
    opening: (shop: string, no: string) => `${shop} has bought from you (${no}):`,
    held: 'Set against what you owed',
  },
  hello: (name: string) => `Assalam o Alaikum ${name},`,
  replaces: (no: string) => `(corrects bill ${no})`,
  more: (count: number) => `and ${count} more`,
  total: 'Total',
  returned: 'Everything on this bill was returned.',
  exchange: 'Exchange',
  paid: 'Paid',
  left: 'On udhaar',
  promised: 'Promised by',
  by: 'By',
}

const ur: typeof en = {
  sale: {
    title: 'سیل',
    party: 'گاہک',
    opening: (shop, no) => `آپ کا بل ${no}، ${shop} کی طرف سے:`,
    held: 'دکان کے پاس آپ کی رقم',
  },
  purchase: {
    title: 'نیا مال',
    party: 'بیچنے والا',
    opening: (shop, no) => `آپ سے ${shop} نے یہ خریدا (${no}):`,
    held: 'آپ کے پرانے ادھار میں کٹے',
  },
  hello: (name) => `السلام علیکم ${name}،`,
  replaces: (no) => `(بل ${no} کی درستی)`,
  more: (count) => `اور ${count} مزید`,
  total: 'کل',
  returned: 'اس بل کا سارا مال واپس ہو چکا ہے۔',
  exchange: 'ایکسچینج',
  paid: 'ادا',
  left: 'ادھار',
  promised: 'وعدے کی تاریخ',
  by: 'اندراج',
}

const textsByLanguage = { en, ur }
