import { ItemRequest } from '../../contract/accessories/items.ts'
import { maxRupees } from '../../contract/fields.ts'
import { type Paisa, toPaisa, toRupees } from '../../contract/money.ts'
import { reverseEntries } from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import {
  deleteIfUnused,
  emptySql,
  rawSql,
  setClause,
  sql,
  type Transaction,
} from '../core/database/database.ts'
import { validate } from '../core/http/content.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../core/http/requests.ts'
import { priceByMarkup } from './costing.ts'
import { isItemListedSql, itemLabelSql, partsOfOpenRepairs } from './item-sql.ts'
import { readItem, saveSupplierCodes, toItemColumns } from './items.ts'
import { readListedItem } from './listed.ts'
import { undoItemMoves } from './moves.ts'

export const edits = defineRoutes((on) => {
  on.patch('/accessories/:id', { who: ownerOrManager }, editItem)
  on.delete('/accessories/:id', { who: ownerOrManager, idempotent: true }, deleteItem)
  on.post('/accessories/bulk-price', { who: ownerOrManager, idempotent: true }, changePrices)
})

async function editItem(
  tx: Transaction,
  asker: Asker,
  { id, ...changes }: RequestTo<'PATCH /accessories/:id'>,
) {
  const { shop } = asker
  const { name: previousName, product_id, avg_cost_paisa } = await readListedItem(tx, shop, id)
  const previousItem = await readItem(tx, shop, id)
  const previousMinPrice = previousItem.min_price === null ? null : toPaisa(previousItem.min_price)
  const request = validate(ItemRequest, { ...previousItem, ...changes })
  const columns = await toItemColumns(tx, shop, request)
  if (columns.markup_pct !== null && !columns.price_paisa)
    columns.price_paisa = priceByMarkup(avg_cost_paisa, columns.markup_pct)
  await tx.run(sql`
    insert into item_price_change (shop_id, item_id, field, old_paisa, new_paisa, at, user_id)
    select shop_id, id, field, old_price, new_price, ${asker.at}::timestamptz, ${asker.user.id}::uuid
    from item, lateral (values
      ('price', price_paisa, ${columns.price_paisa}::bigint),
      ('wholesale_price', wholesale_price_paisa, ${columns.wholesale_price_paisa}::bigint),
      ('min_price', min_price_paisa, ${columns.min_price_paisa}::bigint),
      ('promo_price', promo_price_paisa, ${columns.promo_price_paisa}::bigint)
    ) price (field, old_price, new_price)
    where shop_id = ${shop} and id = ${id} and old_price is distinct from new_price`)
  // The colours and sizes of a product share its name, unless the shop has given one of them a name of its own. Clear the Urdu
  // name, because it translated the old name.
  if (previousName !== request.name)
    await tx.run(sql`
      update item set name = ${request.name}, name_ur = null
      where shop_id = ${shop} and product_id = ${product_id} and name = ${previousName}`)
  await tx.run(sql`update item set ${setClause(columns)} where shop_id = ${shop} and id = ${id}`)
  await saveSupplierCodes(tx, shop, id, request.supplier_skus)
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'accessory',
    ref: request.name,
    security: previousMinPrice !== null &&
      previousMinPrice !== columns.min_price_paisa && {
        kind: 'asking_changed',
        before: toRupees(previousMinPrice),
        after: toRupees(columns.min_price_paisa ?? 0),
        amount_paisa: (columns.min_price_paisa ?? 0) - previousMinPrice,
      },
  })
  return readItem(tx, shop, id)
}

/** Deletes an item that was entered by mistake, with its opening stock. Refused if any of its pieces have moved since. */
export async function deleteOpeningItem(
  tx: Transaction,
  asker: Asker,
  { id, reason }: { id: string; reason: string },
) {
  const { label: itemLabel, held: heldPieces } = await readListedItem(tx, asker.shop, id)
  if (heldPieces) throw new Refusal('item_reserved', { item: itemLabel })
  // The opening stock was booked as a document whose id is that of the item.
  const laterMove = await tx.find(sql`
    select seq from item_movement where shop_id = ${asker.shop} and item_id = ${id} and document_id <> ${id} limit 1`)
  if (laterMove) throw new Refusal('item_was_moved', { item: itemLabel })
  const reversal = { kind: 'void', reason } as const
  await undoItemMoves(tx, asker, id, reversal)
  await reverseEntries(tx, asker, id, reversal)
  await deleteItem(tx, asker, { id })
}

