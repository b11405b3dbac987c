import { randomUUID } from 'node:crypto'
import type { PackUnit } from '../../contract/accessories/values.ts'
import type { Day } from '../../contract/days.ts'
import type { EntryType } from '../../contract/ledger/books.ts'
import { type Paisa, spread } from '../../contract/money.ts'
import { type Sql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import {
  type Batch,
  type Holding,
  levelBatches,
  lower,
  type Past,
  putBack,
  putIn,
  shareLeft,
  type Taking,
  takeBack,
  takeOut,
  type Valuation,
} from './costing.ts'
import { heldPieces, itemLabel, piecesKeptFor, type Taken } from './item-sql.ts'

/* What a document's pieces would do to their items. Nothing is written here: `moves.ts` carries a plan out. */

/** Why pieces move, and on which document. */
export interface ItemCause {
  reason: 'purchase' | 'sale' | 'return' | 'adjust' | 'void' | 'repair'
  document: { type: EntryType | 'adjust_undo'; id: string; no?: string | null }
  /** Without one, the day of the request. */
  day?: Day
  /** Pieces that are kept for the customer of a sale or a repair are his to take. */
  party?: string | null
  note?: string | null
  /** The bill whose place this one takes: its pieces have been there since then. */
  replaces?: string | undefined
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
  cause: Pick<ItemCause, 'reason' | 'party' | 'onlyOnHand' | 'replaces'>,
  moves: ItemMove[],
): Promise<MovePlan> {
  if (!moves.length) return { moved: [], items: new Map(), before: new Map(), undone: [] }
  const { valuation, allow_negative_stock } = (await readShopSettings(tx, asker.shop)).item_prefs
  const undone = await readMovements(
    tx,
    asker.shop,
    moves.flatMap((move) => ('undo' in move ? move.undo : [])),
    // What a seller takes back was there. All else is undone because it never should have been.
    valuation === 'avg' && cause.reason !== 'return',
  )
  const itemOf = (move: ItemMove) => ('undo' in move ? undone.get(move.undo)!.item : move.item)
  const items = await readHoldings(tx, asker.shop, moves.map(itemOf), buyerOf(cause), [...undone.values()])
  const before = structuredClone(items)
  const pasts =
    valuation === 'avg' && cause.replaces ? await listPastsOfBill(tx, asker.shop, cause.replaces) : undefined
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
        ? bringIn(item, move, pasts?.get(item.id))
        : 'out' in move
          ? takeAway(item, move.out, rules)
          : undo(item, undone.get(move.undo)!, rules)
    return { id: randomUUID(), item: item.id, ...applied, qty_after: item.qty, average_before }
  })
  return { moved, items, before, undone: [...undone.values()] }
}

/** Whose pieces they will be: what is kept for him is his to take. */
export const buyerOf = ({ reason, party }: Pick<ItemCause, 'reason' | 'party'>) =>
  reason === 'sale' || reason === 'repair' ? (party ?? null) : null

/* Each kind of move changes the item that it is given, and answers what it did. */

interface Rules {
  valuation: Valuation
  mayPassZero: boolean
  mayTakeKept: boolean
}
type Applied = Omit<PlannedMove, 'id' | 'item' | 'qty_after' | 'average_before'>

/** With a `past` they take the place of others: pieces sold since cost what they would have cost with these. */
function bringIn(
  item: Item,
  { in: qty, value_paisa, ...batch }: Extract<ItemMove, { in: number }>,
  past?: Past,
): Applied {
  const takings = [openBatch(item, batch, qty, value_paisa)]
  const difference = putIn(item, value_paisa, takings)
  const came = { qty, value: value_paisa }
  const takenAlong = past ? value_paisa - shareLeft(past, came) : 0
  lower(item, takenAlong)
  past?.since.unshift(came)
  return { qty_delta: qty, value_paisa, takings, difference: difference + takenAlong }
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
  return takeBack(item, old.value_paisa, old.difference, old.takings, rules.valuation)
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
}

