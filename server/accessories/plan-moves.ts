import { randomUUID } from 'node:crypto'
import type { PackUnit } from '../../contract/accessories/values.ts'
import type { Day } from '../../contract/days.ts'
import type { EntryType } from '../../contract/money/books.ts'
import { type Paisa, sumOf } from '../../contract/money.ts'
import { listViaJson, rawSql, sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import type { Asker } from '../core/http/requests.ts'
import { readShopSettings } from '../core/shop-settings.ts'
import {
  type Batch,
  type BatchPieces,
  type ItemStock,
  maxCostDeviation,
  replaySteps,
  type Step,
  type Valuation,
} from './costing.ts'
import { heldPiecesSql, itemLabelSql, piecesReservedForSql, type TakenPieces } from './item-sql.ts'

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
  plannedMoves: PlannedMove[]
  /** The items after the movements, and before them. */
  items: Map<string, Item>
  itemsBefore: Map<string, Item>
  undoneMovements: Movement[]
}

interface PlannedMove extends MovedItem {
  qty_after: number
  average_before: Paisa
  pieces_by_batch: BatchPieces[]
  /** The real cost of pieces minus the cost that was booked for them. */
  difference: Paisa
  undoes: string | null
  valuation: Valuation
  original_seq: number | null
}

/** Calculates the value of each movement without saving anything. Refuses to move pieces that the shop doesn't have. */
export async function planMoves(
  tx: Transaction,
  asker: Asker,
  cause: Pick<ItemCause, 'reason' | 'party' | 'onlyOnHand' | 'replaces' | 'isReplaced'>,
  moves: ItemMove[],
): Promise<MovePlan> {
  if (!moves.length && !cause.replaces)
    return { plannedMoves: [], items: new Map(), itemsBefore: new Map(), undoneMovements: [] }
  const { valuation, allow_negative_stock } = (await readShopSettings(tx, asker.shop)).item_prefs
  const idsToUndo = moves.flatMap((move) => ('undo' in move ? move.undo : []))
  const pastMovements = await listPastMovements(tx, asker.shop, idsToUndo, cause.replaces)
  const movementsToUndo = findMovementsToUndo(pastMovements, idsToUndo)
  const itemIdOf = (move: ItemMove) => ('undo' in move ? movementsToUndo.get(move.undo)!.item : move.item)
  // Include items that were removed from an edited bill: their count changes, too.
  const itemIds = [...moves.map(itemIdOf), ...pastMovements.map(({ item }) => item)]
  const items = await readItemsWithBatches(tx, asker.shop, itemIds, getBuyerId(cause), pastMovements)
  const itemsBefore = new Map(items)
  const histories = new Map(
    [...items].map(([id, item]) => [id, createHistory(item, pastMovements, valuation)]),
  )
  const rules: StockRules = {
    // Parts that were built into a phone may take the count below zero: the shop had them, even if the books show none in stock.
    canGoBelowZero: (allow_negative_stock || cause.reason === 'repair') && !cause.onlyOnHand,
    // A lost piece can be written off even if it was reserved.
    canTakeReserved: cause.reason === 'adjust' && !cause.onlyOnHand,
  }
  const plannedMoves = moves.map((move) => {
    const item = items.get(itemIdOf(move))!
    const movementToUndo = 'undo' in move ? movementsToUndo.get(move.undo)! : undefined
    // An edit adds the pieces again immediately, so only its result is checked.
    if (movementToUndo && !cause.isReplaced) refuseUndoIfPiecesGone(item, movementToUndo, rules)
    if ('out' in move) refuseShortage(item, move.out, rules)
    // Returned goods were really sold or bought before, so keep that movement. Any other undone movement was a mistake: calculate
    // the cost as if it had never happened.
    const isMistake = cause.reason !== 'return'
    const { itemAfter, plannedMove } = planMove(
      item,
      histories.get(item.id)!,
      move,
      movementToUndo,
      isMistake,
    )
    items.set(item.id, itemAfter)
    return plannedMove
  })
  if (!cause.isReplaced) {
    // For an edit, also count the movements that have undone the old version.
    const undoings = pastMovements.filter(({ is_replaced, undoes }) => is_replaced && undoes)
    const newMovements = [...undoings, ...plannedMoves]
    if (cause.reason === 'purchase') refuseEditIfPiecesGone(items, newMovements, rules)
    refuseCostChangeInBranch(items, histories, pastMovements, newMovements)
  }
  return { plannedMoves, items, itemsBefore, undoneMovements: [...movementsToUndo.values()] }
}

