import { createTransport } from 'nodemailer'
import { type Database, type Sql, sql, type Transaction } from '../core/database/database.ts'
import type { Environment } from '../core/environment.ts'
import { logServiceFailure } from '../core/external-services.ts'
import type { JobWorker } from '../core/jobs.ts'
import { isStillRelevantSql, scheduleWaitingMessages } from '../core/messages.ts'
import { createMessageGateway, type SendResult } from '../users/gateway.ts'

/*
 * Sends the shops' messages by WhatsApp and e-mail, if the provider has set up these channels. Otherwise a message waits in the
 * shop's list until a user sends it by hand.
 */

interface OutgoingMessage {
  channel: 'whatsapp' | 'email'
  recipient: string
  subject: string | null
  body: string
  shop_name: string
  is_urdu: boolean
}

type Channel = OutgoingMessage['channel']
type SendMessage = (message: OutgoingMessage) => Promise<SendResult>

/**
 * How many WhatsApp messages, and how many e-mails, a shop can send in a day. The limit protects the provider's accounts, from
 * which they are sent. A busy shop sends about 1,000.
 */
const maxDailyMessages = 2000

function createSendersByChannel(environment: Environment): Partial<Record<Channel, SendMessage>> {
  const sendText = createMessageGateway(environment)
  return {
    ...(sendText && { whatsapp: ({ recipient, body }: OutgoingMessage) => sendText(recipient, body) }),
    ...(environment.SMTP_URL && { email: createMailSender(new URL(environment.SMTP_URL)) }),
  }
}

/** Saves through which channels this server can send messages. Runs at every start and every few minutes. */
export const saveAvailableChannels = (database: Database, environment: Environment) =>
  database.transaction(async (tx) => {
    const channels = Object.keys(createSendersByChannel(environment))
    await tx.run(sql`
      insert into message_channel select unnest(${channels}::text[])
      on conflict (channel) do update set last_reported_at = now()`)
    await scheduleWaitingMessages(tx, channels)
  })

/** The workers for the channels that this server has. Jobs of other channels wait for another server. */
export const createMessageWorkers = (environment: Environment): Partial<Record<Channel, JobWorker>> =>
  Object.fromEntries(
    Object.entries(createSendersByChannel(environment)).map(([channel, send]) => [
      channel,
      createMessageWorker(send),
    ]),
  )

const createMessageWorker =
  (send: SendMessage): JobWorker =>
  async (database, { shop, key: id, wasInterrupted }) => {
    const message = await database.snapshot((tx) =>
      tx.find<OutgoingMessage & { obstacle: 'late' | 'tooMany' | null }>(sql`
        select channel, recipient, subject, body, shop.name as shop_name, settings ->> 'default_locale' = 'ur' as is_urdu,
          case when not ${isStillRelevantSql} then 'late' when exists (
            select from message_tally tally
            where tally.shop_id = message.shop_id and tally.channel = message.channel and sent >= ${maxDailyMessages} and not ${isTallyExpiredSql}
          ) then 'tooMany' end as obstacle
        from message join shop on shop.id = shop_id join business on business.id = business_id and deleted_at is null
        where shop_id = ${shop} and message.id = ${id} and status <> 'sent'`),
    )
    if (!message) return
    const saveOutcome = (outcome: Sql) =>
      database.transaction((tx) =>
        tx.run(
          sql`update message set ${outcome} where shop_id = ${shop} and id = ${id} and status <> 'sent'`,
        ),
      )
    const failureText = (failure: keyof typeof failureTexts) =>
      failureTexts[failure][message.is_urdu ? 'ur' : 'en']

    if (message.obstacle && !wasInterrupted) {
      await saveOutcome(sql`status = 'failed', error = ${failureText(message.obstacle)}`)
      return
    }
    const sendResult: SendResult = wasInterrupted
      ? { is: 'unclear', cause: 'The server stopped while sending' }
      : await send(message)
    if (sendResult.is !== 'refused')
      await database.transaction((tx) => countMessage(tx, shop, message.channel))
    if (sendResult.is === 'accepted') {
      // Save the text that was really sent. The saved message may have changed meanwhile.
      await saveOutcome(sql`status = 'sent', sent_at = now(), error = null, body = ${message.body}`)
    } else if (sendResult.is === 'unclear') {
      // The message may have arrived. Don't send it again: a customer must not get it twice.
      await saveOutcome(sql`status = 'failed', sent_at = now(), error = ${failureText('unclear')}`)
      logServiceFailure(`Sending by ${message.channel}`, shop, sendResult.cause)
    } else {
      await saveOutcome(sql`status = 'failed', error = ${failureText(message.channel)}`)
      throw new Error(`Sending by ${message.channel}: ${sendResult.cause}`)
    }
  }

