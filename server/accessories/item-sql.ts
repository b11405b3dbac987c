import { sql, type Transaction } from '../core/database/database.ts'

/* SQL about rows of `item`, in one place so that all lists and checks agree. */

export const itemLabelSql = sql`concat_ws(' · ', item.name, item.variant)`

export const isItemListedSql = sql`item.deleted_at is null`

/** The columns in which items are searched. `itemNamesSql`: the names with which the spelling of a search is corrected. */
export const searchedItemColumns = { words: sql`item.words`, codes: sql`item.search` }
export const itemNamesSql = (shop: string) =>
  sql`union all select coalesce(string_agg(concat_ws(' ', name, brand), ' '), ''), null from item where shop_id = ${shop} and ${isItemListedSql}`

export const partsOfOpenRepairs = sql`repair_part part join repair_job job on job.shop_id = part.shop_id and job.id = part.job_id
  and job.closed_on is null`
export const isPartOfItemSql = sql`part.shop_id = item.shop_id and part.item_id = item.id`

/** The number of pieces on the bills of open repairs. A piece that isn't on the shelf may be in a phone that is being repaired. */
export const piecesInRepairsSql = sql`(select coalesce(sum(part.qty), 0)::int from ${partsOfOpenRepairs} where ${isPartOfItemSql})`

/** Parts in repaired phones that their owners haven't collected yet. These parts still count as stock, but can't be sold. */
const fittedParts = sql`${partsOfOpenRepairs} and job.ready_on is not null`

/** SQL for how many pieces of an item are built into repaired phones. One query counts the pieces of all items of the shop. */
export const fittedPiecesSql = (shop: string) => sql`coalesce((
  select jsonb_object_agg(item_id, qty) from (
    select part.item_id, sum(part.qty) as qty from ${fittedParts} where job.shop_id = ${shop} and part.item_id is not null group by 1
  ) fitted
) ->> item.id::text, '0')::int`

/** The number of pieces on the shelf, which decides when to buy more. Parts in repaired phones don't count. */
export const shelfPiecesSql = (shop: string) =>
  sql`greatest(item.qty - ${fittedPiecesSql(shop)}, least(item.qty, 0))`
export const isStockLowSql = (shop: string) => sql`(${shelfPiecesSql(shop)} <= item.reorder_level)`
export const isOutOfStockSql = (shop: string) => sql`(${shelfPiecesSql(shop)} <= 0)`

const isOpenReservationSql = sql`held.shop_id = item.shop_id and held.item_id = item.id and held.status = 'open'`

/** The number of pieces that are reserved for one customer. */
export const piecesReservedForSql = (party: string | null) => sql`(
  select coalesce(sum(held.qty_left), 0) from item_reservation held where ${isOpenReservationSql} and held.party_id = ${party}
)`

/**
 * The number of pieces that can't be sold, because they are reserved or built into repaired phones. A piece that is reserved for a
 * customer and built into his phone counts once. `exceptPartyId`: a customer whose own reservations don't count.
 */
export const heldPiecesSql = (exceptPartyId: string | null = null) => sql`(
  select coalesce(sum(greatest(reserved, fitted)), 0)::int from (
    select party_id, sum(reserved) as reserved, sum(fitted) as fitted from (
      select party_id, qty_left as reserved, 0 as fitted from item_reservation held
      where ${isOpenReservationSql} and party_id is distinct from ${exceptPartyId}::uuid
      union all
      select job.party_id, 0, part.qty from ${fittedParts} where ${isPartOfItemSql}
    ) piece group by party_id
  ) customer
)`

/** The names of the customers who have reserved pieces. */
export const reservingCustomersSql = sql`(
  select string_agg(distinct party.name, ', ') from item_reservation held
  join party on party.shop_id = held.shop_id and party.id = held.party_id
  where ${isOpenReservationSql}
)`

/** The repair whose phone contains a piece of the item. If there are several: the first one. */
export const repairWithPieceSql = sql`(select job.id, job.no from ${fittedParts} where ${isPartOfItemSql} order by job.no limit 1)`

/** The pack sizes that apply: the item's own, otherwise the shop's. */
export const packSizesSql = (shopSizes: object) =>
  sql`${JSON.stringify(shopSizes)}::jsonb || coalesce(item.pack_units, '{}')`

/**
 * Reduces a customer's reservations when he gets pieces, in a sale or in his repaired phone. His oldest reservation comes first.
 * Returns what was taken from each.
 */
export const takeFromReservations = (
  tx: Transaction,
  shop: string,
  itemId: string,
  partyId: string,
  qty: number,
) =>
  tx.list<TakenPieces>(sql`
    with reduced as (
      select id, qty_left as before, least(qty_left, greatest(0, sum(qty_left) over (order by created_at, id) - ${qty})) as remaining
      from item_reservation where shop_id = ${shop} and item_id = ${itemId} and party_id = ${partyId} and status = 'open'
    )
    update item_reservation set qty_left = remaining, status = case remaining when 0 then 'sold' else 'open' end
    from reduced where shop_id = ${shop} and item_reservation.id = reduced.id and remaining < before
    returning reduced.id, (before - remaining)::int as qty`)

/** The pieces that a sale or repair took from one reservation. */
export interface TakenPieces {
  id: string
  qty: number
}

/**
 * Reserves the pieces again after the sale was voided or the repair was reopened, except in reservations that were released
 * since.
 */
export const giveBackToReservations = (tx: Transaction, shop: string, takenPieces: TakenPieces[]) =>
  tx.list<TakenPieces>(sql`
    update item_reservation set qty_left = qty_left + taken.qty, status = 'open'
    from jsonb_to_recordset(${JSON.stringify(takenPieces)}::jsonb) as taken (id uuid, qty int)
    where shop_id = ${shop} and item_reservation.id = taken.id and status <> 'released'
    returning taken.id, taken.qty`)
