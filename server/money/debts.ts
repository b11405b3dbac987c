import type { Day } from '../../contract/days.ts'
import type { Paisa } from '../../contract/money.ts'
import type { Direction } from '../../contract/payments.ts'
import { sql, type Transaction } from '../core/database/database.ts'

/**
 * What is still owed on documents, and the payments that pay it. Whoever saves a document on which somebody owes
 * opens a debt for it; payments find it there.
 */
interface Debt {
  document_id: string
  document_no: string
  /** What is still owed. */
  open_paisa: Paisa
}

interface NewDebt {
  type: 'opening_balance' | 'invoice' | 'purchase'
  document: { id: string; no: string }
  party: string
  /** The payments that settle it: `in` when the party owes, `out` when the shop does. */
  direction: Direction
  day: Day
  amount_paisa: Paisa
}

export const openDebt = (tx: Transaction, shop: string, debt: NewDebt) =>
  tx.run(sql`
    insert into debt (shop_id, document_type, document_id, document_no, party_id, direction, day, amount_paisa)
    values (${shop}, ${debt.type}, ${debt.document.id}, ${debt.document.no}, ${debt.party}, ${debt.direction}, ${debt.day},
      ${debt.amount_paisa})`)

/** Takes back the debt of a voided document. The money that paid it is free again. */
export async function closeDebt(tx: Transaction, shop: string, document: string) {
  await tx.run(sql`delete from allocation where shop_id = ${shop} and document_id = ${document}`)
  await tx.run(sql`delete from debt where shop_id = ${shop} and document_id = ${document}`)
}

/** Old balances first, then bills by their day: the order in which money pays them. */
export const listOpenDebts = (tx: Transaction, shop: string, party: string, direction: Direction) =>
  tx.list<Debt>(sql`
    select document_id, document_no, amount_paisa - settled_paisa as open_paisa from debt
    where shop_id = ${shop} and party_id = ${party} and direction = ${direction} and settled_paisa < amount_paisa
    order by document_type = 'opening_balance' desc, day, created_at, document_id`)

/**
 * What a khata holds beside its documents. Above 0 it is the shop's money that lies with the party (len-den given, an
 * advance), below 0 the party's that lies with the shop.
 */
export async function sumFreeMoney(tx: Transaction, shop: string, party: string): Promise<Paisa> {
  const { free_paisa } = await tx.one<{ free_paisa: Paisa }>(sql`
    select (balance_paisa - coalesce((
      select sum(case direction when 'in' then 1 else -1 end * (amount_paisa - settled_paisa)) from debt
      where debt.shop_id = party.shop_id and debt.party_id = party.id and settled_paisa < amount_paisa
    ), 0))::bigint as free_paisa
    from party where shop_id = ${shop} and id = ${party}`)
  return free_paisa
}

/** Money set against one document, or against one phone of it. */
export interface Allocation {
  document_id: string
  document_no: string
  device_id?: string | null
  amount_paisa: Paisa
  /** Free money, set against it later by adjusting: not when the money moved. */
  adjusted?: boolean
}

export function payOldestFirst(amount: Paisa, debts: Debt[]): Allocation[] {
  return payAsAsked(
    amount,
    debts.map(({ document_id, open_paisa }) => ({ document_id, amount_paisa: open_paisa })),
    debts,
  )
}

/**
 * Each document takes what was meant for it, but never more than it still owes: a payment that waited on a phone
 * may find its bill paid or deleted. The rest is not spread over others.
 */
export function payAsAsked(
  amount: Paisa,
  wishes: Omit<Allocation, 'document_no'>[],
  debts: Debt[],
): Allocation[] {
  const open = new Map(debts.map((debt) => [debt.document_id, { ...debt }]))
  const allocations: Allocation[] = []
  let left = amount
  for (const wish of wishes) {
    const debt = open.get(wish.document_id)
    const share = Math.min(left, wish.amount_paisa, debt?.open_paisa ?? 0)
    if (!debt || share <= 0) continue
    allocations.push({ ...wish, document_no: debt.document_no, amount_paisa: share })
    debt.open_paisa -= share
    left -= share
  }
  return allocations
}

/** Saves what a payment pays. */
export async function allocate(tx: Transaction, shop: string, payment: string, allocations: Allocation[]) {
  for (const { document_id, device_id, amount_paisa, adjusted } of allocations) {
    await tx.run(sql`
      insert into allocation (shop_id, payment_id, document_id, device_id, amount_paisa, adjusted)
      values (${shop}, ${payment}, ${document_id}, ${device_id ?? null}, ${amount_paisa}, ${adjusted ?? false})`)
    await tx.run(sql`
      update debt set settled_paisa = settled_paisa + ${amount_paisa}
      where shop_id = ${shop} and document_id = ${document_id}`)
  }
}

export const listAllocations = (tx: Transaction, shop: string, payment: string) =>
  tx.list<Allocation>(sql`
    select document_id, document_no, device_id, allocation.amount_paisa, adjusted
    from allocation join debt using (shop_id, document_id)
    where shop_id = ${shop} and payment_id = ${payment}
    order by allocation.id`)

/** Takes a payment away from everything it paid: those documents owe again. */
export async function release(tx: Transaction, shop: string, payment: string) {
  await tx.run(sql`
    with released as (
      delete from allocation where shop_id = ${shop} and payment_id = ${payment} returning document_id, amount_paisa
    ),
    per_debt as (select document_id, sum(amount_paisa) as paisa from released group by document_id)
    update debt set settled_paisa = settled_paisa - per_debt.paisa
    from per_debt where shop_id = ${shop} and debt.document_id = per_debt.document_id`)
}
