import { randomUUID } from 'node:crypto'
import type { z } from 'zod'
import type { PackUnit } from '../../../contract/accessories/values.ts'
import { type Day, shopDay } from '../../../contract/days.ts'
import { maxPieces } from '../../../contract/fields.ts'
import { type Paisa, sumOf, toPaisa } from '../../../contract/money.ts'
import { calculatePurchaseTotals } from '../../../contract/trade/purchase-totals.ts'
import type { PurchaseRequest } from '../../../contract/trade/purchases.ts'
import type { PurchaseKind } from '../../../contract/trade/values.ts'
import { packSizesSql } from '../../accessories/item-sql.ts'
import { assignMovesToLines, moveItems } from '../../accessories/moves.ts'
import { readKhata } from '../../books/khata.ts'
import { debit, postEntry } from '../../books/ledger.ts'
import { authorColumns } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { allocateDocumentNumber } from '../../core/document-numbers.ts'
import { Refusal } from '../../core/http/refusal.ts'
import type { Asker } from '../../core/http/requests.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { createDebt, type NewDebt } from '../../money/debts.ts'
import { needsIdCheck } from '../../stock/id-check/seller.ts'
import { receiveUnits } from '../../stock/intake.ts'
import { type BookedBill, runPurchaseFollowUps } from '../after-bills.ts'
import {
  type BillOptions,
  checkPaidAmount,
  chooseCashAccount,
  insertBill,
  refuseTooLargeAmount,
} from '../bills.ts'
import {
  type CarriedReturns,
  carriedGoodsEntryLines,
  moveDebtToNewBill,
  moveReturnsToNewBill,
  refuseOtherPartyOrDay,
  returnedToKhataPaisa,
} from '../carried-returns.ts'
import { goodsEntryLines, purchaseEntryLines } from '../entries.ts'
import { planAccountPayments } from './money.ts'

type NewPurchase = Omit<z.output<typeof PurchaseRequest>, 'kind'> & { kind: PurchaseKind }

export const allocatePurchaseNumber = (tx: Transaction, shop: string) =>
  allocateDocumentNumber(tx, shop, 'purchase', 'PUR')

/** Books a purchase with its goods, its money and the supplier's khata. Every purchase is booked here. */
export async function bookPurchase(
  tx: Transaction,
  asker: Asker,
  request: NewPurchase,
  options: BillOptions = {},
): Promise<BookedBill> {
  const { shop } = asker
  const purchase = await checkPurchase(tx, asker, request, options)
  const idAndNumber = options.document ?? { id: randomUUID(), no: await allocatePurchaseNumber(tx, shop) }
  const { day, party, paid } = purchase
  const documentAndParty = { document: { type: 'purchase', ...idAndNumber }, party } as const

  const { lines, goods: goodsLines } = await addGoodsToStock(tx, asker, purchase, documentAndParty, options)
  const cashAccountId = await chooseCashAccount(tx, asker, paid, request, options)
  const accountPayments = cashAccountId
    ? await planAccountPayments(tx, shop, { cash: cashAccountId, paisa: paid }, options.replacedBill)
    : []
  const reason = options.exchange ? 'refunds' : 'stock_now'
  const journalLines = purchaseEntryLines({ party, goodsLines, accountPayments, reason })
  const reversalResult = options.replacedBill?.reversalResult
  await postEntry(
    tx,
    asker,
    { type: 'purchase', ...documentAndParty, day, replaces: reversalResult },
    journalLines,
  )
  return savePurchase(tx, asker, purchase, { ...documentAndParty.document, cashAccountId, lines }, options)
}

type CheckedPurchase = Awaited<ReturnType<typeof checkPurchase>>

