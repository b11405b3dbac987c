import { randomUUID } from 'node:crypto'
import type { z } from 'zod'
import type { PackUnit } from '../../../contract/accessories/values.ts'
import { shopDay } from '../../../contract/days.ts'
import { mostPieces } from '../../../contract/fields.ts'
import { sumOf, toPaisa } from '../../../contract/money.ts'
import { purchaseTotals } from '../../../contract/trade/purchase-totals.ts'
import type { PurchaseRequest } from '../../../contract/trade/purchases.ts'
import type { PurchaseKind } from '../../../contract/trade/values.ts'
import { packSizes } from '../../accessories/item-sql.ts'
import { moveItems } from '../../accessories/moves.ts'
import { accountFor } from '../../books/cash-accounts.ts'
import { readKhata } from '../../books/khata.ts'
import { credit, debit, post } from '../../books/ledger.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import type { Asker } from '../../core/http/requests.ts'
import { nextNumber } from '../../core/numbers.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { openDebt } from '../../money/debts.ts'
import { takeIn } from '../../stock/intake.ts'
import { afterPurchase, type BookedBill } from '../after-bills.ts'
import { type BillOptions, checkPaid, insertBill, refuseTooLarge } from '../bills.ts'
import { planPayings } from './money.ts'

export type NewPurchase = Omit<z.output<typeof PurchaseRequest>, 'kind'> & { kind: PurchaseKind }

export const nextPurchaseNumber = (tx: Transaction, shop: string) => nextNumber(tx, shop, 'purchase', 'PUR')

/** The one door for bought goods: bill, stock, money and the seller's khata. */
export async function bookPurchase(
  tx: Transaction,
  asker: Asker,
  request: NewPurchase,
  options: BillOptions = {},
): Promise<BookedBill> {
  const { shop } = asker
  const { devices, misc } = request
  const party = (await readKhata(tx, shop, request.party_id)).id
  refuseTooLarge(
    sumOf(devices, (line) => line.cost) +
      sumOf(misc, (line) => line.qty * line.unit_cost) +
      request.extra_costs,
  )
  const prices = [
    ...devices.map((line) => toPaisa(line.cost)),
    ...misc.map((line) => toPaisa(line.unit_cost)),
  ]
  const quantities = [...devices.map(() => 1), ...misc.map((line) => line.qty)]
  const freight = toPaisa(request.extra_costs)
  const totals = purchaseTotals(
    prices.map((price, index) => price * quantities[index]!),
    toPaisa(request.discount),
    freight,
  )
  if (!prices.length) throw new Refusal('empty_bill')
  const setOff = options.exchange?.set_off_paisa ?? 0
  const paid = checkPaid(totals.total, setOff, toPaisa(request.paid))
  const others = (await countPieces(tx, shop, misc, options.replaces?.id)).map((line, index) => ({
    ...line,
    ...totals.lines[devices.length + index]!,
  }))

  const claimed = request.purchased_at ? new Date(request.purchased_at) : (options.replaces?.at ?? asker.at)
  const at = new Date(Math.min(claimed.getTime(), asker.at.getTime()))
  const day = shopDay(at)
  const id = randomUUID()
  const document = { type: 'purchase', id, no: options.no ?? (await nextPurchaseNumber(tx, shop)) } as const

  const units = await takeIn(
    tx,
    asker,
    { document, party, at, replaces: options.replaces?.id },
    devices.map(({ device, asking_price, accessories }, index) => ({
      device,
      cost_paisa: totals.lines[index]!.landed,
      price_paisa: prices[index]!,
      asking_paisa: toPaisa(asking_price ?? 0),
      accessories,
      // Only a dealer's sealed box has no owner before it.
      verification_status:
        request.kind === 'supplier' && device.condition === 'box_pack' ? 'not_required' : 'pending',
    })),
  )
  const counted = others.filter((line) => line.accessory_id)
  const moved = await moveItems(
    tx,
    asker,
    { reason: 'purchase', document, day, party },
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

  const cash = paid ? await accountFor(tx, shop, asker.day, request.payment) : null
  const bill = {
    id,
    no: document.no,
    party_id: party,
    total_paisa: totals.total,
    replaces_id: options.replaces?.id ?? null,
  }
  const blank = {
    device_id: null,
    round: null,
    item_id: null,
    movement_id: null,
    pack_unit: 'piece',
    pieces: 1,
  }
  const lines = [
    ...units.map((unit) => ({ ...blank, device_id: unit.id, round: unit.round, label: unit.label })),
    ...others.map((line) => ({
      ...blank,
      item_id: line.accessory_id ?? null,
      movement_id: moved[counted.indexOf(line)]?.id ?? null,
      pack_unit: line.unit,
      pieces: line.pieces,
      label: line.description,
    })),
  ]
  await insertBill(
    tx,
    shop,
    'purchase',
    {
      ...bill,
      kind: request.kind,
      day,
      at,
      subtotal_paisa: totals.subtotal,
      discount_paisa: totals.discount,
      extra_costs_paisa: freight,
      extra_costs_note: request.extra_costs_note,
      paid_paisa: paid,
      set_off_paisa: setOff,
      payment: cash && request.payment ? JSON.stringify(request.payment) : null,
      cash_account_id: cash,
      reference: request.reference,
      supplier_invoice_no: request.supplier_invoice_no,
      exchange_id: options.exchange?.id ?? null,
      user_id: asker.user.id,
    },
    lines.map((line, position) => ({
      ...line,
      id: randomUUID(),
      purchase_id: id,
      position,
      qty: quantities[position],
      unit_cost_paisa: prices[position],
      net_cost_paisa: totals.lines[position]!.net,
      landed_cost_paisa: totals.lines[position]!.landed,
      day,
    })),
  )

  const khata = { party, movement: 'udhaar_taken' } as const
  const goods = [
    ...units.map((unit) => debit({ unit: unit.id }, unit.cost_paisa)),
    ...others.map(({ accessory_id: item, landed }) => debit(item ? { item } : 'purchases', landed)),
    credit(khata, totals.total),
  ]
  const payings = cash ? await planPayings(tx, asker, { cash, day, paisa: paid }, options.replaces) : []
  const reason = options.exchange ? 'refunds' : 'stock_now'
  const entry = { type: 'purchase', document, party } as const
  for (const on of new Set([day, ...payings.map((paying) => paying.day)])) {
    const money = payings.flatMap(({ cash, day, paisa }) =>
      day === on ? [debit(khata, paisa), credit({ cash, reason }, paisa)] : [],
    )
    await post(tx, asker, { ...entry, day: on }, on === day ? [...goods, ...money] : money)
  }
  await openDebt(tx, asker, {
    ...entry,
    day,
    amount_paisa: totals.total - paid - setOff,
    due_date: request.due_date ?? null,
  })
  await afterPurchase(tx, asker, bill)
  return bill
}

/** Two dozen are 24 pieces. A typed line counts as it was typed, and an edited bill's box holds what it held then. */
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
    if (line.qty * size > mostPieces) throw new Refusal('amount_too_large')
    return { ...line, pieces: line.qty * size }
  })
}
