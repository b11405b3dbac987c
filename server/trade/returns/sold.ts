import { foldDigits } from '../../../contract/search.ts'
import type { SoldGoods } from '../../../contract/trade/returns.ts'
import { mostSold } from '../../../contract/trade/values.ts'
import { listLong, sql, type Transaction } from '../../core/database/database.ts'
import type { Asker, RequestTo } from '../../core/http/requests.ts'
import { partyMatches } from '../../parties/parties.ts'
import { holdsWords } from '../../stock/unit-sql.ts'
import { goodsOf, isKept, isLive } from '../bill-sql.ts'
import { findSaleOf, numberOfCode } from '../paper/codes.ts'

/**
 * What a customer may bring back: sold units, each by itself, and the bills that have none. The bill of the typed number comes
 * first, then the phones whose IMEI ends so.
 */
export async function listSoldGoods(
  tx: Transaction,
  { shop }: Asker,
  request: RequestTo<'GET /returns/sold'>,
) {
  const q = request.q && (await numberOfCode(tx, shop, request.q))
  const end = /^\d{4,14}$/.test(foldDigits(q ?? '')) ? `%${foldDigits(q!)}` : null
  const meant = q && (await findSaleOf(tx, shop, q))
  const isMeant = sql`sale.id = ${meant ? meant.id : null}`
  const isKeptBill = sql`sale.shop_id = ${shop} and ${isLive('sale')} and not is_returned`
  const units = sql`
    select case when imei1 like ${end} or imei2 like ${end} then 1 else 2 end, device.id, device.last_event_at
    from device where device.shop_id = ${shop} and status = 'sold' ${q ? sql`and ${holdsWords(shop, q, 'buyer')}` : sql``}
    order by 1, last_event_at desc limit ${q ? mostSold : 30}`
  const bills = sql`
    select case when ${isMeant} then 0 else 2 end, id, at from sale
    where ${isKeptBill} and (${isMeant} or (
      party_id in (select id from party where shop_id = ${shop} and ${partyMatches(q ?? '')})
      -- Asked of his few bills alone: as "not exists" it would first collect the units of all years.
      and (select count(device_id) from sale_line line where line.shop_id = sale.shop_id and sale_id = sale.id) = 0
    ))
    order by 1, at desc limit ${mostSold}`
  return listLong<SoldGoods>(
    tx,
    sql`
    with found (rank, sale_id, device_id, title, imei, paisa) as (
      select unit.rank, line.sale_id, unit.id, line.label, device.imei1, line.net_total_paisa
      from (${units}) unit (rank, id, at)
      join device on device.shop_id = ${shop} and device.id = unit.id
      cross join lateral (
        select sale_id, label, net_total_paisa from sale_line line
        where line.shop_id = ${shop} and line.device_id = unit.id and ${isKept} order by day desc limit 1
      ) line
      ${
        q
          ? sql`union all select bill.rank, sale.id, null, ${goodsOf('sale')}, null, total_paisa - returned_paisa
        from (${bills}) bill (rank, id, at) join sale on sale.shop_id = ${shop} and sale.id = bill.id`
          : sql``
      }
    )
    select sale.id as bill_id, sale.no, sale.day as date, device_id, title, imei, rupees(paisa) as total,
      party.name as party_name, party.phone as party_phone
    from found join sale on sale.shop_id = ${shop} and sale.id = sale_id
    left join party on party.shop_id = ${shop} and party.id = sale.party_id
    order by rank, sale.at desc, title limit ${mostSold}`,
  )
}
