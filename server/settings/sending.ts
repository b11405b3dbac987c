import { createTransport } from 'nodemailer'
import { type Database, sql } from '../core/database/database.ts'
import type { Environment } from '../core/environment.ts'
import type { JobWorker } from '../core/jobs.ts'
import { openGateway } from '../users/gateway.ts'

/* Sends the shops' messages by the ways that the provider has set up. Without one a message waits in its shop's list. */

interface Outgoing {
  channel: 'whatsapp' | 'email'
  recipient: string
  subject: string | null
  body: string
  shop_name: string
  is_urdu: boolean
}

/** Tells whether the service took it. */
type Send = (message: Outgoing) => Promise<boolean>

function openChannels(environment: Environment): Partial<Record<Outgoing['channel'], Send>> {
  const sendText = openGateway(environment)
  return {
    ...(sendText && { whatsapp: ({ recipient, body }: Outgoing) => sendText(recipient, body) }),
    ...(environment.SMTP_URL && { email: openMail(new URL(environment.SMTP_URL)) }),
  }
}

/** At every start: from now on messages of these channels get a job, all others a link. */
export const declareChannels = (database: Database, environment: Environment) =>
  database.transaction(async (tx) => {
    const channels = Object.keys(openChannels(environment))
    await tx.run(sql`delete from message_channel where channel <> all(${channels})`)
    await tx.run(sql`insert into message_channel select unnest(${channels}::text[]) on conflict do nothing`)
  })

/** A quarter of an hour. What has not gone by then is sent by hand, or no longer news. */
const mostTries = 5

export function messageWorker(environment: Environment): JobWorker {
  const channels = openChannels(environment)
  return async (database, { shop, key: id, tries, wasCutOff }) => {
    const message = await database.snapshot((tx) =>
      tx.find<Outgoing>(sql`
        select channel, recipient, subject, body, shop.name as shop_name, settings ->> 'default_locale' = 'ur' as is_urdu
        from message join shop on shop.id = shop_id join business on business.id = business_id and deleted_at is null
        where shop_id = ${shop} and message.id = ${id} and status <> 'sent'`),
    )
    const send = message && channels[message.channel]
    if (!send) return
    // It may have arrived. Rather tell the shop than write to a customer twice.
    const isSent = !wasCutOff && (await send(message))
    const failure = failures[wasCutOff ? 'cutOff' : message.channel]
    const outcome = isSent
      ? sql`status = 'sent', sent_at = now(), error = null`
      : sql`status = 'failed', error = ${message.is_urdu ? failure.ur : failure.en}`
    await database.transaction((tx) =>
      tx.run(sql`update message set ${outcome} where shop_id = ${shop} and id = ${id} and status <> 'sent'`),
    )
    if (!isSent && !wasCutOff && tries < mostTries) throw new Error(failure.en)
  }
}

// What the service itself answered names the provider's accounts: that goes to his log only.
const failures = {
  whatsapp: {
    en: 'The WhatsApp service did not take this message.',
    ur: 'واٹس ایپ سروس نے یہ پیغام نہیں لیا۔',
  },
  email: { en: 'The mail server did not take this message.', ur: 'میل سرور نے یہ پیغام نہیں لیا۔' },
  cutOff: {
    en: 'The server stopped while sending this. It may not have arrived.',
    ur: 'یہ بھیجتے ہوئے سرور بند ہو گیا تھا۔ شاید نہ پہنچا ہو۔',
  },
}

function openMail({ protocol, hostname, port, username, password, searchParams }: URL): Send {
  const user = decodeURIComponent(username)
  const secure = protocol === 'smtps:'
  const isHere = hostname === 'localhost' || hostname === '127.0.0.1'
  const transport = createTransport({
    host: hostname,
    port: Number(port) || (secure ? 465 : 587),
    secure,
    // The password and the shops' figures never leave this machine in the clear.
    requireTLS: !isHere,
    ignoreTLS: isHere,
    ...(user && { auth: { user, pass: decodeURIComponent(password) } }),
    connectionTimeout: 10_000,
    greetingTimeout: 10_000,
    socketTimeout: 20_000,
  })
  const address = searchParams.get('from') ?? user
  return async ({ shop_name, recipient, subject, body }) => {
    try {
      await transport.sendMail({
        from: { name: shop_name, address },
        to: { name: '', address: recipient },
        subject: subject ?? shop_name,
        text: body,
      })
      return true
    } catch (error) {
      console.error(`The mail server did not take a message: ${(error as Error).message}`)
      return false
    }
  }
}
