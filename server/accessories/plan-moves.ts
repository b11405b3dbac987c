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
  /** Another one takes its place at once. Only then is it known what pieces in other branches have cost. */
  isReplaced?: boolean
  /** Only what is there and free, also where the shop sells past zero: for a transfer, or a piece made a unit. */
  onlyOnHand?: true
  /** The pieces were in a customer's phone, or are missing since a count, whatever the books say. */
  alreadyGone?: true
}

interface NewBatch {
  source: 'opening' | 'purchase' | 'adjust' | 'transfer'
  batch_ref?: string | null
  pack_unit?: PackUnit
  pack_qty?: number
}

export type ItemMove =
  /** A new batch. The value is that of all its pieces. */
  | ({ item: string; in: number; value_paisa: Paisa } & NewBatch)
  | { item: string; out: number }
  /** The opposite of an earlier movement at the same value. */
  | { undo: string }
  /** No piece moves: what came with these earlier movements has cost so much more, and they say so by now. */
  | { item: string; revalued: string[]; value_paisa: Paisa }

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
  /** The movements of pieces that went to another branch and turn out to have cost something else. */
  sent: { id: string; cost: Paisa }[]
}

interface PlannedMove extends MovedItem {
  qty_after: number
  average_before: Paisa
  takings: Taking[]
  /** What pieces turn out to have cost beyond what was booked for them. */
  difference: Paisa
  undoes: string | null
  valuation: Valuation
  came_seq: number | null
}

/** Refuses what is not there. What each move is worth is known from here on, before anything has moved. */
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
  // Also those that an edited bill no longer has.
  const ids = [...moves.map(itemOf), ...past.map(({ item }) => item)]
  const items = await readHoldings(tx, asker.shop, ids, buyerOf(cause), past)
  const before = new Map(items)
  const lives = new Map([...items].map(([id, item]) => [id, readLife(item, past, valuation)]))
  const rules: Rules = {
    // A part that is in a customer's phone was there, whatever the books say: the next purchase tells what it cost.
    mayPassZero:
      (allow_negative_stock || cause.reason === 'repair' || cause.alreadyGone === true) && !cause.onlyOnHand,
    // A piece that is lost is lost, for whomever it was kept.
    mayTakeKept: cause.reason === 'adjust' && !cause.onlyOnHand,
  }
  const moved = moves.map((move): PlannedMove => {
    const item = items.get(itemOf(move))!
    const life = lives.get(item.id)!
    const old = 'undo' in move ? undone.get(move.undo)! : undefined
    if (old) refuseGone(item, old, rules)
    if ('out' in move) refuseShortage(item, move.out, rules)

    const id = randomUUID()
    // What comes back was sold, and what goes back was bought. All else is undone because it never should have been.
    const neverWas = old && cause.reason !== 'return'
    if (neverWas) life.undoings.push({ id, undoes: old.id })
    const came_seq = neverWas ? null : addStep(life, id, move)
    const { holding, costOf } = liveAgain(life)
    // Where all went back, only what was before them tells what a piece costs.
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

/** Only what left after a change can cost something else by it: so pieces that go round the branches come to an end. */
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

/** What is kept for a sale's customer is his to take. A repair took it when the part was fitted. */
export const buyerOf = ({ reason, party }: Pick<ItemCause, 'reason' | 'party'>) =>
  reason === 'sale' ? (party ?? null) : null

interface Rules {
  mayPassZero: boolean
  mayTakeKept: boolean
}

/** Pieces that came must be there to leave again, new ones in the batch that they opened. */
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

/** How an item stood before the first of the movements that are undone or replaced now, and its steps since. */
interface Life {
  stood: Item
  steps: (Step & { place: number })[]
  /** Those that take away what never was. */
  undoings: Undoing[]
  /** Where and how the pieces that move now count, and where their batch lies: as those of the bill whose place this one takes. */
  place: number
  valuation: Valuation
  batchPlace: number
  /** How that bill had found the item. */
  found?: Found
}

/** The place of what moves now. It is stored as null. */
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
  // What a customer brings back may have turned out to cost more than his bill says.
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
    // Pieces that make up for those sold past zero are gone at once: before them no batch held any. And release 1.0.1 levelled batches
    // without a word in the takings.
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

/** Answers its place. */
function addStep({ stood, steps, place, valuation, batchPlace }: Life, id: string, move: ItemMove) {
  const step = { id, place, valuation, returns: null }
  if ('revalued' in move)
    return Math.min(...steps.flatMap((one) => (move.revalued.includes(one.id) ? one.place : [])))
  if ('undo' in move) {
    const old = steps.find((one) => one.id === move.undo)!
    // A corrected return may be of another bill now, and nothing comes back before it was sold.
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

/** Behind all whose place is before it, or the same. */
const insert = <Placed extends { place: number }>(list: Placed[], one: Placed) =>
  list.splice(list.findLastIndex(({ place }) => place <= one.place) + 1, 0, one)

/** Pieces that only cost something else move none: what that adds to their batches counts as coming. */
const wayOf = (qty: number) => Math.sign(qty) || 1

/** What has changed in each batch, in the direction of the movement. The one that it opens comes first. */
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

/** What a move found, and what it has changed of it. Moves from before this was kept don't know it. */
interface Found {
  average_before: Paisa | null
  /** Where its document priced the item anew. */
  price_before: Paisa | null
}

interface Movement extends MovedItem, Found {
  /** Where it counts among the others: `seq`, or that of the bill whose place its own has taken. */
  place: number
  takings: Taking[]
  difference: Paisa
  valuation: Valuation | null
  undoes: string | null
  is_return: boolean
  is_replaced: boolean
  /** To another branch. */
  is_sent: boolean
  reservations: Taken[] | null
}

/**
 * All that has moved the items since the first of the movements that are undone or replaced now. Where one since then has undone or
 * replaced an earlier one, it begins with that. Each step back looks only at what no step has seen yet (`until`): a busy shop that
 * corrects yesterday's bills every day goes back hundreds of them.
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
          -- What just came back did so as its takings say, unless others were still missing, or left other batches by it, or it
          -- came into others than it had left: release 1.0.1 had taken back what never was, and left the rest as it stood.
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

/** How many of which batch, in a movement's takings. */
const piecesIn = (movement: string) => sql`(
  select jsonb_object_agg(coalesce(taking ->> 'batch', ''), taking -> 'qty')
  from jsonb_array_elements(${rawSql(movement)}.takings) taking where taking ->> 'qty' <> '0'
)`

interface Undoing {
  id: string
  undoes: string | null
}

/** An undoing that was undone itself, such as a deleted return, does not count. */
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
  /** By the move that was undone last, or whose place was taken. */
  found?: Found | undefined
}

/** With the batches that hold something, and those that did in this past. */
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

/** Of `item_movement movement`. An undoing that was undone itself, such as a deleted return, does not count. */
export const isUndone = sql`exists (
  select from item_movement undoing where undoing.shop_id = movement.shop_id and undoing.undoes_id = movement.id
    and not exists (select from item_movement again where again.shop_id = undoing.shop_id and again.undoes_id = undoing.id)
)`
