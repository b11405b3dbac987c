import { randomUUID } from 'node:crypto'
import type { z } from 'zod'
import type { PackUnit } from '../../../contract/accessories/values.ts'
import { type Day, shopDay } from '../../../contract/days.ts'
import { maxPieces } from '../../../contract/fields.ts'
import { type Paisa, sumOf, toPaisa } from '../../../contract/money.ts'
import { purchaseTotals } from '../../../contract/trade/purchase-totals.ts'
import type { PurchaseRequest } from '../../../contract/trade/purchases.ts'
import type { PurchaseKind } from '../../../contract/trade/values.ts'
import { packSizes } from '../../accessories/item-sql.ts'
import { moveItems, movesByLine } from '../../accessories/moves.ts'
import { readKhata } from '../../books/khata.ts'
import { debit, postEntry } from '../../books/ledger.ts'
import { madeBy } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { nextNumber } from '../../core/document-numbers.ts'
import { Refusal } from '../../core/http/refusal.ts'
import type { Asker } from '../../core/http/requests.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { createDebt, type NewDebt } from '../../money/debts.ts'
import { needsCheck } from '../../stock/id-check/seller.ts'
import { receiveUnits } from '../../stock/intake.ts'
import { afterPurchase, type BookedBill } from '../after-bills.ts'
import { accountOfBill, type BillOptions, checkPaid, insertBill, refuseTooLarge } from '../bills.ts'
import {
  type Carried,
  carriedGoods,
  carryLines,
  refuseOtherTerms,
  returnedToKhata,
  transferDebt,
} from '../carried-returns.ts'
import { goodsLines, purchaseEntry } from '../entries.ts'
import { planAccountPayments } from './money.ts'

type NewPurchase = Omit<z.output<typeof PurchaseRequest>, 'kind'> & { kind: PurchaseKind }

export const nextPurchaseNumber = (tx: Transaction, shop: string) => nextNumber(tx, shop, 'purchase', 'PUR')

/** Books a purchase with its goods, its money and the supplier's khata. Every purchase is booked here. */
export async function bookPurchase(
  tx: Transaction,
  asker: Asker,
  request: NewPurchase,
  options: BillOptions = {},
): Promise<BookedBill> {
  const { shop } = asker
  const purchase = await checkPurchase(tx, asker, request, options)
  const named = options.document ?? { id: randomUUID(), no: await nextPurchaseNumber(tx, shop) }
  const { day, party, paid } = purchase
  const cause = { document: { type: 'purchase', ...named }, party } as const

  const { lines, goods } = await takeGoodsIn(tx, asker, purchase, cause, options)
  const cash = await accountOfBill(tx, asker, paid, request, options)
  const payings = cash ? await planAccountPayments(tx, shop, { cash, paisa: paid }, options.replaces) : []
  const reason = options.exchange ? 'refunds' : 'stock_now'
  const entry = purchaseEntry({ party, goods, payings, reason })
  const replaces = options.replaces?.books
  await postEntry(tx, asker, { type: 'purchase', ...cause, day, replaces }, entry)
  return savePurchase(tx, asker, purchase, { ...cause.document, cash, lines }, options)
}

type CheckedPurchase = Awaited<ReturnType<typeof checkPurchase>>

/** Checks the request and calculates everything that will be saved. Writes nothing. */
async function checkPurchase(
  tx: Transaction,
  asker: Asker,
  request: NewPurchase,
  { exchange, replaces }: BillOptions,
) {
  const { devices, misc } = request
  const party = (await readKhata(tx, asker.shop, request.party_id)).id
  refuseTooLarge(
    sumOf(devices, (line) => line.cost) +
      sumOf(misc, (line) => line.qty * line.unit_cost) +
      request.extra_costs,
  )
  const priced = [
    ...devices.map((line) => ({ qty: 1, price: toPaisa(line.cost) })),
    ...misc.map((line) => ({ qty: line.qty, price: toPaisa(line.unit_cost) })),
  ]
  if (!priced.length) throw new Refusal('empty_bill')
  const totals = purchaseTotals(
    priced.map(({ qty, price }) => qty * price),
    toPaisa(request.discount),
    toPaisa(request.extra_costs),
  )
  const setOff = exchange?.set_off_paisa ?? 0
  const paid = keepPaidAbove(totals.total, checkPaid(totals.total, setOff, toPaisa(request.paid)), replaces)
  const reckoned = priced.map((line, index) => ({ ...line, ...totals.lines[index]! }))
  const sums = replaces ? await keepShares(tx, asker.shop, replaces.id, reckoned) : reckoned
  const others = (await countPieces(tx, asker.shop, misc, replaces?.id)).map((line, index) => ({
    ...line,
    landed: sums[devices.length + index]!.landed,
  }))
  const claimed = request.purchased_at ? new Date(request.purchased_at) : (replaces?.at ?? asker.at)
  const at = new Date(Math.min(claimed.getTime(), asker.at.getTime()))
  const purchase = { request, at, day: shopDay(at), party, ...totals, freight: toPaisa(request.extra_costs) }
  return withCarried({ ...purchase, sums, others, setOff, paid }, replaces?.carried)
}

