import { randomUUID } from 'node:crypto'
import type { NotificationMessage } from '../../contract/settings/messages.ts'
import { listLong, sql, type Transaction } from './database/database.ts'

interface NewMessage {
  /** What it is about, and which record: a reminder of a party's khata, the receipt of a payment. */
  topic: string
  about: string
  /** The phone number as it is saved. */
  recipient: string
  body: string
  /** Tells of sales, cash or staff: nobody else in the shop may read it. */
  for_owner?: boolean
}

/**
 * Writes WhatsApp messages into the shop's list, from where they are sent by hand through their links. One that still
 * waits there about the same thing, written today, is rewritten instead of joined by a copy.
 */
export async function writeMessages(
  tx: Transaction,
  shop: string,
  messages: NewMessage[],
): Promise<NotificationMessage[]> {
  const waiting = await listLong<{ id: string; topic: string; about_id: string }>(
    tx,
    sql`
    select id, topic, about_id from message
    where shop_id = ${shop} and topic = any(${messages.map(({ topic }) => topic)})
      and about_id = any(${messages.map(({ about }) => about)}::uuid[])
      and status = 'queued' and created_at > now() - interval '1 day'
    order by created_at`,
  )
  const known = new Map(waiting.map(({ id, topic, about_id }) => [`${topic} ${about_id}`, id]))
  const written = messages.map((message) => ({
    ...message,
    id: known.get(`${message.topic} ${message.about}`) ?? randomUUID(),
  }))
  // All in one statement: a shop may remind thousands at a tap, and its other tills wait meanwhile.
  const rows = await tx.list<MessageRow>(sql`
    insert into message (shop_id, id, channel, topic, about_id, recipient, body, for_owner)
    select ${shop}, id, 'whatsapp', topic, about, recipient, body, coalesce(for_owner, false)
    from jsonb_to_recordset(${JSON.stringify(written)}::jsonb)
      as new (id uuid, topic text, about uuid, recipient text, body text, for_owner boolean)
    on conflict (shop_id, id) do update set recipient = excluded.recipient, body = excluded.body
    returning ${messageColumns}`)
  return rows.map(toMessage)
}

export const writeMessage = async (tx: Transaction, shop: string, message: NewMessage) =>
  (await writeMessages(tx, shop, [message]))[0]!

/** Takes back what waits to be sent about a record: it is no longer so. */
export const dropMessages = (tx: Transaction, shop: string, topic: string, about: string) =>
  tx.run(sql`
    delete from message where shop_id = ${shop} and topic = ${topic} and about_id = ${about} and status = 'queued'`)

/** When a message of a topic about this record last went out. */
export async function lastSent(
  tx: Transaction,
  shop: string,
  topic: string,
  about: string,
): Promise<string | null> {
  const { at } = await tx.one<{ at: string | null }>(sql`
    select moment(max(sent_at)) as at from message
    where shop_id = ${shop} and topic = ${topic} and about_id = ${about} and status = 'sent'`)
  return at
}

type MessageRow = Omit<NotificationMessage, 'link'>

export const messageColumns = sql`id, channel, recipient, moment(created_at) as created_at, status, body, error`

export const toMessage = (row: MessageRow): NotificationMessage => ({
  ...row,
  link: row.channel === 'whatsapp' && row.status !== 'sent' ? chatLink(row.recipient, row.body) : null,
})

/** Opens the chat with the text ready: the user only presses send. */
const chatLink = (phone: string, text: string) =>
  `https://wa.me/${internationalDigits(phone)}?text=${encodeURIComponent(text)}`

/** `03001234567` as the world dials it: `923001234567`. */
export function internationalDigits(phone: string) {
  const digits = phone.replace(/\D/g, '').replace(/^00/, '')
  return phone.startsWith('+') || /^92\d{10}$/.test(digits) ? digits : `92${digits.replace(/^0/, '')}`
}
