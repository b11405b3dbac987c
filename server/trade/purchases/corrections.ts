import { randomUUID } from 'node:crypto'
import type { Activity } from '../../../contract/activity.ts'
import { type Day, shopDay } from '../../../contract/days.ts'
import type { PaymentDetails } from '../../../contract/ledger/payments.ts'
import { type Paisa, toPaisa, toRupees, toRupeesOrNull } from '../../../contract/money.ts'
import { isOnHand } from '../../../contract/stock/values.ts'
import { correctItemSeller } from '../../accessories/sellers.ts'
import { accountFor } from '../../books/cash-accounts.ts'
import { bookingDay } from '../../books/days.ts'
import { correctionMemos } from '../../books/entry-words.ts'
import { readKhata } from '../../books/khata.ts'
import { credit, debit, type Line, postEntry } from '../../books/ledger.ts'
import { logActivity } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../../core/http/requests.ts'
import { checkStateToken } from '../../core/state-tokens.ts'
import { changeDebt, moveDebt } from '../../money/debts.ts'
import { correctSellerOfChecks } from '../../stock/id-check/seller.ts'
import { recordUnitEvents, type UnitEvent } from '../../stock/moves.ts'
import { describeUnitState, listUnits, nameOf, readUnit, type Unit } from '../../stock/units.ts'
import { rewriteBillMessages } from '../bill-messages.ts'
import { withDebt } from '../bill-sql.ts'
import { formatRupees, type LiveBill, listBillBlockers, readLiveBill, refuseTooLarge } from '../bills.ts'
import { carryGoods } from '../carried-returns.ts'
import { bookPurchase, nextPurchaseNumber } from './book.ts'
import { listAccountPayments, planRefunds } from './money.ts'
import { readPurchase } from './purchases.ts'
import { reversePurchase } from './void.ts'

/** Corrections of purchases. `replace` saves the whole bill again. The other three post only the difference. */
export const purchaseCorrections = defineRoutes((on) => {
  const correcting = { who: ownerOrManager, once: true } as const
  on.post('/purchases/:id/replace', correcting, replacePurchase)
  on.post('/purchases/:id/party', correcting, correctSeller)
  on.post('/purchases/:id/paid', correcting, correctPaid)
  on.post('/purchases/cost', correcting, correctPrice)
  on.get('/purchases/:id/paid', { who: ownerOrManager }, async (tx, { shop }, { id }) => {
    const bill = await readBill(tx, shop, id)
    return {
      paid_at_purchase: toRupees(bill.paid_paisa),
      max_at_purchase: toRupees(bill.most_paisa),
      paid_later: toRupees(bill.later_paisa),
    }
  })
})

async function replacePurchase(
  tx: Transaction,
  asker: Asker,
  { id, reason, bill_token, ...sent }: RequestTo<'POST /purchases/:id/replace'>,
) {
  const old = await readPurchase(tx, asker.shop, id)
  await readLiveBill(tx, asker.shop, 'purchase', id)
  checkStateToken(bill_token, old.bill_token)
  const kept = (field: 'reference' | 'supplier_invoice_no' | 'extra_costs_note' | 'due_date') =>
    sent[field] === undefined ? old[field] : sent[field] || null
  const request = {
    ...sent,
    reference: kept('reference'),
    supplier_invoice_no: kept('supplier_invoice_no'),
    extra_costs_note: kept('extra_costs_note'),
    due_date: kept('due_date'),
  }
  const document = { id: randomUUID(), no: await nextPurchaseNumber(tx, asker.shop) }
  const carried = await carryGoods(tx, asker.shop, 'purchase', id, document)
  const units = await listBoughtUnits(tx, asker.shop, id)
  const taken = await reversePurchase(tx, asker, id, {
    cause: 'correction',
    reason,
    replaced_by: document.no,
    ...(sent.purchased_at && { other_day: shopDay(new Date(sent.purchased_at)) }),
  })
  await bookPurchase(tx, asker, request, { document, replaces: { ...taken, carried } })
  await recordChangedUnits(tx, asker, units, reason)
  return readPurchase(tx, asker.shop, document.id)
}

/** Records in the history of each unit how an edit of its purchase has changed its name and asking price. */
async function recordChangedUnits(tx: Transaction, asker: Asker, before: Unit[], reason: string) {
  const now = await listUnits(tx, asker.shop, sql`id = any(${before.map(({ id }) => id)}::uuid[])`)
  const changed = before.flatMap((was) =>
    now.filter(({ id, round }) => id === was.id && round > was.round).map((unit) => ({ was, unit })),
  )
  await recordUnitEvents(
    tx,
    asker,
    changed
      .filter(({ was, unit }) => was.label !== unit.label)
      .map(({ was, unit }) => ({
        unit,
        type: 'corrected',
        data: { field: 'model', from: was.label, to: unit.label, reason },
      })),
  )
  await recordUnitEvents(
    tx,
    asker,
    changed
      .filter(({ was, unit }) => was.asking_paisa !== unit.asking_paisa)
      .map(({ was, unit }) => ({
        unit,
        type: 'price_changed',
        data: { from: toRupeesOrNull(was.asking_paisa), to: toRupeesOrNull(unit.asking_paisa), reason },
      })),
  )
}

