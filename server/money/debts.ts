import type { DeleteBlocker } from '../../contract/corrections.ts'
import type { Day } from '../../contract/days.ts'
import type { Direction } from '../../contract/money/payments.ts'
import { type Paisa, splitInWholeRupees, toRupees } from '../../contract/money.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import { cancelOutdatedMessages } from '../core/messages.ts'
import { shopDaySql } from '../core/periods.ts'
import type { DebtType } from './open-debts.ts'
import {
  payFromKhata,
  payWithPayment,
  reduceSettlements,
  settleLendings,
  undoUsedCredits,
} from './settlements.ts'

/*
 * Debts: what is owed on each document. Whoever posts a document to a khata must also change its debt here, because a khata's
 * balance is always the sum of its debts.
 */

/** The direction of the payments that settle each type of debt: `in` when the party owes, `out` when the shop owes. */
const directionByType = { invoice: 'in', repair: 'in', purchase: 'out', lab: 'out' } as const

export type NewDebt = {
  /** For a lab's charge: the id of the phone's trip to the lab, and the number of the repair. */
  document: { id: string; no: string }
  party: string
  /** Default: the day of the request. */
  day?: Day
  /** What the document adds to the khata: its total minus what was paid immediately. Negative if more was paid than the total. */
  amount_paisa: Paisa
  due_date?: Day | null
} & (
  | { type: keyof typeof directionByType }
  | { type: Exclude<DebtType, keyof typeof directionByType>; direction: Direction }
)

/**
 * Opens the debt of a new document. Every document with a party needs one, even if it is paid in full: a later return can leave a
 * credit on it.
 */
export async function createDebt(tx: Transaction, asker: Asker, debt: NewDebt) {
  await insertDebt(tx, asker, debt)
  if (!debt.amount_paisa) return
  await settleAfterKhataChange(tx, asker, debt.party)
  // Don't pay an old balance from the khata automatically, because a user can enter it long after the money that is meant for it.
  // The button "Adjust against bills" does that.
  if (debt.type !== 'opening_balance') await payFromKhata(tx, asker, debt.party, debt.document.id)
}

/** Saves a debt without paying it from the khata. `payments.ts` decides itself what a payment pays. */
export const insertDebt = (
  tx: Transaction,
  { shop, day, at }: Pick<Asker, 'shop' | 'day' | 'at'>,
  debt: NewDebt,
) =>
  tx.run(sql`
    insert into debt (shop_id, document_type, document_id, document_no, party_id, direction, day, created_at, amount_paisa, due_date)
    values (${shop}, ${debt.type}, ${debt.document.id}, ${debt.document.no}, ${debt.party},
      ${'direction' in debt ? debt.direction : directionByType[debt.type]}, ${debt.day ?? day}, ${at}, ${debt.amount_paisa},
      ${debt.due_date ?? null})`)

/**
 * Brings the messages, used credits and len-den of a khata up to date after its balance has changed. `documentId`: a document
 * that the khata then pays, as far as it can.
 */
export async function settleAfterKhataChange(
  tx: Transaction,
  asker: Asker,
  partyId: string,
  documentId?: string,
) {
  await cancelOutdatedMessages(tx, asker.shop, partyId)
  await undoUsedCredits(tx, asker.shop, partyId)
  await settleLendings(tx, asker, partyId)
  if (documentId) await payFromKhata(tx, asker, partyId, documentId)
}

/**
 * Moves a debt, with everything that was paid on it, from an edited document to its new version. Returns what is still owed.
 * Negative: too much was paid. A credit from before the edit isn't subtracted.
 */
export async function replaceDebt(
  tx: Transaction,
  asker: Asker,
  oldDocumentId: string,
  debt: NewDebt,
): Promise<Paisa> {
  const previousDebt = await findDebt(tx, asker.shop, oldDocumentId)
  if (previousDebt?.party_id !== debt.party) {
    await deleteDebt(tx, asker, oldDocumentId)
    await createDebt(tx, asker, debt)
    return debt.amount_paisa
  }
  await updateDebtAndSettlements(tx, asker, oldDocumentId, debt)
  const { due_paisa, credit_paisa } = (await findDebt(tx, asker.shop, debt.document.id))!
  // An edit uses the customer's money only if it leaves more unpaid than before.
  if (debt.amount_paisa || previousDebt.amount_paisa)
    await settleAfterKhataChange(
      tx,
      asker,
      debt.party,
      due_paisa > previousDebt.due_paisa ? debt.document.id : undefined,
    )
  return due_paisa - credit_paisa + previousDebt.credit_paisa
}

/**
 * Turns the debt of an edited document into that of its new version. If the new version owes less, the money that had paid the
 * difference becomes free money again. The latest settlements are reduced first.
 */
