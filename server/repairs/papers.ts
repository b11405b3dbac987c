import { type Rupees, toPaisa } from '../../contract/money.ts'
import type { RepairStickerField } from '../../contract/repairs/values.ts'
import { adaptToGoods } from '../../contract/words/other-goods.ts'
import { type Khata, readKhata } from '../books/khata.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { barcode } from '../core/documents/codes.ts'
import { column, figure, table } from '../core/documents/content.ts'
import { formatDay } from '../core/documents/format.ts'
import { html } from '../core/documents/html.ts'
import { printPage } from '../core/documents/page.ts'
import {
  facts,
  lineTable,
  paragraph,
  person,
  signatures,
  stamp,
  totals,
} from '../core/documents/page-elements.ts'
import { bothNames, createPaper, type Paper, type Text } from '../core/documents/paper.ts'
import { printStickers, type StickerField } from '../core/documents/stickers.ts'
import type { Environment } from '../core/environment.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { codeOfJob } from '../trade/paper/codes.ts'
import { listWholeJobs, readWholeJob, type WholeJob } from './jobs.ts'
import { billOf, warrantyOf } from './public-status.ts'
import { joinWords, ownDevice, problemOf, receivedWords, repairStatusWords } from './words.ts'

/** Prints the slip for the customer and the sticker for his phone. */
export const papers = ({ PUBLIC_URL }: Environment) =>
  defineRoutes((on) => {
    on.get('/repairs/:id/job-sheet', { who: shopStaff }, async (tx, asker, { id, ...query }) => {
      const paper = await createPaper(tx, asker, query)
      const job = await readWholeJob(tx, asker, id)
      const customer = job.party_id ? await readKhata(tx, asker.shop, job.party_id) : null
      return printJobSheet(paper, job, customer, PUBLIC_URL)
    })
    on.get('/labels/repairs', { who: shopStaff }, printRepairStickers)
  })

const cameWith = (job: WholeJob) =>
  job.received_accessories.length
    ? joinWords(job.received_accessories.map((item) => receivedWords[item]))
    : null

const bringSlip = {
  en: 'Please bring this slip when you come for your phone.',
  ur: 'موبائل لینے آئیں تو یہ پرچی ساتھ لائیں۔',
}

function printJobSheet(paper: Paper, job: WholeJob, customer: Khata | null, publicUrl: string | undefined) {
  const { final, bill, paid, left, owed, to_khata } = billOf(job)
  const warranty = warrantyOf(job)
  const isCalledOff = job.status === 'cancelled' || job.status === 'returned_unrepaired'
  const money = (en: string, ur: string, rupees: Rupees, more = {}) =>
    rupees > 0 && figure('rupees', en, ur, rupees, more)
  const pieces = [
    isCalledOff && stamp(paper, repairStatusWords[job.status]),
    person(paper, {
      name: customer ? bothNames(customer.name, customer.name_ur) : ownDevice(paper),
      details: [customer?.phone],
    }),
    facts(paper, [
      figure('text', 'Phone', 'موبائل', job.device_desc),
      figure('code', 'IMEI', 'IMEI', job.imei),
      figure('day', 'Date in', 'آمد کی تاریخ', job.day),
      figure('day', 'Ready by', 'کب تک تیار', job.promised_at),
      figure('text', 'Problem', 'خرابی', problemOf(job)),
      figure('text', 'Came with', 'ساتھ آیا', cameWith(job) ?? { en: 'Nothing', ur: 'کچھ نہیں' }),
      figure('count', 'Warranty (days)', 'وارنٹی (دن)', job.warranty_days || null),
      figure('day', 'Warranty from', 'وارنٹی کب سے', warranty?.from),
      figure('day', 'Warranty until', 'وارنٹی کب تک', warranty?.until),
    ]),
    !isCalledOff &&
      job.parts.length > 0 &&
      lineTable(
        paper,
        table(job.parts, [
          column('text', 'Part', 'پرزہ', (part) => part.description),
          column('count', 'Qty', 'تعداد', (part) => part.qty),
          column('money', 'Amount', 'رقم', (part) => part.qty * toPaisa(part.unit_price)),
        ]),
      ),
    totals(paper, [
      !isCalledOff && money('Work charge', 'مزدوری', job.labour),
      final
        ? money('Bill', 'بل', bill)
        : money('Likely cost', 'اندازاً خرچ', bill, { noSecret: 'It is what the customer was told.' }),
      job.status === 'delivered' ? money('Paid', 'ادا شدہ', job.paid) : money('Advance', 'ایڈوانس', job.paid),
      money('From your khata', 'آپ کے کھاتے سے', paid - job.paid),
      money('To your khata', 'آپ کے کھاتے میں', to_khata),
      job.party_id !== null && money('Left to pay', 'باقی رقم', left, { strong: true }),
      money('Owed to the customer', 'گاہک کو دینے ہیں', owed, { strong: true }),
    ]),
    html`<div style="text-align:center;margin:4mm 0">${barcode(codeOfJob(job))}</div>`,
    job.party_id &&
      !isCalledOff &&
      job.status !== 'delivered' &&
      paragraph(paper, adaptToGoods(bringSlip, paper.goods)),
    job.party_id &&
      signatures(paper, [{ name: { en: 'Customer', ur: 'گاہک' } }, { name: { en: 'Shop', ur: 'دکان' } }]),
  ]
  return printPage(paper, {
    title: { en: 'Repair slip', ur: 'مرمت کی پرچی' },
    subtitle: job.no,
    body: html`${pieces}`,
    forCustomer: true,
    ...(publicUrl && job.status_token && { qr: `${publicUrl}/r/${job.status_token}` }),
    qrSays: { en: 'Scan to see how your repair stands', ur: 'مرمت کا حال دیکھنے کے لیے اسکین کریں' },
  })
}

