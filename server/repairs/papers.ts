import { addDays, shopDay } from '../../contract/days.ts'
import { type Rupees, toPaisa } from '../../contract/money.ts'
import type { RepairStickerField } from '../../contract/repairs/values.ts'
import { type Khata, readKhata } from '../books/khata.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { barcode } from '../core/documents/codes.ts'
import { column, figure, table } from '../core/documents/content.ts'
import { formatDay } from '../core/documents/format.ts'
import { html } from '../core/documents/html.ts'
import { printPage } from '../core/documents/page.ts'
import {
  billLineTable,
  labelledValues,
  paragraph,
  renderPerson,
  signatures,
  stamp,
  totals,
} from '../core/documents/page-elements.ts'
import { bilingualName, createPaper, type Paper, type Text } from '../core/documents/paper.ts'
import { logStickers, printStickers, type StickerField } from '../core/documents/stickers.ts'
import type { Environment } from '../core/environment.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { repairSlipCode } from '../trade/paper/codes.ts'
import { computeBill } from './public-status.ts'
import { listRepairDetails, type RepairDetails, readRepairDetails } from './repairs.ts'
import { describeProblem, joinWords, ownDeviceWords, receivedItemWords, repairStatusWords } from './words.ts'

/** Prints the slip for the customer and the sticker for his phone. */
export const papers = ({ PUBLIC_URL }: Environment) =>
  defineRoutes((on) => {
    on.get('/repairs/:id/job-sheet', { who: shopStaff }, async (tx, asker, { id, ...query }) => {
      const paper = await createPaper(tx, asker, query)
      const repair = await readRepairDetails(tx, asker, id)
      const customer = repair.party_id ? await readKhata(tx, asker.shop, repair.party_id) : null
      return printRepairSlip(paper, repair, customer, PUBLIC_URL)
    })
    on.get('/labels/repairs', { who: shopStaff }, printRepairStickers)
  })

const describeReceivedItems = (repair: RepairDetails) =>
  repair.received_accessories.length
    ? joinWords(repair.received_accessories.map((item) => receivedItemWords[item]))
    : null

const bringSlipWords = {
  en: 'Please bring this slip when you come for your phone.',
  ur: 'موبائل لینے آئیں تو یہ پرچی ساتھ لائیں۔',
}

/** The warranty starts on the day when the customer got his phone back. */
function findLastWarrantyDay({ status, status_log, warranty_days }: RepairDetails) {
  const delivery = status_log.findLast(({ to_status }) => to_status === 'delivered')
  return status === 'delivered' && warranty_days && delivery
    ? addDays(shopDay(new Date(delivery.at)), warranty_days)
    : null
}

function printRepairSlip(
  paper: Paper,
  repair: RepairDetails,
  customer: Khata | null,
  publicUrl: string | undefined,
) {
  const { final: isFinalBill, bill, paid, left: unpaid } = computeBill(repair)
  const isCalledOff = repair.status === 'cancelled' || repair.status === 'returned_unrepaired'
  // Some shops note only the last digits of an IMEI. A serial number has letters.
  const numberLabel = /[a-z]/i.test(repair.imei ?? '') ? 'S/N' : 'IMEI'
  const figureIfPositive = (en: string, ur: string, rupees: Rupees, options = {}) =>
    rupees > 0 && figure('rupees', en, ur, rupees, options)
  const sections = [
    isCalledOff && stamp(paper, repairStatusWords[repair.status]),
    renderPerson(paper, {
      name: customer ? bilingualName(customer.name, customer.name_ur) : ownDeviceWords,
      details: [customer?.phone],
    }),
    labelledValues(paper, [
      figure('text', 'Phone', 'موبائل', repair.device_desc),
      figure('code', numberLabel, numberLabel, repair.imei),
      figure('day', 'Date in', 'آمد کی تاریخ', repair.day),
      figure('day', 'Ready by', 'کب تک تیار', repair.promised_at),
      figure('text', 'Problem', 'خرابی', describeProblem(repair)),
      figure(
        'text',
        'Came with',
        'ساتھ آیا',
        describeReceivedItems(repair) ?? { en: 'Nothing', ur: 'کچھ نہیں' },
      ),
      figure('count', 'Warranty (days)', 'وارنٹی (دن)', repair.warranty_days || null),
      figure('day', 'Warranty until', 'وارنٹی کب تک', findLastWarrantyDay(repair)),
    ]),
    !isCalledOff &&
      repair.parts.length > 0 &&
      billLineTable(
        paper,
        table(repair.parts, [
          column('text', 'Part', 'پرزہ', (part) => part.description),
          column('count', 'Qty', 'تعداد', (part) => part.qty),
          column('money', 'Amount', 'رقم', (part) => part.qty * toPaisa(part.unit_price)),
        ]),
      ),
    totals(paper, [
      !isCalledOff && figureIfPositive('Work charge', 'مزدوری', repair.labour),
      isFinalBill
        ? figureIfPositive('Bill', 'بل', bill)
        : figureIfPositive('Likely cost', 'اندازاً خرچہ', bill, {
            noSecret: 'It is what the customer was told.',
          }),
      repair.status === 'delivered'
        ? figureIfPositive('Paid', 'ادا شدہ', repair.paid)
        : figureIfPositive('Advance', 'ایڈوانس', repair.paid),
      figureIfPositive('From your khata', 'آپ کے کھاتے سے', paid - repair.paid),
      repair.party_id !== null && figureIfPositive('Left to pay', 'باقی رقم', unpaid, { strong: true }),
    ]),
    html`<div style="text-align:center;margin:4mm 0">${barcode(repairSlipCode(repair))}</div>`,
    repair.party_id && !isCalledOff && repair.status !== 'delivered' && paragraph(paper, bringSlipWords),
    repair.party_id &&
      signatures(paper, [{ name: { en: 'Customer', ur: 'گاہک' } }, { name: { en: 'Shop', ur: 'دکان' } }]),
  ]
  return printPage(paper, {
    title: { en: 'Repair slip', ur: 'مرمت کی پرچی' },
    subtitle: repair.no,
    body: html`${sections}`,
    forCustomer: true,
    ...(publicUrl && repair.status_token && { qr: `${publicUrl}/r/${repair.status_token}` }),
    qrCaption: { en: 'Scan to see how your repair stands', ur: 'مرمت کا حال دیکھنے کے لیے اسکین کریں' },
  })
}