function findMovementsToUndo(pastMovements: Movement[], ids: string[]) {
  const undoneIds = listUndoneIds(pastMovements)
  const movements = pastMovements.filter(({ id }) => ids.includes(id) && !undoneIds.has(id))
  if (movements.length < ids.length) throw new Refusal('already_voided')
  return new Map(movements.map((movement) => [movement.id, movement]))
}

/**
 * Adds one movement to the item's history, and calculates its value and the item after it. `isMistake`: an undone movement is left
 * out of the calculation, as if it had never happened. Otherwise, its pieces were really returned. In the plan, `difference` is how
 * much more the earlier sales have really cost than was booked.
 */
function planMove(
  item: Item,
  history: ItemHistory,
  move: ItemMove,
  movementToUndo: Movement | undefined,
  isMistake: boolean,
): { itemAfter: Item; plannedMove: PlannedMove } {
  const id = randomUUID()
  const erasesMovement = movementToUndo && isMistake
  if (erasesMovement) history.undoings.push({ id, undoes: movementToUndo.id })
  const step = erasesMovement ? undefined : insertStep(history, id, move)
  const { itemStock: recalculatedItem, costOf } = replayHistory(history)
  // If all pieces went back to the supplier, restore the average cost from before their purchase.
  if (movementToUndo && !isMistake && recalculatedItem.qty <= 0)
    recalculatedItem.average = movementToUndo.average_before ?? recalculatedItem.average
  const value_paisa = movementToUndo
    ? 0 - movementToUndo.value_paisa
    : 'value_paisa' in move
      ? move.value_paisa
      : 0 - costOf(id)!
  return {
    itemAfter: { ...recalculatedItem, previousPrices: movementToUndo ?? history.previousPrices },
    plannedMove: {
      id,
      item: item.id,
      qty_delta: recalculatedItem.qty - item.qty,
      qty_after: recalculatedItem.qty,
      value_paisa,
      difference: item.value + value_paisa - recalculatedItem.value,
      average_before: item.average,
      pieces_by_batch: listPiecesByBatch(item, recalculatedItem, step?.pieces?.pieces_by_batch[0]?.batch),
      undoes: movementToUndo?.id ?? null,
      valuation: history.valuation,
      original_seq: step?.place ?? null,
    },
  }
}

function replayHistory({ initialItem, steps, undoings }: ItemHistory) {
  const undoneIds = listUndoneIds(undoings)
  return replaySteps(
    initialItem,
    steps.filter((step) => !undoneIds.has(step.id)),
  )
}

/**
 * Refuses to correct or undo an arrival if this would show that pieces which were later sent to another branch really cost much
 * more or less than was booked: the books of that branch can't be corrected from here. A small difference is left to the pieces
 * that this shop still has. For each arrival that is undone now, the function calculates the item's history with and without this
 * change, and compares the cost of the sent pieces.
 */
function refuseCostChangeInBranch(
  items: Map<string, Item>,
  histories: Map<string, ItemHistory>,
  pastMovements: Movement[],
  newMovements: (Movement | PlannedMove)[],
) {
  const undoneIds = new Set(newMovements.map(({ undoes }) => undoes))
  const newIds = new Set(newMovements.map(({ id }) => id))
  const isPastMovement = ({ id }: { id: string }) => !newIds.has(id)
  const sentMovements = pastMovements.filter(({ sent_to }) => sent_to)
  const sentIds = new Set(sentMovements.map(({ id }) => id))
  for (const { id, item, qty_delta, undoes } of pastMovements) {
    if (qty_delta < 0 || undoes || !undoneIds.has(id)) continue
    const history = histories.get(item)!
    // Without `pieces`, the cost of the sent pieces is calculated again.
    const steps = history.steps.map((step) => (sentIds.has(step.id) ? { ...step, pieces: undefined } : step))
    const replayWithChange = replayHistory({ ...history, steps })
    const replayWithoutChange = replayHistory({
      ...history,
      steps: steps.filter(isPastMovement),
      undoings: history.undoings.filter(isPastMovement),
    })
    const sentMovement = sentMovements.find(({ id, value_paisa }) => {
      const sentCost = -value_paisa
      const deviationIn = ({ costOf }: typeof replayWithChange) =>
        Math.abs(sentCost - (costOf(id) ?? sentCost))
      // A deleted sale may have moved the real cost already. That is no reason to refuse a change that leaves it as it is.
      return (
        deviationIn(replayWithChange) >
        Math.max(sentCost * maxCostDeviation, deviationIn(replayWithoutChange))
      )
    })
    if (sentMovement)
      throw new Refusal('cost_in_branch', {
        qty: -sentMovement.qty_delta,
        item: items.get(item)!.label,
        branch: sentMovement.sent_to!,
      })
  }
}

