/*
 * Writes one day's figures of a shop as a short text in the shop's language and queues it as
 * messages to the owner. A request from the owner queues the report, runs the sending jobs at once
 * and answers with the resulting message, while the daily worker only queues it. Both paths end in
 * `queueReport`, which reads the figures and builds the text. They use different topics, so a
 * report that was asked for does not stop the nightly one, and each path finds its own earlier
 * messages by topic.
 */
import { addDays, businessDayEndTime, businessDayOf, type Day, shopDay } from '../../contract/days.ts'
import { toPaisa } from '../../contract/money.ts'
import type { NotificationMessage, NotificationSettings } from '../../contract/settings/messages.ts'
import { logActivity } from '../core/activity.ts'
import { type Database, sql, type Transaction } from '../core/database/database.ts'
import { formatDay } from '../core/documents/format.ts'
import type { Environment } from '../core/environment.ts'
import { lockBusinessForWrite } from '../core/http/gate.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, owner } from '../core/http/requests.ts'
import { runJob } from '../core/jobs.ts'
import { listMessages, listOwnerRecipients, queueMessages } from '../core/messages.ts'
import { readNotificationSettings, readShopTradeLines } from '../core/shop-settings.ts'
import { readMessageLocale } from '../money/customer-messages.ts'
import { createDailyWorker } from '../settings/daily.ts'
import { createMessageWorkers } from '../settings/sending.ts'
import { readDayFigures } from './day/day.ts'
import { sumKhatasOn } from './figures/khatas.ts'
import { sumMoneyOn } from './figures/money.ts'
import { oneDay } from './figures/periods.ts'
import { sumClosedRepairs } from './figures/repairs.ts'
import { sumStockOn } from './figures/stock.ts'

/** Sends the day's hisaab to the owner, when he asks for it. `nightReportWorker` sends it every night. */
export const nightReport = (environment: Environment) =>
  defineRoutes((on) => {
    const workers = createMessageWorkers(environment)
    on.post('/notifications/daily-report', { who: owner, ownTransactions: true }, async (database, asker) => {
      // The messages are committed before the jobs start, because the jobs work through `database`
      // and not through this transaction.
      const messages = await database.transaction((tx) => queueRequestedReport(tx, asker))
      await Promise.all(
        messages.map(({ id, channel }) => {
          const worker = workers[channel]
          // A channel without a worker is passed over, and its message stays queued.
          return worker && runJob(database, worker, { shop: asker.shop, kind: channel, key: id })
        }),
      )
      // The message is read again after the jobs, so the answer shows its state after the attempt
      // to send it.
      return readSentMessage(database, asker.shop, messages)
    })
  })

export const nightReportWorker = createDailyWorker('night_report', async (tx, shop, day, settings) => {
  // If the report is sent after midnight, it covers the day that has just ended.
  const reportedDay = settings.daily_report_time < businessDayEndTime ? addDays(day, -1) : day
  // The topic names the day that is reported, not the day of sending. A run on 6 March with a time
  // before the end of the business day gets the topic of 5 March.
  const topic = `night_report ${reportedDay}`
  // Ignore a report from the future: the clock was ahead, and the day had not ended.
  const existingMessage = await tx.find(sql`
    select 1 as yes from message where shop_id = ${shop} and topic = ${topic} and created_at <= now() limit 1`)
  if (existingMessage) return
  await queueReport(
    tx,
    shop,
    topic,
    reportedDay,
    listReportRecipients(settings, settings.owner_daily_report_whatsapp),
  )
})

/**
 * E-mail depends on the setting in both paths. WhatsApp is decided by the caller: the nightly
 * report passes the setting, a request passes `true`.
 */
const listReportRecipients = (settings: NotificationSettings, includesWhatsapp: boolean) =>
  listOwnerRecipients(settings, { whatsapp: includesWhatsapp, email: settings.owner_daily_report_email })

/**
 * Saves today's hisaab as messages to the owner. They go by e-mail and WhatsApp, even if the nightly report is only sent by
 * e-mail.
 */
async function queueRequestedReport(tx: Transaction, asker: Asker) {
  await lockBusinessForWrite(tx, asker.business)
  const recipients = listReportRecipients(await readNotificationSettings(tx, asker.shop), true)
  // This comes before the activity is logged, and the error ends the transaction, so a request
  // without a recipient leaves no record.
  if (!recipients.length) throw new Refusal('no_owner_address')
  await logActivity(tx, asker, {
    action: 'send',
    entity: 'day_report',
    ref: formatDay(businessDayOf(asker.at)),
  })
  const day = businessDayOf(asker.at)
  // The topic has the day but not the time, so the search below needs its limit of one minute to
  // let a later request through.
  const topic = `asked_report ${day}`
  // If the owner taps a second time within a minute, nothing is sent again.
  const recentMessages = await listMessages(
    tx,
    sql`shop_id = ${asker.shop} and topic = ${topic} and sent_at > now() - interval '1 minute'
      and recipient = any(${recipients.map(({ recipient }) => recipient)})`,
  )
  // The check is made for each recipient. If the e-mail went out 20 seconds ago and a WhatsApp
  // number was added since, only WhatsApp is queued now. A message that has no `sent_at` was not
  // found above, so it does not hold back a new one.
  const remainingRecipients = recipients.filter(
    (ownerRecipient) => !recentMessages.some(({ recipient }) => recipient === ownerRecipient.recipient),
  )
  // The recent messages are returned too, so a second tap still has a message to show.
  return [...recentMessages, ...(await queueReport(tx, asker.shop, topic, day, remainingRecipients))]
}

