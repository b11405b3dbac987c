import type { Paisa } from '../../contract/money.ts'
import { sql, type Transaction } from '../core/database/database.ts'

/**
 * What the party owes on one document, paid with what the shop owes the party on another. The amount is paid on both documents.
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
  await changeSetOff(tx, shop, id, amount_paisa)
}

/**
 * Changes how much a set-off pays, on both documents. If it then pays more than the party still owes, the party has a credit from
 * now on. A credit that the party had before keeps its day, so that undoing a return restores the khata as it was.
 */
export const changeSetOff = (tx: Transaction, shop: string, id: number, difference: Paisa) =>
  tx.run(sql`
    with changed as (
      update set_off set amount_paisa = amount_paisa + ${difference} where shop_id = ${shop} and id = ${id}
      returning receivable_id, payable_id
    )
    update debt set settled_paisa = settled_paisa + ${difference},
      credit_since = coalesce(credit_since, case when settled_paisa + ${difference} > amount_paisa then ${new Date()}::timestamptz end)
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
  await changeSetOff(tx, shop, setOff.id, -setOff.overpaid_paisa)
  // After this edit, the customer has paid his bill in another way, for example in cash. So also lower the agreed amount:
  // otherwise `adjustSetOffs` would raise the set-off again later.
  await tx.run(sql`
    update set_off set agreed_paisa = amount_paisa where shop_id = ${shop} and id = ${setOff.id} and receivable_id = ${documentId}`)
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
