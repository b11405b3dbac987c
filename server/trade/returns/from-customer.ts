/*
 * Books the return of goods sold on a bill. It checks the request first and throws a Refusal if a
 * rule is broken, then allocates a document number, puts the units and items back into stock,
 * posts the journal entry and saves the return. The check yields one object with the bill, lines,
 * units, amounts and timestamp, which the later steps read instead of working them out again. The
 * steps share the caller's transaction, and one id and number tie the stock moves, the journal
 * entry and the saved return together.
 */
import { randomUUID } from 'node:crypto'
import type { DeleteBlocker } from '../../../contract/corrections.ts'
import { type Day, shopDay } from '../../../contract/days.ts'
import { type Paisa, sumOf, toPaisa } from '../../../contract/money.ts'
import { assignMovesToLines, moveItems } from '../../accessories/moves.ts'
import { readKhata } from '../../books/khata.ts'
import { postEntry } from '../../books/ledger.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { allocateDocumentNumber } from '../../core/document-numbers.ts'
import { Refusal } from '../../core/http/refusal.ts'
import type { Asker, RequestTo } from '../../core/http/requests.ts'
import { listBoxItemHandovers, undoBoxItemHandovers } from '../../stock/box-items.ts'
import { applyUnitEvents, listMovedUnits, refuseUnitsBoughtByBranch } from '../../stock/moves.ts'
import { formatUnitName, readUnits } from '../../stock/units.ts'
import { duePaisaSql, paidPaisaSql, withDebt } from '../bill-sql.ts'
import { formatRupees, type LiveBill, readLiveBill } from '../bills.ts'
import { goodsEntryLines, saleReturnEntryLines } from '../entries.ts'
import {
  chooseRefundAccount,
  type ReplacedReturn,
  readReturnableLines,
  refuseIfBlocked,
  saveReturn,
} from './rows.ts'

type SaleReturnRequest = RequestTo<'POST /returns/sale'>

/**
 * Books goods that a customer returns, at the cost and the price at which they were sold. `replacedReturn`: the old version of an
 * edited return. The caller has reversed it already.
 */
export async function bookSaleReturn(
  tx: Transaction,
  asker: Asker,
  request: SaleReturnRequest,
  replacedReturn?: ReplacedReturn,
) {
  const { shop } = asker
  const checkedReturn = await checkReturn(tx, asker, request, replacedReturn)
  const { bill, lines, day, party, refund, kept: cutAmount } = checkedReturn
  const no = await allocateDocumentNumber(tx, shop, 'sale_return', 'SR')
  // The id is made here, before the return is saved, because the stock events and the journal
  // entry must already refer to it.
  const documentAndParty = { document: { type: 'sale_return', id: randomUUID(), no }, day, party } as const

  // Stock moves before the journal is posted, because the entry's goods lines are built from the
  // item moves made here.
  const { returnedLines, goods: goodsLines } = await returnGoodsToStock(
    tx,
    asker,
    checkedReturn,
    documentAndParty,
    replacedReturn?.id,
  )
  const cashAccountId = await chooseRefundAccount(tx, asker, refund, request.cash_account_id)
  const tax = sumOf(lines, (line) => line.tax_paisa)
  const journalLines = saleReturnEntryLines({
    party: bill.party_id,
    cashAccountId,
    goodsLines,
    value: checkedReturn.value,
    tax,
    refund,
    kept: cutAmount,
  })
  await postEntry(
    tx,
    asker,
    { type: 'sale_return', ...documentAndParty, replaces: replacedReturn?.reversalResult },
    journalLines,
  )
  // The saved `settlement` follows from the final amounts, not from the request: a refund of 500
  // with 200 kept is 'refund', no refund with 200 kept is 'income', and neither is 'credit'.
  return saveReturn(
    tx,
    asker,
    bill,
    {
      id: documentAndParty.document.id,
      no,
      kind: 'sale',
      party_id: party,
      day,
      at: checkedReturn.at,
      replaces_id: checkedReturn.replaces_id,
      item_condition: checkedReturn.item_condition,
      refund_paisa: refund,
      cut_paisa: cutAmount,
      cash_account_id: cashAccountId,
      settlement: refund ? 'refund' : cutAmount ? 'income' : 'credit',
      reason_code: request.reason_code ?? null,
      reason: request.reason,
    },
    returnedLines,
    replacedReturn,
  )
}