/** The customer who gets the pieces, and whose reserved ones may be used. */
export const getBuyerId = ({ reason, party }: Pick<ItemCause, 'reason' | 'party'>) =>
  reason === 'sale' || reason === 'repair' ? (party ?? null) : null

interface StockRules {
  canGoBelowZero: boolean
  canTakeReserved: boolean
}

/**
 * Refuses to undo the arrival of pieces that have left the stock since. New pieces must still be in their own batch. Pieces that
 * only came back, for example from a customer, can be taken from any batch, and below zero if the shop's rules allow it.
 */
function refuseUndoIfPiecesGone(
  item: Item,
  { qty_delta, undoes, pieces_by_batch }: Movement,
  rules: StockRules,
) {
  if (qty_delta < 0) return
  const ownBatch = item.batches.find(({ id }) => id === pieces_by_batch[0]?.batch)
  if (!undoes && (ownBatch?.qty ?? 0) < qty_delta) throw new Refusal('pieces_gone', { item: item.label })
  refuseShortage(item, qty_delta, { ...rules, canGoBelowZero: rules.canGoBelowZero && undoes !== null })
}

/** Refuses an edit that removes more pieces from a purchase than the shop still has. */
function refuseEditIfPiecesGone(items: Map<string, Item>, newMovements: MovedItem[], rules: StockRules) {
  for (const item of items.values()) {
    const itemMovements = newMovements.filter((movement) => movement.item === item.id)
    const removedQty = 0 - sumOf(itemMovements, ({ qty_delta }) => qty_delta)
    if (removedQty > 0) refuseShortage({ ...item, qty: item.qty + removedQty }, removedQty, rules)
  }
}

function refuseShortage(item: Item, qty: number, { canGoBelowZero, canTakeReserved }: StockRules) {
  const freeQty = item.qty - (canTakeReserved ? 0 : item.held_for_others)
  if (qty > freeQty && !canGoBelowZero)
    throw new Refusal('no_stock', { item: item.label, free: Math.max(0, freeQty), qty })
}

/** An item as it was before the oldest movement that is being undone or edited, and its movements since then. */
interface ItemHistory {
  initialItem: Item
  steps: PlacedStep[]
  /** The movements that cancel an earlier one, for example of a deleted bill. Returned goods aren't included. */
  undoings: Undoing[]
  /** Where new movements are inserted into `steps`: at the end, or for an edited bill where its old version was. */
  place: number
  valuation: Valuation
  /** Only for an edited purchase: the batches of its old version. The lines of the new version take them over in their order. */
  replacedBatches: Item['batches']
  /** Only for an edited bill: the item's cost and price before the old version. */
  previousPrices?: PreviousPrices
}

type PlacedStep = Step & { place: number }

/** The position of a new movement: after all others. Stored as null. */
const endOfHistory = Infinity

/**
 * Builds an item's history from its past movements: the item as it was before them, and the steps from which its cost is calculated
 * again.
 */
function createHistory(item: Item, pastMovements: Movement[], valuation: Valuation): ItemHistory {
  const movements = pastMovements.filter((movement) => movement.item === item.id)
  const undoings = movements.filter(({ undoes, is_return }) => undoes && !is_return)
  const steps = movements
    .filter(({ undoes, is_return, qty_delta }) => qty_delta && (!undoes || is_return))
    .sort((a, b) => a.place - b.place)
    .map((movement) => ({
      id: movement.id,
      place: movement.place,
      qty: movement.qty_delta,
      valuation: movement.valuation,
      returnedStepId: movement.undoes,
      ...piecesForStep(movement),
    }))
  const initialItem = rollBackMovements(item, movements)
  const defaults = { place: endOfHistory, valuation, replacedBatches: [] }
  return { initialItem, steps, undoings, ...defaults, ...findReplacedVersion(initialItem, movements) }
}

