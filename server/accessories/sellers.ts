import { sql, type Transaction } from '../core/database/database.ts'

/** A sale stood under the wrong name: its pieces went to this party. */
export const correctItemBuyer = (tx: Transaction, shop: string, sale: string, party: string) =>
  tx.run(sql`update item_movement set party_id = ${party} where shop_id = ${shop} and document_id = ${sale}`)

/** A purchase stood under the wrong name: the pieces that it brought came from this party. */
export const correctItemSeller = (tx: Transaction, shop: string, purchase: string, party: string) =>
  tx.run(sql`
    with moved as (
      update item_movement set party_id = ${party} where shop_id = ${shop} and document_id = ${purchase}
      returning (takings -> 0 ->> 'batch')::uuid as batch
    )
    update item_batch set party_id = ${party} where shop_id = ${shop} and id = any(array(select batch from moved))`)
