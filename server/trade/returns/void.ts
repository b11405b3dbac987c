import type { DeleteBlocker } from '../../../contract/corrections.ts'
import type { Paisa } from '../../../contract/money.ts'
import { heldPieces, itemLabel } from '../../accessories/item-sql.ts'
import { undoItemMoves } from '../../accessories/moves.ts'
import { type Reversal, reverseEntries } from '../../books/ledger.ts'
import { rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import type { Asker } from '../../core/http/requests.ts'
import { markVoided } from '../../core/mark-voided.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { changeDebt } from '../../money/debts.ts'
import { type HandedOver, handOverBoxItems } from '../../stock/box-items.ts'
import { listMovedUnits, undoUnitMoves } from '../../stock/moves.ts'
import { nameOf } from '../../stock/units.ts'
import { rewriteBillMessages } from '../bill-messages.ts'
import { listUnitBlockers } from '../purchases/void.ts'
import { queueAfterUndoneReturn } from '../tax-authority/sending.ts'
import type { LiveReturn } from './rows.ts'
import { sumUpReturns } from './sums.ts'

/** Undoes a return's effect on goods, money and khata, and marks it as deleted. Refuses if other records depend on the return. */
export async function reverseReturn(tx: Transaction, asker: Asker, back: LiveReturn, why: Reversal) {
  const { shop } = asker
  const blockers = await listReturnBlockers(tx, shop, back)
  if (blockers.length) throw new Refusal('blocked', { no: back.no }, { blockers })
  await undoUnitMoves(tx, asker, back.id, why)
  await undoItemMoves(tx, asker, back.id, why)
  const books = await reverseEntries(tx, asker, back.id, why)
  if (back.to_khata_paisa) await changeDebt(tx, asker, back.bill_id, { by_paisa: back.to_khata_paisa })
  const sold = await listSoldUnits(tx, shop, back.id)
  await handOverBoxItems(
    tx,
    shop,
    sold.flatMap(({ id, round, box }) => (box ? { ...box, id, round } : [])),
  )
  await tx.run(sql`
    update ${rawSql(back.kind)}_line set return_id = null
    where shop_id = ${shop} and ${rawSql(back.kind)}_id = ${back.bill_id} and return_id = ${back.id}`)
  await markVoided(tx, asker, 'bill_return', back.id, why.reason)
  await sumUpReturns(tx, shop, back.kind, back.bill_id)
  await rewriteBillMessages(tx, asker, back.kind, back.bill_id)
  if (back.kind === 'sale') await queueAfterUndoneReturn(tx, shop, back.bill_id)
  return books
}

export async function listReturnBlockers(
  tx: Transaction,
  shop: string,
  back: LiveReturn,
): Promise<DeleteBlocker[]> {
  const sold = await listSoldUnits(tx, shop, back.id)
  const units = (await listMovedUnits(tx, shop, back.id)).flatMap((moved): DeleteBlocker[] => {
    const { unit, moved_on } = moved
    // If the unit's cost has changed since the return, the return can't be undone: the difference would stay in the stock value
    // without a unit.
    const isRevalued = sold.some(({ id, cost_paisa }) => id === unit.id && cost_paisa !== unit.cost_paisa)
    if ((moved_on && unit.status !== 'sold') || (!moved_on && isRevalued))
      return [{ code: 'moved_after_return', phone: nameOf(unit), to: `/stock/${unit.id}` }]
    return listUnitBlockers(moved)
  })
  return [...units, ...(await listPiecesGone(tx, shop, back.id))]
}

/** Lists the units of a customer's return, with their cost at the sale and the accessories that he had got. */
const listSoldUnits = (tx: Transaction, shop: string, id: string) =>
  tx.list<{ id: string; round: number; cost_paisa: Paisa; box: HandedOver | null }>(sql`
    select line.device_id as id, line.round, back.cost_paisa, back.accessories as box
    from bill_return_line back join sale_line line on line.shop_id = back.shop_id and line.id = back.sale_line_id
    where back.shop_id = ${shop} and back.return_id = ${id} and line.device_id is not null`)

/**
 * Lists returned pieces that are no longer in stock and so can't leave again. Doesn't apply if the shop allows negative stock.
 */
async function listPiecesGone(tx: Transaction, shop: string, id: string) {
  if ((await readShopSettings(tx, shop)).item_prefs.allow_negative_stock) return []
  return tx.list<DeleteBlocker>(sql`
    with came as (
      select item_id, sum(qty_delta) as qty from item_movement
      where shop_id = ${shop} and document_id = ${id} and qty_delta > 0 group by item_id
    )
    select 'moved_after_return' as code, ${itemLabel} as phone, '/accessories/' || item.id as "to"
    from came join item on item.shop_id = ${shop} and item.id = item_id
    where item.qty - ${heldPieces()} < came.qty`)
}
