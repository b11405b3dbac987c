import { randomUUID } from 'node:crypto'
import type { DeleteBlocker } from '../../../contract/corrections.ts'
import { type Paisa, sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import { isOnShelf, shelfStatuses } from '../../../contract/stock/values.ts'
import { dealerKinds } from '../../../contract/trade/values.ts'
import { heldPiecesSql } from '../../accessories/item-sql.ts'
import { assignMovesToLines, listItemBlockers, moveItems } from '../../accessories/moves.ts'
import { postEntry } from '../../books/ledger.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { allocateDocumentNumber } from '../../core/document-numbers.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, canManage, type RequestTo } from '../../core/http/requests.ts'
import { saveSecurityEvents } from '../../core/security-events.ts'
import { findDebt } from '../../money/debts.ts'
import { applyUnitEvents, listMovedUnits } from '../../stock/moves.ts'
import { readUnits } from '../../stock/units.ts'
import { pricedBySql } from '../bill-sql.ts'
import { formatRupees, type LiveBill, readLiveBill } from '../bills.ts'
import { goodsEntryLines, purchaseReturnEntryLines } from '../entries.ts'
import { listUnitBlockers } from '../purchases/void.ts'
import {
  type BillLine,
  chooseRefundAccount,
  readReturnableLines,
  refuseIfBlocked,
  saveReturn,
} from './rows.ts'

type PurchaseReturnRequest = RequestTo<'POST /returns/purchase'>

/**
 * Books goods that the shop returns to its supplier. If he gives back less than their cost in the books, the difference is a
 * loss.
 */
export async function bookPurchaseReturn(tx: Transaction, asker: Asker, request: PurchaseReturnRequest) {
  const { shop, day, at } = asker
  const checkedReturn = await checkReturn(tx, asker, request)
  const { bill, lines, value, refund, cut, missing: missingMoney } = checkedReturn
  const party = bill.party_id!
  const no = await allocateDocumentNumber(tx, shop, 'purchase_return', 'PR')
  const documentAndParty = { document: { type: 'purchase_return', id: randomUUID(), no }, party } as const

  const { returnedLines, goods: goodsLines } = await removeGoodsFromStock(
    tx,
    asker,
    request,
    lines,
    documentAndParty,
  )
  const cashAccountId = await chooseRefundAccount(tx, asker, refund, request.cash_account_id)
  const typedGoodsCost = sumOf(lines, (line) => (line.device_id || line.item_id ? 0 : line.booked_paisa))
  const journalLines = purchaseReturnEntryLines({
    party,
    cashAccountId,
    goodsLines,
    value,
    cut,
    refund,
    typed: typedGoodsCost,
  })
  await postEntry(tx, asker, { type: 'purchase_return', ...documentAndParty }, journalLines)
  if (missingMoney)
    await saveSecurityEvents(tx, asker, [
      {
        kind: 'reversal',
        label: bill.party_name,
        ref: no,
        before: toRupees(value),
        after: toRupees(value - missingMoney),
        reason: request.reason,
        amount_paisa: -missingMoney,
        link: { type: 'purchase', id: bill.id },
      },
    ])
  return saveReturn(
    tx,
    asker,
    bill,
    {
      id: documentAndParty.document.id,
      no,
      kind: 'purchase',
      party_id: party,
      day,
      at,
      refund_paisa: refund,
      cut_paisa: cut,
      cash_account_id: cashAccountId,
      reason_code: request.reason_code ?? null,
      reason: request.reason,
    },
    returnedLines,
  )
}

/** Checks whether the goods can be returned, and calculates the amounts. Saves nothing. */
async function checkReturn(tx: Transaction, asker: Asker, request: PurchaseReturnRequest) {
  const bill = await readLiveBill(tx, asker.shop, 'purchase', request.purchase_id)
  const lines = await readReturnableLines(tx, asker, 'purchase', bill, request.line_ids)
  refuseIfBlocked(bill, await listGoodsBlockers(tx, asker.shop, bill, lines))
  const value = sumOf(lines, (line) => line.amount_paisa)
  return { bill, lines, value, ...(await checkRefundAndCut(tx, asker, bill, value, request)) }
}

/** Takes the goods out of stock. Returns what is saved for each line, and the journal lines. */
async function removeGoodsFromStock(
  tx: Transaction,
  asker: Asker,
  { reason }: PurchaseReturnRequest,
  lines: BillLine[],
  documentAndParty: { document: { type: 'purchase_return'; id: string; no: string }; party: string },
) {
  const unitLines = lines.filter((line) => line.device_id)
  const itemLines = lines.filter((line) => line.item_id)
  const units = await readUnits(
    tx,
    asker.shop,
    unitLines.map((line) => line.device_id!),
  )
  await applyUnitEvents(
    tx,
    asker,
    unitLines.map((line, index) => ({
      ...documentAndParty,
      unit: units[index]!,
      type: 'returned_to_supplier',
      amount_paisa: line.amount_paisa,
      data: { reason: reason ?? undefined },
    })),
  )
  const itemMoves = await moveItems(
    tx,
    asker,
    { ...documentAndParty, reason: 'return' },
    itemLines.map((line) => ({ undo: line.movement_id! })),
  )
  const moveByLine = assignMovesToLines(itemLines, itemMoves)
  const unitByLine = new Map(unitLines.map((line, index) => [line, units[index]!]))
  return {
    returnedLines: lines.map((line) => {
      const move = moveByLine.get(line)
      const cost_paisa = unitByLine.get(line)?.cost_paisa ?? Math.abs(move?.value_paisa ?? 0)
      return { line, movement_id: move?.id ?? null, cost_paisa }
    }),
    goods: goodsEntryLines('out', units, itemMoves),
  }
}

