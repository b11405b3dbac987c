import type { Paisa } from '../../contract/money.ts'
import { sql, type Transaction } from '../core/database/database.ts'

/** What the party owes on one document, paid with what the shop owes the party on another. Both documents are paid by the amount. */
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
  await tx.run(sql`
    insert into set_off (shop_id, receivable_id, payable_id, amount_paisa, at)
    select shop_id, ${receivable_id}, ${payable_id}, ${amount_paisa}, max(created_at)
    from debt where shop_id = ${shop} and document_id in (${receivable_id}, ${payable_id}) group by shop_id`)
  await tx.run(sql`
    update debt set settled_paisa = settled_paisa + ${amount_paisa}
    where shop_id = ${shop} and document_id in (${receivable_id}, ${payable_id})`)
}

/** Deletes a document's set-offs: it is owed again, and so are the documents on the other side. */
export const undoSetOffs = (tx: Transaction, shop: string, document: string) =>
  tx.run(sql`
    with undone as (
      delete from set_off where shop_id = ${shop} and ${document} in (receivable_id, payable_id)
      returning receivable_id, payable_id, amount_paisa
    )
    update debt set settled_paisa = settled_paisa - paisa
    from (
      select id, sum(amount_paisa) as paisa from undone, unnest(array[receivable_id, payable_id]) id group by id
    ) per_debt
    where shop_id = ${shop} and document_id = per_debt.id`)

/** Lowers the latest set-off of a document by at most `paisa`. Returns by how much it was lowered: 0 if the document has none. */
export async function reduceLatestSetOff(
  tx: Transaction,
  shop: string,
  document: string,
  paisa: Paisa,
): Promise<Paisa> {
  const latest = await tx.find<SetOff & { id: number }>(sql`
    select id, receivable_id, payable_id, amount_paisa from set_off
    where shop_id = ${shop} and ${document} in (receivable_id, payable_id) order by id desc limit 1`)
  if (!latest) return 0
  const reduction = Math.min(paisa, latest.amount_paisa)
  await tx.run(
    reduction === latest.amount_paisa
      ? sql`delete from set_off where shop_id = ${shop} and id = ${latest.id}`
      : sql`update set_off set amount_paisa = amount_paisa - ${reduction} where shop_id = ${shop} and id = ${latest.id}`,
  )
  await tx.run(sql`
    update debt set settled_paisa = settled_paisa - ${reduction}
    where shop_id = ${shop} and document_id in (${latest.receivable_id}, ${latest.payable_id})`)
  return reduction
}
