import { folded } from '../../contract/search.ts'
import { rawSql, type Sql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { isListed, itemLabel, ofItem, partsOfOpenJobs } from './item-sql.ts'
import { isUndone } from './plan-moves.ts'

/** Returns the branch's items that match the sent ones. Creates an item with a count of 0 if the branch has none. */
export async function addMissingItems(
  tx: Transaction,
  from: string,
  to: string,
  ids: string[],
): Promise<{ id: string; label: string }[]> {
  const sent = await listDescribed(tx, sql`shop_id = ${from} and id = any(${ids}::uuid[])`)
  const found = []
  let listed: Map<string, Described[]> | undefined
  for (const id of ids) {
    const item = sent.find((one) => one.id === id)
    if (!item) throw new Refusal('not_found')
    const byCode = await findByCode(tx, from, to, id)
    if (!byCode?.is_listed) listed ??= await listByName(tx, from, to)
    const known = byCode?.is_listed ? byCode : (findByName(listed!, to, item) ?? byCode)
    const there =
      known ??
      (await tx.one<{ id: string }>(sql`
        insert into item (shop_id, ${sharedColumns})
        select ${to}::uuid, ${sharedColumns} from item where shop_id = ${from} and id = ${id} returning id`))
    await learnCodes(tx, from, to, id, there.id)
    found.push({ id: there.id, label: item.label })
  }
  return found
}

/**
 * After a transfer was undone, hides the items that the receiving branch had only because of this transfer. Items in open repairs
 * stay listed.
 */
export const hideUnused = (tx: Transaction, from: string, to: string, ids: string[]) =>
  tx.run(sql`
    update item set hidden_at = now()
    where shop_id = ${to} and id = any(${ids}::uuid[]) and qty = 0
      and exists (select from item sent where sent.shop_id = ${from} and sent.sku = item.sku)
      and not exists (select from ${partsOfOpenJobs} where ${ofItem})
      and not exists (
        select from item_movement movement
        where shop_id = item.shop_id and item_id = item.id and undoes_id is null and not ${isUndone} and qty_delta <> 0
      )`)

/**
 * Finds the branch's item that shares a code with the sent item. Codes of suppliers are ignored, because two suppliers can use
 * the same code for different items.
 */
const findByCode = (tx: Transaction, from: string, to: string, id: string) =>
  tx.find<{ id: string; is_listed: boolean }>(sql`
    select there.id, there.hidden_at is null as is_listed from item there, item sent
    where there.shop_id = ${to} and sent.shop_id = ${from} and sent.id = ${id} and (
      there.sku = sent.sku
      or there.id in (select item_id from item_supplier_code code where code.shop_id = ${to} and party_id is null and code.sku = sent.sku)
      or there.sku in (select sku from item_supplier_code where shop_id = ${from} and item_id = sent.id and party_id is null)
    )
    order by is_listed desc, there.sku = sent.sku desc, there.created_at limit 1`)

const tellingColumns = [
  'brand',
  'color',
  'size',
  'capacity',
  'connector',
  'wattage',
  'compatible',
  'grade',
] as const

type Described = Record<'id' | 'shop_id' | 'label' | 'name' | 'category', string> &
  Record<'name_ur' | 'variant' | (typeof tellingColumns)[number], string | null>

const listDescribed = (tx: Transaction, which: Sql) =>
  tx.list<Described>(sql`
    select id, shop_id, ${itemLabel} as label, name, name_ur, variant, category, ${rawSql(tellingColumns.join(', '))}
    from item where ${which}`)

/** Groups the items of both branches by name. */
async function listByName(tx: Transaction, from: string, to: string) {
  const listed = new Map<string, Described[]>()
  for (const item of await listDescribed(tx, sql`shop_id in (${from}, ${to}) and ${isListed}`))
    for (const name of namesOf(item)) if (!listed.get(name)?.push(item)) listed.set(name, [item])
  return listed
}

const namesOf = ({ name, name_ur }: Described) => new Set([name, name_ur].map(asRead).filter(Boolean))

/**
 * Finds the branch's item with the name and details of the sent item. Returns undefined if several items match: if one shop has
 * red and blue covers, neither is certainly the "Cover" of the other shop.
 */
function findByName(listed: Map<string, Described[]>, to: string, sent: Described) {
  const alike = listAlike(listed, sent)
  const there = alike.find(({ shop_id }) => shop_id === to)
  return there && alike.length === 2 && listAlike(listed, there).length === 2 ? there : undefined
}

/** Lists the items of both branches that could be this item, including the item itself. */
function listAlike(listed: Map<string, Described[]>, item: Described) {
  const namesakes = new Set([...namesOf(item)].flatMap((name) => listed.get(name) ?? []))
  return [...namesakes].filter((other) => isAlike(other, item))
}

/** Compares the names and details of two items. A detail that one of them lacks, such as the colour, is ignored. */
function isAlike(one: Described, other: Described) {
  if (asRead(one.category) !== asRead(other.category) || asRead(one.variant) !== asRead(other.variant))
    return false
  const [name, otherName] = [asRead(one.name), asRead(other.name)]
  if (name !== otherName && name !== asRead(other.name_ur) && asRead(one.name_ur) !== otherName) return false
  return tellingColumns.every((column) => {
    const [said, otherSaid] = [one, other].map((item) =>
      item[column] === 'unspecified' ? '' : asRead(item[column]),
    )
    return !said || !otherSaid || said === otherSaid
  })
}

/**
 * Normalizes a text for comparing. "25 W" equals "25W", and "Type C" equals "Type-C". But "A15+" is not "A15", and "1.5 m" is not
 * "15 m".
 */
const asRead = (text: string | null) =>
  folded((text ?? '').replaceAll('+', ' plus ')).replace(/(?<!\d) | (?!\d)/g, '')

/**
 * Adds the sent item's codes to the branch's item. Suppliers' codes are left out: two suppliers can use one code for different
 * items.
 */
const learnCodes = (tx: Transaction, from: string, to: string, sent: string, there: string) =>
  tx.run(sql`
    insert into item_supplier_code (shop_id, item_id, position, sku)
    select item.shop_id, item.id, row_number() over () + (
      select coalesce(max(position), -1) from item_supplier_code where shop_id = item.shop_id and item_id = item.id
    ), code
    from item, (
      select unnest(array[sku, barcode]) as code from item where shop_id = ${from} and id = ${sent}
      union
      select sku from item_supplier_code where shop_id = ${from} and item_id = ${sent} and party_id is null
    ) borne
    where item.shop_id = ${to} and item.id = ${there} and code not in (item.sku, item.barcode) and not exists (
      select from item_supplier_code known
      where known.shop_id = item.shop_id and known.item_id = item.id and known.sku = code and party_id is null
    )`)

// The columns that a new item in a branch copies. Each shop has its own count, suppliers and place on the shelf.
const sharedColumns = sql`
  product_id, variant, sku, barcode, name, name_ur, category, brand, color, size, capacity, connector, wattage, compatible, grade,
  description, pack_units, reorder_level, max_stock, show_in_sale, warranty_days, warranty_by, warranty_terms, price_paisa,
  wholesale_price_paisa, min_price_paisa, promo_price_paisa, promo_from, promo_to, markup_pct, tax_rate, tax_inclusive`