async function correctSeller(
  tx: Transaction,
  asker: Asker,
  { id, party_id, reason }: RequestTo<'POST /purchases/:id/party'>,
) {
  const { shop } = asker
  const bill = await readBill(tx, shop, id)
  const wrong = await readKhata(tx, shop, bill.party_id)
  const right = await readKhata(tx, shop, party_id)
  if (right.id === wrong.id) throw new Refusal('nothing_to_correct', { no: bill.no })
  const blockers = await listBillBlockers(tx, shop, 'purchase', bill)
  if (blockers.length) throw new Refusal('blocked', { no: bill.no }, { blockers })

  const onUdhaar = Math.abs(bill.total_paisa - bill.paid_paisa)
  await tx.run(sql`update purchase set party_id = ${right.id} where shop_id = ${shop} and id = ${id}`)
  await moveDebt(tx, asker, id, right.id)
  await correctItemSeller(tx, shop, id, right.id)
  const units = await listBoughtUnits(tx, shop, id)
  await book(
    tx,
    asker,
    { ...bill, party_id: right.id },
    {
      data: { field: 'seller', from: wrong.name, to: right.name, reason },
      // If the bill was paid in full, no khata's balance changes. Then leave the amount and the suppliers' names out of the log.
      log: onUdhaar ? { amount_paisa: onUdhaar, renamed: { from: wrong.name, to: right.name } } : {},
      // A unit that the shop has sold and bought again since keeps the supplier of the later purchase.
      units: units.map((unit) => ({
        unit,
        changes: unit.source_id === id ? { source_party_id: right.id } : {},
      })),
      lines: [
        debit(khataOf(wrong.id), bill.total_paisa),
        credit(khataOf(wrong.id), bill.paid_paisa),
        credit(khataOf(right.id), bill.total_paisa),
        debit(khataOf(right.id), bill.paid_paisa),
      ],
    },
  )
  await correctSellerOfChecks(tx, shop, { purchase: id, wrong: wrong.id, right: right.id })
}

/** Corrects what was paid with a purchase. This works after the goods were sold too, because only money moves. */
async function correctPaid(
  tx: Transaction,
  asker: Asker,
  { id, paid_now, payment, due_date, reason }: RequestTo<'POST /purchases/:id/paid'>,
) {
  const bill = await readBill(tx, asker.shop, id)
  const more = toPaisa(paid_now) - bill.paid_paisa
  if (!more) throw new Refusal('nothing_to_correct', { no: bill.no })
  if (toPaisa(paid_now) > bill.most_paisa)
    throw new Refusal('paid_above_total', { total: formatRupees(bill.most_paisa) })

  const lines = await changePaid(tx, asker, bill, more, { payment })
  await changeDebt(tx, asker, id, { by_paisa: -more, ...(due_date && { due_date }) })
  await book(tx, asker, bill, {
    data: { field: 'paid', from: toRupees(bill.paid_paisa), to: paid_now, reason },
    log: { before_paisa: bill.paid_paisa, amount_paisa: toPaisa(paid_now) },
    units: (await listBoughtUnits(tx, asker.shop, id)).map((unit) => ({ unit })),
    lines,
  })
}

/** Corrects the price of one unit. The costs of the other lines don't change. */
async function correctPrice(
  tx: Transaction,
  asker: Asker,
  { device_id, cost, mode, reason }: RequestTo<'POST /purchases/cost'>,
) {
  const { shop } = asker
  const unit = await readUnit(tx, shop, device_id)
  const line = await tx.find<{ id: string; bill: string; price: Paisa; net: Paisa; was_sold: boolean }>(sql`
    select id, purchase_id as bill, unit_cost_paisa as price, net_cost_paisa as net, exists (
      select from sale_line sold
      where (sold.shop_id, sold.device_id, sold.round) = (line.shop_id, line.device_id, line.round) and not sold.is_void
    ) as was_sold
    from purchase_line line where shop_id = ${shop} and device_id = ${unit.id} and round = ${unit.round}`)
  if (!line) throw new Refusal('no_purchase_bill', { unit: nameOf(unit) })
  if (line.was_sold) throw new Refusal('sold_since_purchase', { unit: nameOf(unit) })
  if (!isOnHand(unit.status)) throw new Refusal('unit_not_free', describeUnitState(unit))

  const bill = await readBill(tx, shop, line.bill)
  const more = toPaisa(cost) - line.price
  if (!more) throw new Refusal('nothing_to_correct', { no: bill.no })
  if (line.net + more < 0)
    throw new Refusal('price_below_discount', { share: formatRupees(line.price - line.net) })
  if (mode === 'paid' && bill.paid_paisa + more < 0)
    throw new Refusal('more_back_than_paid', { paid: formatRupees(bill.paid_paisa) })
  refuseTooLarge(toRupees(bill.total_paisa + more))

  await tx.run(sql`
    with line as (
      update purchase_line set unit_cost_paisa = unit_cost_paisa + ${more}, net_cost_paisa = net_cost_paisa + ${more},
        landed_cost_paisa = landed_cost_paisa + ${more}
      where shop_id = ${shop} and id = ${line.id}
    )
    update purchase set subtotal_paisa = subtotal_paisa + ${more}, total_paisa = total_paisa + ${more}
    where shop_id = ${shop} and id = ${bill.id}`)
  const lines = [debit({ unit: unit.id }, more), credit(khataOf(bill.party_id), more)]
  if (mode === 'paid')
    lines.push(...(await changePaid(tx, asker, bill, more, { account: bill.cash_account_id })))
  else await changeDebt(tx, asker, bill.id, { by_paisa: more })
  await book(tx, asker, bill, {
    data: { field: 'cost', from: toRupees(line.price), to: cost, reason },
    log: { before_paisa: line.price, amount_paisa: toPaisa(cost) },
    units: [{ unit, changes: { cost_paisa: unit.cost_paisa + more } }],
    lines,
  })
}