/** Returns the WhatsApp message if there is one, otherwise the e-mail. Only a WhatsApp message can also be sent by hand. */
async function readSentMessage(
  database: Database,
  shop: string,
  messages: NotificationMessage[],
): Promise<NotificationMessage> {
  // `messages[0]!` relies on the refusal above: there is at least one recipient, and each has
  // either a recent message or a new one.
  const { id } = messages.find(({ channel }) => channel === 'whatsapp') ?? messages[0]!
  const [message] = await database.snapshot((tx) => listMessages(tx, sql`shop_id = ${shop} and id = ${id}`))
  return message!
}

async function queueReport(
  tx: Transaction,
  shop: string,
  topic: string,
  day: Day,
  recipients: ReturnType<typeof listOwnerRecipients>,
) {
  // Without recipients the figures are not read at all. This happens on a second tap when everyone
  // was reached within the last minute.
  if (!recipients.length) return []
  const { language, shopName, money: formatPaisa } = await readMessageLocale(tx, shop)
  const report = await readDayFigures(tx, shop, oneDay(day))
  const repairs = await sumClosedRepairs(tx, shop, oneDay(day))
  const balances = await sumMoneyOn(tx, shop, day)
  const { day: khataSums } = await sumKhatasOn(tx, shop, { day })
  // Takes the current shop day as well as the reported one, because the two differ when the report
  // is sent after midnight.
  const { day: stockSums } = await sumStockOn(tx, { shop, day: shopDay(new Date()) }, { day })
  // The day's figures are in rupees, while the repairs, balances, khatas and stock are in paisa.
  // Rupees must pass through here and paisa go straight to `formatPaisa`; mixing them up makes an
  // amount wrong by a factor of 100. A missing amount is shown as 0.
  const formatRupees = (amount: number | null) => formatPaisa(toPaisa(amount ?? 0))
  const { devices: sellsDevices } = await readShopTradeLines(tx, shop)
  // A shop that does not trade in phones still gets the line when there is something to count, for
  // example 2 phones left in stock. The result is a list, so that it can be spread into `lines`
  // and add nothing when it is empty.
  const phoneLineIfRelevant = (count: number, line: Line) => (sellsDevices || count ? [line] : [])
  // The order here is the order in the message. The lines for repairs and for money on its way are
  // left out when they are zero; the other amounts are shown even then.
  const lines: Line[] = [
    ...phoneLineIfRelevant(report.phones_sold, ['Phones sold', 'بکے فون', report.phones_sold]),
    ['Sales', 'سیل', formatRupees(report.sales_total)],
    ...(repairs.bills ? [repairsLine(repairs.bills, formatPaisa(repairs.income_paisa))] : []),
    ['Given on udhaar', 'ادھار دیا', formatRupees(report.udhaar_given)],
    ...(repairs.due_paisa ? [unpaidRepairsLine(formatPaisa(repairs.due_paisa))] : []),
    ['Udhaar received', 'ادھار واپس ملا', formatRupees(report.udhaar_received)],
    ['Expenses', 'خرچے', formatRupees(report.expenses)],
    ['Profit', 'منافع', formatRupees(report.profit)],
    ['Cash in hand', 'گلے میں نقد', formatPaisa(balances.in_drawers)],
    ['Banks and wallets', 'بینک اور والٹ', formatPaisa(balances.in_banks)],
    ...(balances.on_its_way ? [inTransitLine(formatPaisa(balances.on_its_way))] : []),
    ['To get', 'لینے ہیں', formatPaisa(khataSums.receivable_paisa)],
    ['To give', 'دینے ہیں', formatPaisa(khataSums.payable_paisa)],
    ...phoneLineIfRelevant(stockSums.count, [
      'Phones in stock',
      'اسٹاک میں فون',
      `${stockSums.count} (${formatPaisa(stockSums.cost_value_paisa)})`,
    ]),
  ]
  const isUrdu = language === 'ur'
  // Put direction marks around the date. Without them, a date after Urdu words is shown in reverse.
  const subject = isUrdu
    ? `دن کا حساب \u200e${formatDay(day)}\u200f: ${shopName}`
    : `${shopName}: hisaab of ${formatDay(day)}`
  // The subject is repeated as the first line of the body. After it comes one line for each
  // figure, such as `Phones sold: 3`.
  const body = [subject, ...lines.map(([en, ur, value]) => `${isUrdu ? ur : en}: ${value}`)].join('\n')
  return queueMessages(
    tx,
    shop,
    recipients.map((ownerRecipient) => ({ ...ownerRecipient, topic, about: shop, subject, body })),
  )
}

/**
 * Both labels travel with the value, and the language is chosen only when the body is put
 * together.
 */
type Line = [en: string, ur: string, value: string | number]

const inTransitLine = (amount: string): Line => [
  'Cheques and money on its way',
  'چیک اور رقم جو ابھی پہنچی نہیں',
  amount,
]
const unpaidRepairsLine = (due: string): Line => ['Repairs on udhaar', 'مرمت کا ادھار', due]
const repairsLine = (count: number, billed: string): Line => [
  'Repairs given back',
  'مرمت کر کے واپس دیے',
  `${count} (${billed})`,
]
