import { randomUUID } from 'node:crypto'
import { maxRupees } from '../../contract/fields.ts'
import { type Paisa, toPaisa } from '../../contract/money.ts'
import { credit, debit, type JournalLine, postEntry, reverseEntries } from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../core/http/requests.ts'
import { readItem } from './items.ts'
import { readListedItem } from './listed.ts'
import { moveItems } from './moves.ts'
import type { ItemMove } from './plan-moves.ts'

export const adjustments = defineRoutes((on) => {
  on.post('/accessories/:id/adjust', { who: ownerOrManager, idempotent: true }, adjustCount)
  on.post(
    '/accessories/:id/movements/:movement_id/undo',
    { who: ownerOrManager, idempotent: true },
    undoAdjustment,
  )
})

/** Whether a user corrected the count by hand. Transfers also have the reason `adjust`, but they have a document number. */
export const isManualAdjustmentSql = sql`(movement.reason = 'adjust' and movement.document_type = 'other' and movement.document_no is null)`

/** Balances a change of the stock's value: found pieces (positive) are income, missing pieces (negative) are a loss. */
export const stockDifferenceLine = (paisa: Paisa): JournalLine =>
  credit(paisa > 0 ? 'other_income' : 'expense:stock_loss', paisa)

async function adjustCount(
  tx: Transaction,
  asker: Asker,
  { id, qty_delta, unit_cost, note }: RequestTo<'POST /accessories/:id/adjust'>,
) {
  if (!qty_delta) throw new Refusal('no_change')
  const item = await readListedItem(tx, asker.shop, id)
  const addedValue = qty_delta * (unit_cost == null ? item.avg_cost_paisa : toPaisa(unit_cost))
  if (addedValue > toPaisa(maxRupees)) throw new Refusal('amount_too_large')
  if (qty_delta < 0 && item.in_repairs > 0 && item.qty + qty_delta < item.in_repairs)
    throw new Refusal('pieces_in_repairs', { item: item.label, qty: item.in_repairs })
  const move: ItemMove =
    qty_delta > 0
      ? { item: id, in: qty_delta, value_paisa: addedValue, source: 'adjust' }
      : { item: id, out: -qty_delta }
  const document = { type: 'other', id: randomUUID() } as const
  const [savedMove] = await moveItems(tx, asker, { reason: 'adjust', document, note }, [move])
  const { value_paisa } = savedMove!
  await postEntry(tx, asker, { type: 'other', document, memo: `${item.label}: ${note}` }, [
    debit({ item: id }, value_paisa),
    stockDifferenceLine(value_paisa),
  ])
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'accessory',
    ref: `${item.label} (${qty_delta > 0 ? '+' : ''}${qty_delta})`,
    amount_paisa: Math.abs(value_paisa),
    security: {
      kind: 'stock_adjust',
      label: item.label,
      ref: item.sku,
      before: item.qty,
      after: item.qty + qty_delta,
      reason: note,
      amount_paisa: value_paisa,
    },
  })
  return readItem(tx, asker.shop, id)
}

/** Undoes the correction of an item's count, and reverses the booked loss or gain. */
async function undoAdjustment(
  tx: Transaction,
  asker: Asker,
  { id, movement_id, reason }: RequestTo<'POST /accessories/:id/movements/:movement_id/undo'>,
) {
  const adjustment = await tx.read<{ id: string; document_id: string; is_by_hand: boolean }>(sql`
    select id, document_id, ${isManualAdjustmentSql} as is_by_hand from item_movement movement
    where shop_id = ${asker.shop} and item_id = ${id} and id = ${movement_id}`)
  if (!adjustment.is_by_hand) throw new Refusal('not_an_adjustment')
  const document = { type: 'adjust_undo', id: adjustment.id } as const
  const [undoingMove] = await moveItems(tx, asker, { reason: 'adjust', document, note: reason }, [
    { undo: adjustment.id },
  ])
  await reverseEntries(tx, asker, adjustment.document_id, { kind: 'void', reason })
  const item = await readItem(tx, asker.shop, id)
  await logActivity(tx, asker, {
    action: 'reverse',
    entity: 'accessory',
    ref: item.name,
    security: { kind: 'reversal', reason, amount_paisa: Math.abs(undoingMove!.value_paisa) },
  })
  return item
}
