import { randomUUID } from 'node:crypto'
import type { DeleteBlocker } from '../../contract/corrections.ts'
import type { Day } from '../../contract/days.ts'
import type { EntryType } from '../../contract/money/books.ts'
import { sumOf } from '../../contract/money.ts'
import {
  credit,
  debit,
  postEntries,
  type Reversal,
  readReversalDays,
  timestampOn,
  typeWhenReversed,
} from '../books/ledger.ts'
import { emptySql, type Sql, sql, type Transaction } from '../core/database/database.ts'
import type { Asker } from '../core/http/requests.ts'
import { priceByMarkup } from './costing.ts'
import {
  giveBackToReservations,
  heldPiecesSql,
  itemLabelSql,
  repairWithPieceSql,
  reservingCustomersSql,
  takeFromReservations,
} from './item-sql.ts'
import {
  getBuyerId,
  type ItemCause,
  type ItemMove,
  isUndoneSql,
  type MovedItem,
  type MovePlan,
  planMoves,
} from './plan-moves.ts'

/** The only function that changes the count and value of items. The caller must post the returned values in the ledger. */
export const moveItems = async (tx: Transaction, asker: Asker, cause: ItemCause, moves: ItemMove[]) =>
  savePlannedMoves(tx, asker, cause, await planMoves(tx, asker, cause, moves))

/** Saves a plan that `planMoves` has made. Call `moveItems` instead, unless you need the cost of the pieces before they move. */
export async function savePlannedMoves(
  tx: Transaction,
  asker: Asker,
  cause: ItemCause,
  movePlan: MovePlan,
): Promise<MovedItem[]> {
  const { plannedMoves, items } = movePlan
  if (!items.size) return []
  const usedReservations = await updateReservations(tx, asker, cause, movePlan)
  // Treat the return or the deletion of a purchase like a purchase, because it changes the cost, too.
  const priceChanges = updateSalePrices(movePlan, cause.document.type.startsWith('purchase'))
  const oldPriceOf = (item: string) =>
    priceChanges.find((change) => change.item === item && change.field === 'price')?.old
  await saveItemMovements(tx, asker, cause, {
    ...listChangedBatches(movePlan),
    items: [...items.values()],
    moved: plannedMoves.map((move) => ({
      ...move,
      reservations: usedReservations.get(move) ?? null,
      price_before: oldPriceOf(move.item) ?? null,
    })),
    prices: priceChanges,
  })
  // If earlier sales turn out to have cost more or less than was booked, post the difference as an entry of its own.
  await postEntries(
    tx,
    asker,
    [...items.values()].map(({ id: item, label }) => {
      const itemMoves = plannedMoves.filter((move) => move.item === item)
      const difference = sumOf(itemMoves, (move) => move.difference)
      return {
        type: 'other',
        document: { id: itemMoves[0]?.id ?? randomUUID(), no: cause.document.no ?? null },
        day: cause.day ?? asker.day,
        memo: `Cost of ${label}`,
        lines: [debit('cogs', difference), credit({ item }, difference)],
      }
    }),
  )
  return plannedMoves
}

/** Assigns each movement to its line of a document. Both lists have the same order. */
export const assignMovesToLines = <Line>(lines: Line[], moves: MovedItem[]) =>
  new Map(lines.map((line, index) => [line, moves[index]!]))

/** Reduces a customer's reservations after a sale to him, and restores them when the sale is voided. */
async function updateReservations(
  tx: Transaction,
  { shop }: Asker,
  cause: ItemCause,
  { plannedMoves, items, undoneMovements }: MovePlan,
) {
  const buyerId = getBuyerId(cause)
  const usedReservations = new Map<MovedItem, object[]>()
  for (const move of plannedMoves)
    if (buyerId && items.get(move.item)!.held_for_buyer)
      usedReservations.set(move, await takeFromReservations(tx, shop, move.item, buyerId, -move.qty_delta))
  for (const { reservations } of undoneMovements)
    if (reservations && cause.reason === 'void') await giveBackToReservations(tx, shop, reservations)
  return usedReservations
}

