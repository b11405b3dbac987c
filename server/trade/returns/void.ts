import type { DeleteBlocker } from '../../../contract/corrections.ts'
import type { Paisa } from '../../../contract/money.ts'
import { heldPiecesSql, itemLabelSql } from '../../accessories/item-sql.ts'
import { undoItemMoves } from '../../accessories/moves.ts'
import { type Reversal, reverseEntries } from '../../books/ledger.ts'
import { rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import type { Asker } from '../../core/http/requests.ts'
import { markVoided } from '../../core/mark-voided.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { changeDebt } from '../../money/debts.ts'
import { type BoxItemHandover, handOverBoxItems } from '../../stock/box-items.ts'
import { listMovedUnits, undoUnitMoves } from '../../stock/moves.ts'
import { formatUnitName } from '../../stock/units.ts'
import { correctPartyMessage } from '../bill-messages.ts'
import { listUnitBlockers } from '../purchases/void.ts'
import { queueAfterVoidedReturn } from '../tax-authority/sending.ts'
import type { LiveReturn } from './rows.ts'
import { updateReturnTotals } from './sums.ts'

/**
 * Reverses a return's effect on goods, money and khata, and marks it as voided. Refuses if other records depend on the return.
 * `newBillId`: the bill of its new version, if it is edited.
 */
export async function reverseReturn(
  tx: Transaction,
  asker: Asker,
  liveReturn: LiveReturn,
  reversal: Reversal,
  newBillId?: string,
) {
  const { shop } = asker
  const blockers = await listReturnBlockers(tx, shop, liveReturn)
  if (blockers.length) throw new Refusal('blocked', { no: liveReturn.no }, { blockers })
  await undoUnitMoves(tx, asker, liveReturn.id, reversal)
  await undoItemMoves(tx, asker, liveReturn.id, reversal)
  const reversalResult = await reverseEntries(tx, asker, liveReturn.id, reversal)
  await markVoided(tx, asker, 'bill_return', liveReturn.id, reversal.reason)
  // An edited return changes the debt only once, when `saveReturn` saves the new version. So what its credit has paid stays paid.
  if (liveReturn.to_khata_paisa && liveReturn.bill_id !== newBillId)
    await changeDebt(tx, asker, liveReturn.bill_id, { difference_paisa: liveReturn.to_khata_paisa })
  const returnedUnits = await listReturnedUnits(tx, shop, liveReturn.id)
  await handOverBoxItems(
    tx,
    shop,
    returnedUnits.flatMap(({ id, round, box }) => (box ? { ...box, id, round } : [])),
  )
  await tx.run(sql`
    update ${rawSql(liveReturn.kind)}_line set return_id = null
    where shop_id = ${shop} and ${rawSql(liveReturn.kind)}_id = ${liveReturn.bill_id} and return_id = ${liveReturn.id}`)
  await updateReturnTotals(tx, shop, liveReturn.kind, liveReturn.bill_id)
  await correctPartyMessage(tx, shop, liveReturn.kind, liveReturn.bill_id)
  if (liveReturn.kind === 'sale') await queueAfterVoidedReturn(tx, shop, liveReturn.bill_id)
  return reversalResult
}

export async function listReturnBlockers(
  tx: Transaction,
  shop: string,
  liveReturn: LiveReturn,
): Promise<DeleteBlocker[]> {
  const returnedUnits = await listReturnedUnits(tx, shop, liveReturn.id)
  const unitBlockers = (await listMovedUnits(tx, shop, liveReturn.id)).flatMap(
    (movedUnit): DeleteBlocker[] => {
      const { unit, later_move } = movedUnit
      // If the unit's cost has changed since the return, the return can't be voided: the difference would stay in the stock value
      // without a unit.
      const isRevalued = returnedUnits.some(
        ({ id, cost_paisa }) => id === unit.id && cost_paisa !== unit.cost_paisa,
      )
      if ((later_move && unit.status !== 'sold') || (!later_move && isRevalued))
        return [{ code: 'moved_after_return', phone: formatUnitName(unit), to: `/stock/${unit.id}` }]
      return listUnitBlockers(movedUnit)
    },
  )
  return [...unitBlockers, ...(await listMissingPieces(tx, shop, liveReturn.id))]
}

/** Lists the units of a customer's return, with their cost at the sale and the box items that he had got. */
const listReturnedUnits = (tx: Transaction, shop: string, id: string) =>
  tx.list<{ id: string; round: number; cost_paisa: Paisa; box: BoxItemHandover | null }>(sql`
    select line.device_id as id, line.round, back.cost_paisa, back.accessories as box
    from bill_return_line back join sale_line line on line.shop_id = back.shop_id and line.id = back.sale_line_id
    where back.shop_id = ${shop} and back.return_id = ${id} and line.device_id is not null`)

/**
 * Lists returned pieces that are no longer in stock and so can't leave again. Doesn't apply if the shop allows negative stock.
 */
async function listMissingPieces(tx: Transaction, shop: string, id: string) {
  if ((await readShopSettings(tx, shop)).item_prefs.allow_negative_stock) return []
  return tx.list<DeleteBlocker>(sql`
    with returned as (
      select item_id, sum(qty_delta) as qty from item_movement
      where shop_id = ${shop} and document_id = ${id} and qty_delta > 0 group by item_id
    )
    select 'moved_after_return' as code, ${itemLabelSql} as phone, '/accessories/' || item.id as "to"
    from returned join item on item.shop_id = ${shop} and item.id = item_id
    where item.qty - ${heldPiecesSql()} < returned.qty`)
}
