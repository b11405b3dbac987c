import { roundDownRupees, sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import { paymentMethodWords } from '../../books/entry-words.ts'
import { amountInWords } from '../../core/documents/amount-in-words.ts'
import { qrCode } from '../../core/documents/codes.ts'
import { column, figure, table } from '../../core/documents/content.ts'
import { html, ltr } from '../../core/documents/html.ts'
import { printPage } from '../../core/documents/page.ts'
import {
  billLineTable,
  heading,
  labelledValues,
  paragraph,
  renderPerson,
  signatures,
  stamp,
  summarySentence,
  totals,
} from '../../core/documents/page-elements.ts'
import { bilingualName, createPaper, type Paper } from '../../core/documents/paper.ts'
import type { Environment } from '../../core/environment.ts'
import { defineRoutes, shopStaff } from '../../core/http/requests.ts'
import { describePaymentDetails } from '../../money/receipt.ts'
import { type PlanWithStatus, readPlan } from '../installments/plans.ts'
import { type IssuedBill, readIssuedBill } from './bill.ts'
import { receiptCode } from './codes.ts'
import { renderLines } from './receipt-lines.ts'

/** Prints the customer's receipt, on a roll or on A4. */
export const saleReceipts = ({ PUBLIC_URL }: Environment) =>
  defineRoutes((on) => {
    on.get('/sales/:id/receipt', { who: shopStaff }, async (tx, asker, { id, ...query }) => {
      const paper = await createPaper(tx, asker, query)
      const bill = await readIssuedBill(tx, asker.shop, id)
      const plan = bill.plan_id ? await readPlan(tx, asker, bill.plan_id) : null
      return printPage(paper, {
        title: bill.tax_paisa
          ? { en: 'Sales tax invoice', ur: 'سیلز ٹیکس انوائس' }
          : { en: 'Invoice', ur: 'سیل بل' },
        subtitle: bill.no,
        body: renderBill(paper, bill, plan),
        forCustomer: true,
        qr: receiptCode({ id, ...bill }, PUBLIC_URL),
        qrCaption: PUBLIC_URL && { en: 'Scan to check this bill', ur: 'بل کی تصدیق کے لیے اسکین کریں' },
      })
    })
  })

export const walkInWords = { en: 'Walk-in customer', ur: 'عام گاہک' }

function renderBill(paper: Paper, bill: IssuedBill, plan: PlanWithStatus | null) {
  const { customer, replaced_by: successorNo } = bill
  const isDeleted = bill.status === 'void'
  const paymentMethod = bill.at_counter_paisa ? paymentMethodWords[bill.payment?.method ?? 'cash'] : null
  const sections = [
    isDeleted && stamp(paper, { en: 'DELETED', ur: 'ڈیلیٹ شدہ' }),
    renderPerson(
      paper,
      customer
        ? { name: bilingualName(customer.name, customer.name_ur), details: [customer.phone] }
        : { name: walkInWords },
    ),
    labelledValues(paper, [
      figure('moment', 'Date', 'تاریخ', bill.at),
      figure('text', 'Sold by', 'سیلز مین', bill.sold_by),
      figure('text', 'Paid by', 'ادائیگی کا طریقہ', paymentMethod),
      ...describePaymentDetails(bill.payment),
      figure('code', 'Replaced by', 'اس کی جگہ نیا بل', successorNo),
      figure('code', 'Corrects bill', 'اس بل کی درستی', bill.corrects.join(', ')),
    ]),
    renderLines(paper, bill),
  ]
  const closingSections = [
    renderTotals(paper, bill),
    html`<div class="sums">${!isDeleted && renderPayments(paper, bill)}<div>${summarySentence(paper, describeStatus(paper, bill))}</div></div>`,
    plan && renderPlan(paper, plan),
    renderTaxAuthoritySeal(paper, bill),
    paper.format === 'a4' &&
      !isDeleted &&
      signatures(paper, [
        { name: { en: 'Customer', ur: 'گاہک' } },
        ...(plan?.guarantor_name ? [{ name: { en: 'Guarantor', ur: 'ضامن' } }] : []),
        { name: { en: 'For the shop', ur: 'دکان کی طرف سے' } },
      ]),
  ]
  // Keep the total on the same sheet as the signatures, so that nobody signs a sheet without an amount.
  return html`${sections}<div class="closing">${closingSections}</div>`
}

function renderTotals(paper: Paper, bill: IssuedBill) {
  const { lines, discount_paisa: discount, tax_paisa: tax, total_paisa: total } = bill
  const taxRates = [...new Set(lines.filter((line) => line.tax_paisa).map((line) => line.tax_rate))].sort(
    (a, b) => b - a,
  )
  const { tax_enabled, phones_tax_at_import } = paper.settings
  const hasPhoneTaxedAtImport =
    (bill.tax_rate > 0 || (tax_enabled && phones_tax_at_import)) &&
    lines.some((line) => line.unit?.category === 'phone' && !line.tax_rate)
  const remarks = [
    amountInWords(total, paper.lang),
    lines.some((line) => line.tax_inclusive) &&
      (lines.every((line) => line.tax_inclusive || !line.tax_paisa)
        ? { en: 'Prices include sales tax.', ur: 'قیمتوں میں سیلز ٹیکس شامل ہے۔' }
        : { en: 'Some prices include sales tax.', ur: 'کچھ قیمتوں میں سیلز ٹیکس شامل ہے۔' }),
    hasPhoneTaxedAtImport && {
      en: 'Sales tax on phones was paid at import.',
      ur: 'موبائل فون پر سیلز ٹیکس درآمد کے وقت ادا ہو چکا ہے۔',
    },
  ]
  const totalsTable = totals(paper, [
    (discount > 0 || bill.subtotal_paisa !== total - tax) &&
      figure('money', 'Subtotal', 'میزان', bill.subtotal_paisa),
    discount > 0 && figure('money', 'Discount', 'رعایت', -discount),
    tax > 0 && figure('money', 'Total without tax', 'ٹیکس کے بغیر کل', total - tax),
    ...taxRates.map((rate) =>
      figure(
        'money',
        `Sales tax ${rate}%`,
        `سیلز ٹیکس ${rate} فیصد`,
        sumOf(lines, (line) => (line.tax_rate === rate ? line.tax_paisa : 0)),
      ),
    ),
    figure('money', 'Total', 'کل رقم', total, { strong: true }),
  ])
  return html`<div class="sums">${totalsTable}<div>${remarks.map((remark) => remark && html`<p class="note">${paper.localize(remark)}</p>`)}</div></div>`
}

/** Lists what was paid with the bill and after it, and what is left to pay. */
function renderPayments(paper: Paper, bill: IssuedBill) {
  const {
    tendered_paisa: tendered,
    at_counter_paisa: paid,
    change_for_udhaar_paisa: keptChange,
    due_paisa: due,
  } = bill
  const figureIfPositive = (en: string, ur: string, paisa: number) =>
    paisa > 0 && figure('money', en, ur, paisa)
  const change = tendered ? toPaisa(roundDownRupees(toRupees(tendered - paid - keptChange))) : 0
  return totals(paper, [
    figureIfPositive('Old phone in exchange', 'ایکسچینج میں پرانا موبائل', bill.trade_in_paisa),
    (change > 0 || keptChange > 0) && figureIfPositive('Cash given', 'دی گئی نقدی', tendered ?? 0),
    figureIfPositive('Paid', 'ادا شدہ', paid),
    figureIfPositive('Kept against old udhaar', 'پرانے ادھار میں جمع', keptChange),
    figureIfPositive('Change', 'واپس دی گئی رقم', change),
    figureIfPositive('Kept as advance', 'ایڈوانس جمع', bill.advance_paisa),
    ...bill.from_khata.map(({ name, paisa }) => figure('money', name.en, name.ur, paisa)),
    figureIfPositive('Paid later', 'بعد میں ادا', bill.paid_later_paisa),
    figureIfPositive('Goods returned', 'مال واپس', bill.returned_paisa),
    ...bill.refund.map(({ name, paisa }) => figure('money', name.en, name.ur, paisa, { part: true })),
    figureIfPositive('Your money with the shop', 'دکان کے پاس آپ کی رقم', bill.free_money_paisa),
    due > 0 && figure('money', 'Left to pay', 'باقی رقم', due, { strong: true }),
    due > 0 && figure('day', 'Promised by', 'وعدے کی تاریخ', bill.due_date),
  ])
}

function describeStatus(paper: Paper, { status, due_paisa, free_money_paisa, plan_id }: IssuedBill) {
  if (status === 'void') return { en: 'This bill no longer counts.', ur: 'یہ بل منسوخ ہو چکا ہے۔' }
  if (status === 'returned')
    return { en: 'Everything on this bill was returned.', ur: 'اس بل کا سارا مال واپس ہو چکا ہے۔' }
  if (!due_paisa)
    return free_money_paisa
      ? { en: 'Nothing is left to pay. Thank you!', ur: 'کچھ ادا کرنا باقی نہیں۔ شکریہ!' }
      : { en: 'Paid in full. Thank you!', ur: 'پوری رقم ادا ہو گئی۔ شکریہ!' }
  const due = paper.formatPaisa(due_paisa)
  return plan_id
    ? { en: `${due} is to be paid in installments.`, ur: `${due} قسطوں میں ادا ہوں گے۔` }
    : { en: `${due} is left to pay.`, ur: `${due} ادا کرنا باقی ہیں۔` }
}

function renderPlan(paper: Paper, plan: PlanWithStatus) {
  const hasPayments = plan.dues.some((due) => due.paid_paisa)
  const { dues } = plan
  // On A4, print the installments in two columns, so that even a plan of a year fits on the sheet that is signed.
  const needsTwoColumns = paper.format === 'a4' && dues.length > 4
  const half = Math.ceil(dues.length / 2)
  const columns = needsTwoColumns ? [dues.slice(0, half), dues.slice(half)] : [dues]
  const renderDues = (columnDues: typeof dues) =>
    billLineTable(
      paper,
      table(columnDues, [
        column('code', 'No.', 'قسط', (due) => String(due.seq)),
        column('day', 'Due on', 'تاریخ', (due) => due.due_date),
        column('money', 'Amount', 'رقم', (due) => due.amount_paisa),
        hasPayments && column('money', 'Paid', 'ادا', (due) => due.paid_paisa || null),
      ]),
    )
  return html`<div class="plan">${[
    heading(paper, { en: 'Installment plan', ur: 'قسطوں کی تفصیل' }),
    html`<div class="dues">${columns.map(renderDues)}</div>`,
    labelledValues(paper, [
      figure('text', 'Guarantor', 'ضامن', plan.guarantor_name),
      figure('code', 'Guarantor’s phone', 'ضامن کا فون', plan.guarantor_phone),
      figure('code', 'Guarantor’s CNIC', 'ضامن کا شناختی کارڈ', plan.guarantor_cnic),
    ]),
  ]}</div>`
}

function renderTaxAuthoritySeal(paper: Paper, { fbr, status }: IssuedBill) {
  if (!fbr || (!fbr.no && (status === 'void' || status === 'returned'))) return null
  if (!fbr.no)
    return html`<div class="seal">${paragraph(paper, { en: 'FBR: waiting to be sent', ur: 'ایف بی آر: بھیجنا باقی ہے' })}</div>`
  const testNote =
    fbr.is_test &&
    html`<p>${paper.localize({ en: 'Test only (sandbox)', ur: 'صرف آزمائشی (سینڈ باکس)' })}</p>`
  return html`<div class="seal"><p><b>FBR Digital Invoicing System</b></p><p>${ltr(fbr.no)}</p>${testNote}${qrCode(fbr.no)}</div>`
}
