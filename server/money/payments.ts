import { isDeepStrictEqual } from 'node:util'
import type { Day } from '../../contract/days.ts'
import type { Direction, Payment, PaymentDetails, PaymentResult } from '../../contract/ledger/payments.ts'
import { type Paisa, toPaisa, toRupees } from '../../contract/money.ts'
import { accountFor } from '../books/cash-accounts.ts'
import { type Khata, readKhata } from '../books/khata.ts'
import { type Corrected, credit, debit, post, type Reversal, reverse } from '../books/ledger.ts'
import { logActivity, madeBy } from '../core/activity.ts'
import { crossOut } from '../core/cross-out.ts'
import { listLong, readFirst, type Sql, sql, type Transaction } from '../core/database/database.ts'
import { type Asker, ownerOrManager, type RequestTo, shopStaff, subject } from '../core/http/requests.ts'
import { nextRows } from '../core/long-lists.ts'
import { nextNumber } from '../core/numbers.ts'
import { within } from '../core/periods.ts'
import { refuseGone, refuseUnseen } from '../core/seen.ts'
import { partyKnownBy } from '../parties/parties.ts'
import {
  type Allocation,
  allocate,
  listAllocations,
  listOpenBills,
  paisaIn,
  payAsAsked,
  release,
  type Wish,
} from './allocations.ts'
import { planPayment } from './free-money.ts'
import { paymentToken } from './lending.ts'
import { dropReceiptMessage, writeReceiptMessage } from './letters.ts'
import { readFreeMoney, recount } from './recount.ts'

export const payments = subject((on) => {
  on.get('/payments', { who: shopStaff }, listPayments)
  on.post('/payments', { who: shopStaff, once: true, late: true }, takePayment)
  on.put('/payments/:id', { who: ownerOrManager, once: true }, correctPayment)
  on.post('/payments/:id/void', { who: ownerOrManager, once: true }, voidPayment)
  on.get('/delete-check/payment/:id', { who: shopStaff }, checkDelete)
  on.get('/delete-check/lending/:id', { who: shopStaff }, checkDelete)
})

function takePayment(tx: Transaction, asker: Asker, request: RequestTo<'POST /payments'>) {
  return bookPayment(tx, asker, {
    party: request.party_id,
    direction: request.direction,
    amount_paisa: toPaisa(request.amount),
    details: request.payment,
    notes: request.notes,
    pays: request.allocations?.map((wish) => ({ ...wish, amount_paisa: toPaisa(wish.amount) })),
    loan: request.purpose === 'lending' ? { due_date: request.due_date ?? null } : undefined,
  })
}

interface NewPayment {
  party: string
  direction: Direction
  amount_paisa: Paisa
  /** Without them it is cash. */
  details?: PaymentDetails | null
  notes?: string | null
  /** The bills that it is meant for. Without any word of them what is due is paid first. */
  pays?: Wish[]
  /** Len-den, and when it is to come back. */
  loan?: { due_date: Day | null }
}

/**
 * Books money received from a party or paid to it, with all that follows: account, khata, bills, len-den, the activity
 * entry and the customer's message. Also for other subjects: change kept against old udhaar, an installment.
 */
export async function bookPayment(
  tx: Transaction,
  asker: Asker,
  request: NewPayment,
): Promise<PaymentResult> {
  const { direction, amount_paisa: amount, loan } = request
  const party = await readKhata(tx, asker.shop, request.party)
  const bills = loan ? [] : await listOpenBills(tx, asker.shop, party.id, direction)
  const pays =
    request.pays ?? (bills.length ? await planPaying(tx, asker, party.id, { direction, paisa: amount }) : [])
  const allocations = payAsAsked(amount, pays, bills)

  const cash_account_id = await accountFor(tx, asker.shop, asker.day, request.details)
  const payment = await savePayment(tx, asker, party, {
    no: await nextNumber(tx, asker.shop, 'payment', 'PAY'),
    direction,
    is_lending: Boolean(loan),
    amount_paisa: amount,
    day: asker.day,
    at: asker.at,
    details: request.details ?? null,
    cash_account_id,
    notes: request.notes ?? null,
    due_date: loan?.due_date ?? null,
    has_purpose: request.pays !== undefined,
  })
  await allocate(tx, asker.shop, payment.id, allocations)
  const { advances } = await recount(tx, asker.shop, party.id)
  await logActivity(tx, asker, { action: 'create', entity: 'payment', ref: payment.no, amount_paisa: amount })
  if (direction === 'in') await writeReceiptMessage(tx, asker.shop, party.id, payment)

  return {
    id: payment.id,
    no: payment.no,
    amount: toRupees(amount),
    allocations: sumByDocument(allocations),
    unallocated: toRupees(advances.get(payment.id) ?? 0),
    party_balance_after: toRupees(party.balance_paisa + (direction === 'out' ? amount : -amount)),
  }
}

