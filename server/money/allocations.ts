import type { Direction } from '../../contract/ledger/payments.ts'
import { type Paisa, sumOf } from '../../contract/money.ts'
import { type Sql, sql, type Transaction } from '../core/database/database.ts'
import { dayOf } from '../core/periods.ts'
import type { CreditUse } from './free-money.ts'

/* Payments and credits that are set against bills and old balances. Only this subject does that, and it recounts afterwards. */

export interface OpenBill {
  document_id: string
  document_no: string
  due_paisa: Paisa
}

/** The debts that a payment can name. All others are lowered by free money. */
export const isBill = sql`document_type in ('opening_balance', 'invoice', 'purchase')`

/** Old balances first, then bills by their day: the order in which money pays them. */
export const listOpenBills = (tx: Transaction, shop: string, party: string, direction: Direction) =>
  tx.list<OpenBill>(sql`
    select document_id, document_no, due_paisa from debt
    where shop_id = ${shop} and party_id = ${party} and direction = ${direction} and ${isBill}
      and settled_paisa <> amount_paisa and due_paisa > 0
    order by document_type = 'opening_balance' desc, day, created_at, document_id`)

/** Money that is meant for one bill, or for one phone of it. */
export interface Wish {
  document_id: string
  device_id?: string | null
  amount_paisa: Paisa
  /** Free money, set against it later by adjusting: not when the money moved. */
  adjusted?: boolean
}

export interface Allocation extends Wish {
  document_no: string
}

/**
 * Each bill takes what was meant for it, but never more than it still owes: a payment that waited on a phone may find
 * its bill paid or deleted. The rest is not spread over others.
 */
export function payAsAsked(amount: Paisa, wishes: Wish[], bills: OpenBill[]): Allocation[] {
  const open = new Map(bills.map((bill) => [bill.document_id, { ...bill }]))
  const allocations: Allocation[] = []
  let left = amount
  for (const wish of wishes) {
    const bill = open.get(wish.document_id)
    const share = Math.min(left, wish.amount_paisa, bill?.due_paisa ?? 0)
    if (!bill || share <= 0) continue
    allocations.push({ ...wish, document_no: bill.document_no, amount_paisa: share })
    bill.due_paisa -= share
    left -= share
  }
  return allocations
}

export const paisaIn = (parts: { amount_paisa: Paisa }[]) => sumOf(parts, ({ amount_paisa }) => amount_paisa)

/** Saves what a payment pays. */
export async function allocate(tx: Transaction, shop: string, payment: string, allocations: Wish[]) {
  if (!allocations.length) return
  for (const { document_id, device_id, amount_paisa, adjusted } of allocations) {
    await tx.run(sql`
      insert into allocation (shop_id, payment_id, document_id, device_id, amount_paisa, adjusted)
      values (${shop}, ${payment}, ${document_id}, ${device_id ?? null}, ${amount_paisa}, ${adjusted ?? false})`)
    await tx.run(sql`
      update debt set settled_paisa = settled_paisa + ${amount_paisa}
      where shop_id = ${shop} and document_id = ${document_id}`)
  }
  await tx.run(sql`
    update payment set allocated_paisa = allocated_paisa + ${paisaIn(allocations)},
      -- Len-den that is used up is not counted again.
      open_paisa = least(open_paisa, amount_paisa - allocated_paisa - ${paisaIn(allocations)})
    where shop_id = ${shop} and id = ${payment}`)
}

export const listAllocations = (tx: Transaction, shop: string, payment: string) =>
  tx.list<Allocation>(sql`
    select document_id, document_no, device_id, allocation.amount_paisa, adjusted
    from allocation join debt using (shop_id, document_id)
    where shop_id = ${shop} and payment_id = ${payment}
    order by allocation.id`)

/** Sets the credit of a document against another of its party. It counts from when both were there. */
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

/** What these uses paid owes again, and the credit is open again. */
const undoCreditUses = (tx: Transaction, shop: string, which: Sql) =>
  tx.run(sql`
    with undone as (
      delete from credit_use where shop_id = ${shop} and ${which} returning credit_id, document_id, amount_paisa
    )
    update debt set settled_paisa = settled_paisa + paisa
    from (
      select id, sum(paisa) as paisa from (
        select credit_id as id, amount_paisa as paisa from undone union all select document_id, -amount_paisa from undone
      ) part group by id
    ) per_debt
    where shop_id = ${shop} and debt.document_id = per_debt.id`)

/**
 * A return that is undone leaves no credit: what it had paid owes again, the last first. Money that had paid off a part of the
 * credit before then has still done so.
 */