/**
 * Keeps what was paid above the total of an edited purchase, for example because its price was lowered after the payment. The
 * screen sends only the total as paid.
 */
function keepPaidAbove(total: Paisa, paid: Paisa, replaces: BillOptions['replaces']): Paisa {
  const above = replaces ? replaces.paid_paisa - replaces.total_paisa : 0
  if (above <= 0 || paid < total) return paid
  return Math.max(total, Math.min(total + above, replaces!.paid_paisa - (replaces!.carried?.paid_paisa ?? 0)))
}

interface LineSums {
  qty: number
  price: Paisa
  net: Paisa
  landed: Paisa
}

/** If an edit changes no amount, each line keeps its share of discount and freight, and so the cost of its goods. */
async function keepShares(tx: Transaction, shop: string, edited: string, lines: LineSums[]) {
  const before = await tx.list<LineSums>(sql`
    select qty, unit_cost_paisa as price, net_cost_paisa as net, landed_cost_paisa as landed from purchase_line
    where shop_id = ${shop} and purchase_id = ${edited} and return_id is null
    -- Sort units first, as in the request.
    order by device_id is null, position`)
  const amountsOf = (sums: LineSums[]) =>
    JSON.stringify([
      sums.map(({ qty, price }) => [qty, price]),
      sumOf(sums, ({ net }) => net),
      sumOf(sums, ({ landed }) => landed),
    ])
  return amountsOf(before) === amountsOf(lines) ? before : lines
}

/** Adds the amounts of lines that were returned to the seller before the edit. These lines stay on the bill. */
function withCarried<Sums extends Checked>(purchase: Sums, carried: Carried | undefined): Sums {
  if (!carried) return purchase
  refuseOtherTerms(carried, purchase.party, purchase.day)
  const sum = (paisaOf: (line: Carried['lines'][number]) => Paisa) => sumOf(carried.lines, paisaOf)
  return {
    ...purchase,
    subtotal: purchase.subtotal + sum((line) => line.amount_paisa),
    discount: purchase.discount + sum((line) => line.discount_paisa),
    freight: purchase.freight + sum((line) => line.worth_paisa - line.amount_paisa + line.discount_paisa),
    total: purchase.total + sum((line) => line.worth_paisa),
    paid: purchase.paid + carried.paid_paisa,
  }
}
type Checked = { party: string; day: Day } & Record<
  'subtotal' | 'discount' | 'freight' | 'total' | 'paid',
  Paisa
>

