import { randomUUID } from 'node:crypto'
import { shopDay, startOfDay } from '../../contract/days.ts'
import type { NotificationMessage, NotificationSettings } from '../../contract/settings/messages.ts'
import { listViaJson, type Sql, sql, type Transaction } from './database/database.ts'
import { addJobs } from './jobs.ts'

export interface NewMessage {
  /** `topic`: the kind of message, such as a receipt. `about`: the id of the record, such as the payment. */
  topic: string
  about: string
  /** Default: WhatsApp. */
  channel?: NotificationMessage['channel']
  /** The phone number as it is saved, or the e-mail address. */
  recipient: string
  /** Only for an e-mail. */
  subject?: string
  body: string
  /** The message contains figures about sales, cash or staff, so only the owner may read it. */
  owner_only?: boolean
  /** The message contains what this user paid for goods, so no other salesman may read it. */
  buyer?: string
  /** The party to whom the message is sent. If his number is corrected before that, the message goes to the new one. */
  party?: string
  /**
   * If the khata changes before the message is sent, this part of `body` is removed, and the rest is still sent. Absent: the
   * whole message is deleted then.
   */
  khata_sentence?: string
}

/** SQL for messages about money that is due. */
export const isReminderSql = sql`topic in ('khata_reminder', 'lending_reminder', 'installment_reminder')`

/**
 * Saves messages. Each gets a job if a server can send it (`settings/sending.ts`). Otherwise a user sends it by hand. An unsent
 * message about the same record (`about`) is replaced.
 */
export async function queueMessages(
  tx: Transaction,
  shop: string,
  messages: NewMessage[],
): Promise<NotificationMessage[]> {
  const unsentMessages = await listViaJson<{ id: string; topic: string; record_id: string; channel: string }>(
    tx,
    sql`
    select id, topic, record_id, channel from message
    where shop_id = ${shop} and topic = any(${messages.map(({ topic }) => topic)})
      and record_id = any(${messages.map(({ about }) => about)}::uuid[])
      and status <> 'sent'
    order by created_at`,
  )
  const existingIds = new Map(
    unsentMessages.map(({ id, topic, record_id, channel }) => [`${topic} ${record_id} ${channel}`, id]),
  )
  const messagesWithIds = messages.map(({ channel = 'whatsapp', ...message }) => ({
    ...message,
    channel,
    id: existingIds.get(`${message.topic} ${message.about} ${channel}`) ?? randomUUID(),
  }))
  for (const openChannel of await listOpenChannels(tx)) {
    const idsToSend = messagesWithIds.filter(({ channel }) => channel === openChannel).map(({ id }) => id)
    if (idsToSend.length) await addJobs(tx, shop, openChannel, idsToSend, { redoesExisting: true })
  }
  // Use a single statement: a shop can send thousands of reminders with one tap, while its other tills wait.
  const rows = await tx.list<MessageRow>(sql`
    insert into message
      (shop_id, id, channel, topic, record_id, recipient, subject, body, owner_only, bought_by, party_id, khata_sentence)
    select ${shop}, id, channel, topic, about, recipient, subject, body, coalesce(owner_only, false), buyer, party, khata_sentence
    from jsonb_to_recordset(${JSON.stringify(messagesWithIds)}::jsonb)
      as new (id uuid, channel text, topic text, about uuid, recipient text, subject text, body text, owner_only boolean,
        buyer uuid, party uuid, khata_sentence text)
    on conflict (shop_id, id) do update
      set recipient = excluded.recipient, subject = excluded.subject, body = excluded.body, party_id = excluded.party_id,
        khata_sentence = excluded.khata_sentence, status = 'queued', error = null, created_at = now(), sent_at = null
    returning ${messageColumns}`)
  return rows.map(toMessage)
}

/**
 * SQL for whether a server can send messages through this channel (WhatsApp or e-mail). Such a server updates `last_reported_at`
 * every few minutes.
 */
const isChannelOpenSql = sql`last_reported_at > now() - interval '10 minutes'`

/** Lists the channels through which a server on this database can send messages. */
export const listOpenChannels = async (tx: Transaction) =>
  (
    await tx.list<Pick<NotificationMessage, 'channel'>>(
      sql`select channel from message_channel where ${isChannelOpenSql}`,
    )
  ).map((row) => row.channel)

/** Returns the recipient fields of a message to the owner: once for WhatsApp and once for e-mail, if he wants both. */
export function listOwnerRecipients(
  settings: NotificationSettings,
  wantedChannels: Record<NotificationMessage['channel'], boolean>,
) {
  return (['whatsapp', 'email'] as const).flatMap((channel) => {
    const recipient = settings[`owner_${channel}`]
    return wantedChannels[channel] && recipient ? { channel, recipient, owner_only: true } : []
  })
}

export const queueMessage = async (tx: Transaction, shop: string, message: NewMessage) =>
  (await queueMessages(tx, shop, [message]))[0]!

/** Deletes unsent messages about a record, because they are no longer true. */
export const cancelMessages = (tx: Transaction, shop: string, topic: string, recordId: string) =>
  tx.run(sql`
    delete from message where shop_id = ${shop} and topic = ${topic} and record_id = ${recordId} and status <> 'sent'`)

