import type { Paisa } from '../../contract/money.ts'
import { rawSql, sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import {
  cancelMessages,
  correctMessage,
  listOwnerRecipients,
  type NewMessage,
  queueMessages,
} from '../core/messages.ts'
import { readNotificationSettings } from '../core/shop-settings.ts'
import { readMessageLocale } from '../money/customer-messages.ts'
import { readLeftToPay } from '../money/left-to-pay.ts'
import { type BillKind, billKinds } from './bill-kinds.ts'
import { pricedBySql } from './bill-sql.ts'

/* Messages to the owner, the customer and the supplier about a new bill, as far as the owner's settings allow them. */

interface BillFacts {
  no: string
  /** The bill's total without returned goods. `lines` doesn't contain these either. */
  total_paisa: Paisa
  party_id: string | null
  name: string | null
  name_ur: string | null
  phone: string | null
  /** The number of the bill that this one replaces. */
  replaces: string | null
  lines: string[]
  /** The id and the name of the user responsible for the prices. */
  by_id: string
  by: string
}

export async function queueBillMessages(tx: Transaction, asker: Asker, kind: BillKind, id: string) {
  if (asker.isImporting) return
  const messages = await composeBillMessages(tx, asker.shop, kind, id)
  if (messages.length) await queueMessages(tx, asker.shop, messages)
}

/** Corrects the message to the customer or supplier of a bill that has changed, unless it was sent already. */
export async function correctPartyMessage(tx: Transaction, shop: string, kind: BillKind, id: string) {
  const messages = await composeBillMessages(tx, shop, kind, id)
  const message = messages.find(({ topic }) => topic === 'bill_to_party')
  await (message ? correctMessage(tx, shop, message) : cancelMessages(tx, shop, 'bill_to_party', id))
}

async function composeBillMessages(
  tx: Transaction,
  shop: string,
  kind: BillKind,
  id: string,
): Promise<NewMessage[]> {
  const settings = await readNotificationSettings(tx, shop)
  const ownerContacts = listOwnerRecipients(settings, {
    whatsapp: settings[`owner_on_${kind}_whatsapp`],
    email: settings[`owner_on_${kind}_email`],
  })
  const notifiesParty =
    kind === 'sale' ? settings.customer_on_sale_whatsapp : settings.seller_on_purchase_whatsapp
  if (!ownerContacts.length && !notifiesParty) return []

  const bill = await readBillFacts(tx, shop, kind, id)
  const messageLocale = await readMessageLocale(tx, shop)
  const { language, shopName, money: formatPaisa, words: phrases } = messageLocale
  const texts = textsByLanguage[language]
  const partyName = bill.name && messageLocale.nameOf({ name: bill.name, name_ur: bill.name_ur })
  const summaryLines = [
    bill.replaces && texts.replaces(bill.replaces),
    ...bill.lines.slice(0, maxGoodsLines),
    bill.lines.length > maxGoodsLines && texts.more(bill.lines.length - maxGoodsLines),
    `${texts.total}: ${formatPaisa(bill.total_paisa)}`,
  ]
  const dueLine = `${texts.left}: ${formatPaisa(await readLeftToPay(tx, shop, id))}`
  const subject = `${shopName}: ${texts[kind].title} ${bill.no}`
  const body = joinLines(
    subject,
    ...summaryLines,
    dueLine,
    partyName && `${texts[kind].party}: ${partyName}`,
    `${texts.by}: ${bill.by}`,
  )
  const messages: NewMessage[] = ownerContacts.map((recipient) => ({
    ...recipient,
    topic: 'bill_to_owner',
    about: id,
    subject,
    body,
  }))

  // If all goods were returned, the message would list nothing, so send none.
  if (notifiesParty && bill.party_id && partyName && bill.phone && bill.lines.length) {
    messages.push({
      topic: 'bill_to_party',
      about: id,
      recipient: bill.phone,
      body: joinLines(
        texts.hello(partyName),
        texts[kind].opening(shopName, bill.no),
        ...summaryLines,
        dueLine,
        phrases.thanks,
      ),
      party: bill.party_id,
      khata_sentence: `${dueLine}\n`,
      ...(kind === 'purchase' && { buyer: bill.by_id }),
    })
  }
  return messages
}

/** Cancels the messages about a deleted bill that haven't been sent yet. */
export async function cancelBillMessages(tx: Transaction, shop: string, billId: string) {
  for (const topic of ['bill_to_owner', 'bill_to_party']) await cancelMessages(tx, shop, topic, billId)
}

const maxGoodsLines = 10

const joinLines = (...lines: (string | false | null)[]) => lines.filter(Boolean).join('\n')

function readBillFacts(tx: Transaction, shop: string, kind: BillKind, id: string) {
  const table = rawSql(kind)
  return tx.one<BillFacts>(sql`
    select no, total_paisa - returned_paisa as total_paisa, bill.party_id, party.name, party.name_ur,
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
    left join party on party.shop_id = bill.shop_id and party.id = bill.party_id
    where bill.shop_id = ${shop} and bill.id = ${id}`)
}

const en = {
  sale: {
    title: 'sale',
    party: 'Customer',
    opening: (shop: string, no: string) => `your bill ${no} from ${shop}:`,
  },
  purchase: {
    title: 'stock added',
    party: 'Seller',
    opening: (shop: string, no: string) => `${shop} has bought from you (${no}):`,
  },
  hello: (name: string) => `Assalam o Alaikum ${name},`,
  replaces: (no: string) => `(corrects bill ${no})`,
  more: (count: number) => `and ${count} more`,
  total: 'Total',
  left: 'Left to pay',
  by: 'By',
}

const ur: typeof en = {
  sale: {
    title: 'سیل',
    party: 'گاہک',
    opening: (shop, no) => `آپ کا بل ${no}، ${shop} کی طرف سے:`,
  },
  purchase: {
    title: 'نیا مال',
    party: 'بیچنے والا',
    opening: (shop, no) => `آپ سے ${shop} نے یہ خریدا (${no}):`,
  },
  hello: (name) => `السلام علیکم ${name}،`,
  replaces: (no) => `(بل ${no} کی درستی)`,
  more: (count) => `اور ${count} مزید`,
  total: 'کل',
  left: 'باقی رقم',
  by: 'اندراج',
}

const textsByLanguage = { en, ur }