/** Returns the cost and the batches of a movement's pieces, if they can't be calculated from earlier steps. */
function piecesForStep({
  qty_delta: qty,
  value_paisa: value,
  difference,
  undoes,
  sent_to,
  pieces_by_batch,
}: Movement) {
  // If the cost of a sale was corrected later, returned pieces come back at the corrected cost. Pieces in another branch keep the
  // cost with which they were sent, because it stands in that branch's books.
  if (undoes || sent_to)
    return {
      pieces: {
        value: qty > 0 ? value - difference : -value,
        pieces_by_batch: pieces_by_batch.filter((part) => part.qty),
      },
    }
  return qty > 0 && { pieces: { value, pieces_by_batch: [{ batch: pieces_by_batch[0]!.batch, qty, value }] } }
}

/** Returns the item and its batches as they were before these movements. */
function rollBackMovements(item: Item, movements: Movement[]): Item {
  const initialItem = structuredClone(item)
  for (const {
    qty_delta,
    value_paisa,
    difference,
    pieces_by_batch,
    average_before,
  } of movements.toReversed()) {
    initialItem.qty -= qty_delta
    initialItem.value -= value_paisa - difference
    initialItem.average = average_before ?? initialItem.average
    for (const part of pieces_by_batch) {
      const batch = initialItem.batches.find(({ id }) => id === part.batch)
      if (!batch) continue
      batch.qty -= signOfMovement(qty_delta) * part.qty
      batch.value -= signOfMovement(qty_delta) * part.value
    }
    // If the item has no pieces left, empty all its batches. An empty batch has no value, and no batch has a negative value.
    for (const batch of initialItem.batches)
      if (initialItem.qty <= 0 || !batch.qty) batch.qty = batch.value = 0
      else batch.value = Math.max(0, batch.value)
  }
  return initialItem
}

/** For an edited bill: finds the batches of its old version, and its place in the item's history. The new version takes them over. */
function findReplacedVersion(item: Item, movements: Movement[]) {
  const replacedMovements = movements.filter(({ is_replaced }) => is_replaced)
  const [firstMovement] = replacedMovements
  const undoingMovement = replacedMovements.find(({ undoes, is_return }) => undoes && !is_return)
  if (!firstMovement || !undoingMovement) return {}
  const arrivals = replacedMovements.filter(({ undoes, qty_delta }) => !undoes && qty_delta > 0)
  return {
    place: Math.min(...replacedMovements.map(({ place }) => place)),
    valuation: firstMovement.valuation,
    replacedBatches: item.batches.filter(({ id }) =>
      arrivals.some(({ pieces_by_batch }) => pieces_by_batch[0]?.batch === id),
    ),
    previousPrices: {
      average_before: undoingMovement.average_before,
      price_before: undoingMovement.price_before ?? item.price,
    },
  }
}

/** Inserts a new movement into the steps, and returns its step. */
function insertStep(
  { initialItem, steps, place: newStepPlace, valuation, replacedBatches }: ItemHistory,
  id: string,
  move: ItemMove,
) {
  const step: PlacedStep = { id, place: newStepPlace, qty: 0, valuation, returnedStepId: null }
  if ('undo' in move) {
    const returnedStep = steps.find((earlierStep) => earlierStep.id === move.undo)!
    // An edited return keeps its place among the movements. But if it now belongs to a later sale, it can't come before that
    // sale.
    step.place = Math.max(newStepPlace, returnedStep.place)
    step.qty = -returnedStep.qty
    step.returnedStepId = returnedStep.id
  } else if ('out' in move) step.qty = -move.out
  else {
    const { item: _, in: qty, value_paisa: value, ...batchDetails } = move
    let batch = replacedBatches.find((replacedBatch) => !replacedBatch.arrival)
    if (!batch) {
      batch = { id, place: replacedBatches.at(-1)?.place ?? endOfHistory, qty: 0, value: 0 }
      insertByPlace(initialItem.batches, batch)
    }
    batch.arrival = { ...batchDetails, qty_in: qty, value_in: value }
    step.qty = qty
    step.pieces = { value, pieces_by_batch: [{ batch: batch.id, qty, value }] }
  }
  insertByPlace(steps, step)
  return step
}

