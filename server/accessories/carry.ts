import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { isListed, itemLabel } from './item-sql.ts'

/**
 * The same item in another branch. One that has none gets it, without any pieces. Where it has made its own, that one learns
 * the code that the pieces bear.
 */
export async function carryItem(
  tx: Transaction,
  from: string,
  to: string,
  id: string,
): Promise<{ id: string; label: string }> {
  const item = await tx.find<{ label: string }>(
    sql`select ${itemLabel} as label from item where shop_id = ${from} and id = ${id}`,
  )
  if (!item) throw new Refusal('not_found')
  const known = (await findByCode(tx, from, to, id)) ?? (await findByName(tx, from, to, id))
  if (known) await learnCodes(tx, from, to, id, known.id)
  const there =
    known ??
    (await tx.one<{ id: string }>(sql`
      insert into item (shop_id, ${carriedColumns})
      select ${to}::uuid, ${carriedColumns} from item where shop_id = ${from} and id = ${id} returning id`))
  return { id: there.id, label: item.label }
}

/** Own codes are given once for all branches. Those of other branches stand among the codes that belong to no dealer. */
const findByCode = (tx: Transaction, from: string, to: string, id: string) =>
  tx.find<{ id: string }>(sql`
    select there.id from item there, item sent
    where there.shop_id = ${to} and sent.shop_id = ${from} and sent.id = ${id} and (
      there.sku = sent.sku
      or there.id in (select item_id from item_supplier_code code where code.shop_id = ${to} and party_id is null and code.sku = sent.sku)
      or there.sku in (select sku from item_supplier_code where shop_id = ${from} and item_id = sent.id and party_id is null)
    )
    order by there.sku = sent.sku desc, there.hidden_at is null desc, there.created_at limit 1`)

/** Only where one item alone goes by that name, here and there. What one branch has left open tells nothing apart. */
const findByName = (tx: Transaction, from: string, to: string, id: string) =>
  tx.find<{ id: string }>(sql`
    select (array_agg(item.id) filter (where item.shop_id = ${to}))[1] as id
    from item join item sent on sent.shop_id = ${from} and sent.id = ${id}
    where item.shop_id in (${from}, ${to}) and ${isListed}
      and lower(item.name) = lower(sent.name) and lower(coalesce(item.variant, '')) = lower(coalesce(sent.variant, ''))
      and lower(item.category) = lower(sent.category) and not exists (
        select from (values
          (item.brand, sent.brand), (item.color, sent.color), (item.size, sent.size), (item.capacity, sent.capacity),
          (item.connector, sent.connector), (item.wattage, sent.wattage), (item.compatible, sent.compatible),
          (nullif(item.grade, 'unspecified'), nullif(sent.grade, 'unspecified'))
        ) said (here, there) where lower(here) <> lower(there)
      )
    having count(*) filter (where item.shop_id = ${from}) = 1 and count(*) filter (where item.shop_id = ${to}) = 1`)

const learnCodes = (tx: Transaction, from: string, to: string, sent: string, there: string) =>
  tx.run(sql`
    insert into item_supplier_code (shop_id, item_id, position, sku)
    select item.shop_id, item.id, row_number() over () + (
      select coalesce(max(position), -1) from item_supplier_code where shop_id = item.shop_id and item_id = item.id
    ), code
    from item, (select distinct unnest(array[sku, barcode]) as code from item where shop_id = ${from} and id = ${sent}) borne
    where item.shop_id = ${to} and item.id = ${there} and code not in (item.sku, item.barcode) and not exists (
      select from item_supplier_code known where known.shop_id = item.shop_id and known.item_id = item.id and known.sku = code
    )`)

// Its shelf, its count and its dealers are each shop's own.
const carriedColumns = sql`
  product_id, variant, sku, barcode, name, name_ur, category, brand, color, size, capacity, connector, wattage, compatible, grade,
  description, pack_units, reorder_level, max_stock, show_in_sale, warranty_days, warranty_by, warranty_terms, price_paisa,
  wholesale_price_paisa, min_price_paisa, promo_price_paisa, promo_from, promo_to, markup_pct, tax_rate, tax_inclusive`
