import { foldDigits } from '../../../contract/search.ts'
import type { SoldGoods } from '../../../contract/trade/returns.ts'
import { maxSoldResults } from '../../../contract/trade/values.ts'
import { emptySql, listAsJson, type Sql, sql, type Transaction } from '../../core/database/database.ts'
import type { Asker, RequestTo } from '../../core/http/requests.ts'
import { partyIsCalled, partyKnownBy, partyMatches } from '../../parties/parties.ts'
import { canNamePerson, holdsWords } from '../../stock/unit-sql.ts'
import { goodsOf, isKept, isLive } from '../bill-sql.ts'
import { documentNumberFromCode, findSaleOf } from '../paper/codes.ts'

/** Lists goods that a customer may return: sold units one by one, and bills without units. */
export async function listSoldGoods(
  tx: Transaction,
  { shop }: Asker,
  request: RequestTo<'GET /returns/sold'>,
) {
  const typed = (request.q && (await documentNumberFromCode(tx, shop, request.q))) ?? ''
  // Join a letter and a following number: "S 23" means S23, and "R 43" means repair R43.
  const q = typed.replace(/(?<!\S)([a-z])\s+(?=\d{1,6}(?!\S))/gi, '$1')
  const end = `%${foldDigits(q)}`
  const rank =
    /^%\d{4,14}$/.test(end) && sql`case when imei1 like ${end} or imei2 like ${end} then 1 else 2 end`
  // Sort by `rank` only if the search is a number. Without `rank`, the database reads the latest units from an index, which is
  // faster.
  const units = sql`
    select ${rank || sql`2`}, device.id, device.last_event_at
    from device where device.shop_id = ${shop} and status = 'sold' ${q ? sql`and ${isFound(shop, q)}` : emptySql}
    order by ${rank ? sql`${rank},` : emptySql} last_event_at desc limit ${q ? maxSoldResults : 30}`
  return listAsJson<SoldGoods>(
    tx,
    sql`
    -- A party's town is only searched together with another word: "Lahore" finds nobody, "Ali Lahore" finds Ali from Lahore.
    with buyer as materialized (select id from party where shop_id = ${shop} and ${isSeveral(q) ? partyMatches(q) : partyIsCalled(q)}),
    phone (rank, sale_id, device_id, title, imei, paisa, day) as materialized (
      select unit.rank, line.sale_id, unit.id, line.label, device.imei1, line.net_total_paisa, line.day
      from (${units}) unit (rank, id, at)
      join device on device.shop_id = ${shop} and device.id = unit.id
      cross join lateral (
        select sale_id, label, net_total_paisa, day from sale_line line
        where line.shop_id = ${shop} and line.device_id = unit.id and ${isKept} order by day desc limit 1
      ) line
    ),
    found as (
      select rank, sale_id, device_id, title, imei, paisa from phone
      ${q ? await listBills(tx, shop, q) : emptySql}
    )
    select sale.id as bill_id, sale.no, sale.day as date, device_id, title, imei, rupees(paisa) as total,
      party.name as party_name, ${partyKnownBy} as party_known_by
    from found join sale on sale.shop_id = ${shop} and sale.id = sale_id
    left join party on party.shop_id = ${shop} and party.id = sale.party_id
    order by rank, sale.at desc, title limit ${maxSoldResults}`,
  )
}

const isSeveral = (q: string) => /\s/.test(q)

/** SQL that is true for sold units that match the search. One word may match the buyer and another the phone. */
function isFound(shop: string, q: string): Sql {
  if (!canNamePerson(q)) return holdsWords(shop, q, 'nobody')
  return sql`(device.current_party_id in (select id from buyer) or ${holdsWords(shop, q, isSeveral(q) ? 'buyer' : 'nobody')})`
}

/**
 * How many of the latest bills are read for the customers that match the search. This is more than the list can show, because
 * bills with phones are left out afterwards.
 */
const mostLookedAt = 10 * maxSoldResults

async function listBills(tx: Transaction, shop: string, q: string): Promise<Sql> {
  const isKeptBill = sql`sale.shop_id = ${shop} and ${isLive('sale')} and not is_returned`
  const meant = await findSaleOf(tx, shop, q)
  const bill = (rank: number) => sql`
    union all select ${rank}::int, sale.id, null, ${goodsOf('sale')}, null, total_paisa - returned_paisa from sale`
  // If the search is a number that is too short for a phone number, find bills by their buyers only if no sold unit matches.
  const buyers = sql`select id from buyer ${canNamePerson(q) ? emptySql : sql`where not exists (select from phone)`}`
  // Pass the ids as an array, so that the database can use an index.
  return sql`
    ${meant ? sql`${bill(0)} where ${isKeptBill} and id = ${meant.id}` : emptySql}
    ${bill(2)} where ${isKeptBill} and id is distinct from ${meant?.id ?? null}::uuid and id in (
      select id from (
        select id, at from sale
        where ${isKeptBill} and party_id = any(array(${buyers}))
          and day >= (select case when count(*) = ${maxSoldResults} then min(day) else '-infinity' end from phone)
        order by at desc limit ${mostLookedAt}
      ) latest
      where (select count(device_id) from sale_line line where line.shop_id = ${shop} and sale_id = latest.id and ${isKept}) = 0
      order by at desc limit ${maxSoldResults}
    )`
}