export async function updateDebtAndSettlements(
  tx: Transaction,
  { shop, day: today }: Asker,
  oldDocumentId: string,
  { document, day = today, amount_paisa: amount, due_date = null }: NewDebt,
) {
  const { direction, excess_paisa } = await tx.one<{ direction: Direction; excess_paisa: Paisa }>(sql`
    update debt set document_id = ${document.id}, document_no = ${document.no}, day = ${day}, amount_paisa = ${amount}, due_date = ${due_date}
    from debt previous
    where debt.shop_id = ${shop} and debt.document_id = ${oldDocumentId} and previous.shop_id = ${shop} and previous.document_id = ${oldDocumentId}
    returning debt.direction, least(debt.credit_paisa, previous.amount_paisa - debt.amount_paisa) as excess_paisa`)
  const hasPaidDocumentSql =
    direction === 'in' ? sql`debit_id = ${document.id}` : sql`credit_id = ${document.id}`
  await reduceSettlements(tx, shop, excess_paisa, hasPaidDocumentSql)
}

interface DebtChange {
  /** Negative: less is owed, for example after a return. Positive: more is owed. */
  difference_paisa?: Paisa
  /** `null` removes the due date. */
  due_date?: Day | null
}

/**
 * Changes what a document owes, or its due date. If the document then owes less than was already paid, the difference becomes a
 * credit.
 */
export async function changeDebt(tx: Transaction, asker: Asker, documentId: string, change: DebtChange) {
  const { difference_paisa = 0, due_date } = change
  const { party_id, credit_paisa } = await tx.one<Debt>(sql`
    update debt set amount_paisa = amount_paisa + ${difference_paisa}, due_date = ${due_date === undefined ? sql`due_date` : due_date}
    where shop_id = ${asker.shop} and document_id = ${documentId} returning party_id, credit_paisa`)
  if (!difference_paisa) return
  await settleAfterKhataChange(
    tx,
    asker,
    party_id,
    credit_paisa && difference_paisa < 0 ? documentId : undefined,
  )
}

/**
 * Moves a debt to another party, because the document was entered for the wrong one. What the first party had paid on the
 * document is that party's money again.
 */
export async function moveDebtToParty(tx: Transaction, asker: Asker, documentId: string, newPartyId: string) {
  const { party_id } = (await findDebt(tx, asker.shop, documentId))!
  if (party_id === newPartyId) return
  await tx.run(sql`
    delete from settlement where shop_id = ${asker.shop} and ${documentId} in (debit_id, credit_id, made_by)`)
  await tx.run(sql`
    update debt set party_id = ${newPartyId} where shop_id = ${asker.shop} and document_id = ${documentId}`)
  await settleAfterKhataChange(tx, asker, party_id)
  await settleAfterKhataChange(tx, asker, newPartyId, documentId)
}

/**
 * Deletes the debt of a voided document, if there is one. The payments that had paid the document then pay other debts that are
 * due. The rest becomes free money: it doesn't pay debts that are promised for later, because the document may be entered again.
 */
export async function deleteDebt(tx: Transaction, asker: Asker, documentId: string) {
  const paymentsToReuse = await tx.list<{ id: string }>(sql`
    select payment.id from settlement join payment on payment.shop_id = settlement.shop_id and payment.id = made_by
    where settlement.shop_id = ${asker.shop} and ${documentId} in (debit_id, credit_id) and made_by <> ${documentId} and not has_chosen_bills
    group by payment.id, day, payment.at order by day, payment.at`)
  await tx.run(sql`
    insert into undone_repayment (shop_id, lending_id, amount_paisa, at, undone_at)
    select debt.shop_id, document_id, settlement.amount_paisa, at, ${asker.at}
    from settlement join debt on debt.shop_id = settlement.shop_id and document_id in (debit_id, credit_id) and document_type = 'lending'
    where settlement.shop_id = ${asker.shop} and ${documentId} in (debit_id, credit_id, made_by)`)
  const debt = await tx.find<{ party_id: string; has_moved: boolean }>(sql`
    delete from debt where shop_id = ${asker.shop} and document_id = ${documentId}
    returning party_id, amount_paisa <> 0 or settled_paisa <> 0 as has_moved`)
  // If the bill was paid in full at the counter, the khata hasn't changed.
  if (!debt?.has_moved) return
  await settleAfterKhataChange(tx, asker, debt.party_id)
  for (const { id } of paymentsToReuse) await payWithPayment(tx, asker, debt.party_id, id, 'due')
}

/**
 * Removes what is owed for a reopened repair, until the repair is completed again. Money that was paid for the repair stays on it
 * as a credit, and pays it again then. Money on the khata that had paid the repair becomes free money again.
 */