/**
 * Returns whether the asker may see the prices of a purchase. A salesman may only if he has entered it himself, and nobody has
 * edited it.
 */
export async function canSeePrices(tx: Transaction, asker: Asker, purchaseId: string) {
  const ownPurchaseSql = sql`select 1 from purchase where shop_id = ${asker.shop} and id = ${purchaseId} and ${pricedBySql} = ${asker.user.id}`
  return canManage(asker) || Boolean(await tx.find(ownPurchaseSql))
}

/**
 * Checks the money of the return. Its value first reduces what the shop still owes on the bill; only the rest can be paid back.
 * `missing`: what the shop had paid for the goods and doesn't get back. What a dealer still owes the shop isn't missing, because
 * it pays for the next goods. This doesn't hold for a dealer's first bill: he may not be a real dealer.
 */
async function checkRefundAndCut(
  tx: Transaction,
  asker: Asker,
  bill: LiveBill,
  goodsValue: Paisa,
  request: PurchaseReturnRequest,
) {
  const [refund, cut] = [toPaisa(request.refund_amount), toPaisa(request.cut_amount)]
  // Only managers may enter a cut, the part of the price that the supplier keeps: a salesman could give goods away with it.
  if (cut > 0 && !canManage(asker)) throw new Refusal('cut_needs_manager')
  // Only users who know the prices of the bill may enter a refund. Others could find a price by trying amounts in the preview,
  // which leaves no trace.
  const seesPrices = await canSeePrices(tx, asker, bill.id)
  if (refund > 0 && !seesPrices) throw new Refusal('return_money_needs_manager')
  const { is_dealer, has_sold_before } = await readSellerStatus(tx, asker.shop, bill.id)
  const canSellerOweRest = canManage(asker) || is_dealer
  // The return would change the seller's khata by the price of the goods, and so reveal the price to the salesman.
  if (!canSellerOweRest && !seesPrices) throw new Refusal('unpaid_return_needs_manager')
  if (refund + cut > goodsValue) throw new Refusal('return_above_value', { value: formatRupees(goodsValue) })
  const maxRefund = Math.max(0, goodsValue - cut - (await findDebt(tx, asker.shop, bill.id))!.due_paisa)
  if (refund > maxRefund) throw new Refusal('refund_above_paid', { most: formatRupees(maxRefund) })
  if (refund < maxRefund && !canSellerOweRest) throw new Refusal('unpaid_return_needs_manager')
  return { refund, cut, missing: cut + (is_dealer && has_sold_before ? 0 : maxRefund - refund) }
}

const readSellerStatus = (tx: Transaction, shop: string, purchaseId: string) =>
  tx.one<{ is_dealer: boolean; has_sold_before: boolean }>(sql`
    select kind = any(${dealerKinds}::text[]) as is_dealer, exists (
      select from purchase other
      where other.shop_id = purchase.shop_id and other.party_id = purchase.party_id and other.created_at < purchase.created_at
        and other.voided_at is null
    ) as has_sold_before
    from purchase where shop_id = ${shop} and id = ${purchaseId}`)

/**
 * Why the goods of a row `purchase_line line` can't be returned, in short: `PurchaseLine.return_blocker`. Follows the same rules
 * as `listGoodsBlockers`. `unit` is the line's row of `device`.
 */
export const returnBlockerSql = sql`
  case
    when device_id is not null then case
      -- A unit in a later round was sold and bought again.
      when unit.status = 'sold' or unit.round <> line.round then 'sold'
      when unit.status <> all(${shelfStatuses}) then 'not_in_shop'
      when unit.reserved_party_id is not null then 'reserved'
    end
    else (
      select case when qty_left < qty_delta then 'partly_sold' when item.qty - qty_delta < ${heldPiecesSql()} then 'reserved' end
      from item_movement movement
      join item_batch batch on batch.shop_id = movement.shop_id and batch.id = (pieces_by_batch -> 0 ->> 'batch')::uuid
      join item on item.shop_id = movement.shop_id and item.id = movement.item_id
      where movement.shop_id = line.shop_id and movement.id = line.movement_id
    )
  end`

/** Lists why goods can't be returned to the supplier. */
async function listGoodsBlockers(
  tx: Transaction,
  shop: string,
  bill: LiveBill,
  lines: BillLine[],
): Promise<DeleteBlocker[]> {
  const unitBlockers = (await listMovedUnits(tx, shop, bill.id)).flatMap((movedUnit) => {
    const line = lines.find(({ device_id }) => device_id === movedUnit.unit.id)
    if (!line) return []
    const isStillInStock = isOnShelf(movedUnit.unit.status) && movedUnit.unit.round === line.round
    return listUnitBlockers(isStillInStock ? { ...movedUnit, later_move: null } : movedUnit)
  })
  const movementIds = lines.flatMap((line) => line.movement_id ?? [])
  return [...unitBlockers, ...(await listItemBlockers(tx, shop, bill.id, movementIds))]
}
