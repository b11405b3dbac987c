import { z } from 'zod'
import { id, optionalText } from './fields.ts'
import type { Rupees } from './money.ts'

/** A message that the server wrote: sent by itself where it can, else by hand through `link`. */
export interface NotificationMessage {
  id: string
  channel: 'whatsapp' | 'email'
  recipient: string
  created_at: string
  status: 'queued' | 'sent' | 'failed'
  body: string
  error: string | null
  /** Opens the chat with the message ready to send. Only while the server has not sent it. */
  link: string | null
}

/** Somebody who owes the shop. */
export interface ReminderRow {
  party_id: string
  name: string
  phone: string | null
  balance: Rupees
  /** Days since the last entry on the khata. */
  days_since: number | null
  last_reminded_at: string | null
}

const olderThan = z.union([z.literal(0), z.literal(7), z.literal(15), z.literal(30)])
export const ReminderFilter = z.object({ min_days: z.coerce.number().pipe(olderThan).default(0) })
export const ReminderRequest = z.object({
  /** Null: everyone whom the filter selects. */
  party_ids: z.array(id).max(1000).nullable(),
  min_days: olderThan.default(0),
})
export type ReminderRequest = z.input<typeof ReminderRequest>

const on = z.boolean().default(false)
const time = z.string().regex(/^([01]\d|2[0-3]):[0-5]\d$/)
/** Who is written to about what. The defaults are what a new shop has. */
export const NotificationSettings = z.object({
  owner_whatsapp: optionalText(30),
  owner_email: optionalText(120),
  owner_on_sale_whatsapp: on,
  owner_on_sale_email: on,
  owner_on_purchase_whatsapp: on,
  owner_on_purchase_email: on,
  customer_on_sale_whatsapp: on,
  customer_on_sale_email: on,
  seller_on_purchase_whatsapp: on,
  seller_on_purchase_email: on,
  customer_on_payment_whatsapp: on,
  owner_daily_report_whatsapp: on,
  owner_daily_report_email: on,
  customer_reminder_whatsapp: on,
  /** Null: the shop's own language. */
  language: z.enum(['ur', 'en']).nullable().default(null),
  daily_report_time: time.default('21:30'),
  reminder_after_days: z.number().int().min(1).max(90).default(7),
  reminder_time: time.default('11:00'),
})
export type NotificationSettings = z.output<typeof NotificationSettings>
