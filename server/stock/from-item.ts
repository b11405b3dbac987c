import { randomUUID } from 'node:crypto'
import { canBecomeUnit } from '../../contract/accessories/values.ts'
import { toPaisa, toRupees } from '../../contract/money.ts'
import { stockDifferenceLine } from '../accessories/adjustments.ts'
import { readListedItem } from '../accessories/listed.ts'
import { moveItems } from '../accessories/moves.ts'
import { debit, postEntry } from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import type { Transaction } from '../core/database/database.ts'
import { Refusal } from '../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../core/http/requests.ts'
import { readDevice } from './devices.ts'
import { receiveUnits } from './intake.ts'
import { describeUnit, formatUnitName } from './units.ts'

export const fromItem = defineRoutes((on) => {
  on.post('/devices/from-item/:id', { who: ownerOrManager, idempotent: true }, convertItemToUnit)
})

/**
 * Turns one piece of an item, for example a watch, into a unit. If the typed cost differs from the piece's cost, the difference
 * is booked as a gain or loss.
 */
async function convertItemToUnit(
  tx: Transaction,
  asker: Asker,
  { id, identity, cost }: RequestTo<'POST /devices/from-item/:id'>,
) {
  const item = await readListedItem(tx, asker.shop, id)
  if (!canBecomeUnit(item.category)) throw new Refusal('not_a_unit_kind', { item: item.label })
  const { cost_price: _ignoredCost, asking_price, accessories, ...device } = identity

  const document = { type: 'other', id: randomUUID(), no: device.serial ?? device.imei1 ?? item.sku } as const
  const [pieceMove] = await moveItems(tx, asker, { reason: 'adjust', document, onlyOnHand: true }, [
    { item: id, out: 1 },
  ])
  const pieceCost = -pieceMove!.value_paisa
  const cost_paisa = cost ? toPaisa(cost) : pieceCost
  const asking_paisa = toPaisa(asking_price ?? 0)
  const [unit] = await receiveUnits(
    tx,
    asker,
    { document: { ...document, no: item.sku }, data: { note: item.label } },
    [{ device, cost_paisa, asking_paisa, accessories, verification_status: 'not_required' }],
  )
  await postEntry(tx, asker, { type: 'other', document, memo: `${item.label} → ${formatUnitName(unit!)}` }, [
    debit({ unit: unit!.id }, cost_paisa),
    debit({ item: id }, -pieceCost),
    stockDifferenceLine(cost_paisa - pieceCost),
  ])
  await logActivity(tx, asker, {
    action: 'create',
    entity: 'device',
    ref: formatUnitName(unit!),
    amount_paisa: cost_paisa,
    security: cost_paisa !== pieceCost && {
      ...describeUnit(unit!),
      kind: 'stock_adjust',
      before: toRupees(pieceCost),
      after: toRupees(cost_paisa),
      reason: item.label,
      amount_paisa: cost_paisa - pieceCost,
    },
  })
  return readDevice(tx, asker.shop, unit!.id)
}
