import { type Sql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { isPartOfItemSql, itemLabelSql, partsOfOpenRepairs } from './item-sql.ts'
import { isUndoneSql } from './plan-moves.ts'

/** Returns the branch's items that are the same as the sent ones. Creates an item with a count of 0 if the branch has none. */
export async function findOrCreateBranchItems(
  tx: Transaction,
  fromShop: string,
  toShop: string,
  ids: string[],
): Promise<{ id: string; label: string }[]> {
  const sentItems = await tx.list<{ id: string; label: string }>(sql`
    select id, ${itemLabelSql} as label from item where shop_id = ${fromShop} and id = any(${ids}::uuid[])`)
  const branchItems = []
  for (const id of ids) {
    const item = sentItems.find((sentItem) => sentItem.id === id)
    if (!item) throw new Refusal('not_found')
    const branchItem =
      (await findBranchItem(tx, fromShop, toShop, id)) ??
      (await tx.one<{ id: string }>(sql`
        insert into item (shop_id, ${copiedColumnsSql})
        select ${toShop}::uuid, ${copiedColumnsSql} from item where shop_id = ${fromShop} and id = ${id} returning id`))
    await copyCodes(tx, fromShop, toShop, id, branchItem.id)
    branchItems.push({ id: branchItem.id, label: item.label })
  }
  return branchItems
}

/**
 * After a transfer was undone, hides the items that the receiving branch had only because of this transfer. Items in open repairs
 * stay listed.
 */
export const hideUnusedItems = (tx: Transaction, fromShop: string, toShop: string, ids: string[]) =>
  tx.run(sql`
    update item set deleted_at = now()
    where shop_id = ${toShop} and id = any(${ids}::uuid[]) and qty = 0
      and exists (select from item sent where sent.shop_id = ${fromShop} and sent.sku = item.sku)
      and not exists (select from ${partsOfOpenRepairs} where ${isPartOfItemSql})
      and not exists (
        select from item_movement movement
        where shop_id = item.shop_id and item_id = item.id and undoes_id is null and not ${isUndoneSql} and qty_delta <> 0
      )`)

/**
 * Finds the branch's item that is the same as the sent item: one of them has the other's `sku`, for example since an earlier
 * transfer, or both have the same printed barcode and the same details. A printed barcode alone is not enough, because different
 * items can share it, such as the colours of a cover. Codes of suppliers are ignored, because two suppliers can use the same code
 * for different items.
 */
const findBranchItem = (tx: Transaction, fromShop: string, toShop: string, id: string) =>
  tx.find<{ id: string }>(sql`
    with sent_code as (select sku from item_supplier_code where shop_id = ${fromShop} and item_id = ${id} and party_id is null),
    branch_code as (select item_id, sku from item_supplier_code where shop_id = ${toShop} and party_id is null)
    select branch_item.id from item branch_item, item sent
    where branch_item.shop_id = ${toShop} and sent.shop_id = ${fromShop} and sent.id = ${id} and (
      branch_item.sku = sent.sku
      or branch_item.sku in (table sent_code)
      or (branch_item.id, sent.sku) in (table branch_code)
      or branch_item.id in (select item_id from branch_code where sku in (table sent_code)) and ${detailsSql(sql`branch_item`)} = ${detailsSql(sql`sent`)}
    )
    order by branch_item.deleted_at is null desc, branch_item.sku = sent.sku desc, branch_item.created_at limit 1`)

/** SQL for the details by which items with the same printed barcode can differ. */
const detailsSql = (item: Sql) => sql`(
  select lower(concat_ws(' ', name, variant, brand, color, size, capacity, connector, wattage, compatible, grade))
  from (select ${item}.*) details
)`

/**
 * Adds the sent item's codes to the branch's item. Suppliers' codes are left out: two suppliers can use one code for different
 * items.
 */
const copyCodes = (
  tx: Transaction,
  fromShop: string,
  toShop: string,
  sentItemId: string,
  branchItemId: string,
) =>
  tx.run(sql`
    insert into item_supplier_code (shop_id, item_id, position, sku)
    select item.shop_id, item.id, row_number() over () + (
      select coalesce(max(position), -1) from item_supplier_code where shop_id = item.shop_id and item_id = item.id
    ), code
    from item, (
      select unnest(array[sku, barcode]) as code from item where shop_id = ${fromShop} and id = ${sentItemId}
      union
      select sku from item_supplier_code where shop_id = ${fromShop} and item_id = ${sentItemId} and party_id is null
    ) codes
    where item.shop_id = ${toShop} and item.id = ${branchItemId} and code not in (item.sku, item.barcode) and not exists (
      select from item_supplier_code known
      where known.shop_id = item.shop_id and known.item_id = item.id and known.sku = code and party_id is null
    )`)

// The columns that a new item in a branch copies. Each shop has its own count, suppliers and place on the shelf.
const copiedColumnsSql = sql`
  product_id, variant, sku, barcode, name, name_ur, category, brand, color, size, capacity, connector, wattage, compatible, grade,
  description, pack_units, reorder_level, max_stock, show_in_sale, warranty_days, warranty_by, warranty_terms, price_paisa,
  wholesale_price_paisa, min_price_paisa, promo_price_paisa, promo_from, promo_to, markup_pct, tax_rate, tax_inclusive`
