import { randomUUID } from 'node:crypto'
import { mostRupees } from '../../contract/fields.ts'
import { type Paisa, toPaisa } from '../../contract/money.ts'
import { credit, debit, type Line, post, reverse } from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import { sql, type Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, ownerOrManager, type RequestTo, subject } from '../core/http/requests.ts'
import { readItem } from './items.ts'
import { readListedItem } from './listed.ts'
import { moveItems } from './moves.ts'
import type { ItemMove } from './plan-moves.ts'

export const adjustments = subject((on) => {
  on.post('/accessories/:id/adjust', { who: ownerOrManager, once: true }, adjustCount)
  on.post('/accessories/:id/movements/:movement_id/undo', { who: ownerOrManager, once: true }, undoAdjustment)
})

/** Of `item_movement movement`: a count put right by hand. A transfer or a piece made a unit has its document's number. */
export const isByHand = sql`(movement.reason = 'adjust' and movement.document_type = 'other' and movement.document_no is null)`

/** The other side of stock that came from nowhere (above 0), or went there. */
export const foundOrLost = (paisa: Paisa): Line =>
  credit(paisa > 0 ? 'other_income' : 'expense:stock_loss', paisa)

async function adjustCount(
  tx: Transaction,
  asker: Asker,
  { id, qty_delta, unit_cost, note }: RequestTo<'POST /accessories/:id/adjust'>,
) {
  if (!qty_delta) throw new Refusal('no_change')
  const item = await readListedItem(tx, asker.shop, id)
  const added = qty_delta * (unit_cost == null ? item.avg_cost_paisa : toPaisa(unit_cost))
  if (added > toPaisa(mostRupees)) throw new Refusal('amount_too_large')
  const move: ItemMove =
    qty_delta > 0
      ? { item: id, in: qty_delta, value_paisa: added, source: 'adjust' }
      : { item: id, out: -qty_delta }

  const document = { type: 'other', id: randomUUID() } as const
  const { value_paisa } = (await moveItems(tx, asker, { reason: 'adjust', document, note }, [move]))[0]!
  await post(tx, asker, { type: 'other', document, memo: `${item.label}: ${note}` }, [
    debit({ item: id }, value_paisa),
    foundOrLost(value_paisa),
  ])
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'accessory',
    ref: `${item.label} (${qty_delta > 0 ? '+' : ''}${qty_delta})`,
    amount_paisa: Math.abs(value_paisa),
  })
  return readItem(tx, asker.shop, id)
}

/** Both lines stay in the item's history; the loss or gain leaves the books. */
async function undoAdjustment(
  tx: Transaction,
  asker: Asker,
  { id, movement_id, reason }: RequestTo<'POST /accessories/:id/movements/:movement_id/undo'>,
) {
  const made = await tx.find<{ id: string; document_id: string; is_by_hand: boolean }>(sql`
    select id, document_id, ${isByHand} as is_by_hand from item_movement movement
    where shop_id = ${asker.shop} and item_id = ${id} and id = ${movement_id}`)
  if (!made) throw new Refusal('not_found')
  if (!made.is_by_hand) throw new Refusal('not_an_adjustment')

  const document = { type: 'adjust_undo', id: made.id } as const
  await moveItems(tx, asker, { reason: 'adjust', document, note: reason }, [{ undo: made.id }])
  await reverse(tx, asker, made.document_id, { cause: 'void', reason })
  const item = await readItem(tx, asker.shop, id)
  await logActivity(tx, asker, { action: 'reverse', entity: 'accessory', ref: item.name })
  return item
}
