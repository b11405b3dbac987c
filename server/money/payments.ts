import type { Day } from '../../contract/days.ts'
import type { Direction, Payment, PaymentDetails, PaymentResult } from '../../contract/ledger/payments.ts'
import { type Paisa, toPaisa, toRupees } from '../../contract/money.ts'
import { findOrCreateCashAccount } from '../books/cash-accounts.ts'
import { type Khata, readKhata } from '../books/khata.ts'
import {
  credit,
  debit,
  postEntry,
  type Reversal,
  type ReversalResult,
  reverseEntries,
} from '../books/ledger.ts'
import { logActivity, makerColumns } from '../core/activity.ts'
import { firstOrNotFound, listViaJson, type Sql, sql, type Transaction } from '../core/database/database.ts'
import { allocateDocumentNumber } from '../core/document-numbers.ts'
import { formatDay } from '../core/documents/format.ts'
import {
  type Asker,
  canManage,
  defineRoutes,
  ownerOrManager,
  type RequestTo,
  shopStaff,
} from '../core/http/requests.ts'
import { markVoided } from '../core/mark-voided.ts'
import { nextPageSql } from '../core/pagination.ts'
import { dayInPeriodSql } from '../core/periods.ts'
import { describeEdit } from '../core/security-events.ts'
import { checkNotVoided, checkStateToken } from '../core/state-tokens.ts'
import { distinguishingDetailSql } from '../parties/parties.ts'
import {
  type Allocation,
  capAllocations,
  listAllocations,
  listOpenBills,
  type RequestedAllocation,
  resolveEditedBills,
  saveAllocations,
  undoSettlements,
} from './allocations.ts'
import { cancelReceiptMessage, queueReceiptMessage } from './customer-messages.ts'
import { planAllocations } from './free-money.ts'
import { paymentTokenSql } from './lending.ts'
import { readFreeMoney, recalculateFreeMoney } from './recalculate.ts'

export const payments = defineRoutes((on) => {
  on.get('/payments', { who: shopStaff }, listPayments)
  on.post('/payments', { who: shopStaff, idempotent: true, acceptsLateWrites: true }, addPayment)
  on.put('/payments/:id', { who: ownerOrManager, idempotent: true }, correctPayment)
  on.post('/payments/:id/void', { who: ownerOrManager, idempotent: true }, voidPayment)
  on.get('/delete-check/payment/:id', { who: shopStaff }, checkPaymentDeletion)
  on.get('/delete-check/lending/:id', { who: shopStaff }, checkPaymentDeletion)
})

function addPayment(tx: Transaction, asker: Asker, request: RequestTo<'POST /payments'>) {
  return bookPayment(tx, asker, {
    party: request.party_id,
    direction: request.direction,
    amount_paisa: toPaisa(request.amount),
    details: request.payment,
    notes: request.notes,
    requestedAllocations: request.allocations?.map((part) => ({
      ...part,
      amount_paisa: toPaisa(part.amount),
    })),
    lending: request.purpose === 'lending' ? { due_date: request.due_date ?? null } : undefined,
  })
}

interface NewPayment {
  party: string
  direction: Direction
  amount_paisa: Paisa
  /** How the money was paid. Absent: in cash. */
  details?: PaymentDetails | null
  notes?: string | null
  /** The bills that the payment is for. Absent: the payment goes to what is due first. Empty: to no bill. */
  requestedAllocations?: RequestedAllocation[]
  /** Present for len-den, with the date on which the money is to be returned. */
  lending?: { due_date: Day | null }
}

/** Books money that a party has paid or received, and updates everything that depends on it. */
export async function bookPayment(
  tx: Transaction,
  asker: Asker,
  request: NewPayment,
): Promise<PaymentResult> {
  const { direction, amount_paisa: amount, lending } = request
  const party = await readKhata(tx, asker.shop, request.party)
  const bills = lending ? [] : await listOpenBills(tx, asker.shop, party.id, direction)
  const chooseAllocations = () =>
    request.requestedAllocations
      ? resolveEditedBills(tx, asker.shop, request.requestedAllocations)
      : planAutomaticAllocations(tx, asker, party.id, { direction, paisa: amount })
  const allocations = bills.length ? capAllocations(amount, await chooseAllocations(), bills) : []

  const cash_account_id = await findOrCreateCashAccount(tx, asker.shop, asker.day, request.details)
  const payment = await saveAndPostPayment(tx, asker, party, {
    no: await allocateDocumentNumber(tx, asker.shop, 'payment', 'PAY'),
    direction,
    is_lending: Boolean(lending),
    amount_paisa: amount,
    day: asker.day,
    at: asker.at,
    details: request.details ?? null,
    cash_account_id,
    notes: request.notes ?? null,
    due_date: lending?.due_date ?? null,
    has_purpose: request.requestedAllocations !== undefined,
  })
  await saveAllocations(tx, asker.shop, payment.id, allocations)
  const { advances } = await recalculateFreeMoney(tx, asker.shop, party.id)
  await logActivity(tx, asker, { action: 'create', entity: 'payment', ref: payment.no, amount_paisa: amount })
  if (direction === 'in') await queueReceiptMessage(tx, asker.shop, party.id, payment)

  return {
    id: payment.id,
    no: payment.no,
    amount: toRupees(amount),
    // What is paid on a purchase can be the cost of a phone.
    allocations: direction === 'in' || canManage(asker) ? sumByDocument(allocations) : [],
    unallocated: toRupees(advances.get(payment.id) ?? 0),
    party_balance_after: toRupees(party.balance_paisa + (direction === 'out' ? amount : -amount)),
  }
}

