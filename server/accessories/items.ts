import { randomUUID } from 'node:crypto'
import type { z } from 'zod'
import type {
  AccessoryItem,
  ItemOptions,
  ItemRequest,
  ItemSalePrice,
} from '../../contract/accessories/items.ts'
import { builtInItemKinds, itemGrades } from '../../contract/accessories/values.ts'
import { maxRupees } from '../../contract/fields.ts'
import { type Paisa, type Rupees, toPaisa } from '../../contract/money.ts'
import { listScannedForms } from '../../contract/typed/imeis.ts'
import { readKhata } from '../books/khata.ts'
import { credit, debit, postEntry } from '../books/ledger.ts'
import {
  matchesGoodsSearchSql,
  nameMatchesSearchSql,
  searchWithSpellingCorrection,
} from '../catalogue/goods-search.ts'
import { logActivity } from '../core/activity.ts'
import {
  emptySql,
  joinSql,
  listJsonChunks,
  rawSql,
  sql,
  type Transaction,
} from '../core/database/database.ts'
import { JsonAnswer } from '../core/http/answers.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, type RequestTo, shopStaff } from '../core/http/requests.ts'
import { saveSecurityEvents } from '../core/security-events.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import { allocateBarcodes, readBarcodeSettings } from '../settings/own-barcodes.ts'
import { priceByMarkup } from './costing.ts'
import {
  fittedPiecesSql,
  heldPiecesSql,
  isItemListedSql,
  isOutOfStockSql,
  isStockLowSql,
  itemNamesSql,
  packSizesSql,
  piecesInRepairsSql,
  searchedItemColumns,
} from './item-sql.ts'
import { findItemKind } from './kinds.ts'
import { moveItems } from './moves.ts'

export const items = defineRoutes((on) => {
  on.get('/accessories', { who: shopStaff }, listItems)
  on.get('/accessories/options', { who: shopStaff }, (tx, asker) => readItemOptions(tx, asker.shop))
  on.get('/accessories/categories', { who: shopStaff }, (tx, asker) => listItemKinds(tx, asker.shop))
  on.get('/accessories/:id', { who: shopStaff }, (tx, asker, { id }) => readItem(tx, asker.shop, id))
  on.get('/accessories/:id/price', { who: shopStaff }, readSalePrice)
  on.post('/accessories', { who: shopStaff, idempotent: true }, async (tx, asker, request) => {
    const id = await addItem(tx, asker, request, {
      name_ur: request.name_ur,
      opening: { qty: request.opening_qty, cost_paisa: toPaisa(request.opening_cost) },
    })
    await logActivity(tx, asker, { action: 'create', entity: 'accessory', ref: request.name })
    return readItem(tx, asker.shop, id)
  })
})

interface NewItem {
  name_ur?: string | null
  /** Only for a variant: its product, and its colour or size. */
  variant?: { product_id: string; label: string }
  /** The pieces that the shop already has, and the cost of one of them. */
  opening?: { qty: number; cost_paisa: Paisa }
}

/** Creates an item and returns its id. Its opening stock is booked as the owner's capital. */
export async function addItem(
  tx: Transaction,
  asker: Asker,
  request: z.output<typeof ItemRequest>,
  { name_ur = null, variant, opening }: NewItem = {},
): Promise<string> {
  const id = randomUUID()
  const settings = await readBarcodeSettings(tx, asker.shop)
  const { code, barcode } = (await allocateBarcodes(tx, asker, settings, 1))[0]!
  const columns = await toItemColumns(tx, asker.shop, request)
  if (columns.markup_pct !== null && !columns.price_paisa && opening)
    columns.price_paisa = priceByMarkup(opening.cost_paisa, columns.markup_pct)
  const row = {
    ...columns,
    id,
    sku: code,
    barcode,
    name_ur,
    product_id: variant?.product_id ?? id,
    variant: variant?.label ?? null,
  }
  await tx.run(sql`
    insert into item (shop_id, avg_cost_paisa, ${rawSql(Object.keys(row).join(', '))})
    values (${asker.shop}, ${opening?.cost_paisa ?? 0}, ${joinSql(Object.values(row))})`)
  if (request.supplier_skus.length) await saveSupplierCodes(tx, asker.shop, id, request.supplier_skus)
  if (!opening?.qty) return id

  const value_paisa = opening.qty * opening.cost_paisa
  if (value_paisa > toPaisa(maxRupees)) throw new Refusal('amount_too_large')
  const document = { type: 'opening_stock', id, no: 'Opening stock' } as const
  await moveItems(tx, asker, { reason: 'purchase', document }, [
    { item: id, in: opening.qty, value_paisa, source: 'opening' },
  ])
  await postEntry(tx, asker, { type: 'opening_stock', document: { id, no: code }, memo: request.name }, [
    debit({ item: id }, value_paisa),
    credit('equity', value_paisa),
  ])
  // Don't add an entry to the owner's security list for every imported item, because the import itself is an entry there.
  if (!asker.isImporting)
    await saveSecurityEvents(tx, asker, [
      {
        kind: 'stock_adjust',
        label: [request.name, row.variant].filter(Boolean).join(' · '),
        ref: code,
        before: 0,
        after: opening.qty,
        amount_paisa: value_paisa,
      },
    ])
  return id
}