export async function reopenDebt(tx: Transaction, asker: Asker, documentId: string) {
  await tx.run(sql`delete from settlement where shop_id = ${asker.shop} and made_by = ${documentId}`)
  const debt = await findDebt(tx, asker.shop, documentId)
  if (debt?.settled_paisa) await changeDebt(tx, asker, documentId, { difference_paisa: -debt.amount_paisa })
  else await deleteDebt(tx, asker, documentId)
}

interface Debt {
  party_id: string
  amount_paisa: Paisa
  settled_paisa: Paisa
  due_paisa: Paisa
  credit_paisa: Paisa
  due_date: Day | null
}

/** Returns undefined for a walk-in customer's bill and for a voided document: neither has a debt. */
export const findDebt = (tx: Transaction, shop: string, documentId: string) =>
  tx.find<Debt>(sql`
    select party_id, amount_paisa, settled_paisa, due_paisa, credit_paisa, due_date from debt
    where shop_id = ${shop} and document_id = ${documentId}`)

/**
 * SQL for what was paid on documents after they were made, with one row for each settlement. `made_by`: the document that has
 * caused it. `paid_by_document`: another document has paid this part. Then `payment_id` and `no` are those of that document.
 * `payment_paisa`: the whole payment, of which this document got a part.
 */
export const laterPayments = sql`(
  select part.shop_id, part.document_id, device_id, part.amount_paisa, made_by, payment.id is null as paid_by_document,
    paying.document_id as payment_id, paying.document_no as no, coalesce(payment.day, ${shopDaySql(sql`part.at`)}) as day,
    coalesce(payment.at, part.at) as at, coalesce(method, 'other') as method, paying.document_type = 'lending' as is_lending,
    coalesce(payment.amount_paisa, part.amount_paisa) as payment_paisa
  from (
    select shop_id, debit_id as document_id, credit_id as paying_id, 'in' as direction, device_id, amount_paisa, made_by, at from settlement
    union all
    select shop_id, credit_id, debit_id, 'out', device_id, amount_paisa, made_by, at from settlement
  ) part
  -- Leave out what the document's own credit has paid.
  join debt paid on paid.shop_id = part.shop_id and paid.document_id = part.document_id and paid.direction = part.direction
  join debt paying on paying.shop_id = part.shop_id and paying.document_id = paying_id
  left join payment on payment.shop_id = part.shop_id and payment.id = paying_id
)`

/** Lists the payments that prevent a bill from being deleted, replaced or moved to another party. */
export async function listPaymentBlockers(
  tx: Transaction,
  shop: string,
  documentId: string,
): Promise<DeleteBlocker[]> {
  const payments = await tx.list<{
    payment_id: string
    no: string
    is_lending: boolean
    amount_paisa: Paisa
  }>(sql`
    select payment_id, no, is_lending, case when is_lending then sum(amount_paisa) else max(payment_paisa) end::bigint as amount_paisa
    from ${laterPayments} later
    where shop_id = ${shop} and document_id = ${documentId} and not paid_by_document and (is_lending or made_by = payment_id)
    group by payment_id, no, is_lending order by min(day), no`)
  return payments.map(({ payment_id, no, is_lending, amount_paisa }) => ({
    code: is_lending ? 'khata_adjusted' : 'later_payment',
    ref: no,
    amount: toRupees(amount_paisa),
    to: `/payments?id=${payment_id}`,
  }))
}

interface BillLine {
  /** The line's share of the bill's total; 0 once its goods were returned. */
  value_paisa: Paisa
  /** The sum of the later payments that were made for this line's phone. */
  paid_for_unit_paisa: Paisa
}

/**
 * Splits what a bill still owes over its lines, so that the parts add up exactly. A payment for one phone lowers only that phone's
 * line. All other payments are spread over the lines that still owe something, in proportion to their value.
 */
export function splitDueByLine(due: Paisa, lines: BillLine[]): Paisa[] {
  const paidForUnits = lines.map(({ value_paisa, paid_for_unit_paisa }) =>
    Math.min(value_paisa, paid_for_unit_paisa),
  )
  let values = lines.map((line) => line.value_paisa)
  for (;;) {
    const paidForOwingUnits = paidForUnits
      .filter((_, index) => values[index])
      .reduce((sum, paisa) => sum + paisa, 0)
    const unpaidAmounts = splitInWholeRupees(due + paidForOwingUnits, values).map((share, index) =>
      values[index] ? share - paidForUnits[index]! : 0,
    )
    if (unpaidAmounts.every((paisa) => paisa >= 0)) return unpaidAmounts
    // These phones were paid with more than their share, so they owe nothing. Split again without them.
    values = values.map((value, index) => (unpaidAmounts[index]! < 0 ? 0 : value))
  }
}