async function printRepairStickers(tx: Transaction, asker: Asker, query: RequestTo<'GET /labels/repairs'>) {
  const paper = await createPaper(tx, asker, query)
  const jobs = await listWholeJobs(tx, asker, query.ids)
  if (!jobs.length) throw new Refusal('not_found')
  const noted = await tx.list<{ job_id: string; notes: string }>(sql`
    select job_id, notes from lab_trip
    where shop_id = ${asker.shop} and job_id = any(${query.ids}::uuid[]) and status = 'at_lab'`)

  type Field = StickerField<WholeJob>
  const named = (en: string, ur: string, value: (job: WholeJob) => Text | null | undefined): Field => ({
    look: 'small',
    text(job) {
      const said = value(job)
      return said && `${paper.say({ en, ur })}: ${paper.say(said)}`
    },
  })
  const money = (rupees: Rupees) => (rupees > 0 ? paper.rupees(rupees) : null)
  const fields: Record<RepairStickerField, Field> = {
    shop: { look: 'line', text: () => bothNames(paper.settings.name, paper.settings.name_ur) },
    no: { look: 'title', text: (job) => job.no, essential: true },
    barcode: { look: 'barcode', text: (job) => job.no, essential: true },
    customer: {
      look: 'small',
      text: (job) => job.party_name ?? ownDevice(paper),
      essential: true,
    },
    phone: { look: 'small', text: (job) => job.party_phone },
    device: { look: 'line', text: (job) => job.device_desc },
    imei: { look: 'small', text: (job) => job.imei },
    fault: { look: 'small', text: problemOf },
    accessories: named('With', 'ساتھ', cameWith),
    received: named('In', 'آمد', (job) => formatDay(job.day)),
    promised: named('Ready by', 'تیار', (job) => job.promised_at && formatDay(job.promised_at)),
    estimate: named('Estimate', 'اندازہ', (job) => money(job.estimate)),
    advance: named('Advance', 'ایڈوانس', (job) => money(job.advance)),
    left: named('Left', 'باقی', (job) => job.party_id && money(billOf(job).left)),
    lab: named('Lab', 'لیب', (job) => job.at_lab?.lab_name),
    notes: {
      look: 'small',
      text: (job) => noted.find(({ job_id }) => job_id === job.id)?.notes ?? job.at_lab?.problem,
    },
  }
  return printStickers(paper, query, jobs, fields, { inAskedOrder: true })
}