/** Inserts an element after all those with the same or an earlier position. */
const insertByPlace = <Placed extends { place: number }>(list: Placed[], element: Placed) =>
  list.splice(list.findLastIndex(({ place }) => place <= element.place) + 1, 0, element)

/** 1 if pieces came in, -1 if they left. A movement without pieces counts as 1. */
const signOfMovement = (qty: number) => Math.sign(qty) || 1

/**
 * Lists how many pieces a movement added to each batch, or took from it: both are positive. The batch in which new pieces came in
 * (`ownBatchId`) stands first.
 */
function listPiecesByBatch(itemBefore: Item, itemAfter: Item, ownBatchId?: string | null): BatchPieces[] {
  const direction = signOfMovement(itemAfter.qty - itemBefore.qty)
  const batchesBefore = new Map(itemBefore.batches.map((batch) => [batch.id, batch]))
  const pieces_by_batch = itemAfter.batches
    .map(({ id, qty, value }) => ({
      batch: id,
      qty: direction * (qty - (batchesBefore.get(id)?.qty ?? 0)),
      value: direction * (value - (batchesBefore.get(id)?.value ?? 0)),
    }))
    .filter(({ batch, qty, value }) => qty || value || batch === ownBatchId)
    .sort((a, b) => Number(b.batch === ownBatchId) - Number(a.batch === ownBatchId))
  const qtyWithoutBatch =
    direction * (itemAfter.qty - itemBefore.qty) - sumOf(pieces_by_batch, ({ qty }) => qty)
  return qtyWithoutBatch
    ? [...pieces_by_batch, { batch: null, qty: qtyWithoutBatch, value: qtyWithoutBatch * itemAfter.average }]
    : pieces_by_batch
}

/** The item's cost and price before a movement. `null`: the movement is from an old release, which didn't save them. */
interface PreviousPrices {
  average_before: Paisa | null
  /** `null`: the movement didn't change the price, or an old release saved the movement without it. */
  price_before: Paisa | null
}

interface Movement extends MovedItem, PreviousPrices {
  /** The position in the item's history: the movement's own `seq`, or that of the first version of an edited bill. */
  place: number
  pieces_by_batch: BatchPieces[]
  difference: Paisa
  valuation: Valuation
  undoes: string | null
  is_return: boolean
  is_replaced: boolean
  /** The other branch and the number of the transfer, if the pieces went there. */
  sent_to: string | null
  reservations: TakenPieces[] | null
}

/**
 * Reads the items' movements, beginning with the oldest one that is now undone or replaced. If one of these movements had undone
 * an even older one, the list begins with that one. In the query, movements from `until` on were already checked.
 */
async function listPastMovements(
  tx: Transaction,
  shop: string,
  movementIds: string[],
  replacedDocumentId: string | null = null,
) {
  if (!movementIds.length && !replacedDocumentId) return []
  return listViaJson<Movement>(
    tx,
    sql`
    with recursive since (item_id, seq, until) as (
      -- The largest bigint stands for no limit.
      select item_id, min(coalesce(original_seq, seq)), 9223372036854775807 from item_movement
      where shop_id = ${shop} and (id = any(${movementIds}::uuid[]) or document_id = ${replacedDocumentId}) group by item_id
      union
      select since.item_id, earlier.seq, since.seq from since cross join lateral (
        select min(least(movement.original_seq, undone.original_seq, undone.seq)) as seq from item_movement movement
        left join item_movement undone on undone.shop_id = movement.shop_id and undone.id = movement.undoes_id
          -- A return stores the batches of its pieces. Go back to the sale only if these batches are incomplete, may be wrong, or came
          -- in after the sale: then the pieces may have been sold from others.
          and (movement.reason <> 'return' or movement.original_seq is not null or movement.qty_after < movement.qty_delta
            or movement.pieces_by_batch @? '$[*] ? (@.qty < 0)' or ${piecesByBatchSql('movement')} is distinct from ${piecesByBatchSql('undone')}
            or exists (
              select from item_movement arrival
              where arrival.shop_id = ${shop} and coalesce(arrival.original_seq, arrival.seq) > coalesce(undone.original_seq, undone.seq)
                and arrival.id in (select (part ->> 'batch')::uuid from jsonb_array_elements(movement.pieces_by_batch) part)
            ))
        where movement.shop_id = ${shop} and movement.item_id = since.item_id and movement.seq >= since.seq
          and movement.seq < until
      ) earlier where earlier.seq < since.seq
    )
    select id, item_id as item, coalesce(original_seq, seq) as place, qty_delta, value_paisa, pieces_by_batch, cost_correction_paisa as difference,
      valuation, undoes_id as undoes, reason = 'return' as is_return, document_id is not distinct from ${replacedDocumentId} as is_replaced, reservations,
      case when document_type = 'branch_transfer' and qty_delta < 0 and undoes_id is null then (
        select concat(name, ' (', no, ')') from branch_transfer join shop on shop.id = to_shop_id
        where shop_id = ${shop} and branch_transfer.id = document_id
      ) end as sent_to,
      average_before_paisa as average_before, price_before_paisa as price_before
    from item_movement movement join (select item_id, min(seq) as first from since group by item_id) since using (item_id)
    where shop_id = ${shop} and seq >= first order by seq`,
  )
}

