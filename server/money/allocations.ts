import type { Direction } from '../../contract/ledger/payments.ts'
import { type Paisa, sumOf } from '../../contract/money.ts'
import { type Sql, sql, type Transaction } from '../core/database/database.ts'
import { shopDaySql } from '../core/periods.ts'
import type { CreditUse } from './free-money.ts'
import { changeSetOff, lowerOverpaidSetOff, undoSetOffs } from './set-offs.ts'

/* Only this folder writes allocations, credit uses and set-offs. `recalculateFreeMoney` runs after every change. */

export interface OpenBill {
  document_id: string
  document_no: string
  due_paisa: Paisa
}

/** SQL for the debts that payments can be allocated to. Repairs and lab charges are paid by free money instead. */
export const isBillSql = sql`document_type in ('opening_balance', 'invoice', 'purchase')`

/** The party's open bills and old balances, the old balances first. */
export const listOpenBills = (tx: Transaction, shop: string, partyId: string, direction: Direction) =>
  tx.list<OpenBill>(sql`
    select document_id, document_no, due_paisa from debt
    where shop_id = ${shop} and party_id = ${partyId} and direction = ${direction} and ${isBillSql}
      and settled_paisa <> amount_paisa and due_paisa > 0
    order by document_type = 'opening_balance' desc, day, created_at, document_id`)

/** A part of a payment that is requested for one bill, or for one phone of that bill. */
export interface RequestedAllocation {
  document_id: string
  device_id?: string | null
  amount_paisa: Paisa
  /** True if the allocation was made later, out of free money. False if it was made together with the payment. */
  adjusted?: boolean
}

export interface Allocation extends RequestedAllocation {
  document_no: string
}

/** Allocates a payment as requested, but no bill gets more than it still owes. The rest stays free. */
export function capAllocations(
  paymentAmount: Paisa,
  requestedAllocations: RequestedAllocation[],
  openBills: OpenBill[],
): Allocation[] {
  const billById = new Map(openBills.map((bill) => [bill.document_id, { ...bill }]))
  const allocations: Allocation[] = []
  let remainingAmount = paymentAmount
  for (const request of requestedAllocations) {
    const bill = billById.get(request.document_id)
    const allocatedAmount = Math.min(remainingAmount, request.amount_paisa, bill?.due_paisa ?? 0)
    if (!bill || allocatedAmount <= 0) continue
    allocations.push({ ...request, document_no: bill.document_no, amount_paisa: allocatedAmount })
    bill.due_paisa -= allocatedAmount
    remainingAmount -= allocatedAmount
  }
  return allocations
}

/**
 * Replaces the ids of edited bills by those of their latest versions. A payment that was made offline, or on a page that was
 * opened before the edit, still names the old version.
 */
export async function resolveEditedBills(
  tx: Transaction,
  shop: string,
  requestedAllocations: RequestedAllocation[],
) {
  const latestVersions = await tx.list<{ old_id: string; document_id: string }>(sql`
    with recursive edited as (
      select id as old_id, id as document_id, 0 as edits from unnest(${requestedAllocations.map((request) => request.document_id)}::uuid[]) id
      union all
      select old_id, next.id, edits + 1 from edited join lateral (
        select id from sale where shop_id = ${shop} and replaces_id = document_id
        union all select id from purchase where shop_id = ${shop} and replaces_id = document_id
      ) next on true
    )
    select distinct on (old_id) old_id, document_id from edited order by old_id, edits desc`)
  const latestIdByOldId = new Map(latestVersions.map(({ old_id, document_id }) => [old_id, document_id]))
  return requestedAllocations.map((request) => ({
    ...request,
    document_id: latestIdByOldId.get(request.document_id)!,
  }))
}

export const sumAmounts = (parts: { amount_paisa: Paisa }[]) =>
  sumOf(parts, ({ amount_paisa }) => amount_paisa)