export async function takeBackCredits(tx: Transaction, shop: string, party: string) {
  const used = await tx.find<StoredUse & { missing_paisa: Paisa }>(sql`
    select id, credit_id, document_id, amount_paisa, missing_paisa
    from (
      select use.*, debt.amount_paisa - settled_paisa + coalesce((
        select sum(cover.amount_paisa) from cover join payment on payment.shop_id = cover.shop_id and payment.id = payment_id
        where cover.shop_id = use.shop_id and cover.document_id = credit_id
          and (payment.day, payment.at) <= (${dayOf(sql`use.at`)}, use.at) and credit_since <= use.at
      ), 0)::bigint as missing_paisa
      from debt join credit_use use on use.shop_id = debt.shop_id and credit_id = debt.document_id
      where debt.shop_id = ${shop} and party_id = ${party} and (settled_paisa <> debt.amount_paisa or covered_paisa > 0)
    ) use
    where missing_paisa > 0 order by id desc limit 1`)
  if (!used) return
  const { missing_paisa, ...use } = used
  await takeBackUse(tx, shop, use, missing_paisa)
  await takeBackCredits(tx, shop, party)
}

type StoredUse = CreditUse & { id: number }

async function takeBackUse(tx: Transaction, shop: string, { id, ...use }: StoredUse, paisa: Paisa) {
  await undoCreditUses(tx, shop, sql`id = ${id}`)
  const amount_paisa = use.amount_paisa - paisa
  if (amount_paisa > 0) await spendCredit(tx, shop, { ...use, amount_paisa })
}

/** A document that was edited to owe less gives back what credits had paid of that, the last first. They pay others with it. */
export async function giveBackCredits(tx: Transaction, shop: string, document: string, less: Paisa) {
  if (less <= 0) return
  const used = await tx.find<StoredUse & { above_paisa: Paisa }>(sql`
    select use.id, credit_id, use.document_id, use.amount_paisa,
      least(use.amount_paisa, settled_paisa - debt.amount_paisa, ${less}::bigint) as above_paisa
    from debt join credit_use use on use.shop_id = debt.shop_id and use.document_id = debt.document_id
    where debt.shop_id = ${shop} and debt.document_id = ${document} and settled_paisa > debt.amount_paisa
    order by use.id desc limit 1`)
  if (!used) return
  const { above_paisa, ...use } = used
  await takeBackUse(tx, shop, use, above_paisa)
  await giveBackCredits(tx, shop, document, less - above_paisa)
}

/**
 * A credit pays other documents only with what no money had paid off before, and repairs and labs only with what no money had paid
 * of them. Money that has become free since, as the return or payment that it lay on was undone, does so now. Answers whether there
 * was any.
 */
export async function payOffCredits(
  tx: Transaction,
  shop: string,
  party: string,
  advances: Map<string, Paisa>,
): Promise<boolean> {
  const free = [...advances].flatMap(([id, paisa]) => (paisa > 0 ? { id, paisa } : []))
  if (!free.length) return false
  const found = await tx.find<StoredUse & { free_paisa: Paisa }>(sql`
    select use.id, credit_id, use.document_id, use.amount_paisa, free.paisa as free_paisa
    from debt join credit_use use on use.shop_id = debt.shop_id and credit_id = debt.document_id
    join jsonb_to_recordset(${JSON.stringify(free)}::jsonb) as free (id uuid, paisa bigint) on true
    join payment on payment.shop_id = debt.shop_id and payment.id = free.id
      and (payment.day, payment.at) <= (${dayOf(sql`use.at`)}, use.at)
      and (payment.direction <> debt.direction or exists (
        select from debt paid where paid.shop_id = use.shop_id and paid.document_id = use.document_id and not ${isBill}
      ))
    where debt.shop_id = ${shop} and debt.party_id = ${party} order by use.id desc limit 1`)
  if (!found) return false
  const { free_paisa, ...use } = found
  await takeBackUse(tx, shop, use, free_paisa)
  return true
}

/** Parts a payment from all that it paid, or a document from all that paid it: the money is free, the bills owe again. */
export async function release(tx: Transaction, shop: string, of: { payment: string } | { document: string }) {
  if ('document' in of)
    await undoCreditUses(tx, shop, sql`(credit_id = ${of.document} or document_id = ${of.document})`)
  const which = 'payment' in of ? sql`payment_id = ${of.payment}` : sql`document_id = ${of.document}`
  await tx.run(sql`
    with released as (
      delete from allocation where shop_id = ${shop} and ${which} returning payment_id, document_id, amount_paisa
    ),
    freed as (
      update payment set allocated_paisa = allocated_paisa - paisa
      from (select payment_id, sum(amount_paisa) as paisa from released group by payment_id) per_payment
      where shop_id = ${shop} and id = payment_id
    )
    update debt set settled_paisa = settled_paisa - paisa
    from (select document_id, sum(amount_paisa) as paisa from released group by document_id) per_debt
    where shop_id = ${shop} and debt.document_id = per_debt.document_id`)
}