/** Corrects an unsent message about a record that has changed. `about`: the id of the record. */
export const correctMessage = (
  tx: Transaction,
  shop: string,
  { topic, about, recipient, body, party, khata_sentence }: NewMessage,
) =>
  tx.run(sql`
    update message set recipient = ${recipient}, body = ${body}, party_id = ${party ?? null}, khata_sentence = ${khata_sentence ?? null}
    where shop_id = ${shop} and topic = ${topic} and record_id = ${about} and status <> 'sent'`)

/**
 * Corrects the unsent messages to a party whose khata has changed: removes the sentence about the khata (`khata_sentence`). If this
 * is `null`, the whole message is about the khata, and is deleted.
 *
 * `settleAfterKhataChange` calls this function after every change of money. Other code must call it after a change of a due date or
 * a plan.
 */
export const cancelOutdatedMessages = (tx: Transaction, shop: string, party: string) =>
  tx.run(sql`
    with corrected as (
      update message set body = replace(body, khata_sentence, ''), khata_sentence = ''
      where shop_id = ${shop} and party_id = ${party} and status <> 'sent' and khata_sentence <> ''
    ),
    ${deleteUnsentSql(sql`shop_id = ${shop} and party_id = ${party} and status <> 'sent' and khata_sentence is null`)}`)

/** Redirects unsent messages after a phone number or e-mail address was corrected, or deletes them if there is no new one. */
export async function redirectUnsentMessages(
  tx: Transaction,
  shop: string,
  /** SQL for the rows of `message` that belong to the person. */
  isOfPersonSql: Sql,
  { from, to }: Record<'from' | 'to', string | null>,
) {
  if (!from || from === to) return
  const isUnsentSql = sql`shop_id = ${shop} and ${isOfPersonSql} and recipient = ${from} and status <> 'sent'`
  await tx.run(
    to
      ? sql`update message set recipient = ${to} where ${isUnsentSql}`
      : sql`delete from message where ${isUnsentSql}`,
  )
}

/**
 * Deletes messages. If the service gave no answer to a message, the message may have arrived, so it is marked as sent instead.
 */
const deleteUnsentSql = (filter: Sql) => sql`
  left_already as (update message set status = 'sent', error = null where ${filter} and sent_at is not null)
  delete from message where ${filter} and sent_at is null`

/** SQL for messages that aren't too old to be sent. A reminder is too old after an hour, so that it doesn't arrive at night. */
export const isStillRelevantSql = sql`(message.created_at > now() - case when ${isReminderSql} then interval '1 hour' else interval '1 day' end)`

/**
 * Creates the missing jobs of messages that were saved while no server could send them. Deletes reminders from earlier days.
 *
 * Runs at every start and every few minutes.
 */
export async function scheduleWaitingMessages(tx: Transaction, channels: string[]) {
  await tx.run(sql`
    insert into later_job (shop_id, kind, key, due_at)
    select shop_id, channel, id, now() from message
    where status = 'queued' and channel = any(${channels}) and ${isStillRelevantSql}
      -- Ignore messages from the future: they were saved while the clock was ahead.
      and created_at between now() - interval '1 day' and now() + interval '1 day'
    on conflict do nothing`)
  // Skip rows that a till has locked, and delete at most a thousand rows, so that no till has to wait.
  await tx.run(sql`
    with old as (
      select shop_id, id from message
      where status <> 'sent' and ${isReminderSql} and created_at < ${startOfDay(shopDay(new Date()))}
      limit 1000 for update skip locked
    ),
    ${deleteUnsentSql(sql`(shop_id, id) in (select shop_id, id from old)`)}`)
}

/** When a message of this topic about this record was last sent. */
export async function readLastSentAt(
  tx: Transaction,
  shop: string,
  topic: string,
  recordId: string,
): Promise<string | null> {
  const { at } = await tx.one<{ at: string | null }>(sql`
    select moment(max(sent_at)) as at from message
    where shop_id = ${shop} and topic = ${topic} and record_id = ${recordId} and status = 'sent'`)
  return at
}

/** SQL for failed messages that the owner should know about. */
export const hasFailedSql = sql`(status = 'failed' and message.created_at > now() - interval '7 days')`

export const listMessages = async (tx: Transaction, filter: Sql) =>
  (await tx.list<MessageRow>(sql`select ${messageColumns} from message where ${filter}`)).map(toMessage)

type MessageRow = Omit<NotificationMessage, 'link'> & { is_on_its_way: boolean }

const messageColumns = sql`id, channel, recipient, moment(created_at) as created_at, status, body, error,
  status = 'queued' and exists (
    select from later_job job join message_channel on message_channel.channel = kind and ${isChannelOpenSql}
    where job.shop_id = message.shop_id and kind = message.channel and key = message.id::text and due_at is not null
  ) as is_on_its_way`

const toMessage = ({ is_on_its_way, ...row }: MessageRow): NotificationMessage => ({
  ...row,
  link:
    row.channel === 'whatsapp' && row.status !== 'sent' && !is_on_its_way
      ? chatLink(row.recipient, row.body)
      : null,
})

/** Returns a link that opens the chat with the text filled in, so that the user only has to press send. */
const chatLink = (phone: string, text: string) =>
  `https://wa.me/${toInternationalNumber(phone)}?text=${encodeURIComponent(text)}`

/** Converts `03001234567` to the international form `923001234567`. */
export function toInternationalNumber(phone: string) {
  const digits = phone.replace(/\D/g, '').replace(/^00/, '')
  return phone.startsWith('+') || /^92\d{10}$/.test(digits) ? digits : `92${digits.replace(/^0/, '')}`
}
