import type { z } from 'zod'
import type { Day } from '../../contract/days.ts'
import { type Paisa, toPaisa, toRupees } from '../../contract/money.ts'
import type {
  Direction,
  Payment,
  PaymentCorrection,
  PaymentDetails,
  PaymentRequest,
  PaymentResult,
} from '../../contract/payments.ts'
import { accountFor } from '../books/cash-accounts.ts'
import { type Khata, readKhata } from '../books/khata.ts'
import { credit, debit, post, type Reversal, reverse } from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import { listLong, type Sql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, ownerOrManager, shopStaff, subject } from '../core/http/requests.ts'
import { nextNumber } from '../core/numbers.ts'
import {
  type Allocation,
  allocate,
  listAllocations,
  listOpenDebts,
  payAsAsked,
  payOldestFirst,
  release,
  sumFreeMoney,
} from './debts.ts'
import { recountLending } from './lending.ts'
import { dropReceiptMessage, writeReceiptMessage } from './reminders.ts'

export const payments = subject((on) => {
  on.get('/payments', { who: shopStaff }, (tx, asker) => listPayments(tx, asker.shop))
  on.post('/payments', { who: shopStaff, once: true, late: true }, takePayment)
  on.put('/payments/:id', { who: ownerOrManager, once: true }, correctPayment)
  on.post('/payments/:id/void', { who: ownerOrManager, once: true }, voidPayment)
  on.get('/delete-check/payment/:id', { who: shopStaff }, checkDelete)
  on.get('/delete-check/lending/:id', { who: shopStaff }, checkDelete)
})

/** Books money received from a party or paid to it, and sets it against what is owed in that direction. */
async function takePayment(
  tx: Transaction,
  asker: Asker,
  request: z.output<typeof PaymentRequest>,
): Promise<PaymentResult> {
  const party = await readKhata(tx, asker.shop, request.party_id)
  const amount = toPaisa(request.amount)
  const isLending = request.purpose === 'lending'

  const debts = await listOpenDebts(tx, asker.shop, party.id, request.direction)
  const wishes = request.allocations?.map((wish) => ({ ...wish, amount_paisa: toPaisa(wish.amount) }))
  const paid = wishes ? payAsAsked(amount, wishes, debts) : payOldestFirst(amount, debts)
  const allocations = isLending ? [] : paid

  const cash_account_id = await accountFor(tx, asker.shop, asker.day, request.payment)
  const payment = await bookPayment(tx, asker, party, {
    no: await nextNumber(tx, asker.shop, 'payment', 'PAY'),
    direction: request.direction,
    is_lending: isLending,
    amount_paisa: amount,
    day: asker.day,
    details: request.payment ?? null,
    cash_account_id,
    notes: request.notes,
    due_date: isLending ? (request.due_date ?? null) : null,
  })
  await allocate(tx, asker.shop, payment.id, allocations)
  await recountLending(tx, asker.shop, party.id)
  await logActivity(tx, asker, { action: 'create', entity: 'payment', ref: payment.no, amount_paisa: amount })
  if (request.direction === 'in') await writeReceiptMessage(tx, asker.shop, party.id, payment)

  const left = isLending ? 0 : allocations.reduce((rest, { amount_paisa }) => rest - amount_paisa, amount)
  return {
    id: payment.id,
    no: payment.no,
    amount: toRupees(amount),
    allocations: sumByDocument(allocations),
    unallocated: toRupees(await sumAdvance(tx, asker.shop, party.id, request.direction, left)),
    party_balance_after: toRupees(party.balance_paisa + (request.direction === 'out' ? amount : -amount)),
  }
}

/** What the documents left of a payment is no advance as far as it brought back money that went the other way. */
async function sumAdvance(tx: Transaction, shop: string, party: string, direction: Direction, left: Paisa) {
  if (left === 0) return 0
  const free = await sumFreeMoney(tx, shop, party)
  return Math.min(left, Math.max(0, direction === 'in' ? -free : free))
}

/** A bill that was paid phone by phone is told once. */
function sumByDocument(allocations: Allocation[]): PaymentResult['allocations'] {
  const documents = new Map<string, { document_no: string; paisa: Paisa }>()
  for (const { document_id, document_no, amount_paisa } of allocations) {
    const paisa = amount_paisa + (documents.get(document_id)?.paisa ?? 0)
    documents.set(document_id, { document_no, paisa })
  }
  return [...documents].map(([document_id, { document_no, paisa }]) => ({
    document_id,
    document_no,
    amount: toRupees(paisa),
  }))
}

interface PaymentRecord {
  no: string
  direction: Direction
  is_lending: boolean
  amount_paisa: Paisa
  day: Day
  details: PaymentDetails | null
  cash_account_id: string
  notes: string | null
  due_date: Day | null
}