/** Converts the item form to the columns of the table. */
export async function toItemColumns(tx: Transaction, shop: string, request: z.output<typeof ItemRequest>) {
  const toPaisaOrNull = (rupees: Rupees | null | undefined) => (rupees == null ? null : toPaisa(rupees))
  const packs = Object.entries(request.pack_units ?? {}).filter(([, size]) => size)
  const { name, brand, compatible, color, size, capacity, connector, wattage, location, description, grade } =
    request
  const { reorder_level, warranty_days, warranty_by, warranty_terms, show_in_sale } = request
  return {
    name,
    brand,
    compatible,
    color,
    size,
    capacity,
    connector,
    wattage,
    location,
    description,
    grade,
    reorder_level,
    warranty_days,
    warranty_by,
    warranty_terms,
    show_in_sale,
    category: findItemKind(await listItemKinds(tx, shop), request.category),
    max_stock: request.max_stock ?? null,
    pack_units: packs.length ? JSON.stringify(Object.fromEntries(packs)) : null,
    price_paisa: toPaisa(request.price),
    wholesale_price_paisa: toPaisaOrNull(request.wholesale_price),
    min_price_paisa: toPaisaOrNull(request.min_price),
    promo_price_paisa: toPaisaOrNull(request.promo_price),
    promo_from: request.promo_from ?? null,
    promo_to: request.promo_to ?? null,
    markup_pct: request.pricing_mode === 'markup' ? (request.markup_pct ?? null) : null,
    tax_rate: request.tax_rate ?? null,
    tax_inclusive: request.tax_rate == null ? null : Boolean(request.tax_inclusive),
  }
}

/** Replaces the item's codes at its suppliers. */
export async function saveSupplierCodes(
  tx: Transaction,
  shop: string,
  itemId: string,
  codes: z.output<typeof ItemRequest>['supplier_skus'],
) {
  await tx.run(sql`delete from item_supplier_code where shop_id = ${shop} and item_id = ${itemId}`)
  for (const [position, { party_id, sku }] of codes.entries()) {
    // Refuse a supplier that the shop doesn't have.
    if (party_id) await readKhata(tx, shop, party_id)
    await tx.run(sql`
      insert into item_supplier_code (shop_id, item_id, position, party_id, sku)
      values (${shop}, ${itemId}, ${position}, ${party_id ?? null}, ${sku})`)
  }
}

async function itemRowColumns(tx: Transaction, shop: string) {
  const { units: shopPackSizes } = (await readShopSettings(tx, shop)).item_prefs
  return sql`
    id, name, name_ur, variant, category, sku, brand, color, compatible, grade, location, qty, ${fittedPiecesSql(shop)} as fitted,
    ${isStockLowSql(shop)} as low_stock,
    rupees(price_paisa) as price, rupees(avg_cost_paisa) as avg_cost, pack_units, ${packSizesSql(shopPackSizes)} as units,
    barcode, ${supplierCodesJsonSql(shop)} as codes, tax_rate, tax_inclusive, rupees(min_price_paisa) as min_price, show_in_sale, words`
}

/** SQL for the supplier codes of the row's item. The codes of all items are read once for the whole list. */
const supplierCodesJsonSql = (shop: string) => sql`(
  select jsonb_object_agg(item_id, codes) from (
    select item_id, jsonb_agg(upper(sku)) as codes from item_supplier_code where shop_id = ${shop} group by 1
  ) coded
) -> item.id::text`

