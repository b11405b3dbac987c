import { randomUUID } from 'node:crypto'
import { isOnShelf, isWrittenOff } from '../../../contract/stock/values.ts'
import { credit, debit, postEntry, reverseEntries } from '../../books/ledger.ts'
import { logActivity } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../../core/http/requests.ts'
import { readDevice } from '../devices.ts'
import { applyUnitEvents, undoUnitMoves } from '../moves.ts'
import { describeUnit, formatUnitName, readUnit } from '../units.ts'

/** Routes that remove units from the stock without a sale: those entered by mistake, taken apart or missing. */
export const writeOffs = defineRoutes((on) => {
  on.post('/devices/:id/cancel-opening', { who: ownerOrManager, idempotent: true }, deleteOpeningUnit)
  on.post('/devices/:id/use-for-parts', { who: ownerOrManager, idempotent: true }, writeOffUnit)
  on.post('/devices/:id/turned-up', { who: ownerOrManager, idempotent: true }, restoreMissingUnit)
})

/**
 * Removes old stock that was entered by mistake. Refused if anything has happened to the unit since it came in, except an ID check,
 * a new asking price or a corrected model.
 */
export async function deleteOpeningUnit(
  tx: Transaction,
  asker: Asker,
  { id, reason }: RequestTo<'POST /devices/:id/cancel-opening'>,
) {
  const unit = await readUnit(tx, asker.shop, id)
  const laterEvent = await tx.find(sql`
    select seq from device_event
    where shop_id = ${asker.shop} and device_id = ${id} and seq > ${unit.round} and not reversed and type not in ('verified', 'price_changed')
      and data ->> 'field' is distinct from 'model' limit 1`)
  if (unit.source_type !== 'opening_stock' || !isOnShelf(unit.status) || laterEvent)
    throw new Refusal('not_untouched_opening', { unit: formatUnitName(unit) })

  const reversal = { kind: 'void', reason } as const
  await undoUnitMoves(tx, asker, unit.source_id, reversal)
  await reverseEntries(tx, asker, unit.source_id, reversal)
  await logActivity(tx, asker, {
    action: 'delete',
    entity: 'device',
    ref: formatUnitName(unit),
    amount_paisa: unit.cost_paisa,
    security: { ...describeUnit(unit), kind: 'reversal', reason },
  })
}

/**
 * Removes a unit that was taken apart or is missing, and books its cost as a loss. Only a locked unit can be taken apart. Its parts
 * don't enter the stock.
 */
async function writeOffUnit(
  tx: Transaction,
  asker: Asker,
  { id, parts, note, missing }: RequestTo<'POST /devices/:id/use-for-parts'>,
) {
  const unit = await readUnit(tx, asker.shop, id)
  const unitName = formatUnitName(unit)
  if (missing && !note) throw new Refusal('empty_note', { unit: unitName })
  if (!missing && !unit.lock_type) throw new Refusal('not_locked', { unit: unitName })

  const amount_paisa = unit.cost_paisa
  const document = { type: 'other', id: randomUUID() } as const
  // Missing units get the same status as units that were taken apart. Only their empty `lock_type` shows the difference.
  const eventDetails = missing ? { changes: { lock_type: null }, data: { note } } : { data: { parts, note } }
  await applyUnitEvents(tx, asker, [
    { unit, type: 'used_for_parts', document, amount_paisa, ...eventDetails },
  ])
  await postEntry(
    tx,
    asker,
    { type: 'other', document, memo: `${missing ? 'Missing' : 'Taken apart for parts'}: ${unitName}` },
    [debit('expense:stock_loss', amount_paisa), credit({ unit: id }, amount_paisa)],
  )
  await logActivity(tx, asker, { action: 'update', entity: 'device', ref: unitName, amount_paisa })
  return readDevice(tx, asker.shop, id)
}

/** Puts a missing unit back into stock at its cost, and reverses the loss. */
async function restoreMissingUnit(
  tx: Transaction,
  asker: Asker,
  { id }: RequestTo<'POST /devices/:id/turned-up'>,
) {
  const unit = await readUnit(tx, asker.shop, id)
  const unitName = formatUnitName(unit)
  if (!isWrittenOff(unit)) throw new Refusal('not_missing', { unit: unitName })
  const { document_id } = await tx.one<{ document_id: string }>(sql`
    select document_id from device_event
    where shop_id = ${asker.shop} and device_id = ${id} and type = 'used_for_parts' and not reversed
    order by seq desc limit 1`)
  const reversal = { kind: 'void', reason: 'Turned up' } as const
  await undoUnitMoves(tx, asker, document_id, reversal)
  await reverseEntries(tx, asker, document_id, reversal)
  await logActivity(tx, asker, {
    action: 'reverse',
    entity: 'device',
    ref: unitName,
    amount_paisa: unit.cost_paisa,
    security: { ...describeUnit(unit), kind: 'reversal', reason: reversal.reason },
  })
  return readDevice(tx, asker.shop, id)
}
