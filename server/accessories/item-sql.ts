import { sql, type Transaction } from '../core/database/database.ts'

/* What several answers must say alike of a row of `item`. */

export const itemLabel = sql`concat_ws(' · ', item.name, item.variant)`

export const isListed = sql`item.hidden_at is null`

/** What a search for items looks into, and the names that it may have meant. */
export const itemTexts = { words: sql`item.words`, codes: sql`item.search` }
export const itemNames = (shop: string) =>
  sql`union all select coalesce(string_agg(concat_ws(' ', name, brand), ' '), ''), null from item where shop_id = ${shop} and ${isListed}`

export const partsOfOpenJobs = sql`repair_part part join repair_job job on job.shop_id = part.shop_id and job.id = part.job_id
  and job.closed_on is null`
export const ofItem = sql`part.shop_id = item.shop_id and part.item_id = item.id`

/** Of `repair_job job`: its phone has what is on its bill. */
export const hasItsParts = sql`(job.closed_on is null and job.ready_on is not null and job.unfixed_on is null)`

/**
 * The parts of phones that are fixed and not given back yet, also where one has gone on to a lab since. They leave stock when such
 * a phone is given back, but lie on no shelf: nobody can sell them, and no count finds them.
 */
export const fittedParts = sql`${partsOfOpenJobs} and ${hasItsParts}`
export const fittedPieces = sql`(select coalesce(sum(part.qty), 0)::int from ${fittedParts} where ${ofItem})`

/** The same in a list of items: all of the shop's are counted once, not item by item. */
export const fittedInList = (shop: string) => sql`coalesce((
  select jsonb_object_agg(item_id, qty) from (
    select part.item_id, sum(part.qty) as qty from ${fittedParts} where job.shop_id = ${shop} and part.item_id is not null group by 1
  ) fitted
) ->> item.id::text, '0')::int`

/** The pieces on the shelf: they tell when to buy more. Of a fitted one that is in no book the shelf lacks nothing. */
export const shelfPieces = (shop: string) =>
  sql`greatest(item.qty - ${fittedInList(shop)}, least(item.qty, 0))`
export const isLow = (shop: string) => sql`(${shelfPieces(shop)} <= item.reorder_level)`
export const isOut = (shop: string) => sql`(${shelfPieces(shop)} <= 0)`

const isKept = sql`held.shop_id = item.shop_id and held.item_id = item.id and held.status = 'open'`

/** The pieces that are kept for one customer. */
export const piecesKeptFor = (party: string | null) => sql`(
  select coalesce(sum(held.qty_left), 0) from item_reservation held where ${isKept} and held.party_id = ${party}
)`

/** All that nobody but this customer may take: what is kept for others, and what is in repaired phones. */
export const heldPieces = (but: string | null = null) => sql`(
  select coalesce(sum(held.qty_left), 0) + ${fittedPieces} from item_reservation held
  where ${isKept} and held.party_id is distinct from ${but}::uuid
)`

/** The customers for whom some are kept. */
export const reservedFor = sql`(
  select string_agg(distinct party.name, ', ') from item_reservation held
  join party on party.shop_id = held.shop_id and party.id = held.party_id
  where ${isKept}
)`

/** The first of the repairs that hold some. */
export const fittedIn = sql`(select job.id, job.no from ${fittedParts} where ${ofItem} order by job.no limit 1)`

/** The pack sizes in force: the shop's, with the item's own laid over them. */
export const packSizes = (ofShop: object) =>
  sql`${JSON.stringify(ofShop)}::jsonb || coalesce(item.pack_units, '{}')`

/** A customer gets pieces, bought or in his repaired phone: what was kept for him is that much less, his oldest reservation first. */
export const takeFromReservations = (
  tx: Transaction,
  shop: string,
  item: string,
  party: string,
  qty: number,
) =>
  tx.list<Taken>(sql`
    with his as (
      select id, qty_left as before, least(qty_left, greatest(0, sum(qty_left) over (order by created_at, id) - ${qty})) as still
      from item_reservation where shop_id = ${shop} and item_id = ${item} and party_id = ${party} and status = 'open'
    )
    update item_reservation set qty_left = still, status = case still when 0 then 'sold' else 'open' end
    from his where shop_id = ${shop} and item_reservation.id = his.id and still < before
    returning his.id, (before - still)::int as qty`)

/** Pieces that a sale or a repair took from one reservation. */
export interface Taken {
  id: string
  qty: number
}

/** It is undone: they are kept for him again, unless somebody has released the rest since. Answers those that are. */
export const giveBackToReservations = (tx: Transaction, shop: string, taken: Taken[]) =>
  tx.list<Taken>(sql`
    update item_reservation set qty_left = qty_left + taken.qty, status = 'open'
    from jsonb_to_recordset(${JSON.stringify(taken)}::jsonb) as taken (id uuid, qty int)
    where shop_id = ${shop} and item_reservation.id = taken.id and status <> 'released'
    returning taken.id, taken.qty`)
