import { randomUUID } from 'node:crypto'
import type { z } from 'zod'
import { type AccessoryItem, ItemRequest } from '../../contract/accessories/items.ts'
import type { ItemVariant, SimilarItem, VariantsRequest } from '../../contract/accessories/variants.ts'
import { type Paisa, toPaisa } from '../../contract/money.ts'
import { parseGoodsSearch } from '../../contract/search.ts'
import { matchesGoodsWordSql } from '../catalogue/goods-search.ts'
import { logActivity } from '../core/activity.ts'
import { joinSql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import {
  type AccessRule,
  type Asker,
  defineRoutes,
  type RequestTo,
  shopStaff,
} from '../core/http/requests.ts'
import { isItemListedSql, searchedItemColumns, shelfPiecesSql } from './item-sql.ts'
import { addItem, readItem } from './items.ts'
import { readListedItem } from './listed.ts'

const counterStaff: AccessRule<Asker> = { needs: 'shop', roles: ['owner', 'manager', 'salesman'] }

export const variants = defineRoutes((on) => {
  on.get('/accessories/similar', { who: shopStaff }, listSimilarItems)
  on.get('/accessories/:id/variants', { who: shopStaff }, (tx, asker, { id }) =>
    listVariants(tx, asker.shop, id),
  )
  on.post('/accessories/with-variants', { who: shopStaff, idempotent: true }, (tx, asker, request) =>
    addVariants(tx, asker, request, {
      id: randomUUID(),
      // All colours get the typed or scanned code, because nobody has said whose it is. A scan then asks which one it is.
      details: request,
      name_ur: request.name_ur,
      cost_paisa: toPaisa(request.opening_cost),
      existingLabels: [],
    }),
  )
  on.post(
    '/accessories/:id/variants',
    { who: counterStaff, idempotent: true },
    async (tx, asker, request) => {
      const { product_id, avg_cost_paisa } = await readListedItem(tx, asker.shop, request.id)
      const sourceItem = await readItem(tx, asker.shop, request.id)
      return addVariants(tx, asker, request, {
        id: product_id,
        // Leave out the supplier's codes: the boxes of a later colour have their own.
        details: ItemRequest.parse({ ...sourceItem, supplier_skus: [] }),
        name_ur: sourceItem.name_ur,
        cost_paisa: avg_cost_paisa,
        existingLabels: (await listVariants(tx, asker.shop, request.id)).flatMap(
          ({ variant }) => variant ?? [],
        ),
      })
    },
  )
})

/** A product with several colours or sizes, and what they have in common. */
interface Product {
  id: string
  details: z.output<typeof ItemRequest>
  name_ur: string | null
  /** The cost of one piece of the opening stock. */
  cost_paisa: Paisa
  /** The colours or sizes that the product already has. */
  existingLabels: string[]
}

/** Creates an item for each new colour or size, and returns the items in the requested order. */
async function addVariants(
  tx: Transaction,
  asker: Asker,
  { variant_by, variants }: z.output<typeof VariantsRequest>,
  { id: product_id, details, name_ur, cost_paisa, existingLabels }: Product,
) {
  const takenLabels = new Set(existingLabels.map((label) => label.toLowerCase()))
  const newItems: AccessoryItem[] = []
  for (const { label, opening_qty } of variants) {
    if (takenLabels.has(label.toLowerCase()))
      throw new Refusal('variant_taken', { item: details.name, label })
    takenLabels.add(label.toLowerCase())
    // Cut the label to the length that the item form allows for a colour or size. Otherwise the form could never save the item
    // again.
    const variantDetails = variant_by === 'other' ? {} : { [variant_by]: label.slice(0, 40).trim() }
    const id = await addItem(
      tx,
      asker,
      { ...details, ...variantDetails },
      { name_ur, variant: { product_id, label }, opening: { qty: opening_qty, cost_paisa } },
    )
    newItems.push(await readItem(tx, asker.shop, id))
  }
  await logActivity(tx, asker, { action: 'create', entity: 'accessory', ref: details.name })
  return newItems
}

async function listVariants(tx: Transaction, shop: string, id: string) {
  const rows = await tx.list<ItemVariant>(sql`
    select id, variant, sku, ${shelfPiecesSql(shop)} as qty, rupees(price_paisa) as price from item
    where shop_id = ${shop} and (${isItemListedSql} or id = ${id})
      and product_id = (select product_id from item where shop_id = ${shop} and id = ${id})
    order by lower(variant) nulls first, sku`)
  if (!rows.length) throw new Refusal('not_found')
  return rows
}

/** The part of the typed words that must match the name of an existing item. */
const minMatchingShare = 0.6

/** Lists existing items with a similar name, so that nobody enters an item twice. */
function listSimilarItems(
  tx: Transaction,
  asker: Asker,
  { name, brand, color }: RequestTo<'GET /accessories/similar'>,
) {
  const words = parseGoodsSearch([...new Set(name.toLowerCase().split(/\s+/))].join(' '))
  const matchCountSql = joinSql(
    [sql`0`, ...words.map((word) => sql`(${matchesGoodsWordSql(word, searchedItemColumns)})::int`)],
    ' + ',
  )
  return tx.list<SimilarItem>(sql`
    select id, name, brand, coalesce(color, variant) as color, sku, qty
    from item, lateral (select ${matchCountSql} as matched_words) found
    where shop_id = ${asker.shop} and ${isItemListedSql} and matched_words >= ${Math.ceil(words.length * minMatchingShare)}
    order by matched_words desc, lower(brand) = lower(${brand}) desc nulls last, lower(color) = lower(${color}) desc nulls last,
      length(name), sku
    limit 5`)
}