/** Saves a payment and moves its account and the khata. What it pays is the caller's to say. */
async function bookPayment(
  tx: Transaction,
  asker: Asker,
  party: Khata,
  payment: PaymentRecord & { replaces_id?: string },
) {
  const { no } = payment
  const { id } = await tx.one<{ id: string }>(sql`
    insert into payment (shop_id, no, party_id, direction, is_lending, amount_paisa, day, method, details, cash_account_id,
      notes, due_date, user_id, replaces_id)
    values (${asker.shop}, ${no}, ${party.id}, ${payment.direction}, ${payment.is_lending}, ${payment.amount_paisa},
      ${payment.day}, ${payment.details?.method ?? 'cash'}, ${payment.details && JSON.stringify(payment.details)},
      ${payment.cash_account_id}, ${payment.notes}, ${payment.due_date}, ${asker.user.id}, ${payment.replaces_id ?? null})
    returning id`)
  const { amount_paisa: amount, is_lending, cash_account_id: cash } = payment
  await post(
    tx,
    asker,
    {
      type: is_lending ? 'lending' : 'payment',
      document: { id, no },
      day: payment.day,
      party: party.id,
      memo: payment.notes,
    },
    payment.direction === 'in'
      ? [
          debit({ cash, reason: is_lending ? 'borrowed' : 'udhaar_received' }, amount),
          credit({ party: party.id, movement: is_lending ? 'borrowed' : 'received' }, amount),
        ]
      : [
          debit({ party: party.id, movement: is_lending ? 'lent' : 'paid' }, amount),
          credit({ cash, reason: is_lending ? 'lent' : 'paid_to_people' }, amount),
        ],
  )
  return { id, no, amount_paisa: amount }
}

/** The old entry is deleted and a corrected one takes its place, for the same documents up to the new amount. */
async function correctPayment(
  tx: Transaction,
  asker: Asker,
  { id, ...correction }: z.output<typeof PaymentCorrection> & { id: string },
) {
  const { party, payment } = await readLivePayment(tx, asker.shop, id)
  const no = await nextNumber(tx, asker.shop, 'payment', 'PAY')
  const before = await listAllocations(tx, asker.shop, id)
  await takeBack(tx, asker, payment, { cause: 'correction', reason: correction.reason, replaced_by: no })

  const amount = toPaisa(correction.amount)
  const corrected = await bookPayment(tx, asker, party, {
    ...payment,
    no,
    amount_paisa: amount,
    day: correction.date ?? payment.day,
    notes: correction.notes,
    due_date: payment.is_lending ? (correction.due_date ?? null) : null,
    replaces_id: id,
  })
  // First each document's part of before, then what a raised amount still pays of them.
  const wishes = [...before, ...before.map((allocation) => ({ ...allocation, amount_paisa: amount }))]
  const debts = await listOpenDebts(tx, asker.shop, party.id, payment.direction)
  await allocate(tx, asker.shop, corrected.id, payAsAsked(amount, wishes, debts))
  await recountLending(tx, asker.shop, party.id)
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'payment',
    ref: corrected.no,
    amount_paisa: amount,
  })
  if (payment.direction === 'in') await writeReceiptMessage(tx, asker.shop, party.id, corrected)
  return readPayment(tx, asker.shop, corrected.id)
}

async function voidPayment(tx: Transaction, asker: Asker, { id, reason }: { id: string; reason: string }) {
  const { party, payment } = await readLivePayment(tx, asker.shop, id)
  await takeBack(tx, asker, payment, { cause: 'void', reason })
  await recountLending(tx, asker.shop, party.id)
  await logActivity(tx, asker, {
    action: 'void',
    entity: 'payment',
    ref: payment.no,
    amount_paisa: payment.amount_paisa,
  })
}

/** Nothing is ever built on a payment, so nothing holds it. */
async function checkDelete(tx: Transaction, asker: Asker, { id }: { id: string }) {
  await readPayment(tx, asker.shop, id)
  return { ok: true, blockers: [] }
}

type StoredPayment = PaymentRecord & { id: string; voided_at: Date | null }

async function readLivePayment(
  tx: Transaction,
  shop: string,
  id: string,
): Promise<{ party: Khata; payment: StoredPayment }> {
  const found = await tx.find<{ party_id: string }>(
    sql`select party_id from payment where shop_id = ${shop} and id = ${id}`,
  )
  if (!found) throw new Refusal('not_found')
  const party = await readKhata(tx, shop, found.party_id)
  const payment = await tx.one<StoredPayment>(sql`
    select id, no, direction, is_lending, amount_paisa, day, details, cash_account_id, notes, due_date, voided_at
    from payment where shop_id = ${shop} and id = ${id}`)
  if (payment.voided_at) throw new Refusal('already_voided')
  return { party, payment }
}

/** What the payment paid is owed again, its money is back where it was, and it stays as deleted. */
async function takeBack(tx: Transaction, asker: Asker, payment: StoredPayment, why: Reversal) {
  await dropReceiptMessage(tx, asker.shop, payment.id)
  await release(tx, asker.shop, payment.id)
  await reverse(tx, asker, payment.id, why)
  await tx.run(sql`
    update payment set voided_at = now(), voided_by = ${asker.user.id}, void_reason = ${why.reason}, open_paisa = 0
    where shop_id = ${asker.shop} and id = ${payment.id}`)
}

// A phone can neither load nor show more. Older ones stand in their party's khata and in the exports.
const longestList = 1000

const listPayments = (tx: Transaction, shop: string) =>
  selectPayments(
    tx,
    sql`payment.shop_id = ${shop} order by payment.day desc, payment.created_at desc limit ${longestList}`,
  )

async function readPayment(tx: Transaction, shop: string, id: string): Promise<Payment> {
  const [payment] = await selectPayments(tx, sql`payment.shop_id = ${shop} and payment.id = ${id}`)
  if (!payment) throw new Refusal('not_found')
  return payment
}

const selectPayments = (tx: Transaction, which: Sql) =>
  listLong<Payment>(
    tx,
    sql`
    select payment.id, no, party_id, party.name as party_name, day as date, method,
      case when voided_at is null then 'posted' else 'voided' end as status, direction,
      rupees(amount_paisa) as amount, case when is_lending then 'lending' end as purpose, payment.notes, due_date
    from payment join party on party.shop_id = payment.shop_id and party.id = party_id
    where ${which}`,
  )