/**
 * Derived from `checkReturn`, so a field added to its result reaches `returnGoodsToStock` without
 * a second declaration.
 */
type CheckedReturn = Awaited<ReturnType<typeof checkReturn>>

/** Checks the return. Writes nothing. */
async function checkReturn(
  tx: Transaction,
  asker: Asker,
  request: SaleReturnRequest,
  replacedReturn?: ReplacedReturn,
) {
  const { shop } = asker
  const bill = await readLiveBill(tx, shop, 'sale', request.invoice_id)
  const lines = await readReturnableLines(tx, asker, 'sale', bill, request.line_ids)
  const unitLines = lines.filter((line) => line.device_id)
  // Units are paired with `unitLines` by index, here and in `returnGoodsToStock`. This needs one
  // unit per line, in the same order.
  const units = await readUnits(
    tx,
    shop,
    unitLines.map((line) => line.device_id!),
  )
  // The status alone isn't enough: a unit can be 'sold' again in a later round. If the line has
  // round 1 and the unit is now in round 2, the return is blocked although the status matches.
  refuseIfBlocked(
    bill,
    units
      .filter((unit, index) => unit.status !== 'sold' || unit.round !== unitLines[index]!.round)
      .map(
        (unit): DeleteBlocker => ({
          code: 'moved_after_sale',
          phone: formatUnitName(unit),
          to: `/stock/${unit.id}`,
        }),
      ),
  )
  const value = sumOf(lines, (line) => line.amount_paisa)
  const refundAmounts = await checkRefund(tx, shop, bill, value, request, replacedReturn)
  // The bill's own party wins over one in the request. A party from the request is only recorded
  // on the return: `checkRefund` and the journal lines go by `bill.party_id`, so it gives a
  // walk-in bill no khata to credit.
  const party = bill.party_id ?? (request.party_id ? (await readKhata(tx, shop, request.party_id)).id : null)
  const replaces_id = replacedReturn?.id ?? (await checkReplacedReturn(tx, shop, request.replaces_id))
  // An edited return keeps its timestamp, but goods can't come back before they were sold.
  const at = replacedReturn && shopDay(replacedReturn.at) >= shopDay(bill.at) ? replacedReturn.at : asker.at
  // The condition applies to units only, so a return of items alone stores null. It holds for the
  // whole return: with 'damaged', each returned phone becomes faulty.
  const item_condition = units.length ? (request.item_condition ?? 'ok') : null
  return {
    request,
    bill,
    lines,
    units,
    value,
    ...refundAmounts,
    party,
    replaces_id,
    at,
    day: shopDay(at),
    item_condition,
  }
}

/** Takes the goods back into stock. Returns what is saved for each line, and the journal lines. */
async function returnGoodsToStock(
  tx: Transaction,
  asker: Asker,
  { request, bill, lines, units, item_condition }: CheckedReturn,
  documentAndParty: {
    document: { type: 'sale_return'; id: string; no: string }
    day: Day
    party: string | null
  },
  replacedReturnId: string | undefined,
) {
  const unitLines = lines.filter((line) => line.device_id)
  const itemLines = lines.filter((line) => line.item_id)
  const unitIds = units.map(({ id }) => id)
  // A phone that was sold as faulty comes back as faulty, even if nobody has recorded its faults.
  const soldUnits = await listMovedUnits(tx, asker.shop, bill.id, 'sold')
  const soldAsFaultyIds = soldUnits
    .filter(({ before }) => before.status === 'faulty')
    .map(({ unit }) => unit.id)
  // Each unit gets back the cost booked on its sale line. The journal's goods line uses the same
  // figure, so stock and books agree.
  await applyUnitEvents(
    tx,
    asker,
    unitLines.map((line, index) => ({
      ...documentAndParty,
      unit: units[index]!,
      type: 'sale_returned',
      amount_paisa: line.amount_paisa,
      changes: {
        cost_paisa: line.booked_paisa,
        ...((item_condition === 'damaged' || soldAsFaultyIds.includes(line.device_id!)) && {
          status: 'faulty',
        }),
      },
      data: { reason: request.reason ?? undefined },
    })),
  )
  await refuseUnitsBoughtByBranch(tx, asker, soldUnits)
  // List the box items before undoing their handovers, because the list is saved with the returned
  // lines below.
  const boxItems = await listBoxItemHandovers(tx, asker.shop, unitIds)
  await undoBoxItemHandovers(tx, asker.shop, unitIds)
  // An item line undoes the very movement that its sale made, so it must have a `movement_id`.
  const itemMoves = await moveItems(
    tx,
    asker,
    { ...documentAndParty, reason: 'return', replaces: replacedReturnId },
    itemLines.map((line) => ({ undo: line.movement_id! })),
  )
  const moveByLine = assignMovesToLines(itemLines, itemMoves)
  return {
    returnedLines: lines.map((line) => ({
      line,
      movement_id: moveByLine.get(line)?.id ?? null,
      cost_paisa: line.booked_paisa,
      accessories: boxItems.find((box) => box.id === line.device_id),
    })),
    goods: goodsEntryLines(
      'in',
      unitLines.map((line) => ({ id: line.device_id!, cost_paisa: line.booked_paisa })),
      itemMoves,
    ),
  }
}

