import { randomUUID } from 'node:crypto'
import type { PackUnit } from '../../contract/accessories/values.ts'
import type { Day } from '../../contract/days.ts'
import type { EntryType } from '../../contract/ledger/books.ts'
import { type Paisa, sumOf } from '../../contract/money.ts'
import { listAsJson, rawSql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import { type Batch, type Holding, replaySteps, type Step, type Taking, type Valuation } from './costing.ts'
import { heldPieces, itemLabel, piecesKeptFor, type Taken } from './item-sql.ts'

/* Calculates what movements would do to their items, without saving anything. `moves.ts` saves the plan. */

/** Why pieces move, and for which document. */
export interface ItemCause {
  reason: 'purchase' | 'sale' | 'return' | 'adjust' | 'void' | 'repair'
  document: { type: EntryType | 'adjust_undo'; id: string; no?: string | null }
  /** Default: the day of the request. */
  day?: Day
  /** The party of the document. In a sale, he can have the pieces that are reserved for him. */
  party?: string | null
  note?: string | null
  /** Only for an edited bill: the id of its old version, whose place in the item's history the new version takes. */
  replaces?: string | undefined
  /** True while an edit undoes the old version of a document, before it saves the new one. */
  isReplaced?: boolean
  /** Refuses pieces that are reserved or not in stock, even if the shop allows selling more than it has. */
  onlyOnHand?: true
  /**
   * Allows taking out more pieces than the books have, because these pieces are gone in any case, for example missing since a
   * stock count.
   */
  alreadyGone?: true
}

interface NewBatch {
  source: 'opening' | 'purchase' | 'adjust' | 'transfer'
  batch_ref?: string | null
  pack_unit?: PackUnit
  pack_qty?: number
}

export type ItemMove =
  /** Adds a new batch. `value_paisa` is the value of all its pieces. */
  | ({ item: string; in: number; value_paisa: Paisa } & NewBatch)
  | { item: string; out: number }
  /** Undoes an earlier movement, at the same value. */
  | { undo: string }
  /**
   * Corrects the item's value by `value_paisa` without moving pieces. `revalued`: the ids of the movements whose cost was wrong.
   */
  | { item: string; revalued: string[]; value_paisa: Paisa }

export interface MovedItem {
  id: string
  item: string
  /**
   * `qty_delta` and `value_paisa` are positive if pieces came in, and negative if they left. The caller posts `debit({ item },
   * value_paisa)`.
   */
  qty_delta: number
  value_paisa: Paisa
}

/** Save a plan in the transaction that calculated it. If the items moved in between, the plan would be wrong. */
export interface MovePlan {
  moved: PlannedMove[]
  /** The items after the movements, and before them. */
  items: Map<string, Item>
  before: Map<string, Item>
  undone: Movement[]
  /** Earlier movements to other branches whose pieces now have another cost. */
  sent: { id: string; cost: Paisa }[]
}

interface PlannedMove extends MovedItem {
  qty_after: number
  average_before: Paisa
  takings: Taking[]
  /** The real cost of pieces minus the cost that was booked for them. */
  difference: Paisa
  undoes: string | null
  valuation: Valuation
  came_seq: number | null
}

/** Calculates the value of each movement without saving anything. Refuses to move pieces that the shop doesn't have. */
export async function planMoves(
  tx: Transaction,
  asker: Asker,
  cause: Pick<ItemCause, 'reason' | 'party' | 'onlyOnHand' | 'alreadyGone' | 'replaces' | 'isReplaced'>,
  moves: ItemMove[],
): Promise<MovePlan> {
  if (!moves.length && !cause.replaces)
    return { moved: [], items: new Map(), before: new Map(), undone: [], sent: [] }
  const { valuation, allow_negative_stock } = (await readShopSettings(tx, asker.shop)).item_prefs
  const undoes = moves.flatMap((move) => ('undo' in move ? move.undo : []))
  const revalued = moves.flatMap((move) => ('revalued' in move ? move.revalued : []))
  const past = await listPast(tx, asker.shop, [...undoes, ...revalued], cause.replaces)
  const gone = listUndone(past)
  const undone = new Map(
    past.flatMap((old) => (undoes.includes(old.id) && !gone.has(old.id) ? [[old.id, old]] : [])),
  )
  if (undone.size < undoes.length) throw new Refusal('already_voided')
  const itemOf = (move: ItemMove) => ('undo' in move ? undone.get(move.undo)!.item : move.item)
  // Include items that were removed from an edited bill: their count changes, too.
  const ids = [...moves.map(itemOf), ...past.map(({ item }) => item)]
  const items = await readHoldings(tx, asker.shop, ids, buyerOf(cause), past)
  const before = new Map(items)
  const lives = new Map([...items].map(([id, item]) => [id, readLife(item, past, valuation)]))
  const rules: Rules = {
    // Parts that were built into a phone may take the count below zero: the shop had them, even if the books show none in stock.
    mayPassZero:
      (allow_negative_stock || cause.reason === 'repair' || cause.alreadyGone === true) && !cause.onlyOnHand,
    // A lost piece can be written off even if it was reserved.
    mayTakeKept: cause.reason === 'adjust' && !cause.onlyOnHand,
  }
  const moved = moves.map((move): PlannedMove => {
    const item = items.get(itemOf(move))!
    const life = lives.get(item.id)!
    const old = 'undo' in move ? undone.get(move.undo)! : undefined
    if (old) refuseGone(item, old, rules)
    if ('out' in move) refuseShortage(item, move.out, rules)

    const id = randomUUID()
    // Returned goods were really sold or bought before, so keep that movement. Any other undone movement was a mistake: calculate
    // the cost as if it had never happened.
    const neverWas = old && cause.reason !== 'return'
    if (neverWas) life.undoings.push({ id, undoes: old.id })
    const came_seq = neverWas ? null : addStep(life, id, move)
    const { holding, costOf } = liveAgain(life)
    // If all pieces went back to the supplier, restore the average cost from before their purchase.
    if (old && !neverWas && holding.qty <= 0) holding.average = old.average_before ?? holding.average
    items.set(item.id, { ...holding, found: old ?? life.found })
    const value_paisa = old ? 0 - old.value_paisa : 'value_paisa' in move ? move.value_paisa : 0 - costOf(id)!
    return {
      id,
      item: item.id,
      qty_delta: holding.qty - item.qty,
      qty_after: holding.qty,
      value_paisa,
      difference: item.value + value_paisa - holding.value,
      average_before: item.average,
      takings: listTakings(item, holding, id),
      undoes: old?.id ?? null,
      valuation: life.valuation,
      came_seq,
    }
  })
  const sent = cause.isReplaced ? [] : listRevalued(past, lives, moved)
  return { moved, items, before, undone: [...undone.values()], sent }
}

function liveAgain({ stood, steps, undoings }: Life) {
  const never = listUndone(undoings)
  return replaySteps(
    stood,
    steps.filter((step) => !never.has(step.id)),
  )
}

/**
 * Lists the movements to other branches that come after the changed movement, and whose cost is different now. Earlier movements
 * are left out: otherwise pieces that were sent back and forth would be corrected forever.
 */
function listRevalued(past: Movement[], lives: Map<string, Life>, moved: PlannedMove[]) {
  const placeOf = (id: string | null) => past.find((movement) => movement.id === id)!.place
  return [...lives].flatMap(([item, life]) => {
    const places = moved.flatMap((move) =>
      move.item === item ? (move.came_seq ?? placeOf(move.undoes)) : [],
    )
    const changed = Math.min(life.place, ...places)
    const sent = past.filter(
      (movement) => movement.is_sent && movement.item === item && movement.place > changed,
    )
    const { costOf } = sent.length ? liveAgain(life) : {}
    return sent.flatMap(({ id, value_paisa }) => {
      const cost = costOf?.(id)
      return cost === undefined || cost === -value_paisa ? [] : { id, cost }
    })
  })
}

/** The customer whose reserved pieces may be used. `null`: this isn't a sale. */
export const buyerOf = ({ reason, party }: Pick<ItemCause, 'reason' | 'party'>) =>
  reason === 'sale' ? (party ?? null) : null

interface Rules {
  mayPassZero: boolean
  mayTakeKept: boolean
}

/** Refuses to undo the arrival of pieces that have left the stock since. */
function refuseGone(item: Item, { qty_delta, undoes, takings }: Movement, rules: Rules) {
  if (qty_delta < 0) return
  const own = item.batches.find(({ id }) => id === takings[0]?.batch)
  if (!undoes && (own?.qty ?? 0) < qty_delta) throw new Refusal('pieces_gone', { item: item.label })
  refuseShortage(item, qty_delta, { ...rules, mayPassZero: rules.mayPassZero && undoes !== null })
}

function refuseShortage(item: Item, qty: number, { mayPassZero, mayTakeKept }: Rules) {
  const free = item.qty - (mayTakeKept ? 0 : item.held_for_others)
  if (qty > free && !mayPassZero)
    throw new Refusal('no_stock', { item: item.label, free: Math.max(0, free), qty })
}

/** An item as it was before the oldest movement that is being undone or edited, and its movements since then. */
interface Life {
  stood: Item
  steps: (Step & { place: number })[]
  /** The movements that cancel an earlier one, for example of a deleted bill. Returned goods aren't included. */
  undoings: Undoing[]
  /** Where new movements are inserted into `steps`: at the end, or for an edited bill where its old version was. */
  place: number
  valuation: Valuation
  batchPlace: number
  /** Only for an edited bill: the item's cost and price before the old version. */
  found?: Found
}

/** The position of a new movement: after all others. Stored as null. */
const last = Infinity

function readLife(item: Item, past: Movement[], valuation: Valuation): Life {
  const movements = past.filter((movement) => movement.item === item.id)
  const undoings = movements.filter(({ undoes, is_return }) => undoes && !is_return)
  const steps = movements
    .filter(({ undoes, is_return, qty_delta }) => qty_delta && (!undoes || is_return))
    .sort((one, other) => one.place - other.place)
    .map((movement) => ({
      id: movement.id,
      place: movement.place,
      qty: movement.qty_delta,
      valuation: movement.valuation ?? valuation,
      returns: movement.undoes,
      ...piecesOf(movement),
    }))
  const now = { place: last, valuation, batchPlace: last }
  return { stood: rollBack(item, movements), steps, undoings, ...now, ...findReplaced(item, movements) }
}

function piecesOf({ qty_delta: qty, value_paisa: value, difference, undoes, takings }: Movement) {
  // If the cost of a sale was corrected later, returned pieces come back at the corrected cost.
  if (undoes)
    return {
      pieces: {
        value: qty > 0 ? value - difference : -value,
        takings: takings.filter((taking) => taking.qty),
      },
    }
  return qty > 0 && { pieces: { value, takings: [{ batch: takings[0]!.batch, qty, value }] } }
}

function rollBack(item: Item, movements: Movement[]): Item {
  const stood = structuredClone(item)
  for (const { qty_delta, value_paisa, difference, takings, average_before } of movements.toReversed()) {
    stood.qty -= qty_delta
    stood.value -= value_paisa - difference
    stood.average = average_before ?? stood.average
    for (const taking of takings) {
      const batch = stood.batches.find(({ id }) => id === taking.batch)
      if (!batch) continue
      batch.qty -= wayOf(qty_delta) * taking.qty
      batch.value -= wayOf(qty_delta) * taking.value
    }
    // If the item has no pieces left, empty all its batches. An empty batch has no value, and no batch has a negative value.
    for (const batch of stood.batches)
      if (stood.qty <= 0 || !batch.qty) batch.qty = batch.value = 0
      else batch.value = Math.max(0, batch.value)
  }
  return stood
}

function findReplaced(item: Item, movements: Movement[]) {
  const replaced = movements.filter(({ is_replaced }) => is_replaced)
  const [first] = replaced
  const undoing = replaced.find(({ undoes, is_return }) => undoes && !is_return)
  if (!first || !undoing) return {}
  const opened = replaced.map(
    ({ undoes, takings }) => !undoes && item.batches.find(({ id }) => id === takings[0]?.batch),
  )
  return {
    place: Math.min(...replaced.map(({ place }) => place)),
    ...(first.valuation && { valuation: first.valuation }),
    batchPlace: Math.min(...opened.map((batch) => (batch ? batch.place : last))),
    found: { average_before: undoing.average_before, price_before: undoing.price_before ?? item.price },
  }
}

/** Inserts a new movement into the steps, and returns its position. */
function addStep({ stood, steps, place, valuation, batchPlace }: Life, id: string, move: ItemMove) {
  const step = { id, place, valuation, returns: null }
  if ('revalued' in move)
    return Math.min(...steps.flatMap((one) => (move.revalued.includes(one.id) ? one.place : [])))
  if ('undo' in move) {
    const old = steps.find((one) => one.id === move.undo)!
    // An edited return keeps its place among the movements. But if it now belongs to a later sale, it can't come before that
    // sale.
    step.place = Math.max(place, old.place)
    insert(steps, { ...step, qty: -old.qty, returns: old.id })
  } else if ('out' in move) insert(steps, { ...step, qty: -move.out })
  else {
    const { item: _, in: qty, value_paisa: value, ...begun } = move
    const batch = {
      id,
      place: batchPlace,
      qty: 0,
      value: 0,
      begun: { ...begun, qty_in: qty, value_in: value },
    }
    insert(stood.batches, batch)
    insert(steps, { ...step, qty, pieces: { value, takings: [{ batch: id, qty, value }] } })
  }
  return step.place
}

/** Inserts an element after all those with the same or an earlier position. */
const insert = <Placed extends { place: number }>(list: Placed[], one: Placed) =>
  list.splice(list.findLastIndex(({ place }) => place <= one.place) + 1, 0, one)

/** 1 if pieces came in, -1 if they left. A movement without pieces counts as 1. */
const wayOf = (qty: number) => Math.sign(qty) || 1

/** Lists how many pieces a movement added to each batch, or took from it: both are positive. A new batch comes first. */
function listTakings(before: Item, after: Item, opened: string): Taking[] {
  const way = wayOf(after.qty - before.qty)
  const stood = new Map(before.batches.map((batch) => [batch.id, batch]))
  const takings = after.batches
    .map(({ id, qty, value }) => ({
      batch: id,
      qty: way * (qty - (stood.get(id)?.qty ?? 0)),
      value: way * (value - (stood.get(id)?.value ?? 0)),
    }))
    .filter(({ batch, qty, value }) => qty || value || batch === opened)
    .sort((one, other) => Number(other.batch === opened) - Number(one.batch === opened))
  const missing = way * (after.qty - before.qty) - sumOf(takings, ({ qty }) => qty)
  return missing ? [...takings, { batch: null, qty: missing, value: missing * after.average }] : takings
}

/** The item's cost and price before a movement. `null`: the movement is from an old release, which didn't save them. */
interface Found {
  average_before: Paisa | null
  /** `null`: the movement didn't change the price, or an old release saved the movement without it. */
  price_before: Paisa | null
}

interface Movement extends MovedItem, Found {
  /** The position in the item's history: the movement's own `seq`, or that of the first version of an edited bill. */
  place: number
  takings: Taking[]
  difference: Paisa
  valuation: Valuation | null
  undoes: string | null
  is_return: boolean
  is_replaced: boolean
  /** True if the pieces went to another branch. */
  is_sent: boolean
  reservations: Taken[] | null
}

/**
 * Reads the items' movements, beginning with the oldest one that is now undone or replaced. If one of these movements had undone
 * an even older one, the list begins with that one. `until`: movements from this position on were already checked.
 */
async function listPast(tx: Transaction, shop: string, undoes: string[], replaces: string | null = null) {
  if (!undoes.length && !replaces) return []
  return listAsJson<Movement>(
    tx,
    sql`
    with recursive since (item_id, seq, until) as (
      select item_id, min(coalesce(came_seq, seq)), 9223372036854775807 from item_movement
      where shop_id = ${shop} and (id = any(${undoes}::uuid[]) or document_id = ${replaces}) group by item_id
      union
      select since.item_id, earlier.seq, since.seq from since cross join lateral (
        select min(least(movement.came_seq, undone.came_seq, undone.seq)) as seq from item_movement movement
        left join item_movement undone on undone.shop_id = movement.shop_id and undone.id = movement.undoes_id
          -- A return stores the batches of its pieces. Go back to the sale only if these batches are incomplete or may be wrong.
          and (movement.reason <> 'return' or movement.came_seq is not null or movement.qty_after < movement.qty_delta
            or movement.takings @? '$[*] ? (@.qty < 0)' or undone.valuation is null and ${piecesIn('movement')} is distinct from ${piecesIn('undone')})
        where movement.shop_id = ${shop} and movement.item_id = since.item_id and movement.seq >= since.seq
          and movement.seq < until
      ) earlier where earlier.seq < since.seq
    )
    select id, item_id as item, coalesce(came_seq, seq) as place, qty_delta, value_paisa, takings, difference_paisa as difference,
      coalesce(valuation, (select valued_before from shop where id = ${shop})) as valuation, undoes_id as undoes,
      reason = 'return' as is_return, document_id is not distinct from ${replaces} as is_replaced, reservations,
      document_type = 'branch_transfer' and qty_delta < 0 and undoes_id is null as is_sent,
      average_before_paisa as average_before, price_before_paisa as price_before
    from item_movement movement join (select item_id, min(seq) as first from since group by item_id) since using (item_id)
    where shop_id = ${shop} and seq >= first order by seq`,
  )
}

/** SQL for the number of pieces by batch in a movement. */
const piecesIn = (movement: string) => sql`(
  select jsonb_object_agg(coalesce(taking ->> 'batch', ''), taking -> 'qty')
  from jsonb_array_elements(${rawSql(movement)}.takings) taking where taking ->> 'qty' <> '0'
)`

interface Undoing {
  id: string
  undoes: string | null
}

/** Returns the ids of undone movements. If an undoing was itself undone, the original movement counts again. */
function listUndone(undoings: Undoing[]) {
  const undone = new Set<string | null>()
  for (const { id, undoes } of undoings.toReversed()) if (!undone.has(id)) undone.add(undoes)
  return undone
}

interface Item extends Holding {
  id: string
  batches: (Batch & { place: number; begun?: NewBatch & { qty_in: number; value_in: Paisa } })[]
  label: string
  price: Paisa
  markup_pct: number | null
  held_for_others: number
  held_for_buyer: number
  /** The item's cost and price before the last undone or replaced movement. */
  found?: Found | undefined
}

/** Reads the items with their batches. Empty batches are included only if a movement in `past` has changed them. */
async function readHoldings(
  tx: Transaction,
  shop: string,
  ids: string[],
  buyer: string | null,
  past: Movement[],
) {
  const named = [...new Set(past.flatMap(({ takings }) => takings.flatMap((taking) => taking.batch ?? [])))]
  const found = await tx.list<Item>(sql`
    select id, ${itemLabel} as label, qty, value_paisa as value, avg_cost_paisa as average, price_paisa as price, markup_pct,
      ${heldPieces(buyer)} as held_for_others, ${piecesKeptFor(buyer)} as held_for_buyer, (
        select coalesce(json_agg(json_build_object('id', id, 'place', coalesce(came_seq, seq), 'qty', qty_left, 'value', value_left_paisa)
          order by coalesce(came_seq, seq), seq), '[]')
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

/** SQL for whether a row `item_movement movement` is undone. An undoing that was itself undone doesn't count. */
export const isUndone = sql`exists (
  select from item_movement undoing where undoing.shop_id = movement.shop_id and undoing.undoes_id = movement.id
    and not exists (select from item_movement again where again.shop_id = undoing.shop_id and again.undoes_id = undoing.id)
)`
