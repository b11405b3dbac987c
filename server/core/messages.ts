import { randomUUID } from 'node:crypto'
import { shopDay, startOfDay } from '../../contract/days.ts'
import type { NotificationMessage, NotificationSettings } from '../../contract/settings/messages.ts'
import { listAsJson, type Sql, sql, type Transaction } from './database/database.ts'
import { addJobs } from './jobs.ts'

export interface NewMessage {
  /** What it is about, and which record: a reminder of a party's khata, the receipt of a payment. */
  topic: string
  about: string
  /** WhatsApp, unless it says otherwise. */
  channel?: NotificationMessage['channel']
  /** The phone number as it is saved, or the e-mail address. */
  recipient: string
  /** Of an e-mail. */
  subject?: string
  body: string
  /** Tells of sales, cash or staff: nobody else in the shop may read it. */
  for_owner?: boolean
  /** Tells what this user paid for goods: no other salesman may read it. */
  buyer?: string
  /** Whom of the shop's people it is for. Once his number is corrected it goes there, and `cancelOutdatedMessages` looks after his khata. */
  party?: string
  /** All that it says of his khata, as it stands in the body: only this is taken back, and the rest still goes. Without it all is. */
  khata_words?: string
}

/** About money that is due. Of khatas and len-den they are about the party, of installments asked for by hand about the plan. */
export const isReminder = sql`topic in ('khata_reminder', 'lending_reminder', 'installment_reminder')`

/**
 * Writes messages into the shop's list. Where a server can send them each gets a job (settings/sending.ts); else they are
 * sent by hand through their links. One that still waits about the same thing is rewritten instead of joined by a copy.
 */
export async function writeMessages(
  tx: Transaction,
  shop: string,
  messages: NewMessage[],
): Promise<NotificationMessage[]> {
  const waiting = await listAsJson<{ id: string; topic: string; about_id: string; channel: string }>(
    tx,
    sql`
    select id, topic, about_id, channel from message
    where shop_id = ${shop} and topic = any(${messages.map(({ topic }) => topic)})
      and about_id = any(${messages.map(({ about }) => about)}::uuid[])
      and status <> 'sent'
    order by created_at`,
  )
  const known = new Map(
    waiting.map(({ id, topic, about_id, channel }) => [`${topic} ${about_id} ${channel}`, id]),
  )
  const written = messages.map(({ channel = 'whatsapp', ...message }) => ({
    ...message,
    channel,
    id: known.get(`${message.topic} ${message.about} ${channel}`) ?? randomUUID(),
  }))
  for (const way of await listChannels(tx)) {
    const sentByUs = written.filter(({ channel }) => channel === way).map(({ id }) => id)
    if (sentByUs.length) await addJobs(tx, shop, way, sentByUs, { again: true })
  }
  // All in one statement: a shop may remind thousands at a tap, and its other tills wait meanwhile.
  const rows = await tx.list<MessageRow>(sql`
    insert into message
      (shop_id, id, channel, topic, about_id, recipient, subject, body, for_owner, buyer_id, party_id, khata_words)
    select ${shop}, id, channel, topic, about, recipient, subject, body, coalesce(for_owner, false), buyer, party, khata_words
    from jsonb_to_recordset(${JSON.stringify(written)}::jsonb)
      as new (id uuid, channel text, topic text, about uuid, recipient text, subject text, body text, for_owner boolean,
        buyer uuid, party uuid, khata_words text)
    on conflict (shop_id, id) do update
      set recipient = excluded.recipient, subject = excluded.subject, body = excluded.body, party_id = excluded.party_id,
        khata_words = excluded.khata_words, status = 'queued', error = null, created_at = now(), sent_at = null
    returning ${messageColumns}`)
  return rows.map(toMessage)
}

/** A server that sends by a way repeats every few minutes that it does. */
const isOpen = sql`declared_at > now() - interval '10 minutes'`

/** The ways by which messages go by themselves: one of the servers on this database has them. */
export const listChannels = async (tx: Transaction) =>
  (
    await tx.list<Pick<NotificationMessage, 'channel'>>(
      sql`select channel from message_channel where ${isOpen}`,
    )
  ).map((row) => row.channel)

/** The owner's saved number and address, as far as they are asked for: the start of his messages. */
export function ownerRecipients(
  wishes: NotificationSettings,
  by: Record<NotificationMessage['channel'], boolean>,
) {
  return (['whatsapp', 'email'] as const).flatMap((channel) => {
    const recipient = wishes[`owner_${channel}`]
    return by[channel] && recipient ? { channel, recipient, for_owner: true } : []
  })
}

export const writeMessage = async (tx: Transaction, shop: string, message: NewMessage) =>
  (await writeMessages(tx, shop, [message]))[0]!