/** SQL for the number of pieces by batch in a movement. */
const piecesByBatchSql = (movementAlias: string) => sql`(
  select jsonb_object_agg(coalesce(part ->> 'batch', ''), part -> 'qty')
  from jsonb_array_elements(${rawSql(movementAlias)}.pieces_by_batch) part where part ->> 'qty' <> '0'
)`

interface Undoing {
  id: string
  undoes: string | null
}

/** Returns the ids of undone movements. If an undoing was itself undone, the original movement counts again. */
function listUndoneIds(undoings: Undoing[]) {
  const undoneIds = new Set<string | null>()
  for (const { id, undoes } of undoings.toReversed()) if (!undoneIds.has(id)) undoneIds.add(undoes)
  return undoneIds
}

interface Item extends ItemStock {
  id: string
  batches: (Batch & { place: number; arrival?: NewBatch & { qty_in: number; value_in: Paisa } })[]
  label: string
  price: Paisa
  markup_pct: number | null
  held_for_others: number
  held_for_buyer: number
  /** The item's cost and price before the last undone or replaced movement. */
  previousPrices?: PreviousPrices | undefined
}

/** Reads the items with their batches. Empty batches are included only if a movement in `pastMovements` has changed them. */
async function readItemsWithBatches(
  tx: Transaction,
  shop: string,
  ids: string[],
  buyerId: string | null,
  pastMovements: Movement[],
) {
  const batchIds = [
    ...new Set(
      pastMovements.flatMap(({ pieces_by_batch }) => pieces_by_batch.flatMap((part) => part.batch ?? [])),
    ),
  ]
  const rows = await tx.list<Item>(sql`
    select id, ${itemLabelSql} as label, qty, value_paisa as value, avg_cost_paisa as average, price_paisa as price, markup_pct,
      ${heldPiecesSql(buyerId)} as held_for_others, ${piecesReservedForSql(buyerId)} as held_for_buyer, (
        select coalesce(json_agg(json_build_object('id', id, 'place', coalesce(original_seq, seq), 'qty', qty_left, 'value', value_left_paisa)
          order by coalesce(original_seq, seq), seq), '[]')
        from (
          select * from item_batch where shop_id = item.shop_id and item_id = item.id and qty_left > 0
          union all
          select * from item_batch where shop_id = item.shop_id and id = any(${batchIds}::uuid[]) and item_id = item.id and qty_left = 0
        ) batch
      ) as batches
    from item where shop_id = ${shop} and id = any(${ids}::uuid[])`)
  if (rows.length < new Set(ids).size) throw new Refusal('not_found')
  return new Map(rows.map((item) => [item.id, item]))
}

/** SQL for whether a row `item_movement movement` is undone. An undoing that was itself undone doesn't count. */
export const isUndoneSql = sql`exists (
  select from item_movement undoing where undoing.shop_id = movement.shop_id and undoing.undoes_id = movement.id
    and not exists (select from item_movement again where again.shop_id = undoing.shop_id and again.undoes_id = undoing.id)
)`
