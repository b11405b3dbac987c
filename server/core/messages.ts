import type { NotificationMessage } from '../../contract/messages.ts'
import { sql, type Transaction } from './database.ts'

export interface NewMessage {
  /** What it is about, and which record: a reminder of a party's khata, the receipt of a payment. */
  topic: string
  about: string
  /** The phone number as it is saved. */
  recipient: string
  body: string
  /** Tells of sales, cash or staff: nobody else in the shop may read it. */
  forOwner?: boolean
}

/**
 * Writes a WhatsApp message into the shop's list, from where it is sent by hand through its link. One that still
 * waits there about the same thing, written today, is rewritten instead of joined by a copy.
 */
export async function writeMessage(
  tx: Transaction,
  shop: string,
  message: NewMessage,
): Promise<NotificationMessage> {
  const waiting = await tx.find<MessageRow>(sql`
    update message set body = ${message.body}, recipient = ${message.recipient}
    where shop_id = ${shop} and id = (
      select id from message
      where shop_id = ${shop} and topic = ${message.topic} and about_id = ${message.about} and status = 'queued'
        and created_at > now() - interval '1 day'
      order by created_at desc limit 1
    )
    returning id, channel, recipient, created_at, status, body, error`)
  const row =
    waiting ??
    (await tx.one<MessageRow>(sql`
      insert into message (shop_id, channel, topic, about_id, recipient, body, for_owner)
      values (${shop}, 'whatsapp', ${message.topic}, ${message.about}, ${message.recipient}, ${message.body}, ${message.forOwner ?? false})
      returning id, channel, recipient, created_at, status, body, error`))
  return toMessage(row)
}

/** When a message of a topic about this record last went out. */
export async function lastSent(
  tx: Transaction,
  shop: string,
  topic: string,
  about: string,
): Promise<string | null> {
  const { at } = await tx.one<{ at: Date | null }>(sql`
    select max(sent_at) as at from message
    where shop_id = ${shop} and topic = ${topic} and about_id = ${about} and status = 'sent'`)
  return at?.toISOString() ?? null
}

export type MessageRow = Omit<NotificationMessage, 'created_at' | 'link'> & { created_at: Date }

export const toMessage = (row: MessageRow): NotificationMessage => ({
  ...row,
  created_at: row.created_at.toISOString(),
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
