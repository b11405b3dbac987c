import { toPaisa } from '../../contract/money.ts'
import { credit, debit, postEntries } from '../books/ledger.ts'
import { logActivity } from '../core/activity.ts'
import type { Transaction } from '../core/database/database.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../core/http/requests.ts'
import { readDevice } from './devices.ts'
import { receiveUnits } from './intake.ts'
import { describeUnit, formatUnitName, type Unit } from './units.ts'

export const openingStock = defineRoutes((on) => {
  on.post('/devices/opening-stock', { who: ownerOrManager, idempotent: true }, async (tx, asker, request) => {
    const unit = (await bookOpeningStock(tx, asker, [request]))[0]!
    await logActivity(tx, asker, {
      action: 'create',
      entity: 'device',
      ref: formatUnitName(unit),
      amount_paisa: unit.cost_paisa,
      security: { ...describeUnit(unit), kind: 'stock_adjust', before: 0, after: 1 },
    })
    return readDevice(tx, asker.shop, unit.id)
  })
})

/** Adds old stock: units that count as the owner's capital, without a seller or a payment. */
export async function bookOpeningStock(
  tx: Transaction,
  asker: Asker,
  requests: RequestTo<'POST /devices/opening-stock'>[],
): Promise<Unit[]> {
  const units = await receiveUnits(
    tx,
    asker,
    { document: { type: 'opening_stock' } },
    requests.map(({ cost_price, asking_price, accessories, ...device }) => ({
      device,
      cost_paisa: toPaisa(cost_price),
      asking_paisa: toPaisa(asking_price ?? 0),
      accessories,
      verification_status: 'not_required',
    })),
  )
  await postEntries(
    tx,
    asker,
    units.map((unit) => ({
      type: 'opening_stock',
      document: { id: unit.source_id },
      memo: formatUnitName(unit),
      lines: [debit({ unit: unit.id }, unit.cost_paisa), credit('equity', unit.cost_paisa)],
    })),
  )
  return units
}