/** Saves a payment's allocations and updates the totals of the payment and of the debts that it pays. */
export async function saveAllocations(
  tx: Transaction,
  shop: string,
  paymentId: string,
  allocations: RequestedAllocation[],
) {
  if (!allocations.length) return
  for (const { document_id, device_id, amount_paisa, adjusted } of allocations) {
    await tx.run(sql`
      insert into allocation (shop_id, payment_id, document_id, device_id, amount_paisa, adjusted)
      values (${shop}, ${paymentId}, ${document_id}, ${device_id ?? null}, ${amount_paisa}, ${adjusted ?? false})`)
    await tx.run(sql`
      update debt set settled_paisa = settled_paisa + ${amount_paisa}
      where shop_id = ${shop} and document_id = ${document_id}`)
  }
  await tx.run(sql`
    update payment set allocated_paisa = allocated_paisa + ${sumAmounts(allocations)},
      -- open_paisa is the part of len-den that must still be returned. Money that pays a bill isn't returned.
      open_paisa = least(open_paisa, amount_paisa - allocated_paisa - ${sumAmounts(allocations)})
    where shop_id = ${shop} and id = ${paymentId}`)
}

/** Lists what a payment paid on each bill. `adjusted`: it was paid later, out of free money. */
export const listAllocations = (tx: Transaction, shop: string, paymentId: string) =>
  tx.list<Allocation>(sql`
    select document_id, document_no, device_id, allocation.amount_paisa, adjusted
    from allocation join debt using (shop_id, document_id)
    where shop_id = ${shop} and payment_id = ${paymentId}
    order by allocation.id`)

/** Pays a document with the credit of another document of the same party. */
export async function spendCredit(
  tx: Transaction,
  shop: string,
  { credit_id, document_id, amount_paisa }: CreditUse,
) {
  await tx.run(sql`
    with used as (
      insert into credit_use (shop_id, credit_id, document_id, amount_paisa, at)
      select shop_id, ${credit_id}, ${document_id}, ${amount_paisa}, max(coalesce(credit_since, created_at))
      from debt where shop_id = ${shop} and document_id in (${credit_id}, ${document_id}) group by shop_id
    )
    update debt set settled_paisa = settled_paisa + case document_id when ${document_id} then 1 else -1 end * ${amount_paisa}::bigint
    where shop_id = ${shop} and document_id in (${credit_id}, ${document_id})`)
}

/** Deletes credit uses: the documents that they paid are owed again, and the credits are open again. */
const undoCreditUses = (tx: Transaction, shop: string, filter: Sql) =>
  tx.run(sql`
    with undone as (
      delete from credit_use where shop_id = ${shop} and ${filter} returning credit_id, document_id, amount_paisa
    )
    update debt set settled_paisa = settled_paisa + paisa
    from (
      select id, sum(paisa) as paisa from (
        select credit_id as id, amount_paisa as paisa from undone union all select document_id, -amount_paisa from undone
      ) part group by id
    ) per_debt
    where shop_id = ${shop} and debt.document_id = per_debt.id`)

/**
 * Undoes credit uses that exceed their credit, the latest first. This happens, for example, when the return that gave the credit
 * is reversed. Returns true if something was undone.
 */
export async function undoUnfundedCreditUses(
  tx: Transaction,
  shop: string,
  partyId: string,
): Promise<boolean> {
  const unfundedCreditUse = await tx.find<StoredCreditUse & { missing_paisa: Paisa }>(sql`
    select id, credit_id, document_id, amount_paisa, missing_paisa
    from (
      select use.*, debt.amount_paisa - settled_paisa + coalesce((
        select sum(cover.amount_paisa) from cover join payment on payment.shop_id = cover.shop_id and payment.id = payment_id
        where cover.shop_id = use.shop_id and cover.document_id = credit_id
          and (payment.day, payment.at) <= (${shopDaySql(sql`use.at`)}, use.at) and credit_since <= use.at
      ), 0)::bigint as missing_paisa
      from debt join credit_use use on use.shop_id = debt.shop_id and credit_id = debt.document_id
      where debt.shop_id = ${shop} and party_id = ${partyId} and (settled_paisa <> debt.amount_paisa or covered_paisa > 0)
    ) use
    where missing_paisa > 0 order by id desc limit 1`)
  if (!unfundedCreditUse) return false
  const { missing_paisa, ...creditUse } = unfundedCreditUse
  await reduceCreditUse(tx, shop, creditUse, missing_paisa)
  await undoUnfundedCreditUses(tx, shop, partyId)
  return true
}

type StoredCreditUse = CreditUse & { id: number }

async function reduceCreditUse(
  tx: Transaction,
  shop: string,
  { id, ...creditUse }: StoredCreditUse,
  reduction: Paisa,
) {
  await undoCreditUses(tx, shop, sql`id = ${id}`)
  const amount_paisa = creditUse.amount_paisa - reduction
  if (amount_paisa > 0) await spendCredit(tx, shop, { ...creditUse, amount_paisa })
}

