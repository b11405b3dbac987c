import type { Day } from '../../contract/days.ts'
import type { Direction, PaymentDetails, PaymentMethod } from '../../contract/money/payments.ts'
import { type Paisa, sumOf, toPaisa } from '../../contract/money.ts'
import { paymentMethodWords, translateMemo } from '../books/entry-words.ts'
import { readKhata } from '../books/khata.ts'
import { describeWhoOwes } from '../books/who-owes.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { column, type Figure, figure, table } from '../core/documents/content.ts'
import { formatNumber } from '../core/documents/format.ts'
import { html } from '../core/documents/html.ts'
import { printPage } from '../core/documents/page.ts'
import {
  billLineTable,
  labelledValues,
  largeAmount,
  renderPerson,
  stamp,
  summarySentence,
} from '../core/documents/page-elements.ts'
import { bilingualName, createPaper, type Text } from '../core/documents/paper.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import type { DebtType } from './open-debts.ts'

export const receipts = defineRoutes((on) => {
  on.get('/payments/:id/receipt', { who: shopStaff }, printReceipt)
})

async function printReceipt(
  tx: Transaction,
  asker: Asker,
  { id, ...query }: RequestTo<'GET /payments/:id/receipt'>,
) {
  const paper = await createPaper(tx, asker, query)
  const payment = await readPaymentRow(tx, asker.shop, id)
  const party = await readKhata(tx, asker.shop, payment.party_id)
  const paidDocuments = await listPaidDocuments(tx, asker.shop, id, payment)
  const isDeleted = payment.voided_at !== null
  const balanceText = describeWhoOwes(paper, party, payment.balance_after_paisa)

  const sections = [
    isDeleted && stamp(paper, { en: 'DELETED', ur: 'ڈیلیٹ شدہ' }),
    renderPerson(paper, { name: bilingualName(party.name, party.name_ur), details: [party.phone] }),
    largeAmount(paper, payment.amount_paisa, { gone: isDeleted }),
    labelledValues(paper, [
      figure('day', 'Date', 'تاریخ', payment.day),
      figure('text', 'Paid by', 'ادائیگی کا طریقہ', paymentMethodWords[payment.method]),
      ...describePaymentDetails(payment.details),
      figure('day', 'To be returned by', 'واپسی کی تاریخ', payment.due_date),
      figure('text', 'Note', 'نوٹ', translateMemo(payment.notes)),
    ]),
    paidDocuments.length > 0 &&
      billLineTable(
        paper,
        table(paidDocuments, [
          column('text', 'Set against', 'کس پر لگی', (part) => part.label),
          column('money', 'Amount', 'رقم', (part) => part.paisa, {
            // What is paid on a purchase can be the cost of a phone.
            secret: payment.direction === 'out',
            ...(paidDocuments.length > 1 && { total: 'sum' }),
          }),
        ]),
      ),
    // Leave out the balance if the payment was deleted: it would be wrong.
    !isDeleted &&
      summarySentence(paper, {
        en: `After this payment:\n${balanceText.en}`,
        ur: `اس ادائیگی کے بعد:\n${balanceText.ur}`,
      }),
  ]
  return printPage(paper, {
    title: receiptTitles[payment.is_lending ? 'lending' : 'payment'][payment.direction],
    subtitle: payment.no,
    body: html`${sections}`,
    forCustomer: true,
    qr: payment.no,
  })
}

interface PaymentRow {
  no: string
  party_id: string
  day: Day
  direction: Direction
  is_lending: boolean
  amount_paisa: Paisa
  balance_after_paisa: Paisa
  method: PaymentMethod
  details: PaymentDetails | null
  notes: string | null
  due_date: Day | null
  voided_at: Date | null
}

function readPaymentRow(tx: Transaction, shop: string, id: string): Promise<PaymentRow> {
  return tx.read<PaymentRow>(sql`
    select no, party_id, day, direction, is_lending, amount_paisa, balance_after_paisa, method, details, notes, due_date,
      voided_at
    from payment where shop_id = ${shop} and id = ${id}`)
}

interface PaidDocument {
  label: Text
  paisa: Paisa
}

/** Everything that the payment paid when it was made. What its money paid later is left out. */
async function listPaidDocuments(
  tx: Transaction,
  shop: string,
  id: string,
  payment: PaymentRow,
): Promise<PaidDocument[]> {
  const paidDebts = await tx.list<{ type: DebtType; no: string; paisa: Paisa }>(sql`
    select document_type as type, document_no as no, sum(part.amount_paisa)::bigint as paisa
    from settlement part
    join debt on debt.shop_id = part.shop_id and document_id = case when debit_id = ${id} then credit_id else debit_id end
    where part.shop_id = ${shop} and made_by = ${id} and ${id} in (debit_id, credit_id)
    group by document_type, document_no order by min(part.id)`)
  const paidDocuments = paidDebts.map(({ type, no, paisa }) => ({
    label: type === 'lending' ? { en: `Len-den ${no}`, ur: `لین دین ${no}` } : no,
    paisa,
  }))
  const remainingAmount = payment.amount_paisa - sumOf(paidDocuments, (part) => part.paisa)
  return paidDocuments.length && remainingAmount > 0
    ? [...paidDocuments, { label: { en: 'The khata', ur: 'کھاتہ' }, paisa: remainingAmount }]
    : paidDocuments
}

/** The details of a payment that was not in cash, such as the bank and the reference. */
export function describePaymentDetails(details: PaymentDetails | null): Figure[] {
  if (!details) return []
  const reference = figure('code', 'Reference', 'ریفرنس', details.reference)
  if (details.method === 'online') return [figure('text', 'Bank', 'بینک', details.bank), reference]
  if (details.method === 'cheque')
    return [
      figure('text', 'Bank', 'بینک', details.bank),
      figure('code', 'Cheque no.', 'چیک نمبر', details.reference),
      figure('day', 'Cheque date', 'چیک کی تاریخ', details.cheque_date),
    ]
  return [
    figure('text', 'Sent by', 'بھیجنے والا', details.sender_name),
    figure('text', 'Country', 'ملک', details.country),
    figure(
      'code',
      'Amount sent',
      'بھیجی گئی رقم',
      `${formatNumber(details.foreign_amount)} ${details.currency}`,
    ),
    figure('count', 'Rate', 'ریٹ', details.rate),
    figure('text', 'Service', 'سروس', details.service),
    figure('money', 'Service fee', 'سروس فیس', details.fee ? toPaisa(Number(details.fee)) : null),
    reference,
  ]
}

const receiptTitles = {
  payment: {
    in: { en: 'Money received', ur: 'رقم وصول ہوئی' },
    out: { en: 'Money paid', ur: 'رقم ادا کی' },
  },
  lending: {
    in: { en: 'Len-den: money taken', ur: 'لین دین: رقم لی' },
    out: { en: 'Len-den: money given', ur: 'لین دین: رقم دی' },
  },
}
