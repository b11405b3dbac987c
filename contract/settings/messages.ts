import { z } from 'zod'
import { date, money, strictObject, timestamp } from '../answers.ts'
import { id, optionalText, PaginationQuery, phone, queryFlag, timeOfDay } from '../fields.ts'

/** A message that the server wrote. If the server can't send it, the user sends it through `link`. */
export const NotificationMessage = strictObject({
  id: z.string(),
  channel: z.enum(['whatsapp', 'email']),
  recipient: z.string(),
  created_at: timestamp,
  status: z.enum(['queued', 'sent', 'failed']),
  body: z.string(),
  error: z.string().nullable(),
  /** Opens the chat with the text filled in. `null`: the server sends the message itself. */
  link: z.string().nullable(),
})
export type NotificationMessage = z.output<typeof NotificationMessage>

/** A party that owes the shop. */
export const ReminderRow = strictObject({
  party_id: z.string(),
  name: z.string(),
  phone: z.string().nullable(),
  /** Screens show this text, because several parties can have the same name. */
  phone_or_city: z.string().nullable(),
  balance: money,
  /** The amount that a reminder asks for now. If it is 0, `due_on` is the next day on which something is due. */
  due: money,
  due_on: date.nullable(),
  /** Days since the last entry on the khata. */
  days_since: z.number().nullable(),
  last_reminded_at: timestamp.nullable(),
})
export type ReminderRow = z.output<typeof ReminderRow>

const minDays = z.union([z.literal(0), z.literal(7), z.literal(15), z.literal(30)])
const ReminderFilter = z.object({ min_days: z.coerce.number().pipe(minDays).default(0) })
export const ReminderRequest = z.object({
  /** `null`: all parties that match the filter. */
  party_ids: z.array(id).max(1000).nullable(),
  min_days: minDays.default(0),
})
export type ReminderRequest = z.input<typeof ReminderRequest>

const offByDefault = z.boolean().default(false)
/** Who gets which messages. The defaults are those of a new shop. */
export const NotificationSettings = z.object({
  owner_whatsapp: optionalText(30),
  owner_email: optionalText(120),
  owner_on_sale_whatsapp: offByDefault,
  owner_on_sale_email: offByDefault,
  owner_on_purchase_whatsapp: offByDefault,
  owner_on_purchase_email: offByDefault,
  customer_on_sale_whatsapp: offByDefault,
  customer_on_sale_email: offByDefault,
  seller_on_purchase_whatsapp: offByDefault,
  seller_on_purchase_email: offByDefault,
  customer_on_payment_whatsapp: offByDefault,
  owner_daily_report_whatsapp: offByDefault,
  owner_daily_report_email: offByDefault,
  customer_reminder_whatsapp: offByDefault,
  /** `null`: the shop's own language. */
  language: z.enum(['ur', 'en']).nullable().default(null),
  daily_report_time: timeOfDay.default('21:30'),
  reminder_after_days: z.number().int().min(1).max(90).default(7),
  reminder_time: timeOfDay.default('11:00'),
})
export type NotificationSettings = z.output<typeof NotificationSettings>

const NotificationSettingsRequest = NotificationSettings.extend({
  owner_whatsapp: optionalText(30).pipe(phone.nullable()),
  owner_email: optionalText(120).pipe(z.email().nullable()),
})

/** Whether this server can send messages by itself. */
const NotificationProvider = strictObject({ whatsapp_api: z.boolean(), email: z.boolean() })

export const messagesApi = {
  'GET /notifications': {
    query: PaginationQuery.extend({ failed: queryFlag }),
    answer: z.array(NotificationMessage),
  },
  'GET /notifications/:id': { answer: NotificationMessage },
  'POST /notifications/:id/mark-sent': {},
  'GET /notifications/settings': { answer: NotificationSettings },
  'PUT /notifications/settings': { body: NotificationSettingsRequest, answer: NotificationSettings },
  'POST /notifications/daily-report': { body: z.object({}), answer: NotificationMessage },
  'GET /notifications/provider': { answer: NotificationProvider },
  'GET /notifications/reminders': { query: ReminderFilter, answer: z.array(ReminderRow) },
  'POST /notifications/reminders': { body: ReminderRequest, answer: z.array(NotificationMessage) },
} as const
