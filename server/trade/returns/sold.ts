import { foldDigits } from '../../../contract/search.ts'
import type { SoldGoods } from '../../../contract/trade/returns.ts'
import { maxSoldResults } from '../../../contract/trade/values.ts'
import { listScannedForms } from '../../../contract/typed/imeis.ts'
import { searchedItemColumns } from '../../accessories/item-sql.ts'
import { matchesGoodsSearchSql } from '../../catalogue/goods-search.ts'
import { emptySql, listViaJson, type Sql, sql, type Transaction } from '../../core/database/database.ts'
import type { Asker, RequestTo } from '../../core/http/requests.ts'
import { partyMatchesSql, partyNameMatchesSql, phoneOrCitySql } from '../../parties/parties.ts'
import { canMatchPerson, matchesUnitSearchSql } from '../../stock/unit-sql.ts'
import { goodsTextSql, isLiveBillSql, isUnreturnedLineSql } from '../bill-sql.ts'
import { documentNumberFromCode, findSaleByNumber } from '../paper/codes.ts'

/** Lists goods that a customer may return: sold units one by one, and bills without units. */
export async function listSoldGoods(
  tx: Transaction,
  { shop }: Asker,
  request: RequestTo<'GET /returns/sold'>,
) {
  const search = (request.q && (await documentNumberFromCode(tx, shop, request.q))) ?? ''
  // Join a letter and a following number: "S 23" means S23, and "R 43" means repair R43.
  const normalizedSearch = search.replace(/(?<!\S)([a-z])\s+(?=\d{1,6}(?!\S))/gi, '$1')
  const imeiPattern = `%${foldDigits(normalizedSearch)}`
  const rankSql =
    /^%\d{4,14}$/.test(imeiPattern) &&
    sql`case when imei1 like ${imeiPattern} or imei2 like ${imeiPattern} then 1 else 2 end`
  // Sort by `rankSql` only if the search is a number. Without `rankSql`, the database reads the latest units from an index, which
  // is faster.
  const unitsSql = sql`
    select ${rankSql || sql`2`}, device.id, device.last_event_at
    from device where device.shop_id = ${shop} and status = 'sold' ${normalizedSearch ? sql`and ${matchesSoldUnitSql(shop, normalizedSearch)}` : emptySql}
    order by ${rankSql ? sql`${rankSql},` : emptySql} last_event_at desc limit ${normalizedSearch ? maxSoldResults : latestUnitsShown}`
  return listViaJson<SoldGoods>(
    tx,
    sql`
    -- A party's town is only searched together with another word: "Lahore" finds nobody, "Ali Lahore" finds Ali from Lahore.
    with buyer as materialized (select id from party where shop_id = ${shop} and ${hasSeveralWords(normalizedSearch) ? partyMatchesSql(normalizedSearch) : partyNameMatchesSql(normalizedSearch)}),
    -- The table "phone" contains the sold units that match the search, each with its latest sale.
    phone (rank, sale_id, device_id, title, imei, paisa, day) as materialized (
      select unit.rank, line.sale_id, unit.id, line.label, device.imei1, line.net_total_paisa, line.day
      from (${unitsSql}) unit (rank, id, at)
      join device on device.shop_id = ${shop} and device.id = unit.id
      cross join lateral (
        select sale_id, label, net_total_paisa, day from sale_line line
        where line.shop_id = ${shop} and line.device_id = unit.id and ${isUnreturnedLineSql} order by day desc limit 1
      ) line
    ),
    unit_or_bill as (
      select rank, sale_id, device_id, title, imei, paisa from phone
      ${normalizedSearch ? await matchingBillsSql(tx, shop, normalizedSearch) : emptySql}
    ),
    -- Items are searched last: the model or the end of the IMEI of a phone must not find the covers with the same word or digits.
    found as (
      select * from unit_or_bill
      ${normalizedSearch ? sql`union all ${selectBillsSql(shop, 2, sql`not exists (select from unit_or_bill) and id in (${latestBillsWithItemsSql(shop, normalizedSearch)})`)}` : emptySql}
    )
    select sale.id as bill_id, sale.no, sale.day as date, device_id, title, imei, rupees(paisa) as total,
      party.name as party_name, ${phoneOrCitySql} as party_phone_or_city
    from found join sale on sale.shop_id = ${shop} and sale.id = sale_id
    left join party on party.shop_id = ${shop} and party.id = sale.party_id
    order by rank, sale.at desc, title limit ${maxSoldResults}`,
  )
}