/** Recalculates the sale prices that follow the cost. Voiding a purchase restores the price that the item had before. */
function updateSalePrices({ items, itemsBefore, plannedMoves }: MovePlan, isPurchase: boolean) {
  const arrivedItemIds = new Set(plannedMoves.flatMap((move) => (move.qty_delta < 0 ? [] : move.item)))
  return [...items.values()].flatMap((item) => {
    const itemBefore = itemsBefore.get(item.id)!
    const { markup_pct: markupPercent, previousPrices } = item
    if (markupPercent !== null && (previousPrices || arrivedItemIds.has(item.id))) {
      const price = priceByMarkup(item.average, markupPercent)
      // A purchase always sets the calculated price. Any other change sets it only if the calculated price is now different,
      // because the user may have typed his own price.
      const hasCalculatedPriceChanged =
        itemBefore.average > 0 && price !== priceByMarkup(itemBefore.average, markupPercent)
      const matchesPreviousCalculatedPrice =
        price === priceByMarkup(previousPrices?.average_before ?? 0, markupPercent)
      if (previousPrices?.price_before != null && matchesPreviousCalculatedPrice)
        item.price = previousPrices.price_before
      else if (price > 0 && (isPurchase || hasCalculatedPriceChanged)) item.price = price
    }
    const changes = [
      { item: item.id, field: 'avg_cost', old: itemBefore.average, new: item.average },
      { item: item.id, field: 'price', old: itemBefore.price, new: item.price },
    ].filter((change) => change.old !== change.new)
    return isPurchase || item.price !== itemBefore.price ? changes : []
  })
}

/**
 * Lists the batches to which new pieces came (`newBatches`: an edited purchase has some of them already), and the others whose
 * pieces or value the plan changes.
 */
function listChangedBatches({ items, itemsBefore }: MovePlan) {
  const batchesBefore = new Map(
    [...itemsBefore.values()].flatMap(({ batches }) => batches.map((batch) => [batch.id, batch])),
  )
  const allBatches = [...items.values()].flatMap((item) =>
    item.batches.map((batch) => ({ ...batch, item: item.id })),
  )
  return {
    batches: allBatches.filter(
      ({ arrival, id, qty, value }) =>
        !arrival && (batchesBefore.get(id)?.qty !== qty || batchesBefore.get(id)?.value !== value),
    ),
    newBatches: allBatches.flatMap(({ arrival, place: original_seq, ...batch }) =>
      arrival ? { ...arrival, ...batch, original_seq } : [],
    ),
  }
}

/** Undoes all movements of a document, as `reverseEntries` reverses its journal entries. */
export async function undoItemMoves(tx: Transaction, asker: Asker, documentId: string, reversal: Reversal) {
  const moves = await tx.list<{
    undo: string
    day: Day
    type: EntryType
    no: string | null
    party: string | null
  }>(sql`
    select id as undo, day, document_type as type, document_no as no, party_id as party
    from item_movement movement where ${isMoveOfDocumentSql(asker.shop, documentId)} order by seq desc`)
  const [latestMove] = moves
  if (!latestMove) return
  const { chooseReversalDay } = await readReversalDays(tx, asker, documentId, reversal)
  const cause: ItemCause = {
    reason: 'void',
    document: { type: typeWhenReversed(latestMove.type), id: documentId, no: latestMove.no },
    day: chooseReversalDay(latestMove.day),
    party: latestMove.party,
    note: reversal.reason,
    isReplaced: reversal.kind === 'correction',
  }
  await moveItems(
    tx,
    asker,
    cause,
    moves.map(({ undo }) => ({ undo })),
  )
}

/**
 * Returns why the pieces that a document brought in can't be removed: they are sold, reserved for somebody, or built into a phone
 * that is being repaired. The answer names the item in the field `phone`.
 */
export function listItemBlockers(
  tx: Transaction,
  shop: string,
  documentId: string,
  /** The ids of some of the document's movements, to check only these. Default: all movements. */
  movementIds?: string[],
): Promise<DeleteBlocker[]> {
  return tx.list<DeleteBlocker>(sql`
    with brought as (
      select movement.item_id, sum(qty_delta) as qty, sum(greatest(qty_delta - qty_left, 0)) as gone_qty
      from item_movement movement
      join item_batch batch on batch.shop_id = movement.shop_id and batch.id = (pieces_by_batch -> 0 ->> 'batch')::uuid
      where ${isMoveOfDocumentSql(shop, documentId)} and qty_delta > 0 and undoes_id is null
        ${movementIds ? sql`and movement.id = any(${movementIds}::uuid[])` : emptySql}
      group by movement.item_id
    )
    select case when gone_qty > 0 then 'not_in_shop' when who is null then 'fitted' else 'reserved' end as code,
      case when gone_qty > 0 then gone_qty || ' × ' else '' end || ${itemLabelSql} as phone, who, repair.no as ref,
      case when gone_qty > 0 or who is not null then '/accessories/' || item.id else '/repairs/' || repair.id end as "to"
    from brought join item on item.shop_id = ${shop} and item.id = item_id
    cross join lateral (select ${reservingCustomersSql} as who) reserved
    left join lateral ${repairWithPieceSql} repair on true
    where gone_qty > 0 or item.qty - brought.qty < ${heldPiecesSql()}`)
}

