import { sql, type Transaction } from '../core/database/database.ts'

/** Changes the customer in a sale's movements, after the sale was moved to another customer. */
export const correctItemBuyer = (tx: Transaction, shop: string, saleId: string, newBuyerId: string) =>
  tx.run(
    sql`update item_movement set party_id = ${newBuyerId} where shop_id = ${shop} and document_id = ${saleId}`,
  )

/** Changes the seller in a purchase's movements and batches, after the purchase was moved to another seller. */
export const correctItemSeller = (tx: Transaction, shop: string, purchaseId: string, newSellerId: string) =>
  tx.run(sql`
    with moved as (
      update item_movement set party_id = ${newSellerId} where shop_id = ${shop} and document_id = ${purchaseId}
      returning (pieces_by_batch -> 0 ->> 'batch')::uuid as batch
    )
    update item_batch set party_id = ${newSellerId} where shop_id = ${shop} and id = any(array(select batch from moved))`)