/** Chooses the bills for a payment if the user chose none. `payment.id`: the saved payment to which `paisa` was added. */
async function planAutomaticAllocations(
  tx: Transaction,
  { shop, day }: Asker,
  partyId: string,
  payment: { id?: string; direction: Direction; paisa: Paisa },
) {
  const { khataAmounts } = await readFreeMoney(tx, shop, partyId)
  const amountsBefore = khataAmounts.map((amount) =>
    amount.id === payment.id ? { ...amount, paisa: amount.paisa - payment.paisa } : amount,
  )
  return planAllocations(amountsBefore, payment, day)
}

/** Adds up allocations by document: one payment can have several for the same bill, for different phones or after an edit. */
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
  /** The timestamp by which the payments of one day are sorted. A corrected payment keeps the timestamp of its first version. */
  at: Date
  details: PaymentDetails | null
  cash_account_id: string
  notes: string | null
  due_date: Day | null
  /** True if the user chose the bills for the payment, or chose that it pays none. */
  has_purpose: boolean
}

/** Saves a payment and posts it to its money account and the khata. The caller allocates it to bills. */
async function saveAndPostPayment(
  tx: Transaction,
  asker: Asker,
  party: Khata,
  payment: PaymentRecord,
  replacedPayment?: StoredPayment & { reversalResult: ReversalResult },
) {
  const { no } = payment
  const { user_id, edited_by } = makerColumns(asker, replacedPayment)
  // The khata's balance before this payment, for the receipt. An edited payment keeps it, unless its day has changed.
  const balanceBeforeSql =
    replacedPayment?.day === payment.day
      ? sql`${replacedPayment.balance_after_paisa - balanceChange(replacedPayment)}::bigint`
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
      ${replacedPayment?.id ?? null}, ${balanceBeforeSql} + ${balanceChange(payment)})
    returning id`)
  const { amount_paisa: amount, is_lending, cash_account_id: cashAccountId } = payment
  await postEntry(
    tx,
    asker,
    {
      type: is_lending ? 'lending' : 'payment',
      document: { id, no },
      day: payment.day,
      replaces: replacedPayment?.reversalResult,
      party: party.id,
      memo: payment.notes,
    },
    payment.direction === 'in'
      ? [
          debit({ cash: cashAccountId, reason: is_lending ? 'borrowed' : 'udhaar_received' }, amount),
          credit({ party: party.id, movement: is_lending ? 'borrowed' : 'received' }, amount),
        ]
      : [
          debit({ party: party.id, movement: is_lending ? 'lent' : 'paid' }, amount),
          credit({ cash: cashAccountId, reason: is_lending ? 'lent' : 'paid_to_people' }, amount),
        ],
  )
  return { id, no, amount_paisa: amount }
}

/** How a payment changes the khata's balance. Positive: the party owes more. */
const balanceChange = ({ direction, amount_paisa }: Pick<PaymentRecord, 'direction' | 'amount_paisa'>) =>
  direction === 'out' ? amount_paisa : -amount_paisa

/**
 * Voids a payment and saves a corrected one in its place. It pays the same bills, unless the user had chosen none and has changed
 * the amount.
 */
async function correctPayment(
  tx: Transaction,
  asker: Asker,
  { id, payment_token, ...correction }: RequestTo<'PUT /payments/:id'>,
) {
  const { party, payment } = await readLivePayment(tx, asker.shop, id)
  checkStateToken(payment_token, payment.payment_token)
  const no = await allocateDocumentNumber(tx, asker.shop, 'payment', 'PAY')
  const previousAllocations = await listAllocations(tx, asker.shop, id)
  const day = correction.date ?? payment.day
  const { reason } = correction
  const reversalResult = await reversePayment(tx, asker, payment, {
    cause: 'correction',
    reason,
    replaced_by: no,
    replacement_day: day,
  })

  const amount = toPaisa(correction.amount)
  const correctedPayment = await saveAndPostPayment(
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
    { ...payment, reversalResult },
  )
  const { direction } = payment
  const isAutomatic = !payment.is_lending && !payment.has_purpose
  // If the user chose no bills, choose them anew for a lowered amount, and for a raised one only for what was added.
  const keptAmount = !isAutomatic ? amount : amount < payment.amount_paisa ? 0 : payment.amount_paisa
  const requestedAllocations = isAutomatic
    ? previousAllocations
    : // If the amount was raised, the rest pays the same bills, too.
      [...previousAllocations, ...previousAllocations.map((part) => ({ ...part, amount_paisa: amount }))]
  const bills = await listOpenBills(tx, asker.shop, party.id, direction)
  const saveBills = (allocations: RequestedAllocation[]) =>
    saveAllocations(tx, asker.shop, correctedPayment.id, allocations)
  await saveBills(capAllocations(keptAmount, requestedAllocations, bills))
  const addition = { id: correctedPayment.id, direction, paisa: amount - keptAmount }
  if (addition.paisa) {
    const allocations = await planAutomaticAllocations(tx, asker, party.id, addition)
    // A bill that was paid later, out of free money, can still be deleted. Keep that when the bill is chosen again.
    const wasPaidLater = ({ document_id }: RequestedAllocation) =>
      previousAllocations.find((part) => part.document_id === document_id)?.adjusted ?? false
    await saveBills(allocations.map((part) => ({ ...part, adjusted: wasPaidLater(part) })))
  }
  await recalculateFreeMoney(tx, asker.shop, party.id)
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'payment',
    ref: correctedPayment.no,
    amount_paisa: amount,
    security: {
      ...describeVoidedPayment(party, payment, reason),
      ...describeEdit(
        { day: formatDay(payment.day), amount: toRupees(payment.amount_paisa) },
        { day: formatDay(day), amount: correction.amount },
      ),
      amount_paisa: amount - payment.amount_paisa,
    },
  })
  if (payment.direction === 'in') await queueReceiptMessage(tx, asker.shop, party.id, correctedPayment)
  return readPayment(tx, asker.shop, correctedPayment.id)
}

async function voidPayment(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /payments/:id/void'>,
) {
  const { party, payment } = await readLivePayment(tx, asker.shop, id)
  await reversePayment(tx, asker, payment, { cause: 'void', reason })
  await recalculateFreeMoney(tx, asker.shop, party.id)
  await logActivity(tx, asker, {
    action: 'void',
    entity: 'payment',
    ref: payment.no,
    amount_paisa: payment.amount_paisa,
    security: describeVoidedPayment(party, payment, reason),
  })
}

/** What the owner's security list says about a payment that was edited or deleted. */
const describeVoidedPayment = (party: Khata, { id, no, amount_paisa }: StoredPayment, reason: string) =>
  ({
    kind: 'void',
    label: party.name,
    ref: no,
    reason,
    amount_paisa: -amount_paisa,
    link: { type: 'payment', id },
  }) as const

/** Answers whether a payment can be deleted. The answer is always yes, but screens ask this before they delete any document. */
async function checkPaymentDeletion(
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
  const row = await tx.read<StoredPayment & { is_void: boolean; successor: string | null }>(sql`
    select id, no, party_id, direction, is_lending, amount_paisa, day, at, details, cash_account_id, notes, due_date, has_purpose,
      user_id, balance_after_paisa, ${paymentTokenSql} as payment_token, voided_at is not null as is_void,
      (select no from payment next where next.shop_id = payment.shop_id and next.replaces_id = payment.id) as successor
    from payment where shop_id = ${shop} and id = ${id}`)
  const { is_void, successor, ...payment } = row
  checkNotVoided({ is_void, successor })
  return { party: await readKhata(tx, shop, payment.party_id), payment }
}

/** Voids a payment: the bills that it paid are owed again, and its entries in the books are reversed. */
async function reversePayment(tx: Transaction, asker: Asker, payment: StoredPayment, reversal: Reversal) {
  await cancelReceiptMessage(tx, asker.shop, payment.id)
  await undoSettlements(tx, asker.shop, { paymentId: payment.id })
  const reversalResult = await reverseEntries(tx, asker, payment.id, reversal)
  await tx.run(sql`update payment set open_paisa = 0 where shop_id = ${asker.shop} and id = ${payment.id}`)
  await markVoided(tx, asker, 'payment', payment.id, reversal.reason)
  return reversalResult
}

async function listPayments(
  tx: Transaction,
  asker: Asker,
  { before, id, ...period }: RequestTo<'GET /payments'>,
) {
  if (id) return selectPayments(tx, sql`payment.shop_id = ${asker.shop} and payment.id = ${id}`)
  return selectPayments(
    tx,
    sql`${dayInPeriodSql(period, 'payment.day')} and ${await nextPageSql(tx, asker.shop, 'payment', before)}`,
  )
}

async function readPayment(tx: Transaction, shop: string, id: string): Promise<Payment> {
  return firstOrNotFound(await selectPayments(tx, sql`payment.shop_id = ${shop} and payment.id = ${id}`))
}

const selectPayments = (tx: Transaction, filter: Sql) =>
  listViaJson<Payment>(
    tx,
    sql`
    select payment.id, no, party_id, party.name as party_name, ${distinguishingDetailSql} as party_known_by, day as date, method,
      case when voided_at is null then 'posted' else 'voided' end as status, direction,
      rupees(amount_paisa) as amount, case when is_lending then 'lending' end as purpose, payment.notes, due_date,
      ${paymentTokenSql} as payment_token, case when voided_at is not null then (
        select json_build_object('id', id, 'no', no) from payment next where next.shop_id = payment.shop_id and next.replaces_id = payment.id
      ) end as replaced_by
    from payment join party on party.shop_id = payment.shop_id and party.id = party_id
    where ${filter}`,
  )