/**
 * Call this after an edit has lowered a document's total by `reduction`. If money of the khata has now paid too much on the
 * document, the excess is free money again. Returns the part of `reduction` that didn't become free money.
 */
export async function undoOverpayment(
  tx: Transaction,
  shop: string,
  documentId: string,
  reduction: Paisa,
): Promise<Paisa> {
  if (reduction <= 0) return reduction
  const freedAmount =
    (await lowerOverpaidSetOff(tx, shop, documentId, reduction)) ||
    (await lowerOverpaidCreditUse(tx, shop, documentId, reduction)) ||
    (await lowerOverpaidAllocation(tx, shop, documentId, reduction))
  return freedAmount ? undoOverpayment(tx, shop, documentId, reduction - freedAmount) : reduction
}

/** SQL for the amount by which `part` overpays its document. */
const overpaidPaisaSql = (reduction: Paisa) =>
  sql`least(part.amount_paisa, settled_paisa - debt.amount_paisa, ${reduction}::bigint) as overpaid_paisa`

/** Lowers the latest credit use that pays too much of a document. Returns by how much, at most `reduction`. */
async function lowerOverpaidCreditUse(tx: Transaction, shop: string, documentId: string, reduction: Paisa) {
  const latestCreditUse = await tx.find<StoredCreditUse & { overpaid_paisa: Paisa }>(sql`
    select part.id, credit_id, part.document_id, part.amount_paisa, ${overpaidPaisaSql(reduction)}
    from debt join credit_use part on part.shop_id = debt.shop_id and part.document_id = debt.document_id
    where debt.shop_id = ${shop} and debt.document_id = ${documentId} and settled_paisa > debt.amount_paisa
    order by part.id desc limit 1`)
  if (!latestCreditUse) return 0
  const { overpaid_paisa, ...creditUse } = latestCreditUse
  await reduceCreditUse(tx, shop, creditUse, overpaid_paisa)
  return overpaid_paisa
}

/**
 * Adjusts a party's set-offs after one of their documents has changed. A set-off never pays more than the shop owes: if the shop
 * returns a phone that had paid a bill, the bill is owed again. If that return is undone, the phone pays the bill again, except
 * what the customer has paid in another way meanwhile.
 *
 * If instead the customer returns what he had bought, the set-off stays, and his bill has a credit, as if he had paid it in cash.
 */
export async function adjustSetOffs(tx: Transaction, shop: string, partyId: string) {
  const changedSetOff = await tx.find<{ id: number; receivable_id: string; difference_paisa: Paisa }>(sql`
    select id, receivable_id, difference_paisa
    from (
      select set_off.id, receivable_id, least(agreed_paisa, greatest(0, set_off.amount_paisa + least(
        payable.amount_paisa - payable.settled_paisa,
        -- What the bill would need if it had no returns and no credit had paid it.
        greatest(0, receivable.amount_paisa - receivable.settled_paisa + (
          select coalesce(sum(to_khata_paisa), 0) from bill_return
          where bill_return.shop_id = set_off.shop_id and sale_id = receivable_id and voided_at is null
        ) + (
          select coalesce(sum(case when document_id = receivable_id then use.amount_paisa else -use.amount_paisa end), 0)
          from credit_use use where use.shop_id = set_off.shop_id and receivable_id in (document_id, credit_id)
        ))
      ))) - set_off.amount_paisa as difference_paisa
      from set_off
      join debt receivable on receivable.shop_id = set_off.shop_id and receivable.document_id = receivable_id
      join debt payable on payable.shop_id = set_off.shop_id and payable.document_id = payable_id
      where set_off.shop_id = ${shop} and set_off.party_id = ${partyId}
        -- Skip the set-offs of documents that are paid exactly: they don't change, and a dealer can have years of them.
        and payable.settled_paisa <> payable.amount_paisa
    ) set_off
    -- Lower the latest set-off first, and raise the earliest first.
    where difference_paisa <> 0 order by difference_paisa > 0, case when difference_paisa < 0 then -id else id end limit 1`)
  if (!changedSetOff) return
  const { id, receivable_id, difference_paisa } = changedSetOff
  await changeSetOff(tx, shop, id, difference_paisa)
  for (let possibleOverpayment = difference_paisa; possibleOverpayment > 0; ) {
    const freedAmount = await lowerOverpaidCreditUse(tx, shop, receivable_id, possibleOverpayment)
    possibleOverpayment = freedAmount && possibleOverpayment - freedAmount
  }
  await adjustSetOffs(tx, shop, partyId)
}