/** Adds the goods to the stock. Returns what is saved for each line, and the journal lines. */
async function takeGoodsIn(
  tx: Transaction,
  asker: Asker,
  { request, at, day, party, sums, others }: CheckedPurchase,
  { document }: { document: { type: 'purchase'; id: string; no: string } },
  { replaces }: BillOptions,
) {
  const units = await receiveUnits(
    tx,
    asker,
    { document, party, at, replaces: replaces?.id },
    request.devices.map(({ device, asking_price, accessories }, index) => ({
      device,
      cost_paisa: sums[index]!.landed,
      price_paisa: sums[index]!.price,
      asking_paisa: toPaisa(asking_price ?? 0),
      accessories,
      verification_status: needsCheck(request.kind, device.condition) ? 'pending' : 'not_required',
    })),
  )
  const counted = others.filter((line) => line.accessory_id)
  const moved = await moveItems(
    tx,
    asker,
    { reason: 'purchase', document, day, party, replaces: replaces?.id },
    counted.map((line) => ({
      item: line.accessory_id!,
      in: line.pieces,
      value_paisa: line.landed,
      source: 'purchase',
      batch_ref: request.reference,
      pack_unit: line.unit,
      pack_qty: line.qty,
    })),
  )
  const moveOf = movesByLine(counted, moved)
  const typed = sumOf(others, (line) => (line.accessory_id ? 0 : line.landed))
  return {
    lines: [
      ...units.map((unit) => ({ ...blankLine, device_id: unit.id, round: unit.round, label: unit.label })),
      ...others.map((line) => ({
        ...blankLine,
        item_id: line.accessory_id ?? null,
        movement_id: moveOf.get(line)?.id ?? null,
        pack_unit: line.unit,
        pieces: line.pieces,
        label: line.description,
      })),
    ],
    goods: [
      ...goodsLines('in', units, moved),
      debit('purchases', typed),
      ...carriedGoods('in', replaces?.carried),
    ],
  }
}

const blankLine = {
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
  { request, at, day, party, sums, setOff, paid, ...totals }: CheckedPurchase,
  { id, no, cash, lines }: { id: string; no: string; cash: string | null; lines: object[] },
  { exchange, replaces }: BillOptions,
): Promise<BookedBill> {
  const bill = { id, no, party_id: party, total_paisa: totals.total, replaces_id: replaces?.id ?? null }
  const row = {
    ...bill,
    kind: request.kind,
    day,
    at,
    subtotal_paisa: totals.subtotal,
    discount_paisa: totals.discount,
    extra_costs_paisa: totals.freight,
    extra_costs_note: request.extra_costs_note,
    paid_paisa: paid,
    set_off_paisa: setOff,
    payment: cash && request.payment ? JSON.stringify(request.payment) : null,
    cash_account_id: cash,
    reference: request.reference,
    supplier_invoice_no: request.supplier_invoice_no,
    exchange_id: exchange?.id ?? null,
    ...madeBy(asker, replaces),
  }
  const rows = lines.map((line, position) => {
    const { qty, price, net, landed } = sums[position]!
    const costs = { unit_cost_paisa: price, net_cost_paisa: net, landed_cost_paisa: landed }
    return { ...line, id: randomUUID(), purchase_id: id, position, qty, ...costs, day }
  })
  await insertBill(tx, asker.shop, 'purchase', row, rows)
  if (replaces?.carried) await carryLines(tx, asker.shop, 'purchase', replaces.id, id)
  const debt: NewDebt = {
    type: 'purchase',
    document: { id, no },
    party,
    day,
    amount_paisa: totals.total - paid - setOff - returnedToKhata(replaces?.carried),
    due_date: request.due_date ?? null,
  }
  await (replaces ? transferDebt(tx, asker, replaces, debt) : createDebt(tx, asker, debt))
  await afterPurchase(tx, asker, { ...bill, day })
  return bill
}

/** Converts packs to pieces: two dozen are 24 pieces. In an edited bill, a box contains as many pieces as before the edit. */
async function countPieces(tx: Transaction, shop: string, misc: NewPurchase['misc'], replaces?: string) {
  const packed = misc.flatMap((line) => (line.accessory_id && line.unit !== 'piece' ? line.accessory_id : []))
  const items = packed.length
    ? await tx.list<{ id: string; sizes: Record<PackUnit, number> }>(sql`
        select id, ${packSizes((await readShopSettings(tx, shop)).item_prefs.units)}::jsonb || (
          select coalesce(jsonb_object_agg(pack_unit, pieces / qty), '{}') from purchase_line line
          where line.shop_id = item.shop_id and purchase_id = ${replaces ?? null} and item_id = item.id
        ) as sizes
        from item where shop_id = ${shop} and id = any(${packed}::uuid[])`)
    : []
  return misc.map((line) => {
    const size =
      line.unit === 'piece' ? 1 : (items.find(({ id }) => id === line.accessory_id)?.sizes[line.unit] ?? 1)
    if (line.qty * size > maxPieces) throw new Refusal('amount_too_large')
    return { ...line, pieces: line.qty * size }
  })
}
