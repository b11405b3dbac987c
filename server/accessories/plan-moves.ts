import { randomUUID } from 'node:crypto'
import type { PackUnit } from '../../contract/accessories/values.ts'
import type { EntryType } from '../../contract/books.ts'
import type { Day } from '../../contract/days.ts'
import { type Paisa, spread } from '../../contract/money.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import {
  type Batch,
  type Holding,
  levelBatches,
  type Moved,
  putBack,
  putIn,
  type Taking,
  takeBack,
  takeOut,
  type Valuation,
  valueWithout,
} from './costing.ts'
import { heldPieces, itemLabel, reservedPieces, type Taken } from './item-sql.ts'

/* What a document's pieces would do to their items. Nothing is written here: `moves.ts` carries a plan out. */

/** Why pieces move, and on which document. */
export interface ItemCause {
  reason: 'purchase' | 'sale' | 'return' | 'adjust' | 'void' | 'repair'
  document: { type: EntryType | 'adjust_undo'; id: string; no?: string | null }
  /** Without one, the day of the request. */
  day?: Day
  /** Pieces that are kept for the customer of a sale are his to take. */
  party?: string | null
  note?: string | null
  /** The bill whose place this one takes: its pieces have been there since then. */
  replaces?: string | undefined
  /** What is undone was a mistake, and nothing takes its place: pieces sold since cost what they would have cost without it. */
  neverWas?: boolean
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

/** Holds as long as nothing else has moved: within one request. */
export interface MovePlan {
  moved: PlannedMove[]
  /** As the moves leave them, and as they stood. */
  items: Map<string, Item>
  before: Map<string, Item>
  undone: Movement[]
}

interface PlannedMove extends MovedItem {
  qty_after: number
  average_before: Paisa
  takings: Taking[]
  /** What pieces turn out to have cost beyond what was booked for them. */
  difference: Paisa
  undoes?: string
}

/** Refuses what is not there. What each move is worth is known from here on, before anything has moved. */
export async function planMoves(
  tx: Transaction,
  asker: Asker,
  cause: Pick<ItemCause, 'reason' | 'party' | 'onlyOnHand' | 'neverWas'>,
  moves: ItemMove[],
): Promise<MovePlan> {
  if (!moves.length) return { moved: [], items: new Map(), before: new Map(), undone: [] }
  const { valuation, allow_negative_stock } = (await readShopSettings(tx, asker.shop)).item_prefs
  const undone = await readMovements(
    tx,
    asker.shop,
    moves.flatMap((move) => ('undo' in move ? move.undo : [])),
    valuation === 'avg' && cause.neverWas,
  )
  const itemOf = (move: ItemMove) => ('undo' in move ? undone.get(move.undo)!.item : move.item)
  const items = await readHoldings(tx, asker.shop, moves.map(itemOf), buyerOf(cause), [...undone.values()])
  const before = structuredClone(items)
  const rules: Rules = {
    valuation,
    // A part that is in a customer's phone was there, whatever the books say: the next purchase tells what it cost.
    mayPassZero: (allow_negative_stock || cause.reason === 'repair') && !cause.onlyOnHand,
    // A piece that is lost is lost, for whomever it was kept.
    mayTakeKept: cause.reason === 'adjust' && !cause.onlyOnHand,
  }
  const moved = moves.map((move) => {
    const item = items.get(itemOf(move))!
    const average_before = item.average
    if (valuation === 'fifo') levelBatches(item)
    const applied =
      'in' in move
        ? bringIn(item, move)
        : 'out' in move
          ? takeAway(item, move.out, rules)
          : undo(item, undone.get(move.undo)!, rules)
    return { id: randomUUID(), item: item.id, ...applied, qty_after: item.qty, average_before }
  })
  return { moved, items, before, undone: [...undone.values()] }
}

/** Pieces that are kept for the customer of a sale are his to take. */
export const buyerOf = ({ reason, party }: Pick<ItemCause, 'reason' | 'party'>) =>
  reason === 'sale' ? (party ?? null) : null

/* Each kind of move changes the item that it is given, and answers what it did. */

interface Rules {
  valuation: Valuation
  mayPassZero: boolean
  mayTakeKept: boolean
}
type Applied = Omit<PlannedMove, 'id' | 'item' | 'qty_after' | 'average_before'>

function bringIn(item: Item, { in: qty, value_paisa, ...batch }: Extract<ItemMove, { in: number }>): Applied {
  const takings = [openBatch(item, batch, qty, value_paisa)]
  return { qty_delta: qty, value_paisa, takings, difference: putIn(item, value_paisa, takings) }
}

function takeAway(item: Item, qty: number, rules: Rules): Applied {
  refuseShortage(item, qty, rules)
  const { value, takings } = takeOut(item, qty, rules.valuation)
  return { qty_delta: -qty, value_paisa: -value, takings, difference: 0 }
}

function undo(item: Item, old: Movement, rules: Rules): Applied {
  const applied = old.qty_delta < 0 ? bringBack(item, old) : takeOutAgain(item, old, rules)
  // Of what none is left of, only its past tells what a piece costs.
  if (item.qty <= 0) item.average = old.average_before ?? item.average
  item.found = old
  return { qty_delta: -old.qty_delta, value_paisa: -old.value_paisa, undoes: old.id, ...applied }
}

function takeOutAgain(item: Item, old: Movement, rules: Rules) {
  const batch = item.batches.find(({ id }) => id === old.takings[0]?.batch)
  if (old.opened_batch && (batch?.qty ?? 0) < old.qty_delta)
    throw new Refusal('pieces_gone', { item: item.label })
  refuseShortage(item, old.qty_delta, { ...rules, mayPassZero: rules.mayPassZero && !old.opened_batch })
  return takeBack(item, old.value_paisa, old.difference, old.takings, rules.valuation, old.without)
}

function bringBack(item: Item, old: Movement) {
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
  const difference = putBack(item, -old.value_paisa, old.difference, unbatched, batched)
  return { takings: [...batched, ...unbatched], difference }
}

function openBatch(item: Item, begun: NewBatch, qty: number, value: Paisa): Taking {
  const id = randomUUID()
  item.batches.push({ id, size: qty, qty: 0, value: 0, begun: { ...begun, value_in: value } })
  return { batch: id, qty, value }
}

function refuseShortage(item: Item, qty: number, { mayPassZero, mayTakeKept }: Rules) {
  const free = item.qty - (mayTakeKept ? 0 : item.held_for_others)
  if (qty > free && !mayPassZero)
    throw new Refusal('no_stock', { item: item.label, free: Math.max(0, free), qty })
}

/** What a move found, and what it has changed of it. Moves from before this was kept don't know it. */
interface Found {
  average_before: Paisa | null
  /** Where its document priced the item anew. */
  price_before: Paisa | null
}

interface Movement extends MovedItem, Found {
  takings: Taking[]
  /** What the item has lost beside the value, as it stands by now. */
  difference: Paisa
  reservations: Taken[] | null
  opened_batch: boolean
  /** What the others would be worth had these pieces never come, where some have been sold since. */
  without?: Paisa
}

async function readMovements(tx: Transaction, shop: string, ids: string[], neverWere = false) {
  if (!ids.length) return new Map<string, Movement>()
  const found = await tx.list<Movement>(sql`
    select id, item_id as item, qty_delta, value_paisa, takings, difference_paisa as difference, reservations,
      average_before_paisa as average_before, price_before_paisa as price_before, undoes_id is null as opened_batch
    from item_movement movement where shop_id = ${shop} and id = any(${ids}::uuid[]) and not ${isUndone}`)
  if (found.length < ids.length) throw new Refusal('already_voided')
  const movements = new Map(found.map((movement) => [movement.id, movement]))
  if (neverWere)
    for (const { id, before, since } of await listSince(tx, shop, ids))
      movements.get(id)!.without = valueWithout(before, since)
  const taken = found.filter(({ qty_delta }) => qty_delta < 0).map(({ item }) => item)
  for (const { id, difference, sold } of await listCorrectedCosts(tx, shop, taken)) {
    const pieces = sold.map(({ qty }) => qty)
    const parts = spread(Math.abs(difference), pieces).map((part) => Math.sign(difference) * part)
    for (const [at, sale] of sold.entries()) {
      const [its, rest] = [movements.get(sale.id), movements.get(id)]
      if (its) its.difference += parts[at]!
      if (rest && sale.is_back) rest.difference -= parts[at]!
    }
  }
  return movements
}

/**
 * What has moved since these pieces came, and how their item stood before them. What was undone since then has never been, nor
 * has what is undone with them.
 */
const listSince = (tx: Transaction, shop: string, ids: string[]) =>
  tx.list<{ id: string; before: { qty: number; value: Paisa }; since: Moved[] }>(sql`
    select gone.id, json_build_object(
        'qty', came.qty_after - came.qty_delta, 'value', came.average_before_paisa * (came.qty_after - came.qty_delta)
      ) as before, json_agg(json_build_object(
        'qty', movement.qty_delta, 'value', case when movement.qty_delta > 0 or movement.undoes_id is not null then movement.value_paisa - movement.difference_paisa end
      ) order by movement.seq) as since
    from item_movement gone
    join item_movement came on came.shop_id = gone.shop_id and came.item_id = gone.item_id and came.seq = coalesce(gone.came_seq, gone.seq)
    join item_movement movement on movement.shop_id = came.shop_id and movement.item_id = came.item_id and movement.seq > came.seq
    left join item_movement undone on undone.shop_id = movement.shop_id and undone.id = movement.undoes_id
    where gone.shop_id = ${shop} and gone.id = any(${ids}::uuid[]) and gone.qty_delta > 0 and gone.undoes_id is null
      and came.average_before_paisa is not null and came.qty_after >= came.qty_delta
      and movement.id <> all(${ids}::uuid[]) and not ${isUndone} and coalesce(undone.seq < came.seq, true)
    group by gone.shop_id, gone.id, came.shop_id, came.id having bool_or(movement.qty_delta < 0 and movement.undoes_id is null)`)

/**
 * What was booked as a difference when a purchase was taken back is the cost of the pieces that were sold meanwhile: each
 * sale has its part of it, and that goes when its pieces come back.
 */
const listCorrectedCosts = (tx: Transaction, shop: string, items: string[]) =>
  tx.list<{ id: string; difference: Paisa; sold: { id: string; qty: number; is_back: boolean }[] }>(sql`
    select gone.id, gone.difference_paisa as difference,
      json_agg(json_build_object('id', movement.id, 'qty', -movement.qty_delta, 'is_back', ${isUndone}) order by movement.seq) as sold
    from item_movement gone
    join item_movement bought on bought.shop_id = gone.shop_id and bought.id = gone.undoes_id and bought.undoes_id is null
    join item_movement movement on movement.shop_id = gone.shop_id and movement.item_id = gone.item_id
      and movement.seq between coalesce(bought.came_seq, bought.seq) and gone.seq and movement.qty_delta < 0 and movement.undoes_id is null
    where gone.shop_id = ${shop} and gone.item_id = any(${items}::uuid[]) and gone.qty_delta < 0 and gone.difference_paisa <> 0
      and not exists (select from item_movement again where again.shop_id = gone.shop_id and again.undoes_id = gone.id)
      and not exists (
        select from item_movement back where back.shop_id = gone.shop_id and back.undoes_id = movement.id and back.seq < gone.seq
          and not exists (
            select from item_movement again where again.shop_id = gone.shop_id and again.undoes_id = back.id and again.seq < gone.seq
          )
      )
    group by gone.shop_id, gone.id`)

interface Item extends Holding {
  id: string
  batches: (Batch & { begun?: NewBatch & { value_in: Paisa } })[]
  label: string
  price: Paisa
  markup_pct: number | null
  held_for_others: number
  held_for_buyer: number
  /** By the move that was undone last. */
  found?: Found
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
      ${heldPieces(buyer)} as held_for_others, ${reservedPieces()} - ${reservedPieces(buyer)} as held_for_buyer, (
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

/** Of `item_movement movement`. An undoing that was undone itself, such as a deleted return, does not count. */
export const isUndone = sql`exists (
  select from item_movement undoing where undoing.shop_id = movement.shop_id and undoing.undoes_id = movement.id
    and not exists (select from item_movement again where again.shop_id = undoing.shop_id and again.undoes_id = undoing.id)
)`