const isMoveOfDocumentSql = (shop: string, documentId: string): Sql =>
  sql`movement.shop_id = ${shop} and document_id = ${documentId} and reason <> 'void' and not ${isUndoneSql}`

type Changes = Record<'items' | 'batches', { id: string }[]> &
  Record<'newBatches' | 'moved' | 'prices', object[]>

/** Saves movements, and with them the new counts, values and prices of their items and batches. */
function saveItemMovements(tx: Transaction, asker: Asker, cause: ItemCause, changes: Changes) {
  const { shop, user } = asker
  const day = cause.day ?? asker.day
  const at = timestampOn(asker, day)
  const rowsSql = (name: keyof Changes) => sql`jsonb_to_recordset(${JSON.stringify(changes[name])}::jsonb)`
  return tx.run(sql`
    with batch as (select * from ${rowsSql('batches')} as batch (id uuid, qty int, value bigint)),
    changed_item as (select * from ${rowsSql('items')} as changed_item (id uuid, qty int, value bigint, average bigint, price bigint)),
    updated_item as (
      -- List a deleted item again if pieces come back to it, unless a bill is only being edited.
      update item set (deleted_at, qty, value_paisa, avg_cost_paisa, price_paisa) = (
        select case when changed_item.qty = 0 or ${cause.isReplaced ?? false} then deleted_at end, changed_item.qty, value, average, price from changed_item where changed_item.id = item.id
      )
      where shop_id = ${shop} and id = any(array(select id from changed_item))
    ),
    updated_batch as (
      update item_batch set (qty_left, value_left_paisa) = (select qty, value from batch where batch.id = item_batch.id)
      where shop_id = ${shop} and id = any(array(select id from batch))
    ),
    new_batch as (
      insert into item_batch (shop_id, id, item_id, source, day, party_id, batch_ref, pack_unit, pack_qty, qty_in,
        value_in_paisa, qty_left, value_left_paisa, original_seq)
      select ${shop}::uuid, id, item, source, ${day}::date, ${cause.party ?? null}::uuid, batch_ref, pack_unit, pack_qty, qty_in,
        value_in, qty, value, original_seq
      from ${rowsSql('newBatches')} as added_batch (id uuid, item uuid, source text, batch_ref text, pack_unit text, pack_qty int,
        qty_in int, value_in bigint, qty int, value bigint, original_seq bigint)
      -- An edited purchase keeps its batches.
      on conflict (shop_id, id) do update set (day, party_id, batch_ref, pack_unit, pack_qty, qty_in, value_in_paisa, qty_left, value_left_paisa)
        = (excluded.day, excluded.party_id, excluded.batch_ref, excluded.pack_unit, excluded.pack_qty, excluded.qty_in, excluded.value_in_paisa,
          excluded.qty_left, excluded.value_left_paisa)
    ),
    saved_price_change as (
      insert into item_price_change (shop_id, item_id, field, old_paisa, new_paisa, at, user_id)
      select ${shop}::uuid, item, field, change.old, change.new, ${at}::timestamptz, ${user.id}::uuid
      from ${rowsSql('prices')} as change (item uuid, field text, old bigint, new bigint)
    )
    insert into item_movement (shop_id, id, item_id, reason, day, at, qty_delta, qty_after, value_paisa, pieces_by_batch,
      document_type, document_id, document_no, party_id, note, user_id, undoes_id, cost_correction_paisa, reservations,
      average_before_paisa, price_before_paisa, valuation, original_seq)
    select ${shop}::uuid, id, item, ${cause.reason}::text, ${day}::date, ${at}::timestamptz, qty_delta, qty_after, value_paisa, pieces_by_batch,
      ${cause.document.type}::text, ${cause.document.id}::uuid, ${cause.document.no ?? null}::text, ${cause.party ?? null}::uuid,
      ${cause.note ?? null}::text, ${user.id}::uuid, undoes, difference, reservations, average_before, price_before, valuation, original_seq
    from ${rowsSql('moved')} as moved (id uuid, item uuid, qty_delta int, qty_after int, value_paisa bigint, pieces_by_batch jsonb, undoes uuid,
      difference bigint, reservations jsonb, average_before bigint, price_before bigint, valuation text, original_seq bigint)`)
}
