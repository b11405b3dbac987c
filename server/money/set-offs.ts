import type { Paisa } from '../../contract/money.ts'
import { sql, type Transaction } from '../core/database/database.ts'

/**
 * What the party owes on one document, paid with what the shop owes the party on another. Both documents are paid by the amount.
 */
export interface SetOff {
  /** The document on which the party owes. */
  receivable_id: string
  /** The document on which the shop owes. */
  payable_id: string
  amount_paisa: Paisa
}

export async function saveSetOff(
  tx: Transaction,
  shop: string,
  { receivable_id, payable_id, amount_paisa }: SetOff,
) {
  const { id } = await tx.one<{ id: number }>(sql`
    insert into set_off (shop_id, party_id, receivable_id, payable_id, agreed_paisa, amount_paisa, at)
    select shop_id, party_id, ${receivable_id}, ${payable_id}, ${amount_paisa}, 0, max(created_at)
    from debt where shop_id = ${shop} and document_id in (${receivable_id}, ${payable_id}) group by shop_id, party_id
    returning id`)
  await changeAmount(tx, shop, id, amount_paisa)
}

/** Changes how much a set-off pays, on both documents. */
const changeAmount = (tx: Transaction, shop: string, id: number, difference: Paisa) =>
  tx.run(sql`
    with changed as (
      update set_off set amount_paisa = amount_paisa + ${difference} where shop_id = ${shop} and id = ${id}
      returning receivable_id, payable_id
    )
    update debt set settled_paisa = settled_paisa + ${difference}
    from changed where shop_id = ${shop} and document_id in (receivable_id, payable_id)`)

/** Lowers the latest set-off of a document of which too much was paid. Returns by how much, at most `reduction`. */
export async function lowerOverpaidSetOff(
  tx: Transaction,
  shop: string,
  documentId: string,
  reduction: Paisa,
) {
  const setOff = await tx.find<{ id: number; overpaid_paisa: Paisa }>(sql`
    select set_off.id, least(set_off.amount_paisa, settled_paisa - debt.amount_paisa, ${reduction}::bigint) as overpaid_paisa
    from debt join set_off on set_off.shop_id = debt.shop_id and document_id in (receivable_id, payable_id)
    where debt.shop_id = ${shop} and document_id = ${documentId} and settled_paisa > debt.amount_paisa and set_off.amount_paisa > 0
    order by set_off.id desc limit 1`)
  if (!setOff) return 0
  await changeAmount(tx, shop, setOff.id, -setOff.overpaid_paisa)
  return setOff.overpaid_paisa
}

/** Deletes a document's set-offs: it is owed again, and so are the documents on the other side. */
export const undoSetOffs = (tx: Transaction, shop: string, documentId: string) =>
  tx.run(sql`
    with undone as (
      delete from set_off where shop_id = ${shop} and ${documentId} in (receivable_id, payable_id)
      returning receivable_id, payable_id, amount_paisa
    )
    update debt set settled_paisa = settled_paisa - paisa
    from (
      select id, sum(amount_paisa) as paisa from undone, unnest(array[receivable_id, payable_id]) id group by id
    ) per_debt
    where shop_id = ${shop} and document_id = per_debt.id`)

/**
 * Adjusts a party's set-offs after one of their documents has changed. A set-off never pays more than the shop owes: if the shop
 * returns a phone that had paid a bill, the bill is owed again. If that return is undone, the phone pays the bill again.
 *
 * If instead the customer returns what he had bought, the set-off stays, and his bill has a credit, as if he had paid it in cash.
 */
export async function adjustSetOffs(tx: Transaction, shop: string, party: string) {
  const changed = await tx.find<{ id: number; difference_paisa: Paisa }>(sql`
    select id, difference_paisa
    from (
      select set_off.id, least(agreed_paisa, greatest(0, set_off.amount_paisa + least(
        greatest(receivable.amount_paisa - receivable.settled_paisa, 0), payable.amount_paisa - payable.settled_paisa
      ))) - set_off.amount_paisa as difference_paisa
      from set_off
      join debt receivable on receivable.shop_id = set_off.shop_id and receivable.document_id = receivable_id
      join debt payable on payable.shop_id = set_off.shop_id and payable.document_id = payable_id
      where set_off.shop_id = ${shop} and set_off.party_id = ${party}
    ) set_off
    -- Lower the latest set-off first, and raise the earliest first.
    where difference_paisa <> 0 order by difference_paisa > 0, case when difference_paisa < 0 then -id else id end limit 1`)
  if (!changed) return
  await changeAmount(tx, shop, changed.id, changed.difference_paisa)
  await adjustSetOffs(tx, shop, party)
}