/** Checks the request and calculates everything that will be saved. Writes nothing. */
async function checkPurchase(
  tx: Transaction,
  asker: Asker,
  request: NewPurchase,
  { exchange, replacedBill: replacedPurchase }: BillOptions,
) {
  const { devices, misc } = request
  const party = (await readKhata(tx, asker.shop, request.party_id)).id
  refuseTooLargeAmount(
    sumOf(devices, (line) => line.cost) +
      sumOf(misc, (line) => line.qty * line.unit_cost) +
      request.extra_costs,
  )
  const pricedLines = [
    ...devices.map((line) => ({ qty: 1, price: toPaisa(line.cost) })),
    ...misc.map((line) => ({ qty: line.qty, price: toPaisa(line.unit_cost) })),
  ]
  if (!pricedLines.length) throw new Refusal('empty_bill')
  const totals = calculatePurchaseTotals(
    pricedLines.map(({ qty, price }) => qty * price),
    toPaisa(request.discount),
    toPaisa(request.extra_costs),
  )
  const tradeIn = exchange?.trade_in_paisa ?? 0
  const paid = preserveOverpayment(
    totals.total,
    checkPaidAmount(totals.total, tradeIn, toPaisa(request.paid)),
    replacedPurchase,
  )
  const lineSums = pricedLines.map((line, index) => ({ ...line, ...totals.lines[index]! }))
  const otherLines = (await convertPacksToPieces(tx, asker.shop, misc, replacedPurchase?.id)).map(
    (line, index) => ({
      ...line,
      landed: lineSums[devices.length + index]!.landed,
    }),
  )
  const requestedTime = request.purchased_at
    ? new Date(request.purchased_at)
    : (replacedPurchase?.at ?? asker.at)
  const at = new Date(Math.min(requestedTime.getTime(), asker.at.getTime()))
  const purchase = { request, at, day: shopDay(at), party, ...totals, freight: toPaisa(request.extra_costs) }
  return addCarriedReturns(
    { ...purchase, lineSums, otherLines, tradeIn, paid },
    replacedPurchase?.carriedReturns,
  )
}

/**
 * Returns what was paid on a purchase after an edit. If the price was lowered after the payment, more was paid than the total,
 * but the screen shows only the total as paid. So add the difference again, unless the user has lowered the paid amount himself.
 */
function preserveOverpayment(
  total: Paisa,
  paid: Paisa,
  replacedPurchase: BillOptions['replacedBill'],
): Paisa {
  if (!replacedPurchase) return paid
  const overpaidAmount = replacedPurchase.paid_paisa - replacedPurchase.total_paisa
  const shownAsPaid = replacedPurchase.total_paisa - (replacedPurchase.carriedReturns?.paid_paisa ?? 0)
  if (overpaidAmount <= 0 || paid < Math.min(total, shownAsPaid)) return paid
  return Math.max(paid, Math.min(paid, shownAsPaid) + overpaidAmount)
}

/**
 * Adds the amounts of lines that were returned to the seller before the edit. These lines stay on the bill. `worth_paisa`: the
 * landed cost of the whole line, so it includes the line's share of the freight.
 */
function addCarriedReturns<Purchase extends PurchaseAmounts>(
  purchase: Purchase,
  carriedReturns: CarriedReturns | undefined,
): Purchase {
  if (!carriedReturns) return purchase
  refuseOtherPartyOrDay(carriedReturns, purchase.party, purchase.day)
  const sumReturned = (amountOf: (line: CarriedReturns['lines'][number]) => Paisa) =>
    sumOf(carriedReturns.lines, amountOf)
  return {
    ...purchase,
    subtotal: purchase.subtotal + sumReturned((line) => line.amount_paisa),
    discount: purchase.discount + sumReturned((line) => line.discount_paisa),
    freight:
      purchase.freight + sumReturned((line) => line.worth_paisa - line.amount_paisa + line.discount_paisa),
    total: purchase.total + sumReturned((line) => line.worth_paisa),
    paid: purchase.paid + carriedReturns.paid_paisa,
  }
}
type PurchaseAmounts = { party: string; day: Day } & Record<
  'subtotal' | 'discount' | 'freight' | 'total' | 'paid',
  Paisa
>

/** Adds the goods to the stock. Returns what is saved for each line, and the journal lines. */
async function addGoodsToStock(
  tx: Transaction,
  asker: Asker,
  { request, at, day, party, lineSums, otherLines }: CheckedPurchase,
  { document }: { document: { type: 'purchase'; id: string; no: string } },
  { replacedBill: replacedPurchase }: BillOptions,
) {
  const units = await receiveUnits(
    tx,
    asker,
    { document, party, at, replaces: replacedPurchase?.id },
    request.devices.map(({ device, asking_price, accessories }, index) => ({
      device,
      cost_paisa: lineSums[index]!.landed,
      price_paisa: lineSums[index]!.price,
      asking_paisa: toPaisa(asking_price ?? 0),
      accessories,
      verification_status: needsIdCheck(request.kind, device.condition) ? 'pending' : 'not_required',
    })),
  )
  const itemLines = otherLines.filter((line) => line.accessory_id)
  const itemMoves = await moveItems(
    tx,
    asker,
    { reason: 'purchase', document, day, party, replaces: replacedPurchase?.id },
    itemLines.map((line) => ({
      item: line.accessory_id!,
      in: line.pieces,
      value_paisa: line.landed,
      source: 'purchase',
      batch_ref: request.reference,
      pack_unit: line.unit,
      pack_qty: line.qty,
    })),
  )
  const moveByLine = assignMovesToLines(itemLines, itemMoves)
  const typedGoodsCost = sumOf(otherLines, (line) => (line.accessory_id ? 0 : line.landed))
  return {
    lines: [
      ...units.map((unit) => ({ ...lineDefaults, device_id: unit.id, round: unit.round, label: unit.label })),
      ...otherLines.map((line) => ({
        ...lineDefaults,
        item_id: line.accessory_id ?? null,
        movement_id: moveByLine.get(line)?.id ?? null,
        pack_unit: line.unit,
        pieces: line.pieces,
        label: line.description,
      })),
    ],
    goods: [
      ...goodsEntryLines('in', units, itemMoves),
      debit('purchases', typedGoodsCost),
      ...carriedGoodsEntryLines('in', replacedPurchase?.carriedReturns),
    ],
  }
}

