import { randomUUID } from 'node:crypto'
import type { PackUnit } from '../../contract/accessories/values.ts'
import type { EntryType } from '../../contract/books.ts'
import type { DeleteBlocker } from '../../contract/corrections.ts'
import type { Day } from '../../contract/days.ts'
import type { Paisa } from '../../contract/money.ts'
import {
  credit,
  dayOfReversal,
  debit,
  momentOn,
  post,
  type Reversal,
  typeWhenReversed,
} from '../books/ledger.ts'
import { noSql, type Sql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import {
  type Holding,
  levelBatches,
  priceByMarkup,
  putBack,
  putIn,
  type Taking,
  takeBack,
  takeOut,
} from './costing.ts'
import {
  giveBackToReservations,
  heldPieces,
  itemLabel,
  type Taken,
  takeFromReservations,
} from './item-sql.ts'

/** Why pieces move, and on which document. */
export interface ItemCause {
  reason: 'purchase' | 'sale' | 'return' | 'adjust' | 'void' | 'repair'
  document: { type: EntryType | 'adjust_undo'; id: string; no?: string | null }
  /** Without one, the day of the request. */
  day?: Day
  /** Pieces that are kept for the customer of a sale are his to take. */
  party?: string | null
  note?: string | null
  /** Only what is there and free, also where the shop sells past zero: for a transfer, or a piece made a unit. */
  onlyOnHand?: true
}

interface NewBatch {
  source: 'opening' | 'purchase' | 'adjust' | 'transfer' | 'return'
  batch_ref?: string | null
  pack_unit?: PackUnit
  pack_qty?: number
}

export type ItemMove =
  /** A new batch. The value is that of all its pieces. */
  | ({ item: string; in: number; value_paisa: Paisa } & NewBatch)
  | { item: string; out: number }
  /** The opposite of an earlier movement at the same value: back as they left, or out of the batch that they came in. */
  | { undo: string }

export interface MovedItem {
  /** The movement's. */
  id: string
  item: string
  /** Both above 0 into stock, below 0 out of it. The caller books `debit({ item }, value_paisa)`. */
  qty_delta: number
  value_paisa: Paisa
}

/**
 * The one door through which an item's count and value change. It answers what each move is worth, in their order, and
 * the caller posts exactly that with his document. What pieces turn out to have cost beyond it is posted here.
 */
export async function moveItems(
  tx: Transaction,
  asker: Asker,
  cause: ItemCause,
  moves: ItemMove[],
): Promise<MovedItem[]> {
  if (!moves.length) return []
  const { valuation, allow_negative_stock } = (await readShopSettings(tx, asker.shop)).item_prefs
  const undone = await readMovements(
    tx,
    asker.shop,
    moves.flatMap((move) => ('undo' in move ? move.undo : [])),
  )
  const itemOf = (move: ItemMove) => ('undo' in move ? undone.get(move.undo)!.item : move.item)
  const buyer = cause.reason === 'sale' ? (cause.party ?? null) : null
  const items = await readHoldings(tx, asker.shop, moves.map(itemOf), buyer, [...undone.values()])
  const before = structuredClone(items)
  const newBatches: (NewBatch & { id: string; item: string; qty_in: number; value_in: Paisa })[] = []

  const openBatch = (item: Item, batch: NewBatch, qty: number, value: Paisa): Taking => {
    const id = randomUUID()
    item.batches.push({ id, size: qty, qty: 0, value: 0 })
    newBatches.push({ ...batch, id, item: item.id, qty_in: qty, value_in: value })
    return { batch: id, qty, value }
  }
  const refuseShortage = (item: Item, qty: number, pastZero: boolean) => {
    // A piece that is lost is lost, for whomever it was kept.
    const free = item.qty - (cause.reason === 'adjust' && !cause.onlyOnHand ? 0 : item.held_for_others)
    if (qty > free && !pastZero)
      throw new Refusal('no_stock', { item: item.label, free: Math.max(0, free), qty })
  }
  const mayPassZero = allow_negative_stock && !cause.onlyOnHand

  const apply = (item: Item, move: ItemMove) => {
    if ('in' in move) {
      const takings = [openBatch(item, move, move.in, move.value_paisa)]
      return {
        qty_delta: move.in,
        value_paisa: move.value_paisa,
        takings,
        difference: putIn(item, move.value_paisa, takings),
      }
    }
    if ('out' in move) {
      refuseShortage(item, move.out, mayPassZero)
      const { value, takings } = takeOut(item, move.out, valuation)
      return { qty_delta: -move.out, value_paisa: -value, takings, difference: 0 }
    }
    const old = undone.get(move.undo)!
    const mirror = { qty_delta: -old.qty_delta, value_paisa: -old.value_paisa, undoes: old.id }
    if (old.qty_delta < 0) {
      const unbatched = old.takings.flatMap(({ batch, qty, value }) =>
        batch ? [] : openBatch(item, { source: 'return' }, qty, value),
      )
      // A batch is full again when the pieces of an undone return were taken from another: these then begin their own.
      const room = new Map(item.batches.map(({ id, size, qty }) => [id, size - qty]))
      const batched = old.takings.flatMap((taking) => {
        if (!taking.batch) return []
        const left = room.get(taking.batch)! - taking.qty
        if (left < 0) return openBatch(item, { source: 'return' }, taking.qty, taking.value)
        room.set(taking.batch, left)
        return taking
      })
      const difference = putBack(item, mirror.value_paisa, old.difference, unbatched, batched)
      return { ...mirror, takings: [...batched, ...unbatched], difference }
    }
    const batch = item.batches.find(({ id }) => id === old.takings[0]?.batch)
    if (old.opened_batch && (batch?.qty ?? 0) < old.qty_delta)
      throw new Refusal('pieces_gone', { item: item.label })
    refuseShortage(item, old.qty_delta, mayPassZero && !old.opened_batch)
    return { ...mirror, ...takeBack(item, old.value_paisa, old.takings, valuation) }
  }
  const moved = moves.map((move) => {
    const item = items.get(itemOf(move))!
    if (valuation === 'fifo') levelBatches(item)
    const reservations = null as Taken[] | null
    return { id: randomUUID(), item: item.id, ...apply(item, move), qty_after: item.qty, reservations }
  })
  for (const move of moved)
    if (buyer && items.get(move.item)!.held_for_buyer)
      move.reservations = await takeFromReservations(tx, asker.shop, move.item, buyer, -move.qty_delta)
  for (const { reservations } of undone.values())
    if (reservations && cause.reason === 'void') await giveBackToReservations(tx, asker.shop, reservations)

  const isPurchase = cause.document.type === 'purchase'
  const prices = [...items.values()].flatMap((item) => {
    const old = before.get(item.id)!
    if (isPurchase && item.markup_pct !== null && item.average > 0)
      item.price = priceByMarkup(item.average, item.markup_pct)
    return [
      { item: item.id, field: 'avg_cost', old: old.average, new: item.average },
      { item: item.id, field: 'price', old: old.price, new: item.price },
    ].filter((change) => isPurchase && change.old !== change.new)
  })
  const batches = [...items.values()].flatMap((item) => item.batches)
  const stood = new Map(
    [...before.values()].flatMap((item) => item.batches.map((batch) => [batch.id, batch] as const)),
  )
  const changed = batches.filter(
    ({ id, qty, value }) => stood.get(id)?.qty !== qty || stood.get(id)?.value !== value,
  )
  await save(tx, asker, cause, { items: [...items.values()], batches: changed, newBatches, moved, prices })

  // An entry of its own: the document's may be reversed one day, and this stays true.
  for (const { id, item, difference } of moved)
    await post(
      tx,
      asker,
      {
        type: 'other',
        document: { id, no: cause.document.no ?? null },
        day: cause.day ?? asker.day,
        memo: `Cost of ${items.get(item)!.label}`,
      },
      [debit('cogs', difference), credit({ item }, difference)],
    )
  return moved.map(({ id, item, qty_delta, value_paisa }) => ({ id, item, qty_delta, value_paisa }))
}

/** Takes back all that a document has moved, as `reverse` takes back what it has posted. */
export async function undoItemMoves(tx: Transaction, asker: Asker, document: string, why: Reversal) {
  const moves = await tx.list<{
    undo: string
    day: Day
    type: EntryType
    no: string | null
    party: string | null
  }>(sql`
    select id as undo, day, document_type as type, document_no as no, party_id as party
    from item_movement movement where ${movesOf(asker.shop, document)} order by seq desc`)
  const [last] = moves
  if (!last) return
  const cause: ItemCause = {
    reason: 'void',
    document: { type: typeWhenReversed(last.type), id: document, no: last.no },
    day: dayOfReversal(asker, why, last.day),
    party: last.party,
    note: why.reason,
  }
  await moveItems(
    tx,
    asker,
    cause,
    moves.map(({ undo }) => ({ undo })),
  )
}

/** What stands in the way of taking back the pieces that a document brought: they are gone, or kept for somebody. */
export async function listItemBlockers(
  tx: Transaction,
  shop: string,
  document: string,
  /** Only these of its movements: the lines of a return. */
  only?: string[],
): Promise<DeleteBlocker[]> {
  const blockers = await tx.list<DeleteBlocker>(sql`
    with brought as (
      select movement.item_id, sum(qty_delta) as qty, bool_or(qty_left < qty_delta) as is_gone
      from item_movement movement
      join item_batch batch on batch.shop_id = movement.shop_id and batch.id = (takings -> 0 ->> 'batch')::uuid
      where ${movesOf(shop, document)} and qty_delta > 0 and undoes_id is null
        ${only ? sql`and movement.id = any(${only}::uuid[])` : noSql}
      group by movement.item_id
    )
    select case when is_gone then 'not_in_shop' else 'reserved' end as code, ${itemLabel} as phone,
      '/accessories/' || item.id as "to", (
        select string_agg(party.name, ', ') from item_reservation held
        join party on party.shop_id = held.shop_id and party.id = held.party_id
        where held.shop_id = item.shop_id and held.item_id = item.id and status = 'open'
      ) as who
    from brought join item on item.shop_id = ${shop} and item.id = item_id
    where is_gone or item.qty - brought.qty < ${heldPieces()}`)
  return blockers
}

/** Of `item_movement movement`. An undoing that was undone itself, such as a deleted return, does not count. */
export const isUndone = sql`exists (
  select from item_movement undoing where undoing.shop_id = movement.shop_id and undoing.undoes_id = movement.id
    and not exists (select from item_movement again where again.shop_id = undoing.shop_id and again.undoes_id = undoing.id)
)`

const movesOf = (shop: string, document: string): Sql =>
  sql`movement.shop_id = ${shop} and document_id = ${document} and reason <> 'void' and not ${isUndone}`

interface Movement extends MovedItem {
  takings: Taking[]
  difference: Paisa
  reservations: Taken[] | null
  opened_batch: boolean
}

async function readMovements(tx: Transaction, shop: string, ids: string[]) {
  if (!ids.length) return new Map<string, Movement>()
  const found = await tx.list<Movement>(sql`
    select id, item_id as item, qty_delta, value_paisa, takings, difference_paisa as difference, reservations,
      undoes_id is null as opened_batch
    from item_movement movement where shop_id = ${shop} and id = any(${ids}::uuid[]) and not ${isUndone}`)
  if (found.length < ids.length) throw new Refusal('already_voided')
  return new Map(found.map((movement) => [movement.id, movement]))
}

interface Item extends Holding {
  id: string
  label: string
  price: Paisa
  markup_pct: number | null
  held_for_others: number
  held_for_buyer: number
}

/** With the batches that hold something, and the empty ones that pieces are about to come back to. */
async function readHoldings(
  tx: Transaction,
  shop: string,
  ids: string[],
  buyer: string | null,
  undone: Movement[],
) {
  const named = undone.flatMap(({ takings }) => takings.flatMap((taking) => taking.batch ?? []))
  const found = await tx.list<Item>(sql`
    select id, ${itemLabel} as label, qty, value_paisa as value, avg_cost_paisa as average, price_paisa as price, markup_pct,
      ${heldPieces(buyer)} as held_for_others, ${heldPieces()} - ${heldPieces(buyer)} as held_for_buyer, (
        select coalesce(json_agg(json_build_object('id', id, 'size', qty_in, 'qty', qty_left, 'value', value_left_paisa) order by seq), '[]')
        from (
          select * from item_batch where shop_id = item.shop_id and item_id = item.id and qty_left > 0
          union all
          select * from item_batch where shop_id = item.shop_id and id = any(${named}::uuid[]) and item_id = item.id and qty_left = 0
        ) batch
      ) as batches
    from item where shop_id = ${shop} and id = any(${ids}::uuid[])`)
  if (found.length < new Set(ids).size) throw new Refusal('not_found')
  return new Map(found.map((item) => [item.id, item]))
}

type Changes = Record<'items' | 'batches', { id: string }[]> &
  Record<'newBatches' | 'moved' | 'prices', object[]>

function save(tx: Transaction, asker: Asker, cause: ItemCause, changes: Changes) {
  const { shop, user } = asker
  const day = cause.day ?? asker.day
  const at = momentOn(asker, day)
  const rows = (name: keyof Changes) => sql`jsonb_to_recordset(${JSON.stringify(changes[name])}::jsonb)`
  return tx.run(sql`
    with batch as (select * from ${rows('batches')} as batch (id uuid, qty int, value bigint)),
    holding as (select * from ${rows('items')} as holding (id uuid, qty int, value bigint, average bigint, price bigint)),
    counted as (
      -- Pieces that come back to a deleted item bring it back into the lists.
      update item set hidden_at = null, (qty, value_paisa, avg_cost_paisa, price_paisa) = (
        select qty, value, average, price from holding where holding.id = item.id
      )
      where shop_id = ${shop} and id = any(array(select id from holding))
    ),
    run_down as (
      update item_batch set (qty_left, value_left_paisa) = (select qty, value from batch where batch.id = item_batch.id)
      where shop_id = ${shop} and id = any(array(select id from batch))
    ),
    opened as (
      insert into item_batch (shop_id, id, item_id, source, day, party_id, batch_ref, pack_unit, pack_qty, qty_in,
        value_in_paisa, qty_left, value_left_paisa)
      select ${shop}::uuid, id, item, source, ${day}::date, ${cause.party ?? null}::uuid, batch_ref, pack_unit, pack_qty, qty_in,
        value_in, (select qty from batch where batch.id = fresh.id), (select value from batch where batch.id = fresh.id)
      from ${rows('newBatches')}
        as fresh (id uuid, item uuid, source text, batch_ref text, pack_unit text, pack_qty int, qty_in int, value_in bigint)
    ),
    priced as (
      insert into item_price_change (shop_id, item_id, field, old_paisa, new_paisa, at, user_id)
      select ${shop}::uuid, item, field, change.old, change.new, ${at}::timestamptz, ${user.id}::uuid
      from ${rows('prices')} as change (item uuid, field text, old bigint, new bigint)
    )
    insert into item_movement (shop_id, id, item_id, reason, day, at, qty_delta, qty_after, value_paisa, takings,
      document_type, document_id, document_no, party_id, note, user_id, undoes_id, difference_paisa, reservations)
    select ${shop}::uuid, id, item, ${cause.reason}::text, ${day}::date, ${at}::timestamptz, qty_delta, qty_after, value_paisa, takings,
      ${cause.document.type}::text, ${cause.document.id}::uuid, ${cause.document.no ?? null}::text, ${cause.party ?? null}::uuid,
      ${cause.note ?? null}::text, ${user.id}::uuid, undoes, difference, reservations
    from ${rows('moved')} as moved (id uuid, item uuid, qty_delta int, qty_after int, value_paisa bigint, takings jsonb, undoes uuid,
      difference bigint, reservations jsonb)`)
}