/** Lists items by name. An item whose code was typed or scanned comes first. */
async function listItems(tx: Transaction, { shop }: Asker, filter: RequestTo<'GET /accessories'>) {
  const columns = await itemRowColumns(tx, shop)
  const itemIdsByCodeSql = sql`select item_id from item_supplier_code code where code.shop_id = ${shop}`
  const listMatches = (search = filter.q) => {
    const q = search?.toLowerCase()
    const forms = q && listScannedForms(q)
    const hasCodeSql = sql`(array[lower(sku), lower(barcode)] && ${forms}::text[] or id in (${itemIdsByCodeSql} and lower(code.sku) = any(${forms}::text[])))`
    return listJsonChunks(
      tx,
      sql`
      select ${columns} from item
      where shop_id = ${shop} and ${isItemListedSql}
        ${q ? sql`and (${matchesGoodsSearchSql(q, searchedItemColumns)} or id in (${itemIdsByCodeSql} and strpos(lower(code.sku), ${q}) > 0) or ${hasCodeSql})` : emptySql}
        ${filter.category ? sql`and lower(category) = lower(${filter.category})` : emptySql}
        ${filter.brand ? sql`and lower(brand) = lower(${filter.brand})` : emptySql}
        ${filter.grade ? sql`and grade = ${filter.grade}` : emptySql}
        ${filter.low_only ? sql`and ${isStockLowSql(shop)}` : emptySql}
        ${filter.out_only ? sql`and ${isOutOfStockSql(shop)}` : emptySql}
        ${filter.sale_only ? sql`and show_in_sale` : emptySql}
      -- A search for "-" contains no word, so its condition is the constant true. PostgreSQL can sort by "not true", but not by "true".
      order by
        ${q ? sql`${hasCodeSql} desc, not (${nameMatchesSearchSql(q, searchedItemColumns.words)}),` : emptySql}
        lower(name), lower(variant) nulls first, sku`,
    )
  }
  return new JsonAnswer(
    await searchWithSpellingCorrection(tx, shop, filter.q, listMatches, itemNamesSql(shop)),
  )
}

/** Returns an item, even if it is deleted, because old bills link to it. */
export async function readItem(tx: Transaction, shop: string, id: string): Promise<AccessoryItem> {
  return tx.read<AccessoryItem>(sql`
    select ${await itemRowColumns(tx, shop)}, ${piecesInRepairsSql} as in_repairs, reorder_level, max_stock, rupees(wholesale_price_paisa) as wholesale_price,
      rupees(promo_price_paisa) as promo_price, promo_from, promo_to,
      case when markup_pct is null then 'fixed' else 'markup' end as pricing_mode, markup_pct,
      warranty_days, warranty_by, warranty_terms, size, capacity, connector, wattage, description,
      rupees(value_paisa) as stock_value, rupees(price_paisa - avg_cost_paisa) as profit,
      round((price_paisa - avg_cost_paisa) * 100.0 / nullif(avg_cost_paisa, 0), 1) as margin_pct, (
        select coalesce(json_agg(json_build_object('party_id', party_id, 'party_name', party.name, 'sku', code.sku) order by position), '[]')
        from item_supplier_code code left join party on party.shop_id = code.shop_id and party.id = party_id
        where code.shop_id = item.shop_id and item_id = item.id
      ) as supplier_skus
    from item where shop_id = ${shop} and id = ${id}`)
}

/**
 * Returns the price for a customer: the promotional price while there is one, otherwise the wholesale price for a dealer, and the
 * normal price for everybody else.
 */
function readSalePrice(
  tx: Transaction,
  asker: Asker,
  { id, party_id }: RequestTo<'GET /accessories/:id/price'>,
) {
  return tx.read<ItemSalePrice>(sql`
    select tier, rupees(case tier when 'promo' then promo_price_paisa when 'wholesale' then wholesale_price_paisa else price_paisa end) as price,
      rupees(min_price_paisa) as min_price, qty - ${heldPiecesSql(party_id)} as qty, warranty_days, tax_rate, tax_inclusive
    from item, lateral (
      select case
        when promo_price_paisa > 0 and daterange(promo_from, promo_to, '[]') @> ${asker.day}::date then 'promo'
        when wholesale_price_paisa > 0
          and (select wholesale from party where party.shop_id = item.shop_id and party.id = ${party_id ?? null}) then 'wholesale'
        else 'retail'
      end as tier
    ) chosen
    where shop_id = ${asker.shop} and id = ${id}`)
}

async function readItemOptions(tx: Transaction, shop: string): Promise<ItemOptions> {
  const { units: shopPackSizes, allow_negative_stock } = (await readShopSettings(tx, shop)).item_prefs
  const usedValuesSql = (column: 'brand' | 'location') => sql`array(
    select min(${rawSql(column)}) from item where shop_id = ${shop} and ${isItemListedSql} and ${rawSql(column)} is not null
    group by lower(${rawSql(column)}) order by lower(${rawSql(column)})
  )`
  const usedValues = await tx.one<Pick<ItemOptions, 'brands' | 'locations'>>(
    sql`select ${usedValuesSql('brand')} as brands, ${usedValuesSql('location')} as locations`,
  )
  return { ...usedValues, grades: [...itemGrades], units: shopPackSizes, allow_negative_stock }
}

/** Lists the built-in kinds of items, and then the kinds that the shop has added. */
export async function listItemKinds(tx: Transaction, shop: string): Promise<string[]> {
  const rows = await tx.list<{ category: string }>(sql`
    select distinct category from item where shop_id = ${shop} and ${isItemListedSql} order by category`)
  return [...new Set([...builtInItemKinds, ...rows.map(({ category }) => category)])]
}