async function readMovements(tx: Transaction, shop: string, ids: string[], neverWere = false) {
  if (!ids.length) return new Map<string, Movement>()
  const found = await tx.list<Movement>(sql`
    select id, item_id as item, qty_delta, value_paisa, takings, difference_paisa as difference, reservations,
      average_before_paisa as average_before, price_before_paisa as price_before, undoes_id is null as opened_batch
    from item_movement movement where shop_id = ${shop} and id = any(${ids}::uuid[]) and not ${isUndone}`)
  if (found.length < ids.length) throw new Refusal('already_voided')
  const movements = new Map(found.map((movement) => [movement.id, movement]))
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
  if (neverWere)
    for (const { id, past } of await listPasts(
      tx,
      shop,
      sql`
        select id, item_id, coalesce(came_seq, seq) as came_seq from item_movement
        where shop_id = ${shop} and id = any(${ids}::uuid[]) and qty_delta > 0 and undoes_id is null`,
      ids,
    )) {
      const came = movements.get(id)!
      came.difference = came.value_paisa - shareLeft(past, { qty: came.qty_delta, value: came.value_paisa })
    }
  return movements
}

/** The pasts of the items on a purchase that is being edited, without it: by item. */
async function listPastsOfBill(tx: Transaction, shop: string, bill: string) {
  const pasts = await listPasts(
    tx,
    shop,
    sql`
      select item_id as id, item_id, min(coalesce(came_seq, seq)) as came_seq from item_movement
      where shop_id = ${shop} and document_id = ${bill} and qty_delta > 0 and undoes_id is null group by item_id`,
  )
  return new Map(pasts.map(({ id, past }) => [id, past]))
}

/**
 * How items stood before certain pieces came, and what has moved since. What was undone since then has never been, nor have those
 * that are undone now.
 */
const listPasts = (tx: Transaction, shop: string, came: Sql, undoing: string[] = []) =>
  tx.list<{ id: string; past: Past }>(sql`
    select came.id, json_build_object('qty', stood.qty, 'value', stood.value, 'since', since.moves) as past
    from (${came}) came
    cross join lateral (
      select coalesce(sum(qty_delta), 0) as qty, coalesce(sum(value_paisa - difference_paisa), 0) as value from item_movement earlier
      where earlier.shop_id = ${shop} and earlier.item_id = came.item_id and earlier.seq < came.came_seq
    ) stood
    cross join lateral (
      select coalesce(json_agg(json_build_object('qty', movement.qty_delta, 'value', case
          when movement.undoes_id is not null then movement.value_paisa - movement.difference_paisa
          when movement.qty_delta > 0 then movement.value_paisa
        end) order by movement.seq), '[]') as moves
      from item_movement movement
      left join item_movement undone on undone.shop_id = movement.shop_id and undone.id = movement.undoes_id
      where movement.shop_id = ${shop} and movement.item_id = came.item_id and movement.seq > came.came_seq
        and movement.id <> all(${undoing}::uuid[]) and not ${isUndone} and coalesce(undone.seq < came.came_seq, true)
    ) since
    where stood.qty >= 0`)

/**
 * What was booked as a difference when a purchase was taken back, or edited, is the cost of the pieces that were sold meanwhile:
 * each sale has its part of it, and that goes when its pieces come back.
 */
const listCorrectedCosts = (tx: Transaction, shop: string, items: string[]) =>
  tx.list<{ id: string; difference: Paisa; sold: { id: string; qty: number; is_back: boolean }[] }>(sql`
    select changed.id, changed.difference_paisa as difference,
      json_agg(json_build_object('id', movement.id, 'qty', -movement.qty_delta, 'is_back', ${isUndone}) order by movement.seq) as sold
    from item_movement changed
    join item_movement bought on bought.shop_id = changed.shop_id and bought.id = coalesce(changed.undoes_id, changed.id)
      and bought.undoes_id is null and bought.qty_delta > 0
    join item_movement movement on movement.shop_id = changed.shop_id and movement.item_id = changed.item_id
      and movement.seq between coalesce(bought.came_seq, bought.seq) and changed.seq and movement.qty_delta < 0 and movement.undoes_id is null
    where changed.shop_id = ${shop} and changed.item_id = any(${items}::uuid[]) and changed.difference_paisa <> 0
      and (changed.id = bought.id or not exists (
        select from item_movement again where again.shop_id = changed.shop_id and again.undoes_id = changed.id
      ))
      and not exists (
        select from item_movement back where back.shop_id = changed.shop_id and back.undoes_id = movement.id and back.seq < changed.seq
          and not exists (
            select from item_movement again where again.shop_id = changed.shop_id and again.undoes_id = back.id and again.seq < changed.seq
          )
      )
    group by changed.shop_id, changed.id`)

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
      ${heldPieces(buyer)} as held_for_others, ${piecesKeptFor(buyer)} as held_for_buyer, (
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