/** Deletes an item without documents. An item that old bills refer to is only marked as deleted. */
async function deleteItem(tx: Transaction, asker: Asker, { id }: RequestTo<'DELETE /accessories/:id'>) {
  const { label: itemLabel, qty, held: heldPieces } = await readListedItem(tx, asker.shop, id)
  const repair = await tx.find<{ no: string }>(sql`
    select no from ${partsOfOpenRepairs} where part.shop_id = ${asker.shop} and item_id = ${id} limit 1`)
  if (repair) throw new Refusal('item_on_repair', { item: itemLabel, no: repair.no })
  if (qty) throw new Refusal('item_in_stock', { item: itemLabel, qty })
  if (heldPieces) throw new Refusal('item_reserved', { item: itemLabel })

  const filter = sql`shop_id = ${asker.shop} and id = ${id}`
  if (!(await deleteIfUnused(tx, sql`delete from item where ${filter}`)))
    await tx.run(sql`update item set deleted_at = now() where ${filter}`)
  await logActivity(tx, asker, { action: 'delete', entity: 'accessory', ref: itemLabel })
}

/** Changes one kind of price of many items. Sale prices that follow the cost stay unchanged. */
async function changePrices(
  tx: Transaction,
  asker: Asker,
  { field, pct, amount, category }: RequestTo<'POST /accessories/bulk-price'>,
) {
  if (!pct && !amount) throw new Refusal('no_change')
  const priceColumn = rawSql(`${field}_paisa`)
  const changesSql = sql`
    select id, ${itemLabelSql} as label, ${priceColumn} as old_price, new_price
    from item, lateral (
      select round(${priceColumn} * (100 + ${pct ?? 0}::numeric) / 10000 + ${amount ?? 0}::numeric)::bigint * 100 as new_price
    ) changed
    where shop_id = ${asker.shop} and ${isItemListedSql} and ${priceColumn} > 0 and new_price <> ${priceColumn}
      ${field === 'price' ? sql`and markup_pct is null` : emptySql}
      ${category ? sql`and lower(category) = lower(${category})` : emptySql}`
  const invalidChange = await tx.find<{ label: string; new_price: Paisa }>(sql`
    ${changesSql} and new_price not between 0 and ${toPaisa(maxRupees)} order by new_price limit 1`)
  if (invalidChange)
    throw invalidChange.new_price < 0
      ? new Refusal('price_below_zero', { item: invalidChange.label })
      : new Refusal('amount_too_large')

  const { updated, old_sum, new_sum, names } = await tx.one<{
    updated: number
    old_sum: Paisa
    new_sum: Paisa
    names: string
  }>(sql`
    with change as (${changesSql}),
    saved_change as (
      insert into item_price_change (shop_id, item_id, field, old_paisa, new_paisa, at, user_id)
      select ${asker.shop}::uuid, id, ${field}::text, old_price, new_price, ${asker.at}::timestamptz, ${asker.user.id}::uuid from change
    ),
    saved as (update item set ${priceColumn} = new_price from change where shop_id = ${asker.shop} and item.id = change.id)
    select count(*) as updated, coalesce(sum(old_price), 0)::bigint as old_sum, coalesce(sum(new_price), 0)::bigint as new_sum,
      concat_ws(' … ', min(label), nullif(max(label), min(label))) as names
    from change`)
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'accessory',
    ref: `${updated} prices`,
    security: field === 'min_price' &&
      updated > 0 && {
        kind: 'asking_changed',
        label: names,
        ref: null,
        before: toRupees(old_sum),
        after: toRupees(new_sum),
        amount_paisa: new_sum - old_sum,
      },
  })
  return { updated }
}
