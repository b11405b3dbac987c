import type { z } from 'zod'
import type { Day } from '../../contract/days.ts'
import type { DocumentLanguage, PageQuery } from '../../contract/documents.ts'
import type { Paisa } from '../../contract/money.ts'
import type { Direction, PaymentDetails, PaymentMethod } from '../../contract/payments.ts'
import type { ShopSettings } from '../../contract/settings/settings.ts'
import { listKhata } from '../books/khata.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { dayText, moneyText } from '../core/documents/format.ts'
import { html } from '../core/documents/html.ts'
import { ltr, printPage } from '../core/documents/page.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, shopStaff, subject } from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import { type Allocation, listAllocations } from './allocations.ts'

/** The paper that a payment or len-den entry is given with. */
export const receipts = subject((on) => {
  on.get('/payments/:id/receipt', { who: shopStaff }, printReceipt)
})

async function printReceipt(
  tx: Transaction,
  asker: Asker,
  { id, lang, format }: z.output<typeof PageQuery> & { id: string },
) {
  const payment = await readPaid(tx, asker.shop, id)
  const settings = await readShopSettings(tx, asker.shop)
  const lent = payment.direction === 'out' ? 'lent' : 'borrowed'
  const title = words[lang][payment.is_lending ? lent : payment.direction]
  return printPage(asker.shop, settings, {
    title: `${title} ${payment.no}`,
    lang,
    size: format,
    body: writeReceipt(payment, title, lang, settings),
    forCustomer: true,
    qr: payment.no,
  })
}

interface Paid {
  no: string
  day: Day
  direction: Direction
  is_lending: boolean
  amount_paisa: Paisa
  method: PaymentMethod
  details: PaymentDetails | null
  notes: string | null
  due_date: Day | null
  voided_at: Date | null
  party_name: string
  party_phone: string | null
  /** The khata right after this payment. */
  balance_paisa: Paisa
  allocations: Allocation[]
}

async function readPaid(tx: Transaction, shop: string, id: string): Promise<Paid> {
  const payment = await tx.find<Omit<Paid, 'allocations' | 'balance_paisa'> & { party_id: string }>(sql`
    select no, day, direction, is_lending, amount_paisa, method, details, payment.notes, due_date, voided_at,
      party_id, party.name as party_name, phone as party_phone
    from payment join party on party.shop_id = payment.shop_id and party.id = party_id
    where payment.shop_id = ${shop} and payment.id = ${id}`)
  if (!payment) throw new Refusal('not_found')
  const booked = (await listKhata(tx, shop, payment.party_id)).find((row) => row.document_id === id)
  return {
    ...payment,
    balance_paisa: booked?.balance_paisa ?? 0,
    allocations: await listAllocations(tx, shop, id),
  }
}

function writeReceipt(payment: Paid, title: string, lang: DocumentLanguage, { currency }: ShopSettings) {
  const say = words[lang]
  const money = (paisa: Paisa) => ltr(moneyText(paisa, currency))
  const { details, allocations, balance_paisa: balance } = payment
  const rows = [
    [say.no, ltr(payment.no)],
    [say.date, ltr(dayText(payment.day))],
    [say.name, payment.party_name],
    [say.phone, ltr(payment.party_phone)],
    [
      say.method,
      [say[payment.method], details && 'bank' in details && details.bank].filter(Boolean).join(' · '),
    ],
    [say.reference, ltr(details?.reference)],
    [
      say.from,
      details?.method === 'remittance' &&
        `${details.sender_name} · ${details.foreign_amount} ${details.currency}`,
    ],
    [say.due, payment.due_date && ltr(dayText(payment.due_date))],
    [say.notes, payment.notes],
  ] as const
  return html`<h2>${title}</h2>
${payment.voided_at && html`<p class="big">${say.deleted}</p>`}
<p class="big${payment.voided_at && ' gone'}">${money(payment.amount_paisa)}</p>
<dl>${rows.map(([name, value]) => value && html`<dt>${name}</dt><dd><bdi>${value}</bdi></dd>\n`)}</dl>
${
  allocations.length > 0 &&
  html`<table><thead><tr><th>${say.paid}</th><th></th></tr></thead><tbody>
${allocations.map(({ document_no, amount_paisa }) => html`<tr><td>${ltr(document_no)}</td><td class="end">${money(amount_paisa)}</td></tr>\n`)}</tbody></table>`
}
${
  // Of a deleted payment it would claim a khata that is not so.
  !payment.voided_at &&
  html`<dl><dt>${balance > 0 ? say.theyOwe : balance < 0 ? say.weOwe : say.clear}</dt><dd><b>${money(Math.abs(balance))}</b></dd></dl>`
}`
}

const words = {
  en: {
    in: 'Money received',
    out: 'Money paid',
    lent: 'Len-den: money given',
    borrowed: 'Len-den: money taken',
    deleted: 'DELETED',
    no: 'No.',
    date: 'Date',
    name: 'Name',
    phone: 'Mobile',
    method: 'Paid by',
    cash: 'Cash',
    online: 'Online',
    cheque: 'Cheque',
    remittance: 'From abroad',
    reference: 'Reference',
    from: 'Sent by',
    due: 'To be returned by',
    notes: 'Note',
    paid: 'Set against',
    theyOwe: 'Balance still to pay',
    weOwe: 'Balance with the shop',
    clear: 'Balance',
  },
  ur: {
    in: 'رقم وصول ہوئی',
    out: 'رقم ادا کی',
    lent: 'لین دین: رقم دی',
    borrowed: 'لین دین: رقم لی',
    deleted: 'ڈیلیٹ شدہ',
    no: 'نمبر',
    date: 'تاریخ',
    name: 'نام',
    phone: 'موبائل نمبر',
    method: 'ادائیگی کا طریقہ',
    cash: 'نقد',
    online: 'آن لائن',
    cheque: 'چیک',
    remittance: 'بیرونِ ملک سے',
    reference: 'ریفرنس',
    from: 'بھیجنے والا',
    due: 'واپسی کی تاریخ',
    notes: 'نوٹ',
    paid: 'ان بلوں پر لگی',
    theyOwe: 'ابھی دینے ہیں',
    weOwe: 'دکان کے پاس جمع',
    clear: 'بقایا',
  },
}