/**
 * Checks what is paid out and what the shop keeps. The rest of the value is credited to the khata. If the request contains no
 * amounts, `settlement` says whether the part that the customer had paid is paid out, kept or credited.
 */
async function checkRefund(
  tx: Transaction,
  shop: string,
  bill: LiveBill,
  goodsValue: Paisa,
  request: SaleReturnRequest,
  replacedReturn: ReplacedReturn | undefined,
) {
  // `refundable` is what was paid minus the refunds of returns that aren't voided: with 8,000 paid
  // and 3,000 refunded earlier, 5,000 is left. Without `coalesce`, a bill with no earlier return
  // would give null.
  const { due, refundable } = await tx.one<{ due: Paisa; refundable: Paisa }>(sql`
    select ${duePaisaSql} as due, (${paidPaisaSql('sale')} - (
      select coalesce(sum(refund_paisa), 0) from bill_return back
      where back.shop_id = sale.shop_id and sale_id = sale.id and back.voided_at is null
    ))::bigint as refundable
    from sale ${withDebt('sale')} where sale.shop_id = ${shop} and sale.id = ${bill.id}`)
  const { settlement, refund_amount, kept_amount } = request
  // An edit on the same bill uses the debt as it was without the old return. If the edit moves to
  // another bill, that bill's present debt counts.
  const dueBeforeReturn = replacedReturn?.bill_id === bill.id ? replacedReturn.due_without_paisa : due
  // The return first covers what is still owed. Goods worth 10,000 with 4,000 due leave a paid
  // part of 6,000; with 12,000 due it is 0. An amount in the request, even 0, switches this off,
  // so the paid part is never added on top of a given amount.
  const paidPartOfValue =
    refund_amount == null && kept_amount == null ? Math.max(0, goodsValue - dueBeforeReturn) : 0
  const refund = toPaisa(refund_amount ?? 0) + (settlement === 'refund' ? paidPartOfValue : 0)
  const cutAmount = toPaisa(kept_amount ?? 0) + (settlement === 'income' ? paidPartOfValue : 0)
  if (refund + cutAmount > goodsValue)
    throw new Refusal('return_above_value', { value: formatRupees(goodsValue) })
  if (refund > Math.max(0, refundable))
    throw new Refusal('refund_above_paid', { most: formatRupees(Math.max(0, refundable)) })
  // Together with the limit above, this makes refund plus kept equal the value exactly on a bill
  // without a party. For goods worth 5,000, refunding 4,000 and keeping 500 is refused, as the
  // last 500 has no khata to go to.
  if (!bill.party_id && refund + cutAmount < goodsValue)
    throw new Refusal('walk_in_has_no_khata', { value: formatRupees(goodsValue) })
  return { refund, kept: cutAmount }
}

/**
 * For a return that is entered again after the old one was voided: refuses it if the old one is still valid, and returns the old
 * one's id.
 */
async function checkReplacedReturn(tx: Transaction, shop: string, id: string | null | undefined) {
  if (!id) return null
  const replacedReturn = await tx.read<{ no: string; is_live: boolean }>(sql`
    select no, voided_at is null as is_live from bill_return where shop_id = ${shop} and id = ${id}`)
  if (replacedReturn.is_live) throw new Refusal('return_not_undone', { no: replacedReturn.no })
  return id
}