const isTallyExpiredSql = sql`started_at < now() - interval '1 day'`

async function countMessage(tx: Transaction, shop: string, channel: Channel) {
  await tx.run(
    sql`delete from message_tally where shop_id = ${shop} and channel = ${channel} and ${isTallyExpiredSql}`,
  )
  await tx.run(sql`
    insert into message_tally as tally (shop_id, channel, started_at, sent) values (${shop}, ${channel}, now(), 1)
    on conflict (shop_id, channel) do update set sent = tally.sent + 1`)
}

// These texts replace the service's own answer, which names the provider's accounts. Only the server's log contains that answer.
const failureTexts = {
  whatsapp: {
    en: 'The WhatsApp service did not take this message. It is tried again, unless you send it yourself and mark it sent.',
    ur: 'واٹس ایپ سروس نے یہ پیغام نہیں لیا۔ دوبارہ کوشش ہو گی؛ خود بھیج دیں تو "بھیج دیا" دبا دیں۔',
  },
  email: {
    en: 'The mail server did not take this message. It is tried again.',
    ur: 'میل سرور نے یہ پیغام نہیں لیا۔ دوبارہ کوشش ہو رہی ہے۔',
  },
  late: {
    en: 'This could not be sent in time. It is not tried again.',
    ur: 'یہ وقت پر نہیں بھیجا جا سکا۔ اب دوبارہ کوشش نہیں ہو گی۔',
  },
  tooMany: {
    en: 'This shop has sent very many messages within a day, so this one does not go by itself. Please send it yourself.',
    ur: 'اس دکان سے ایک دن میں بہت زیادہ پیغام جا چکے ہیں، اس لیے یہ خود سے نہیں جائے گا۔ براہِ کرم اسے خود بھیج دیں۔',
  },
  unclear: {
    en: 'This was sent, but no answer came. It may have arrived, so it is not sent again by itself.',
    ur: 'یہ بھیجا گیا مگر جواب نہیں آیا۔ شاید پہنچ گیا ہو، اس لیے خود سے دوبارہ نہیں بھیجا جائے گا۔',
  },
}

function createMailSender({ protocol, hostname, port, username, password, searchParams }: URL): SendMessage {
  const user = decodeURIComponent(username)
  const secure = protocol === 'smtps:'
  const isLocal = hostname === 'localhost' || hostname === '127.0.0.1'
  const connectionOptions = {
    host: hostname,
    port: Number(port) || (secure ? 465 : 587),
    secure,
    // Require encryption, because the password is sent over this connection. A mail server on this machine doesn't need it.
    requireTLS: !isLocal,
    ignoreTLS: isLocal,
    ...(user && { auth: { user, pass: decodeURIComponent(password) } }),
    connectionTimeout: 10_000,
    greetingTimeout: 10_000,
    socketTimeout: 20_000,
  }
  const senderAddress = searchParams.get('from') ?? user
  return async ({ shop_name, recipient, subject, body }) => {
    let isHandedOver = false
    const detectHandover = ({ tnx }: { tnx?: string }) => {
      if (tnx === 'message') isHandedOver = true
    }
    // Find out whether the whole message has reached the mail server. The mail library reports this only in its log.
    const logger = { info: detectHandover, debug() {}, trace() {}, warn() {}, error() {}, fatal() {} }
    try {
      await createTransport({ ...connectionOptions, logger }).sendMail({
        from: { name: shop_name, address: senderAddress },
        to: { name: '', address: recipient },
        subject: subject ?? shop_name,
        text: body,
      })
      return { is: 'accepted' }
    } catch (error) {
      const { message: cause, responseCode } = error as Error & { responseCode?: number }
      return { is: isHandedOver && !responseCode ? 'unclear' : 'refused', cause }
    }
  }
}
