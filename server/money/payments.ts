import type { Day } from '../../contract/days.ts'
import type { Direction, Payment, PaymentDetails, PaymentResult } from '../../contract/money/payments.ts'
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
import { authorColumns, logActivity } from '../core/activity.ts'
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
import { describeBackdatedRecord, describeEdit } from '../core/security-events.ts'
import { checkNotVoided, checkStateToken } from '../core/state-tokens.ts'
import { phoneOrCitySql } from '../parties/parties.ts'
import { cancelReceiptMessage, queueReceiptMessage } from './customer-messages.ts'
import {
  deleteDebt,
  insertDebt,
  laterPayments,
  type NewDebt,
  settleAfterKhataChange,
  updateDebtAndSettlements,
} from './debts.ts'
import { paymentTokenSql } from './lending.ts'
import { type ChosenDebt, payWithPayment, type Settlement } from './settlements.ts'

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
    chosenDebts: request.allocations?.map((part) => ({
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
  chosenDebts?: ChosenDebt[]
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
  const chosenDebts = request.chosenDebts && (await resolveEditedBills(tx, asker.shop, request.chosenDebts))
  const record: PaymentRecord = {
    no: await allocateDocumentNumber(tx, asker.shop, 'payment', 'PAY'),
    direction,
    is_lending: Boolean(lending),
    amount_paisa: amount,
    day: asker.day,
    at: asker.at,
    details: request.details ?? null,
    cash_account_id: await findOrCreateCashAccount(tx, asker.shop, asker.day, request.details),
    notes: request.notes ?? null,
    due_date: lending?.due_date ?? null,
    has_chosen_bills: chosenDebts !== undefined,
  }
  const payment = await saveAndPostPayment(tx, asker, party, record)
  await insertDebt(tx, asker, paymentAsDebt(party, payment, record))
  await settleAfterKhataChange(tx, asker, party.id)
  const { settlements, rest: unusedAmount } = await payWithPayment(
    tx,
    asker,
    party.id,
    payment.id,
    chosenDebts,
  )
  await logActivity(tx, asker, {
    action: 'create',
    entity: 'payment',
    ref: payment.no,
    amount_paisa: amount,
    security: describeBackdatedRecord(asker, { type: 'payment', id: payment.id }),
  })
  if (direction === 'in') await queueReceiptMessage(tx, asker.shop, party.id, payment)

  return {
    id: payment.id,
    no: payment.no,
    amount: toRupees(amount),
    // What is paid on a purchase can be the cost of a phone.
    allocations: direction === 'in' || canManage(asker) ? sumByDocument(settlements) : [],
    unallocated: toRupees(unusedAmount),
    party_balance_after: toRupees(party.balance_paisa + (direction === 'out' ? amount : -amount)),
  }
}

/** A payment is a debt of the side that got the money, until it has paid something. */
const paymentAsDebt = (
  party: Khata,
  document: { id: string; no: string },
  { direction, is_lending, day, amount_paisa, due_date }: PaymentRecord,
): NewDebt => ({
  type: is_lending ? 'lending' : 'payment',
  document,
  party: party.id,
  direction: direction === 'in' ? 'out' : 'in',
  day,
  amount_paisa,
  due_date,
})

/**
 * Replaces the ids of edited bills by those of their latest versions. A payment that was made offline, or on a page that was
 * opened before the edit, still names the old version.
 */
async function resolveEditedBills(tx: Transaction, shop: string, chosenDebts: ChosenDebt[]) {
  const latestVersions = await tx.list<{ old_id: string; document_id: string }>(sql`
    with recursive edited as (
      select id as old_id, id as document_id, 0 as edits from unnest(${chosenDebts.map((debt) => debt.document_id)}::uuid[]) id
      union all
      select old_id, next.id, edits + 1 from edited join lateral (
        select id from sale where shop_id = ${shop} and replaces_id = document_id
        union all select id from purchase where shop_id = ${shop} and replaces_id = document_id
      ) next on true
    )
    select distinct on (old_id) old_id, document_id from edited order by old_id, edits desc`)
  const latestIdByOldId = new Map(latestVersions.map(({ old_id, document_id }) => [old_id, document_id]))
  return chosenDebts.map((debt) => ({ ...debt, document_id: latestIdByOldId.get(debt.document_id)! }))
}

/** What was paid on each document. One payment can pay several phones, or several installments, of the same bill. */
function sumByDocument(settlements: Settlement[]): PaymentResult['allocations'] {
  const documents = new Map<string, { document_no: string; paisa: Paisa }>()
  for (const { paidDebt, amount_paisa } of settlements) {
    if (paidDebt.type === 'payment' || paidDebt.type === 'lending') continue
    const paisa = amount_paisa + (documents.get(paidDebt.id)?.paisa ?? 0)
    documents.set(paidDebt.id, { document_no: paidDebt.no, paisa })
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
  has_chosen_bills: boolean
}

/** Saves a payment and posts it to its money account and the khata. The caller pays debts with it. */
async function saveAndPostPayment(
  tx: Transaction,
  asker: Asker,
  party: Khata,
  payment: PaymentRecord,
  replacedPayment?: StoredPayment & { reversalResult: ReversalResult },
) {
  const { no } = payment
  const { user_id, edited_by } = authorColumns(asker, replacedPayment)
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
      notes, due_date, has_chosen_bills, user_id, edited_by, replaces_id, balance_after_paisa)
    values (${asker.shop}, ${no}, ${party.id}, ${payment.direction}, ${payment.is_lending}, ${payment.amount_paisa},
      ${payment.day}, ${payment.at}, ${payment.details?.method ?? 'cash'}, ${payment.details && JSON.stringify(payment.details)},
      ${payment.cash_account_id}, ${payment.notes}, ${payment.due_date}, ${payment.has_chosen_bills}, ${user_id}, ${edited_by},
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
 * Voids a payment and saves a corrected one in its place. The new payment pays the same bills. If its amount is higher, the
 * additional money pays these bills, too, or, if the user had chosen no bills, whatever is due.
 */
export async function correctPayment(
  tx: Transaction,
  asker: Asker,
  { id, payment_token, ...correction }: RequestTo<'PUT /payments/:id'>,
) {
  const { party, payment } = await readLivePayment(tx, asker.shop, id)
  checkStateToken(payment_token, payment.payment_token)
  const no = await allocateDocumentNumber(tx, asker.shop, 'payment', 'PAY')
  const day = correction.date ?? payment.day
  const { reason } = correction
  const reversalResult = await reversePayment(tx, asker, payment, {
    kind: 'correction',
    reason,
    replaced_by: no,
    replacement_day: day,
  })

  const amount = toPaisa(correction.amount)
  const record = {
    ...payment,
    no,
    amount_paisa: amount,
    day,
    notes: correction.notes,
    due_date: payment.is_lending ? (correction.due_date ?? null) : null,
  }
  const correctedPayment = await saveAndPostPayment(tx, asker, party, record, { ...payment, reversalResult })
  await updateDebtAndSettlements(tx, asker, id, paymentAsDebt(party, correctedPayment, record))
  await settleAfterKhataChange(tx, asker, party.id)
  if (amount > payment.amount_paisa) {
    const chosenDebts = payment.has_chosen_bills
      ? await listChosenDebts(tx, asker.shop, correctedPayment.id, amount - payment.amount_paisa)
      : undefined
    await payWithPayment(tx, asker, party.id, correctedPayment.id, chosenDebts)
  }
  const edit = describeEdit(
    { day: formatDay(payment.day), amount: toRupees(payment.amount_paisa) },
    { day: formatDay(day), amount: correction.amount },
  )
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'payment',
    ref: correctedPayment.no,
    amount_paisa: amount,
    // Don't add a correction to the owner's security list if only the note has changed.
    security: edit.before !== null && {
      ...describeVoidedPayment(party, payment, reason),
      ...edit,
      // Negative: the shop has got less than before, or paid more.
      amount_paisa: balanceChange(payment) - balanceChange(record),
    },
  })
  if (payment.direction === 'in') await queueReceiptMessage(tx, asker.shop, party.id, correctedPayment)
  return readPayment(tx, asker.shop, correctedPayment.id)
}

export async function voidPayment(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /payments/:id/void'>,
) {
  const { payment, party } = await readLivePayment(tx, asker.shop, id)
  await reversePayment(tx, asker, payment, { kind: 'void', reason })
  await deleteDebt(tx, asker, id)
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

/** Lists the bills that the user had chosen for a payment. Each bill may get as much as was added to the payment. */
const listChosenDebts = (tx: Transaction, shop: string, paymentId: string, addedAmount: Paisa) =>
  tx.list<ChosenDebt>(sql`
    select document_id, device_id, ${addedAmount}::bigint as amount_paisa from ${laterPayments} part
    where shop_id = ${shop} and payment_id = ${paymentId} and made_by = payment_id group by document_id, device_id order by min(amount_paisa)`)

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
    select id, no, party_id, direction, is_lending, amount_paisa, day, at, details, cash_account_id, notes, due_date, has_chosen_bills,
      user_id, balance_after_paisa, ${paymentTokenSql} as payment_token, voided_at is not null as is_void,
      (select no from payment next where next.shop_id = payment.shop_id and next.replaces_id = payment.id) as successor
    from payment where shop_id = ${shop} and id = ${id}`)
  const { is_void, successor, ...payment } = row
  checkNotVoided({ is_void, successor })
  return { party: await readKhata(tx, shop, payment.party_id), payment }
}

/** Voids a payment, and reverses its entries in the books. The caller changes its debt. */
async function reversePayment(tx: Transaction, asker: Asker, payment: StoredPayment, reversal: Reversal) {
  await cancelReceiptMessage(tx, asker.shop, payment.id)
  const reversalResult = await reverseEntries(tx, asker, payment.id, reversal)
  await markVoided(tx, asker, 'payment', payment.id, reversal.reason)
  return reversalResult
}

async function listPayments(tx: Transaction, { shop }: Asker, { before, id }: RequestTo<'GET /payments'>) {
  if (id) return selectPayments(tx, sql`payment.shop_id = ${shop} and payment.id = ${id}`)
  return selectPayments(tx, await nextPageSql(tx, shop, 'payment', before))
}

async function readPayment(tx: Transaction, shop: string, id: string): Promise<Payment> {
  return firstOrNotFound(await selectPayments(tx, sql`payment.shop_id = ${shop} and payment.id = ${id}`))
}

const selectPayments = (tx: Transaction, filter: Sql) =>
  listViaJson<Payment>(
    tx,
    sql`
    select payment.id, no, party_id, party.name as party_name, ${phoneOrCitySql} as party_phone_or_city, day as date, method,
      case when voided_at is null then 'posted' else 'voided' end as status, direction,
      rupees(amount_paisa) as amount, case when is_lending then 'lending' end as purpose, payment.notes, due_date,
      ${paymentTokenSql} as payment_token, case when voided_at is not null then (
        select json_build_object('id', id, 'no', no) from payment next where next.shop_id = payment.shop_id and next.replaces_id = payment.id
      ) end as replaced_by
    from payment join party on party.shop_id = payment.shop_id and party.id = party_id
    where ${filter}`,
  )