/** The bills that money pays without a word of them. It has an `id` where it is saved already. */
async function planPaying(
  tx: Transaction,
  { shop, day }: Asker,
  party: string,
  money: { id?: string; direction: Direction; paisa: Paisa },
) {
  const { items } = await readFreeMoney(tx, shop, party)
  const others = items.filter(({ id }) => id !== money.id)
  return planPayment(others, money, day)
}

/** A bill that was paid phone by phone, or once more by an edit, is told once. */
export function sumByDocument(allocations: Allocation[]): PaymentResult['allocations'] {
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
  /** Its place among the payments of its day. A correction keeps it. */
  at: Date
  details: PaymentDetails | null
  cash_account_id: string
  notes: string | null
  due_date: Day | null
  /** Somebody said which bills it pays. */
  has_purpose: boolean
}

/** Saves a payment and moves its account and the khata. What it pays is the caller's to say. */
async function savePayment(
  tx: Transaction,
  asker: Asker,
  party: Khata,
  payment: PaymentRecord,
  replaces?: StoredPayment & { books: Corrected },
) {
  const { no } = payment
  const { user_id, edited_by } = madeBy(asker, replaces)
  // As the khata stood at its own moment: an edited payment keeps it, unless it goes to another day.
  const before =
    replaces?.day === payment.day
      ? sql`${replaces.balance_after_paisa - onKhata(replaces)}::bigint`
      : sql`(
        select balance_paisa - coalesce((
          select sum(debit_paisa - credit_paisa) from journal_line later
          where later.shop_id = party.shop_id and later.party_id = party.id and later.day > ${payment.day}
        ), 0) from party where shop_id = ${asker.shop} and id = ${party.id}
      )`
  const { id } = await tx.one<{ id: string }>(sql`
    insert into payment (shop_id, no, party_id, direction, is_lending, amount_paisa, day, at, method, details, cash_account_id,
      notes, due_date, has_purpose, user_id, edited_by, replaces_id, balance_after_paisa)
    values (${asker.shop}, ${no}, ${party.id}, ${payment.direction}, ${payment.is_lending}, ${payment.amount_paisa},
      ${payment.day}, ${payment.at}, ${payment.details?.method ?? 'cash'}, ${payment.details && JSON.stringify(payment.details)},
      ${payment.cash_account_id}, ${payment.notes}, ${payment.due_date}, ${payment.has_purpose}, ${user_id}, ${edited_by},
      ${replaces?.id ?? null}, ${before} + ${onKhata(payment)})
    returning id`)
  const { amount_paisa: amount, is_lending, cash_account_id: cash } = payment
  await post(
    tx,
    asker,
    {
      type: is_lending ? 'lending' : 'payment',
      document: { id, no },
      day: payment.day,
      replaces: replaces?.books,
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

/** What a payment adds to what the party owes. */
const onKhata = ({ direction, amount_paisa }: Pick<PaymentRecord, 'direction' | 'amount_paisa'>) =>
  direction === 'out' ? amount_paisa : -amount_paisa

/** The old entry is deleted and a corrected one takes its place, for the same documents up to the new amount. */
async function correctPayment(
  tx: Transaction,
  asker: Asker,
  { id, payment_token, ...correction }: RequestTo<'PUT /payments/:id'>,
) {
  const { party, payment } = await readLivePayment(tx, asker.shop, id)
  refuseUnseen(payment_token, payment.payment_token)
  const no = await nextNumber(tx, asker.shop, 'payment', 'PAY')
  const before = await listAllocations(tx, asker.shop, id)
  const day = correction.date ?? payment.day
  const { reason } = correction
  const books = await takeBack(tx, asker, payment, {
    cause: 'correction',
    reason,
    replaced_by: no,
    other_day: day,
  })

  const amount = toPaisa(correction.amount)
  const bills = await listOpenBills(tx, asker.shop, party.id, payment.direction)
  const planned = async (paisa: Paisa) =>
    payAsAsked(paisa, await planPaying(tx, asker, party.id, { ...payment, paisa }), bills)
  // Money that went where it goes by itself does so again, as if it had been typed so at once. What was set by hand stays.
  const wentByItself =
    !payment.is_lending &&
    !payment.has_purpose &&
    !before.some(({ device_id, adjusted }) => device_id || adjusted) &&
    isDeepStrictEqual(sumByDocument(await planned(payment.amount_paisa)), sumByDocument(before))
  const anew = wentByItself ? await planned(amount) : []

  const corrected = await savePayment(
    tx,
    asker,
    party,
    {
      ...payment,
      no,
      amount_paisa: amount,
      day,
      notes: correction.notes,
      due_date: payment.is_lending ? (correction.due_date ?? null) : null,
    },
    { ...payment, books },
  )
  if (wentByItself) await allocate(tx, asker.shop, corrected.id, anew)
  // What was meant for no bill, as money for a repair, pays none.
  else if (before.length) {
    // What the edit adds pays as a new payment would, the bills of before first. What was free stays free.
    const added = payment.is_lending ? 0 : Math.max(0, amount - payment.amount_paisa)
    const ofBefore = [...before, ...before.map((wish) => ({ ...wish, amount_paisa: added }))]
    const paying = Math.min(amount, paisaIn(payAsAsked(amount, before, bills)) + added)
    const paid = payAsAsked(paying, ofBefore, bills)
    await allocate(tx, asker.shop, corrected.id, paid)
    const left = paying - paisaIn(paid)
    if (left) {
      const others = await planPaying(tx, asker, party.id, { ...payment, id: corrected.id, paisa: left })
      await allocate(tx, asker.shop, corrected.id, payAsAsked(left, others, bills))
    }
  }
  await recount(tx, asker.shop, party.id)
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'payment',
    ref: corrected.no,
    amount_paisa: amount,
  })
  if (payment.direction === 'in') await writeReceiptMessage(tx, asker.shop, party.id, corrected)
  return readPayment(tx, asker.shop, corrected.id)
}

async function voidPayment(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /payments/:id/void'>,
) {
  const { party, payment } = await readLivePayment(tx, asker.shop, id)
  await takeBack(tx, asker, payment, { cause: 'void', reason })
  await recount(tx, asker.shop, party.id)
  await logActivity(tx, asker, {
    action: 'void',
    entity: 'payment',
    ref: payment.no,
    amount_paisa: payment.amount_paisa,
  })
}

/** Nothing is ever built on a payment, so nothing holds it. */
async function checkDelete(
  tx: Transaction,
  asker: Asker,
  { id }: RequestTo<'GET /delete-check/payment/:id'>,
) {
  await readPayment(tx, asker.shop, id)
  return { ok: true, blockers: [] }
}

interface StoredPayment extends PaymentRecord {
  id: string
  party_id: string
  user_id: string
  payment_token: string
  balance_after_paisa: Paisa
}

async function readLivePayment(tx: Transaction, shop: string, id: string) {
  const found = await tx.read<StoredPayment & { is_void: boolean; successor: string | null }>(sql`
    select id, no, party_id, direction, is_lending, amount_paisa, day, at, details, cash_account_id, notes, due_date, has_purpose,
      user_id, balance_after_paisa, ${paymentToken} as payment_token, voided_at is not null as is_void,
      (select no from payment next where next.shop_id = payment.shop_id and next.replaces_id = payment.id) as successor
    from payment where shop_id = ${shop} and id = ${id}`)
  const { is_void, successor, ...payment } = found
  refuseGone({ is_void, successor })
  return { party: await readKhata(tx, shop, payment.party_id), payment }
}

/** What the payment paid is owed again, its money is back where it was, and it stays as deleted. Answers what `reverse` does. */
async function takeBack(tx: Transaction, asker: Asker, payment: StoredPayment, why: Reversal) {
  await dropReceiptMessage(tx, asker.shop, payment.id)
  await release(tx, asker.shop, { payment: payment.id })
  const books = await reverse(tx, asker, payment.id, why)
  await tx.run(sql`update payment set open_paisa = 0 where shop_id = ${asker.shop} and id = ${payment.id}`)
  await crossOut(tx, asker, 'payment', payment.id, why.reason)
  return books
}

async function listPayments(
  tx: Transaction,
  asker: Asker,
  { before, id, ...days }: RequestTo<'GET /payments'>,
) {
  if (id) return selectPayments(tx, sql`payment.shop_id = ${asker.shop} and payment.id = ${id}`)
  return selectPayments(
    tx,
    sql`${within(days, 'payment.day')} and ${await nextRows(tx, asker.shop, 'payment', before)}`,
  )
}

async function readPayment(tx: Transaction, shop: string, id: string): Promise<Payment> {
  return readFirst(await selectPayments(tx, sql`payment.shop_id = ${shop} and payment.id = ${id}`))
}

const selectPayments = (tx: Transaction, which: Sql) =>
  listLong<Payment>(
    tx,
    sql`
    select payment.id, no, party_id, party.name as party_name, ${partyKnownBy} as party_known_by, day as date, method,
      case when voided_at is null then 'posted' else 'voided' end as status, direction,
      rupees(amount_paisa) as amount, case when is_lending then 'lending' end as purpose, payment.notes, due_date,
      ${paymentToken} as payment_token, case when voided_at is not null then (
        select json_build_object('id', id, 'no', no) from payment next where next.shop_id = payment.shop_id and next.replaces_id = payment.id
      ) end as replaced_by
    from payment join party on party.shop_id = payment.shop_id and party.id = party_id
    where ${which}`,
  )