/** Takes back what waits to be sent about a record: it is no longer so. */
export const cancelMessages = (tx: Transaction, shop: string, topic: string, about: string) =>
  tx.run(sql`
    delete from message where shop_id = ${shop} and topic = ${topic} and about_id = ${about} and status <> 'sent'`)

/**
 * After a khata, its len-den or its installments have moved: what is still to be sent about them is no longer so. `recount`
 * calls it for all that moves money; who changes only a date or stops a plan calls it himself.
 */
export const cancelOutdatedMessages = (tx: Transaction, shop: string, party: string) =>
  tx.run(sql`
    with corrected as (
      update message set body = replace(body, khata_words, ''), khata_words = ''
      where shop_id = ${shop} and party_id = ${party} and status <> 'sent' and khata_words <> ''
    ),
    ${takeBack(sql`shop_id = ${shop} and party_id = ${party} and status <> 'sent' and khata_words is null`)}`)

/** What still waits for somebody whose number or address was corrected goes to the new one, or nowhere once there is none. */
export async function updateRecipients(
  tx: Transaction,
  shop: string,
  /** Of `message`. */
  isHis: Sql,
  { from, to }: Record<'from' | 'to', string | null>,
) {
  if (!from || from === to) return
  const waiting = sql`shop_id = ${shop} and ${isHis} and recipient = ${from} and status <> 'sent'`
  await tx.run(
    to
      ? sql`update message set recipient = ${to} where ${waiting}`
      : sql`delete from message where ${waiting}`,
  )
}

/** One that left without an answer may have arrived: it is kept as sent, so that the next reminder keeps its distance. */
const takeBack = (which: Sql) => sql`
  left_already as (update message set status = 'sent', error = null where ${which} and sent_at is not null)
  delete from message where ${which} and sent_at is null`

/** A bill or a report is still news the next day. A reminder is not to come at night: tomorrow brings another. */
export const isStillRelevant = sql`(message.created_at > now() - case when ${isReminder} then interval '1 hour' else interval '1 day' end)`

/**
 * At every start and every few minutes. What was written while no server seemed to send it, because a clock was wrong or a
 * PC slept, gets its job now. Reminders of earlier days are taken back: what they say is due then is late by now.
 */
export async function processMessages(tx: Transaction, channels: string[]) {
  await tx.run(sql`
    insert into later_job (shop_id, kind, key, due_at)
    select shop_id, channel, id, now() from message
    where status = 'queued' and channel = any(${channels}) and ${isStillRelevant}
      -- To a clock that has fallen back every old message is news.
      and created_at between now() - interval '1 day' and now() + interval '1 day'
    on conflict do nothing`)
  // Never waiting for a till that has one of them in hand, nor keeping one waiting for thousands.
  await tx.run(sql`
    with old as (
      select shop_id, id from message
      where status <> 'sent' and ${isReminder} and created_at < ${startOfDay(shopDay(new Date()))}
      limit 1000 for update skip locked
    ),
    ${takeBack(sql`(shop_id, id) in (select shop_id, id from old)`)}`)
}

/** When a message of a topic about this record last went out. */
export async function readLastSentAt(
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

/** What did not go and may still matter: the owner is told of it. */
export const hasFailed = sql`(status = 'failed' and message.created_at > now() - interval '7 days')`

export const listMessages = async (tx: Transaction, which: Sql) =>
  (await tx.list<MessageRow>(sql`select ${messageColumns} from message where ${which}`)).map(toMessage)

type MessageRow = Omit<NotificationMessage, 'link'> & { is_on_its_way: boolean }

const messageColumns = sql`id, channel, recipient, moment(created_at) as created_at, status, body, error,
  status = 'queued' and exists (
    select from later_job job join message_channel on message_channel.channel = kind and ${isOpen}
    where job.shop_id = message.shop_id and kind = message.channel and key = message.id::text and due_at is not null
  ) as is_on_its_way`

const toMessage = ({ is_on_its_way, ...row }: MessageRow): NotificationMessage => ({
  ...row,
  link:
    row.channel === 'whatsapp' && row.status !== 'sent' && !is_on_its_way
      ? chatLink(row.recipient, row.body)
      : null,
})

/** Opens the chat with the text ready: the user only presses send. */
const chatLink = (phone: string, text: string) =>
  `https://wa.me/${internationalDigits(phone)}?text=${encodeURIComponent(text)}`

/** `03001234567` as the world dials it: `923001234567`. */
export function internationalDigits(phone: string) {
  const digits = phone.replace(/\D/g, '').replace(/^00/, '')
  return phone.startsWith('+') || /^92\d{10}$/.test(digits) ? digits : `92${digits.replace(/^0/, '')}`
}