const lineDefaults = {
  device_id: null,
  round: null,
  item_id: null,
  movement_id: null,
  pack_unit: 'piece',
  pieces: 1,
}

async function savePurchase(
  tx: Transaction,
  asker: Asker,
  { request, at, day, party, lineSums, tradeIn, paid, ...totals }: CheckedPurchase,
  { id, no, cashAccountId, lines }: { id: string; no: string; cashAccountId: string | null; lines: object[] },
  { exchange, replacedBill: replacedPurchase }: BillOptions,
): Promise<BookedBill> {
  const bill = {
    id,
    no,
    party_id: party,
    day,
    total_paisa: totals.total,
    replaces_id: replacedPurchase?.id ?? null,
  }
  const row = {
    ...bill,
    kind: request.kind,
    at,
    subtotal_paisa: totals.subtotal,
    discount_paisa: totals.discount,
    extra_costs_paisa: totals.freight,
    extra_costs_note: request.extra_costs_note,
    paid_paisa: paid,
    trade_in_paisa: tradeIn,
    payment: cashAccountId && request.payment ? JSON.stringify(request.payment) : null,
    cash_account_id: cashAccountId,
    reference: request.reference,
    supplier_invoice_no: request.supplier_invoice_no,
    exchange_id: exchange?.id ?? null,
    ...authorColumns(asker, replacedPurchase),
  }
  const rows = lines.map((line, position) => {
    const { qty, price, net, landed } = lineSums[position]!
    const costs = { unit_cost_paisa: price, net_cost_paisa: net, landed_cost_paisa: landed }
    return { ...line, id: randomUUID(), purchase_id: id, position, qty, ...costs, day }
  })
  await insertBill(tx, asker.shop, 'purchase', row, rows)
  if (replacedPurchase?.carriedReturns)
    await moveReturnsToNewBill(tx, asker.shop, 'purchase', replacedPurchase.id, id)
  const debt: NewDebt = {
    type: 'purchase',
    document: { id, no },
    party,
    day,
    amount_paisa: totals.total - paid - tradeIn - returnedToKhataPaisa(replacedPurchase?.carriedReturns),
    due_date: request.due_date ?? null,
  }
  await (replacedPurchase
    ? moveDebtToNewBill(tx, asker, replacedPurchase, debt)
    : createDebt(tx, asker, debt))
  await runPurchaseFollowUps(tx, asker, bill)
  return bill
}

/** Converts packs to pieces: two dozen are 24 pieces. In an edited bill, a box contains as many pieces as before the edit. */
async function convertPacksToPieces(
  tx: Transaction,
  shop: string,
  misc: NewPurchase['misc'],
  replacedPurchaseId?: string,
) {
  const packedItemIds = misc.flatMap((line) =>
    line.accessory_id && line.unit !== 'piece' ? line.accessory_id : [],
  )
  const items = packedItemIds.length
    ? await tx.list<{ id: string; sizes: Record<PackUnit, number> }>(sql`
        select id, ${packSizesSql((await readShopSettings(tx, shop)).item_prefs.units)}::jsonb || (
          select coalesce(jsonb_object_agg(pack_unit, pieces / qty), '{}') from purchase_line line
          where line.shop_id = item.shop_id and purchase_id = ${replacedPurchaseId ?? null} and item_id = item.id
        ) as sizes
        from item where shop_id = ${shop} and id = any(${packedItemIds}::uuid[])`)
    : []
  return misc.map((line) => {
    const piecesPerPack =
      line.unit === 'piece' ? 1 : (items.find(({ id }) => id === line.accessory_id)?.sizes[line.unit] ?? 1)
    if (line.qty * piecesPerPack > maxPieces) throw new Refusal('amount_too_large')
    return { ...line, pieces: line.qty * piecesPerPack }
  })
}
