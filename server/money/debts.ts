import type { DeleteBlocker } from '../../contract/corrections.ts'
import type { Day } from '../../contract/days.ts'
import type { Direction } from '../../contract/ledger/payments.ts'
import { type Paisa, splitInWholeRupees, toRupees } from '../../contract/money.ts'
import { rawSql, sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import { shopDaySql } from '../core/periods.ts'
import { undoCreditUses, undoOverpayment, undoSettlements } from './allocations.ts'
import { recalculateFreeMoney } from './recalculate.ts'

/*
 * Debts: what is owed on each document. Whoever posts a document to a khata must also change its debt here, because a khata's
 * balance is always the sum of its debts and its free money.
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
} & ({ type: keyof typeof directionByType } | { type: 'opening_balance'; direction: Direction })

/**
 * Opens the debt of a new document. Every document with a party needs one, even if it is paid in full: a later return can leave a
 * credit on it.
 */
export async function createDebt(tx: Transaction, asker: Asker, debt: NewDebt) {
  const { document, amount_paisa: amount } = debt
  const direction = debt.type === 'opening_balance' ? debt.direction : directionByType[debt.type]
  await tx.run(sql`
    insert into debt (shop_id, document_type, document_id, document_no, party_id, direction, day, created_at, amount_paisa,
      due_date, credit_since)
    values (${asker.shop}, ${debt.type}, ${document.id}, ${document.no}, ${debt.party}, ${direction}, ${debt.day ?? asker.day},
      ${asker.at}, ${amount}, ${debt.due_date ?? null}, ${amount < 0 ? asker.at : null})`)
  if (amount !== 0) await recalculateFreeMoney(tx, asker.shop, debt.party)
}

/**
 * Moves a debt, with everything that was paid on it, from an edited document to its new version. Returns what is still owed.
 * Negative: too much was paid.
 */
export async function replaceDebt(
  tx: Transaction,
  asker: Asker,
  oldDocumentId: string,
  debt: NewDebt,
): Promise<Paisa> {
  const { shop, at } = asker
  const { document, day, amount_paisa: amount, due_date = null } = debt
  const previousDebt = await findDebt(tx, shop, oldDocumentId)
  if (previousDebt?.party_id !== debt.party) {
    await deleteDebt(tx, asker, oldDocumentId)
    await createDebt(tx, asker, debt)
    return amount
  }
  await undoCreditUses(tx, shop, oldDocumentId)
  const { settled_paisa } = await tx.one<{ settled_paisa: Paisa }>(sql`
    insert into debt (shop_id, document_type, document_id, document_no, party_id, direction, day, created_at, amount_paisa,
      settled_paisa, covered_paisa, due_date, credit_since)
    select shop_id, document_type, ${document.id}, ${document.no}, party_id, direction, ${day ?? asker.day}, created_at, ${amount},
      settled_paisa, covered_paisa, ${due_date}, case when amount_paisa < settled_paisa then credit_since else ${at} end
    from debt where shop_id = ${shop} and document_id = ${oldDocumentId} returning settled_paisa`)
  for (const [table, column] of [
    ['allocation', 'document_id'],
    ['cover', 'document_id'],
    ['set_off', 'receivable_id'],
    ['set_off', 'payable_id'],
  ] as const)
    await tx.run(sql`
      update ${rawSql(table)} set ${rawSql(column)} = ${document.id} where shop_id = ${shop} and ${rawSql(column)} = ${oldDocumentId}`)
  await tx.run(sql`delete from debt where shop_id = ${shop} and document_id = ${oldDocumentId}`)
  const paidByCredits = previousDebt.settled_paisa - settled_paisa
  const unneededCredits = Math.max(0, Math.min(paidByCredits, previousDebt.settled_paisa - amount))
  const reduction = previousDebt.amount_paisa - amount - unneededCredits
  const dueReduction = await undoOverpayment(tx, shop, document.id, reduction)
  if (amount || previousDebt.amount_paisa || settled_paisa) await recalculateFreeMoney(tx, shop, debt.party)
  return previousDebt.due_paisa - dueReduction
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
  const { party_id } = await tx.one<{ party_id: string }>(sql`
    update debt set amount_paisa = amount_paisa + ${difference_paisa},
      due_date = ${due_date === undefined ? sql`due_date` : due_date},
      credit_since = case
        when amount_paisa < settled_paisa or exists (select from credit_use where shop_id = debt.shop_id and credit_id = debt.document_id)
        then credit_since else ${asker.at}
      end
    where shop_id = ${asker.shop} and document_id = ${documentId} returning party_id`)
  if (difference_paisa !== 0) await recalculateFreeMoney(tx, asker.shop, party_id)
}

/**
 * Moves a debt to another party, because the document was entered for the wrong one. What the first party had paid on the
 * document becomes that party's free money again.
 */
export async function moveDebt(tx: Transaction, asker: Asker, documentId: string, newPartyId: string) {
  const previousDebt = await tx.one<{ party_id: string }>(sql`
    select party_id from debt where shop_id = ${asker.shop} and document_id = ${documentId}`)
  if (previousDebt.party_id === newPartyId) return
  await undoCreditUses(tx, asker.shop, documentId)
  await undoSettlements(tx, asker.shop, { documentId })
  // Delete the document's covers here, because `recalculateFreeMoney` can miss them once the debt belongs to another party.
  await tx.run(sql`delete from cover where shop_id = ${asker.shop} and document_id = ${documentId}`)
  await tx.run(sql`
    update debt set party_id = ${newPartyId}, covered_paisa = 0 where shop_id = ${asker.shop} and document_id = ${documentId}`)
  for (const partyId of [previousDebt.party_id, newPartyId])
    await recalculateFreeMoney(tx, asker.shop, partyId)
}

/** Deletes the debt of a voided or replaced document, if there is one. The money that had paid this debt is free again. */
export async function deleteDebt(tx: Transaction, asker: Asker, documentId: string) {
  await undoCreditUses(tx, asker.shop, documentId)
  const debt = await findDebt(tx, asker.shop, documentId)
  if (!debt) return
  await undoSettlements(tx, asker.shop, { documentId })
  await tx.run(sql`delete from debt where shop_id = ${asker.shop} and document_id = ${documentId}`)
  // If the bill was paid in full at the counter, the khata hasn't changed.
  if (debt.amount_paisa || debt.settled_paisa) await recalculateFreeMoney(tx, asker.shop, debt.party_id)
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

/** SQL for the rows of `laterPayments` in which one document has paid another. The parameters are names of tables and columns. */
const paidByDocumentSql = (table: string, paidColumn: string, payingColumn: string) => sql`
  select part.shop_id, part.${rawSql(paidColumn)}, null, part.amount_paisa, false, false, true, paying.document_id, document_no,
    ${shopDaySql(sql`part.at`)}, part.at, 'other', false, part.amount_paisa
  from ${rawSql(table)} part join debt paying on paying.shop_id = part.shop_id and paying.document_id = part.${rawSql(payingColumn)}`

/**
 * SQL for what was paid on documents after they were made, with one row for each part of a payment. `is_cover`: free money paid
 * this part automatically. On a sale or purchase, such a row pays back the bill's credit, not the bill. `is_document`: another
 * document has paid this part, with its credit or as a set-off. Then `payment_id` and `no` are those of that document.
 */
export const laterPayments = sql`(
  select part.shop_id, part.document_id, part.device_id, part.amount_paisa, part.adjusted, part.is_cover, false as is_document,
    payment.id as payment_id, payment.no, payment.day, payment.at, payment.method, payment.is_lending, payment.amount_paisa as whole_paisa
  from (
    select shop_id, document_id, payment_id, device_id, amount_paisa, adjusted, false as is_cover from allocation
    union all
    select shop_id, document_id, payment_id, null, amount_paisa, false, true from cover
  ) part
  join payment on payment.shop_id = part.shop_id and payment.id = part.payment_id
  union all ${paidByDocumentSql('credit_use', 'document_id', 'credit_id')}
  union all ${paidByDocumentSql('set_off', 'receivable_id', 'payable_id')} where part.amount_paisa > 0
  union all ${paidByDocumentSql('set_off', 'payable_id', 'receivable_id')} where part.amount_paisa > 0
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
    select payment_id, no, is_lending, case when is_lending then sum(amount_paisa) else max(whole_paisa) end::bigint as amount_paisa
    from ${laterPayments} later
    where shop_id = ${shop} and document_id = ${documentId} and not is_cover and not is_document and (is_lending or not adjusted)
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
 * Splits what a bill still owes over its lines, so that the parts add up exactly. A payment for one phone lowers that phone's
 * line first.
 */
export function splitDueByLine(due: Paisa, lines: BillLine[]): Paisa[] {
  const paidForUnits = lines.map(({ value_paisa, paid_for_unit_paisa }) =>
    Math.min(value_paisa, paid_for_unit_paisa),
  )
  const sharesBeforeUnitPayments = splitInWholeRupees(
    paidForUnits.reduce((sum, paisa) => sum + paisa, due),
    lines.map((line) => line.value_paisa),
  )
  return splitInWholeRupees(
    due,
    sharesBeforeUnitPayments.map((paisa, index) => Math.max(0, paisa - paidForUnits[index]!)),
  )
}