/** Lowers the latest allocation of free money that pays too much of a document. Returns by how much, at most `reduction`. */
async function lowerOverpaidAllocation(tx: Transaction, shop: string, documentId: string, reduction: Paisa) {
  const latestAllocation = await tx.find<
    RequestedAllocation & { id: number; payment_id: string; overpaid_paisa: Paisa }
  >(sql`
    select part.id, payment_id, part.document_id, device_id, part.amount_paisa, adjusted, ${overpaidPaisaSql(reduction)}
    from debt join allocation part on part.shop_id = debt.shop_id and part.document_id = debt.document_id
    where debt.shop_id = ${shop} and debt.document_id = ${documentId} and settled_paisa > debt.amount_paisa and adjusted
    order by part.id desc limit 1`)
  if (!latestAllocation) return 0
  const { id, payment_id, overpaid_paisa, ...allocation } = latestAllocation
  await deleteAllocations(tx, shop, sql`id = ${id}`)
  const amount_paisa = allocation.amount_paisa - overpaid_paisa
  if (amount_paisa > 0) await saveAllocations(tx, shop, payment_id, [{ ...allocation, amount_paisa }])
  return overpaid_paisa
}

/**
 * If a credit pays a document, although the party already had free money at that time, lets the free money pay instead. Returns
 * true if something has changed: the caller must then recount the khata.
 */
export async function replaceCreditWithFreeMoney(
  tx: Transaction,
  shop: string,
  partyId: string,
  advanceByPaymentId: Map<string, Paisa>,
): Promise<boolean> {
  const freeMoney = [...advanceByPaymentId].flatMap(([id, paisa]) => (paisa > 0 ? { id, paisa } : []))
  if (!freeMoney.length) return false
  const replaceableCreditUse = await tx.find<StoredCreditUse & { free_paisa: Paisa }>(sql`
    select use.id, credit_id, use.document_id, use.amount_paisa, free.paisa as free_paisa
    from debt join credit_use use on use.shop_id = debt.shop_id and credit_id = debt.document_id
    join jsonb_to_recordset(${JSON.stringify(freeMoney)}::jsonb) as free (id uuid, paisa bigint) on true
    join payment on payment.shop_id = debt.shop_id and payment.id = free.id
      and (payment.day, payment.at) <= (${shopDaySql(sql`use.at`)}, use.at)
      and (payment.direction <> debt.direction or exists (
        select from debt paid where paid.shop_id = use.shop_id and paid.document_id = use.document_id and not ${isBillSql}
      ))
    where debt.shop_id = ${shop} and debt.party_id = ${partyId} order by use.id desc limit 1`)
  if (!replaceableCreditUse) return false
  const { free_paisa, ...creditUse } = replaceableCreditUse
  await reduceCreditUse(tx, shop, creditUse, free_paisa)
  return true
}

/** Removes all allocations of a payment or a document: the money is free again, and the bills are owed again. */
export async function undoSettlements(
  tx: Transaction,
  shop: string,
  target: { paymentId: string } | { documentId: string },
) {
  if ('documentId' in target) {
    await undoCreditUses(
      tx,
      shop,
      sql`(credit_id = ${target.documentId} or document_id = ${target.documentId})`,
    )
    await undoSetOffs(tx, shop, target.documentId)
  }
  await deleteAllocations(
    tx,
    shop,
    'paymentId' in target ? sql`payment_id = ${target.paymentId}` : sql`document_id = ${target.documentId}`,
  )
}

const deleteAllocations = (tx: Transaction, shop: string, filter: Sql) =>
  tx.run(sql`
    with released as (
      delete from allocation where shop_id = ${shop} and ${filter} returning payment_id, document_id, amount_paisa
    ),
    freed as (
      update payment set allocated_paisa = allocated_paisa - paisa
      from (select payment_id, sum(amount_paisa) as paisa from released group by payment_id) per_payment
      where shop_id = ${shop} and id = payment_id
    )
    update debt set settled_paisa = settled_paisa - paisa
    from (select document_id, sum(amount_paisa) as paisa from released group by document_id) per_debt
    where shop_id = ${shop} and debt.document_id = per_debt.document_id`)
