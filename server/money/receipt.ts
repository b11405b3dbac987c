import type { Day } from '../../contract/days.ts'
import type { Direction, PaymentDetails, PaymentMethod } from '../../contract/ledger/payments.ts'
import { type Paisa, sumOf, toPaisa } from '../../contract/money.ts'
import { memoWords, wayWords } from '../books/entry-words.ts'
import { readKhata } from '../books/khata.ts'
import { sayWhoOwes } from '../books/who-owes.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { column, type Figure, figure, table } from '../core/documents/content.ts'
import { numberText } from '../core/documents/format.ts'
import { html } from '../core/documents/html.ts'
import { printPage } from '../core/documents/page.ts'
import { bothNames, type Text, takePaper } from '../core/documents/paper.ts'
import { facts, largeAmount, lineTable, person, result, stamp } from '../core/documents/pieces.ts'
import { type Asker, type RequestTo, shopStaff, subject } from '../core/http/requests.ts'
import { listAllocations } from './allocations.ts'
import { sumByDocument } from './payments.ts'
import { readFreeMoney } from './recount.ts'

/** The paper that a payment or len-den entry is given with. */
export const receipts = subject((on) => {
  on.get('/payments/:id/receipt', { who: shopStaff }, printReceipt)
})

async function printReceipt(
  tx: Transaction,
  asker: Asker,
  { id, ...query }: RequestTo<'GET /payments/:id/receipt'>,
) {
  const paper = await takePaper(tx, asker, query)
  const payment = await readPaid(tx, asker.shop, id)
  const party = await readKhata(tx, asker.shop, payment.party_id)
  const parts = await listParts(tx, asker.shop, id, payment)
  const isDeleted = payment.voided_at !== null
  const owing = sayWhoOwes(paper, party, payment.balance_after_paisa)

  const pieces = [
    isDeleted && stamp(paper, { en: 'DELETED', ur: 'ڈیلیٹ شدہ' }),
    person(paper, { name: bothNames(party.name, party.name_ur), details: [party.phone] }),
    largeAmount(paper, payment.amount_paisa, { gone: isDeleted }),
    facts(paper, [
      figure('day', 'Date', 'تاریخ', payment.day),
      figure('text', 'Paid by', 'ادائیگی کا طریقہ', wayWords[payment.method]),
      ...describeWay(payment.details),
      figure('day', 'To be returned by', 'واپسی کی تاریخ', payment.due_date),
      figure('text', 'Note', 'نوٹ', memoWords(payment.notes)),
    ]),
    parts.length > 0 &&
      lineTable(
        paper,
        table(parts, [
          column('text', 'Set against', 'کس پر لگی', (part) => part.what),
          column('money', 'Amount', 'رقم', (part) => part.paisa, parts.length > 1 ? { total: 'sum' } : {}),
        ]),
      ),
    // Of a deleted payment it would claim a khata that is not so.
    !isDeleted &&
      result(paper, { en: `After this payment:\n${owing.en}`, ur: `اس ادائیگی کے بعد:\n${owing.ur}` }),
  ]
  return printPage(paper, {
    title: titles[payment.is_lending ? 'lending' : 'payment'][payment.direction],
    subtitle: payment.no,
    body: html`${pieces}`,
    forCustomer: true,
    qr: payment.no,
  })
}

interface Paid {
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

function readPaid(tx: Transaction, shop: string, id: string): Promise<Paid> {
  return tx.read<Paid>(sql`
    select no, party_id, day, direction, is_lending, amount_paisa, balance_after_paisa, method, details, notes, due_date,
      voided_at
    from payment where shop_id = ${shop} and id = ${id}`)
}

/**
 * All that it was set against when it moved: bills, what it paid of repairs, lab charges and returns, and the len-den that it
 * brought back. What was set against its money later is no part of this paper.
 */
async function listParts(tx: Transaction, shop: string, id: string, payment: Paid) {
  if (payment.voided_at) return []
  const { items, covers, returned } = await readFreeMoney(tx, shop, payment.party_id)
  const placeOf = (which: string) => items.findIndex((item) => item.id === which)
  const covered = covers.filter((part) => part.payment_id === id && placeOf(part.document_id) < placeOf(id))
  const numbers = await tx.list<{ id: string; no: string }>(sql`
    select document_id as id, document_no as no from debt
    where shop_id = ${shop} and document_id = any(${covered.map((part) => part.document_id)}::uuid[])`)
  const parts: { what: Text; paisa: Paisa }[] = [
    ...sumByDocument((await listAllocations(tx, shop, id)).filter(({ adjusted }) => !adjusted)).map(
      (part) => ({ what: part.document_no, paisa: toPaisa(part.amount) }),
    ),
    ...covered.map((part) => ({
      what: numbers.find((document) => document.id === part.document_id)!.no,
      paisa: part.amount_paisa,
    })),
    ...returned
      .filter((part) => part.payment_id === id)
      .map((part) => {
        const { no } = items[placeOf(part.loan_id)]!
        return { what: { en: `Len-den ${no}`, ur: `لین دین ${no}` }, paisa: part.amount_paisa }
      }),
  ]
  const rest = payment.amount_paisa - sumOf(parts, (part) => part.paisa)
  return parts.length && rest > 0
    ? [...parts, { what: { en: 'The khata', ur: 'کھاتہ' }, paisa: rest }]
    : parts
}

/** How money that is not cash came or went. */
export function describeWay(way: PaymentDetails | null): Figure[] {
  if (!way) return []
  const reference = figure('code', 'Reference', 'ریفرنس', way.reference)
  if (way.method === 'online') return [figure('text', 'Bank', 'بینک', way.bank), reference]
  if (way.method === 'cheque')
    return [
      figure('text', 'Bank', 'بینک', way.bank),
      figure('code', 'Cheque no.', 'چیک نمبر', way.reference),
      figure('day', 'Cheque date', 'چیک کی تاریخ', way.cheque_date),
    ]
  return [
    figure('text', 'Sent by', 'بھیجنے والا', way.sender_name),
    figure('text', 'Country', 'ملک', way.country),
    figure('code', 'Amount sent', 'بھیجی گئی رقم', `${numberText(way.foreign_amount)} ${way.currency}`),
    figure('count', 'Rate', 'ریٹ', way.rate),
    figure('text', 'Service', 'سروس', way.service),
    figure('money', 'Service fee', 'سروس فیس', way.fee ? toPaisa(Number(way.fee)) : null),
    reference,
  ]
}

const titles = {
  payment: {
    in: { en: 'Money received', ur: 'رقم وصول ہوئی' },
    out: { en: 'Money paid', ur: 'رقم ادا کی' },
  },
  lending: {
    in: { en: 'Len-den: money taken', ur: 'لین دین: رقم لی' },
    out: { en: 'Len-den: money given', ur: 'لین دین: رقم دی' },
  },
}