async function printRepairStickers(tx: Transaction, asker: Asker, query: RequestTo<'GET /labels/repairs'>) {
  const paper = await createPaper(tx, asker, query)
  const repairs = await listRepairDetails(tx, asker, query.ids)
  if (!repairs.length) throw new Refusal('not_found')
  const labNotes = await tx.list<{ job_id: string; notes: string }>(sql`
    select job_id, notes from lab_trip
    where shop_id = ${asker.shop} and job_id = any(${query.ids}::uuid[]) and status = 'at_lab'`)
  await logStickers(
    tx,
    asker,
    query,
    repairs.map(({ no }) => no),
  )

  type Field = StickerField<RepairDetails>
  const createLabelledField = (
    en: string,
    ur: string,
    getText: (repair: RepairDetails) => Text | null | undefined,
  ): Field => ({
    style: 'small',
    text(repair) {
      const value = getText(repair)
      return value && `${paper.localize({ en, ur })}: ${paper.localize(value)}`
    },
  })
  const formatAmount = (rupees: Rupees) => (rupees > 0 ? paper.formatRupees(rupees) : null)
  const fields: Record<RepairStickerField, Field> = {
    shop: { style: 'line', text: () => bilingualName(paper.settings.name, paper.settings.name_ur) },
    no: { style: 'title', text: (repair) => repair.no, isOnSmallStickers: true },
    barcode: { style: 'barcode', text: (repair) => repair.no, isOnSmallStickers: true },
    customer: {
      style: 'small',
      text: (repair) => repair.party_name ?? ownDeviceWords,
      isOnSmallStickers: true,
    },
    phone: { style: 'small', text: (repair) => repair.party_phone },
    device: { style: 'line', text: (repair) => repair.device_desc },
    imei: { style: 'small', text: (repair) => repair.imei },
    fault: { style: 'small', text: describeProblem },
    accessories: createLabelledField('With', 'ساتھ', describeReceivedItems),
    received: createLabelledField('In', 'آمد', (repair) => formatDay(repair.day)),
    promised: createLabelledField(
      'Ready by',
      'تیار',
      (repair) => repair.promised_at && formatDay(repair.promised_at),
    ),
    estimate: createLabelledField('Estimate', 'اندازہ', (repair) => formatAmount(repair.estimate)),
    advance: createLabelledField('Advance', 'ایڈوانس', (repair) => formatAmount(repair.advance)),
    left: createLabelledField(
      'Left',
      'باقی',
      (repair) => repair.party_id && formatAmount(computeBill(repair).left),
    ),
    lab: createLabelledField('Lab', 'لیب', (repair) => repair.at_lab?.lab_name),
    notes: {
      style: 'small',
      text: (repair) => labNotes.find(({ job_id }) => job_id === repair.id)?.notes ?? repair.at_lab?.problem,
    },
  }
  return printStickers(paper, query, repairs, fields, { keepsChosenOrder: true })
}