/** Changes what was paid with a purchase. A reduction goes back to the accounts that had paid. */
async function changePaid(
  tx: Transaction,
  asker: Asker,
  bill: Bill,
  more: Paisa,
  { account, payment }: { account?: string | null; payment?: PaymentDetails | null | undefined },
): Promise<Line[]> {
  const moves =
    more > 0
      ? [{ cash: account ?? (await accountFor(tx, asker.shop, asker.day, payment)), paisa: more }]
      : planRefunds(await listAccountPayments(tx, asker.shop, bill.id), -more)
  const paid = bill.paid_paisa + more
  // The bill shows the method of its first payment.
  const way =
    bill.paid_paisa && paid
      ? sql`(cash_account_id, payment)`
      : sql`(${paid ? moves[0]!.cash : null}::uuid, ${paid && payment ? JSON.stringify(payment) : null}::jsonb)`
  await tx.run(sql`
    update purchase set paid_paisa = ${paid}, (cash_account_id, payment) = ${way}
    where shop_id = ${asker.shop} and id = ${bill.id}`)
  const reason = bill.exchange_id ? 'refunds' : 'stock_now'
  return [
    debit(khataOf(bill.party_id), more),
    ...moves.map(({ cash, paisa }) => credit({ cash, reason }, paisa)),
  ]
}

interface Correction {
  data: { field: keyof typeof correctionMemos; from: string | number; to: string | number; reason: string }
  log: Pick<Activity, 'amount_paisa' | 'before_paisa' | 'renamed'>
  units: Pick<UnitEvent, 'unit' | 'changes'>[]
  lines: Line[]
}

/** Posts a correction on the bill's day, or today if that day is closed. */
async function book(tx: Transaction, asker: Asker, bill: Bill, { data, log, units, lines }: Correction) {
  const day = await bookingDay(tx, asker.shop, bill.day)
  const document = { type: 'purchase', id: bill.id, no: bill.no } as const
  await postEntry(
    tx,
    asker,
    { type: 'purchase', document, day, party: bill.party_id, memo: correctionMemos[data.field] },
    lines,
  )
  await recordUnitEvents(
    tx,
    asker,
    units.map((event) => ({ ...event, type: 'corrected', document, data, day })),
  )
  await rewriteBillMessages(tx, asker, 'purchase', bill.id)
  await logActivity(tx, asker, { action: 'update', entity: 'purchase', paper: bill.id, ref: bill.no, ...log })
}

interface Bill extends LiveBill {
  party_id: string
  day: Day
  later_paisa: Paisa
  /** The highest amount that can be recorded as paid: what was paid with the bill, and what is still due. */
  most_paisa: Paisa
}

async function readBill(tx: Transaction, shop: string, id: string): Promise<Bill> {
  const bill = await readLiveBill(tx, shop, 'purchase', id)
  const money = await tx.one<Omit<Bill, keyof LiveBill> & { party_id: string }>(sql`
    select purchase.party_id, purchase.day, debt.settled_paisa as later_paisa,
      paid_paisa + debt.due_paisa as most_paisa
    from purchase ${withDebt('purchase')} where purchase.shop_id = ${shop} and purchase.id = ${id}`)
  return { ...bill, ...money }
}

const listBoughtUnits = (tx: Transaction, shop: string, purchase: string) =>
  listUnits(
    tx,
    shop,
    sql`id = any(array(select device_id from purchase_line where shop_id = ${shop} and purchase_id = ${purchase}))`,
  )

const khataOf = (party: string) => ({ party, movement: 'udhaar_taken' }) as const