/** The number of units that the list shows before the user searches. */
const latestUnitsShown = 30

const hasSeveralWords = (q: string) => /\s/.test(q)

/**
 * SQL that is true for sold units that match the search. One word may match the buyer and another the phone. `'nobody'`: the
 * search ignores people's names and phone numbers.
 */
function matchesSoldUnitSql(shop: string, q: string): Sql {
  if (!canMatchPerson(q)) return matchesUnitSearchSql(shop, q, 'nobody')
  return sql`(device.current_party_id in (select id from buyer) or ${matchesUnitSearchSql(shop, q, hasSeveralWords(q) ? 'buyer' : 'nobody')})`
}

/**
 * How many of the latest bills are read for the customers that match the search. This is more than the list can show, because
 * bills with phones are left out afterwards.
 */
const maxBillsRead = 10 * maxSoldResults

/** SQL that adds bills to the found units: first the bill with the searched number (`rank` 0), then bills of matching buyers. */
async function matchingBillsSql(tx: Transaction, shop: string, q: string): Promise<Sql> {
  const saleByNumber = await findSaleByNumber(tx, shop, q)
  return sql`
    ${saleByNumber ? sql`union all ${selectBillsSql(shop, 0, sql`id = ${saleByNumber.id}`)}` : emptySql}
    union all ${selectBillsSql(shop, 2, sql`id is distinct from ${saleByNumber?.id ?? null}::uuid and id in (${latestBillsOfBuyersSql(shop, q)})`)}`
}

const selectBillsSql = (shop: string, rank: number, filter: Sql) => sql`
  select ${rank}::int, sale.id, null::uuid, ${goodsTextSql('sale')}, null, total_paisa - returned_paisa from sale
  where ${isReturnableBillSql(shop)} and ${filter}`

const isReturnableBillSql = (shop: string) =>
  sql`sale.shop_id = ${shop} and ${isLiveBillSql('sale')} and not is_fully_returned`

/**
 * The latest bills of the buyers that match the search. Bills with units are left out, because their units are listed one by
 * one.
 */
function latestBillsOfBuyersSql(shop: string, q: string): Sql {
  // If the search is a number that is too short for a phone number, find bills by their buyers only if no sold unit matches.
  const buyersSql = sql`select id from buyer ${canMatchPerson(q) ? emptySql : sql`where not exists (select from phone)`}`
  // Pass the ids as an array, so that the database can use an index.
  return sql`
    select id from (
      select id, at from sale
      where ${isReturnableBillSql(shop)} and party_id = any(array(${buyersSql}))
        -- If the units fill the whole list, a bill that is older than all of them has no place on it.
        and day >= (select case when count(*) = ${maxSoldResults} then min(day) else '-infinity' end from phone)
      order by at desc limit ${maxBillsRead}
    ) latest
    where (select count(device_id) from sale_line line where line.shop_id = ${shop} and sale_id = latest.id and ${isUnreturnedLineSql}) = 0
    order by at desc limit ${maxSoldResults}`
}

/** The latest bills with an item that has the searched name or code. A walk-in without his receipt is found only by his goods. */
const latestBillsWithItemsSql = (shop: string, q: string) => sql`
  select sale.id from item cross join lateral (
    select sale_id from sale_line line where line.shop_id = ${shop} and item_id = item.id and ${isUnreturnedLineSql}
    order by day desc fetch first ${maxSoldResults} rows with ties
  ) line join sale on sale.shop_id = ${shop} and sale.id = sale_id
  where item.shop_id = ${shop} and (
    ${matchesGoodsSearchSql(q, { words: searchedItemColumns.words })}
    or array[item.sku, barcode] && ${listScannedForms(q.toUpperCase())}::text[]
    or item.id in (select item_id from item_supplier_code where shop_id = ${shop} and upper(sku) = any(${listScannedForms(q.toUpperCase())}::text[]))
  )
  group by sale.id, sale.at order by sale.at desc limit ${maxSoldResults}`
