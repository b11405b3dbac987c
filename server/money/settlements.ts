import type { Day } from '../../contract/days.ts'
import type { Direction } from '../../contract/money/payments.ts'
import { type Paisa, sumOf } from '../../contract/money.ts'
import { type Sql, sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import {
  isAskedForOn,
  isDocument,
  listOpenDebts,
  type OpenDebt,
  sortForPayment,
  sortInCoveringOrder,
} from './open-debts.ts'

/*
 * Settlements: debts of a party and debts of the shop that were set against each other. What is still open on a debt follows from
 * its settlements. They are saved when a khata changes, and aren't calculated again later.
 */

export interface Settlement {
  paidDebt: OpenDebt
  payingDebt: OpenDebt
  amount_paisa: Paisa
  /** The phone that the money was meant for. */
  device_id?: string | null
  /** The document that has caused the settlement. If it is deleted, the settlement goes, too. Absent: a user has tapped "Adjust". */
  made_by?: string
}

/** Pays debts of one side with debts of the other, in the order of both lists, and lowers what is open on them. */
export function settle(
  paidDebts: OpenDebt[],
  payingDebts: OpenDebt[],
  limit: Paisa = Number.POSITIVE_INFINITY,
): Settlement[] {
  const settlements: Settlement[] = []
  let remainingAmount = limit
  for (const payingDebt of payingDebts)
    for (const paidDebt of paidDebts) {
      const amount_paisa = Math.min(paidDebt.paisa, payingDebt.paisa, remainingAmount)
      if (amount_paisa <= 0) continue
      paidDebt.paisa -= amount_paisa
      payingDebt.paisa -= amount_paisa
      remainingAmount -= amount_paisa
      settlements.push({ paidDebt, payingDebt, amount_paisa })
    }
  return settlements
}

export async function saveSettlements(
  tx: Transaction,
  { shop, at }: Asker,
  partyId: string,
  settlements: Settlement[],
) {
  if (!settlements.length) return
  const rows = settlements.map(({ paidDebt, payingDebt, ...settlementFields }) =>
    paidDebt.direction === 'in'
      ? { debit_id: paidDebt.id, credit_id: payingDebt.id, ...settlementFields }
      : { debit_id: payingDebt.id, credit_id: paidDebt.id, ...settlementFields },
  )
  await tx.run(sql`
    insert into settlement (shop_id, party_id, debit_id, credit_id, amount_paisa, made_by, device_id, at)
    select ${shop}, ${partyId}, debit_id, credit_id, amount_paisa, made_by, device_id, ${at}
    from jsonb_to_recordset(${JSON.stringify(rows)}::jsonb) as part (debit_id uuid, credit_id uuid, amount_paisa bigint, made_by uuid, device_id uuid)`)
}

/** Reduces or deletes settlements that match `filter`, the latest first, until their sum is lower by `amountToRemove`. */
export const reduceSettlements = (tx: Transaction, shop: string, amountToRemove: Paisa, filter: Sql) =>
  tx.run(sql`
    with latest as (
      select id, amount_paisa, sum(amount_paisa) over (order by id desc) - amount_paisa as later_paisa
      from settlement where shop_id = ${shop} and ${filter}
    ),
    reduced as (
      select id, least(amount_paisa, ${amountToRemove} - later_paisa)::bigint as paisa from latest where later_paisa < ${amountToRemove}
    ),
    deleted as (
      delete from settlement using reduced where shop_id = ${shop} and settlement.id = reduced.id and amount_paisa = paisa
    )
    update settlement set amount_paisa = amount_paisa - paisa from reduced
    where shop_id = ${shop} and settlement.id = reduced.id and amount_paisa > paisa`)

/**
 * If money is due again on a document whose credit has paid other documents, takes back these payments, so that the other
 * documents are unpaid again. A credit is what was paid too much on a document, for example because its goods were returned.
 */
export async function undoUsedCredits(tx: Transaction, shop: string, partyId: string) {
  const debt = await tx.find<{ id: string; direction: Direction; due_paisa: Paisa }>(sql`
    select document_id as id, direction, due_paisa from debt
    where shop_id = ${shop} and party_id = ${partyId} and due_paisa > 0 and (
      direction = 'in' and exists (select from settlement where shop_id = debt.shop_id and credit_id = document_id)
      or direction = 'out' and exists (select from settlement where shop_id = debt.shop_id and debit_id = document_id)
    ) limit 1`)
  if (!debt) return
  const isUsedCreditSql = debt.direction === 'in' ? sql`credit_id = ${debt.id}` : sql`debit_id = ${debt.id}`
  await reduceSettlements(tx, shop, debt.due_paisa, isUsedCreditSql)
  await undoUsedCredits(tx, shop, partyId)
}

/** Pays back len-den with len-den in the other direction, also with what a deleted or changed entry has left open. */
export async function settleLendings(tx: Transaction, asker: Asker, partyId: string) {
  const openDebts = await listOpenDebts(tx, asker.shop, partyId)
  const listLendings = (direction: Direction) =>
    sortForPayment(
      openDebts.filter((debt) => debt.type === 'lending' && debt.direction === direction),
      asker.day,
    )
  const settlements = settle(listLendings('in'), listLendings('out')).map((settlement) => {
    const isPaidDebtNewer = openDebts.indexOf(settlement.paidDebt) > openDebts.indexOf(settlement.payingDebt)
    return { ...settlement, made_by: isPaidDebtNewer ? settlement.paidDebt.id : settlement.payingDebt.id }
  })
  await saveSettlements(tx, asker, partyId, settlements)
}

/**
 * Pays a new or changed document with what the other side owes already, such as an advance, or a phone that the shop bought from
 * the customer. Len-den isn't used, and neither is money that the other open debts need. `Party.bills_balance` tells the screens
 * how much money there is.
 */
export async function payFromKhata(tx: Transaction, asker: Asker, partyId: string, documentId: string) {
  const openDebts = await listOpenDebts(tx, asker.shop, partyId)
  const paidDebts = openDebts.filter(({ id }) => id === documentId)
  const [documentDebt] = paidDebts
  if (!documentDebt) return
  const otherDebts = openDebts.filter(
    (debt) => debt.direction === documentDebt.direction && debt.id !== documentId,
  )
  // The shop pays for what it buys in money, even if the seller owes it a bill. Only the button "Adjust against bills" sets the
  // two against each other.
  const isPaidInMoney = documentDebt.direction === 'out' && !documentDebt.is_credit
  const payingDebts = openDebts.filter(
    (debt) =>
      debt.direction !== documentDebt.direction &&
      debt.type !== 'lending' &&
      isDue(debt, asker.day) &&
      !(isPaidInMoney && isDocument(debt) && !debt.is_credit),
  )
  const settlements = settle(paidDebts, payingDebts, sumPaisa(payingDebts) - sumPaisa(otherDebts))
  await saveSettlements(
    tx,
    asker,
    partyId,
    settlements.map((settlement) => ({ ...settlement, made_by: documentId })),
  )
}

const sumPaisa = (debts: OpenDebt[]): Paisa => sumOf(debts, ({ paisa }) => paisa)

/**
 * Whether a debt may be settled automatically on a day. A party needn't pay before the day that it has promised, but the shop can
 * pay its own debts early.
 */
const isDue = (debt: OpenDebt, day: Day) => debt.direction === 'out' || isAskedForOn(day)(debt)

/** A part of a payment that is meant for one document, or for one phone on it. */
export interface ChosenDebt {
  document_id: string
  device_id?: string | null
  amount_paisa: Paisa
}

/**
 * Pays debts with a payment. `debtsToPay`: the debts that the user has chosen, or `due` for what is due today. Absent: what is due,
 * and then what is promised for later. Returns what the payment has paid, and what is left of it.
 */
export async function payWithPayment(
  tx: Transaction,
  asker: Asker,
  partyId: string,
  paymentId: string,
  debtsToPay?: ChosenDebt[] | 'due',
) {
  const openDebts = await listOpenDebts(tx, asker.shop, partyId)
  const paymentDebt = openDebts.find(({ id }) => id === paymentId)
  // `settleLendings` pays with len-den.
  if (!paymentDebt || paymentDebt.type === 'lending')
    return { settlements: [], rest: paymentDebt?.paisa ?? 0 }
  const settlements = Array.isArray(debtsToPay)
    ? payChosenDebts(openDebts, paymentDebt, debtsToPay)
    : payUncoveredFirst(openDebts, paymentDebt, asker.day, debtsToPay === 'due')
  await saveSettlements(
    tx,
    asker,
    partyId,
    settlements.map((settlement) => ({ made_by: paymentId, ...settlement })),
  )
  return { settlements, rest: paymentDebt.paisa }
}

/**
 * Pays the debts that the user has chosen for a payment. If he has chosen none, the money is for no bill, so it pays repairs,
 * labs' charges and credits.
 */
function payChosenDebts(
  openDebts: OpenDebt[],
  paymentDebt: OpenDebt,
  chosenDebts: ChosenDebt[],
): Settlement[] {
  const owedDebts = openDebts.filter(({ direction }) => direction !== paymentDebt.direction)
  if (!chosenDebts.length) return settle(owedDebts.filter(isNoBill), [paymentDebt])
  return chosenDebts.flatMap(({ document_id, device_id, amount_paisa }) => {
    const documentDebts = owedDebts.filter(({ id }) => id === document_id)
    return settle(documentDebts, [paymentDebt], amount_paisa).map((settlement) => ({
      ...settlement,
      device_id: device_id ?? null,
    }))
  })
}

const isNoBill = ({ type, is_credit }: OpenDebt) =>
  is_credit || !['opening_balance', 'invoice', 'purchase', 'lending'].includes(type)

/**
 * Pays first what is left to pay, and then what other money on the khata covers already. So the payer isn't asked again for what he
 * has paid.
 */
function payUncoveredFirst(
  openDebts: OpenDebt[],
  paymentDebt: OpenDebt,
  day: Day,
  onlyDue: boolean,
): Settlement[] {
  const isNewerThanPayment = (debt: OpenDebt) => openDebts.indexOf(debt) > openDebts.indexOf(paymentDebt)
  const isLending = ({ type }: OpenDebt) => type === 'lending'
  const owedDebts = openDebts.filter(({ direction }) => direction !== paymentDebt.direction)
  const coveredParts = settle(
    sortInCoveringOrder(owedDebts.filter((debt) => !isLending(debt))),
    openDebts.filter((debt) => debt.direction === paymentDebt.direction && debt !== paymentDebt),
  )
  // A payment doesn't pay back len-den that is newer than the payment.
  const payableDebts = sortForPayment(
    owedDebts.filter(
      (debt) => (!isLending(debt) || !isNewerThanPayment(debt)) && (!onlyDue || isDue(debt, day)),
    ),
    day,
  )
  const uncoveredParts = settle(payableDebts, [paymentDebt])
  // The payment has now paid what no other money covers. The rest of the payment pays the covered debts, so make them open again.
  for (const { paidDebt, amount_paisa } of coveredParts) paidDebt.paisa += amount_paisa
  return [...uncoveredParts, ...settle(payableDebts, [paymentDebt])].map((settlement) =>
    // If the paid document is newer than the payment, save the document as the cause of the settlement. The payment then doesn't
    // prevent the deletion of the document.
    isNewerThanPayment(settlement.paidDebt) ? { ...settlement, made_by: settlement.paidDebt.id } : settlement,
  )
}
