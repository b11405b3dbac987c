import type { Paisa } from '../../contract/money.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { heldPiecesSql, isItemListedSql, itemLabelSql, piecesInRepairsSql } from './item-sql.ts'

interface ListedItem {
  id: string
  product_id: string
  name: string
  label: string
  sku: string
  category: string
  qty: number
  /** The number of pieces that are reserved for customers, or built into repaired phones. */
  held: number
  in_repairs: number
  avg_cost_paisa: Paisa
}

/** Reads an item before a change. Throws `not_found` for a deleted item. */
export function readListedItem(tx: Transaction, shop: string, id: string): Promise<ListedItem> {
  return tx.read<ListedItem>(sql`
    select id, product_id, name, ${itemLabelSql} as label, sku, category, qty, ${heldPiecesSql()} as held,
      ${piecesInRepairsSql} as in_repairs, avg_cost_paisa
    from item where shop_id = ${shop} and id = ${id} and ${isItemListedSql}`)
}
