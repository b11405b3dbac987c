import type { Direction } from '../../contract/ledger/payments.ts'
import { type Paisa, sumOf } from '../../contract/money.ts'
import { type Sql, sql, type Transaction } from '../core/database/database.ts'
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

/**
 * SQL for a party's open debts as they would be if no credit had paid another document. `recalculateFreeMoney` plans from them
 * what credits pay.
 */
export const debtsBeforeCreditUsesSql = (shop: string, partyId: string) => sql`(
  select debt.shop_id, party_id, debt.document_id, document_type, direction, day, created_at, due_date, amount_paisa, covered_paisa, credit_since,
    settled_paisa - coalesce(paid_by_credits_paisa, 0) as settled_paisa
  from debt left join (
    select id, sum(paisa)::bigint as paid_by_credits_paisa
    from ${creditUsesOfPartySql(shop, partyId)} part
    cross join lateral (values (part.document_id, amount_paisa), (credit_id, -amount_paisa)) changed (id, paisa)
    group by id
  ) per_debt on id = document_id
  where shop_id = ${shop} and party_id = ${partyId} and (settled_paisa <> amount_paisa or covered_paisa > 0 or id is not null)
)`

const creditUsesOfPartySql = (shop: string, partyId: string) => sql`(
  select credit_id, credit_use.document_id, credit_use.amount_paisa
  from debt credit join credit_use on credit_use.shop_id = credit.shop_id and credit_id = credit.document_id
  where credit.shop_id = ${shop} and party_id = ${partyId}
)`

/** Saves which documents a party's credits pay. Writes only what has changed, because a dealer can have years of returns. */
export const saveCreditUses = (tx: Transaction, shop: string, partyId: string, creditUses: CreditUse[]) =>
  tx.run(sql`
    with planned as (
      select credit_id, document_id, sum(amount_paisa)::bigint as paisa
      from jsonb_to_recordset(${JSON.stringify(creditUses)}::jsonb) as planned (credit_id uuid, document_id uuid, amount_paisa bigint)
      group by credit_id, document_id
    ),
    stored as (
      select credit_id, document_id, sum(amount_paisa)::bigint as paisa from ${creditUsesOfPartySql(shop, partyId)} part
      group by credit_id, document_id
    ),
    changed as (
      select credit_id, document_id, planned.paisa, coalesce(planned.paisa, 0) - coalesce(stored.paisa, 0) as difference_paisa
      from planned full join stored using (credit_id, document_id) where planned.paisa is distinct from stored.paisa
    ),
    deleted as (
      delete from credit_use using changed
      where shop_id = ${shop} and credit_use.credit_id = changed.credit_id and credit_use.document_id = changed.document_id
    ),
    added as (
      insert into credit_use (shop_id, credit_id, document_id, amount_paisa, at)
      select ${shop}, credit_id, changed.document_id, paisa, greatest(credit.credit_since, paid.created_at)
      from changed
      join debt credit on credit.shop_id = ${shop} and credit.document_id = credit_id
      join debt paid on paid.shop_id = ${shop} and paid.document_id = changed.document_id
      where paisa > 0
    )
    ${changeSettledSql(shop)}`)

/** Deletes what a document's credit has paid, and what credits have paid on the document. */
export const undoCreditUses = (tx: Transaction, shop: string, documentId: string) =>
  tx.run(sql`
    with changed as (
      delete from credit_use where shop_id = ${shop} and ${documentId} in (credit_id, document_id)
      returning credit_id, document_id, -amount_paisa as difference_paisa
    )
    ${changeSettledSql(shop)}`)

/** SQL that updates the debts after the credit uses in `changed` now pay `difference_paisa` more. */
const changeSettledSql = (shop: string) => sql`
  update debt set settled_paisa = settled_paisa + more_paisa
  from (
    select id, sum(more_paisa)::bigint as more_paisa
    from changed cross join lateral (values (document_id, difference_paisa), (credit_id, -difference_paisa)) part (id, more_paisa)
    group by id
  ) per_debt
  where shop_id = ${shop} and document_id = id`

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
    (await lowerOverpaidAllocation(tx, shop, documentId, reduction))
  return freedAmount ? undoOverpayment(tx, shop, documentId, reduction - freedAmount) : reduction
}

/**
 * Adjusts a party's set-offs after one of their documents has changed. A set-off never pays more than the shop owes: if the shop
 * returns a phone that had paid a bill, the bill is owed again. If that return is undone, the phone pays the bill again, except
 * what the customer has paid in another way meanwhile.
 *
 * If instead the customer returns what he had bought, the set-off stays, and his bill has a credit, as if he had paid it in cash.
 */
export async function adjustSetOffs(tx: Transaction, shop: string, partyId: string) {
  const changedSetOff = await tx.find<{ id: number; difference_paisa: Paisa }>(sql`
    with open_debt as (
      select * from ${debtsBeforeCreditUsesSql(shop, partyId)} debt
      -- Most parties have no set-offs: then don't read their debts.
      where exists (select from set_off where shop_id = ${shop} and party_id = ${partyId})
    )
    select id, difference_paisa
    from (
      select set_off.id, receivable_id, least(agreed_paisa, greatest(0, set_off.amount_paisa + least(
        payable.amount_paisa - payable.settled_paisa,
        -- What the bill would need if it had no returns.
        greatest(0, coalesce(receivable.amount_paisa - receivable.settled_paisa, 0) + (
          select coalesce(sum(to_khata_paisa), 0) from bill_return
          where bill_return.shop_id = set_off.shop_id and sale_id = receivable_id and voided_at is null
        ))
      ))) - set_off.amount_paisa as difference_paisa
      from set_off
      left join open_debt receivable on receivable.document_id = receivable_id
      join open_debt payable on payable.document_id = payable_id
      where set_off.shop_id = ${shop} and set_off.party_id = ${partyId}
        -- Skip the set-offs of documents that are paid exactly: they don't change, and a dealer can have years of them.
        and payable.settled_paisa <> payable.amount_paisa
    ) set_off
    -- Lower the latest set-off first, and raise the earliest first.
    where difference_paisa <> 0 order by difference_paisa > 0, case when difference_paisa < 0 then -id else id end limit 1`)
  if (!changedSetOff) return
  await changeSetOff(tx, shop, changedSetOff.id, changedSetOff.difference_paisa)
  await adjustSetOffs(tx, shop, partyId)
}

/** Lowers the latest allocation of free money that pays too much of a document. Returns by how much, at most `reduction`. */
async function lowerOverpaidAllocation(tx: Transaction, shop: string, documentId: string, reduction: Paisa) {
  const latestAllocation = await tx.find<
    RequestedAllocation & { id: number; payment_id: string; overpaid_paisa: Paisa }
  >(sql`
    select part.id, payment_id, part.document_id, device_id, part.amount_paisa, adjusted,
      least(part.amount_paisa, settled_paisa - debt.amount_paisa, ${reduction}::bigint) as overpaid_paisa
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

/** Removes all allocations of a payment or a document: the money is free again, and the bills are owed again. */
export async function undoSettlements(
  tx: Transaction,
  shop: string,
  target: { paymentId: string } | { documentId: string },
) {
  if ('documentId' in target) await undoSetOffs(tx, shop, target.documentId)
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
