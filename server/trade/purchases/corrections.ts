import { randomUUID } from 'node:crypto'
import { type Day, shopDay } from '../../../contract/days.ts'
import type { PaymentDetails } from '../../../contract/money/payments.ts'
import { type Paisa, toPaisa, toRupees, toRupeesOrNull } from '../../../contract/money.ts'
import { isOwnedByShop } from '../../../contract/stock/values.ts'
import { correctItemSeller } from '../../accessories/sellers.ts'
import { findOrCreateCashAccount } from '../../books/cash-accounts.ts'
import { chooseBookingDay } from '../../books/days.ts'
import { correctionMemos } from '../../books/entry-words.ts'
import { readKhata } from '../../books/khata.ts'
import { credit, debit, type JournalLine, postEntry } from '../../books/ledger.ts'
import { logActivity } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, defineRoutes, ownerOrManager, type RequestTo } from '../../core/http/requests.ts'
import { checkStateToken } from '../../core/state-tokens.ts'
import { findDebt, laterPayments, moveDebtToParty, replaceDebt } from '../../money/debts.ts'
import { correctIdCheckSeller } from '../../stock/id-check/seller.ts'
import { applyUnitEvents, type UnitEvent } from '../../stock/moves.ts'
import { describeUnitState, formatUnitName, listUnits, readUnit, type Unit } from '../../stock/units.ts'
import { correctPartyMessage } from '../bill-messages.ts'
import { withDebt } from '../bill-sql.ts'
import {
  formatRupees,
  type LiveBill,
  listBillBlockers,
  readLiveBill,
  refuseTooLargeAmount,
} from '../bills.ts'
import { carryReturnedGoods } from '../carried-returns.ts'
import { allocatePurchaseNumber, bookPurchase } from './book.ts'
import { listAccountPayments, planRefunds } from './money.ts'
import { readPurchase } from './purchases.ts'
import { reversePurchase } from './void.ts'

/** Corrections of purchases. The route `replace` saves the whole bill again. The other three routes post only the difference. */
export const purchaseCorrections = defineRoutes((on) => {
  const routeOptions = { who: ownerOrManager, idempotent: true } as const
  on.post('/purchases/:id/replace', routeOptions, replacePurchase)
  on.post('/purchases/:id/party', routeOptions, correctSeller)
  on.post('/purchases/:id/paid', routeOptions, correctPaidAmount)
  on.post('/purchases/cost', routeOptions, correctPrice)
  on.get('/purchases/:id/paid', { who: ownerOrManager }, async (tx, { shop }, { id }) => {
    const bill = await readPurchaseBill(tx, shop, id)
    return {
      paid_at_purchase: toRupees(bill.paid_paisa),
      max_at_purchase: toRupees(bill.max_paid_paisa),
      paid_later: toRupees(bill.paid_later_paisa),
    }
  })
})

async function replacePurchase(
  tx: Transaction,
  asker: Asker,
  { id, reason, bill_token, ...sentFields }: RequestTo<'POST /purchases/:id/replace'>,
) {
  const oldPurchase = await readPurchase(tx, asker.shop, id)
  await readLiveBill(tx, asker.shop, 'purchase', id)
  checkStateToken(bill_token, oldPurchase.bill_token)
  const sentOrOldValue = (field: 'reference' | 'supplier_invoice_no' | 'extra_costs_note' | 'due_date') =>
    sentFields[field] === undefined ? oldPurchase[field] : sentFields[field] || null
  const request = {
    ...sentFields,
    reference: sentOrOldValue('reference'),
    supplier_invoice_no: sentOrOldValue('supplier_invoice_no'),
    extra_costs_note: sentOrOldValue('extra_costs_note'),
    due_date: sentOrOldValue('due_date'),
  }
  const document = { id: randomUUID(), no: await allocatePurchaseNumber(tx, asker.shop) }
  const carriedReturns = await carryReturnedGoods(tx, asker.shop, 'purchase', id, document)
  const unitsBeforeEdit = await listBoughtUnits(tx, asker.shop, id)
  const reversedPurchase = await reversePurchase(tx, asker, id, {
    kind: 'correction',
    reason,
    replaced_by: document.no,
    ...(sentFields.purchased_at && { replacement_day: shopDay(new Date(sentFields.purchased_at)) }),
  })
  await bookPurchase(tx, asker, request, {
    document,
    replacedBill: { ...reversedPurchase, carriedReturns },
  })
  await correctIdCheckSeller(tx, asker.shop, {
    purchase: document.id,
    wrong: oldPurchase.party_id,
    right: request.party_id,
  })
  await recordChangedUnits(tx, asker, unitsBeforeEdit, reason)
  return readPurchase(tx, asker.shop, document.id)
}

/** Records in the history of each unit how an edit of its purchase has changed its name, IMEI and asking price. */
async function recordChangedUnits(tx: Transaction, asker: Asker, unitsBeforeEdit: Unit[], reason: string) {
  const latestUnits = await listUnits(
    tx,
    asker.shop,
    sql`id = any(${unitsBeforeEdit.map(({ id }) => id)}::uuid[])`,
  )
  const changedUnits = unitsBeforeEdit.flatMap((previousUnit) =>
    latestUnits
      .filter(({ id, round }) => id === previousUnit.id && round > previousUnit.round)
      .map((unit) => ({ previousUnit, unit })),
  )
  for (const [field, column] of [
    ['model', 'label'],
    ['imei1', 'imei1'],
  ] as const)
    await applyUnitEvents(
      tx,
      asker,
      changedUnits
        .filter(({ previousUnit, unit }) => previousUnit[column] !== unit[column])
        .map(({ previousUnit, unit }) => ({
          unit,
          type: 'corrected',
          data: { field, from: previousUnit[column], to: unit[column], reason },
        })),
    )
  await applyUnitEvents(
    tx,
    asker,
    changedUnits
      .filter(({ previousUnit, unit }) => previousUnit.asking_paisa !== unit.asking_paisa)
      .map(({ previousUnit, unit }) => ({
        unit,
        type: 'price_changed',
        data: {
          from: toRupeesOrNull(previousUnit.asking_paisa),
          to: toRupeesOrNull(unit.asking_paisa),
          reason,
        },
      })),
  )
}

async function correctSeller(
  tx: Transaction,
  asker: Asker,
  { id, party_id, reason }: RequestTo<'POST /purchases/:id/party'>,
) {
  const { shop } = asker
  const bill = await readPurchaseBill(tx, shop, id)
  const previousSeller = await readKhata(tx, shop, bill.party_id)
  const newSeller = await readKhata(tx, shop, party_id)
  if (newSeller.id === previousSeller.id) throw new Refusal('nothing_to_correct', { no: bill.no })
  const blockers = await listBillBlockers(tx, shop, 'purchase', bill)
  if (blockers.length) throw new Refusal('blocked', { no: bill.no }, { blockers })

  const unpaid = Math.abs(bill.total_paisa - bill.paid_paisa)
  await tx.run(sql`update purchase set party_id = ${newSeller.id} where shop_id = ${shop} and id = ${id}`)
  await moveDebtToParty(tx, asker, id, newSeller.id)
  await correctItemSeller(tx, shop, id, newSeller.id)
  const units = await listBoughtUnits(tx, shop, id)
  await bookCorrection(
    tx,
    asker,
    { ...bill, party_id: newSeller.id },
    {
      data: { field: 'seller', from: previousSeller.name, to: newSeller.name, reason },
      // If the bill was paid in full, no khata's balance changes, and the owner needn't see it.
      amount_paisa: unpaid || undefined,
      // A unit that the shop has sold and bought again since keeps the supplier of the later purchase.
      units: units.map((unit) => ({
        unit,
        changes: unit.source_id === id ? { source_party_id: newSeller.id } : {},
      })),
      journalLines: [
        debit(khataAccount(previousSeller.id), bill.total_paisa),
        credit(khataAccount(previousSeller.id), bill.paid_paisa),
        credit(khataAccount(newSeller.id), bill.total_paisa),
        debit(khataAccount(newSeller.id), bill.paid_paisa),
      ],
    },
  )
  await correctIdCheckSeller(tx, shop, { purchase: id, wrong: previousSeller.id, right: newSeller.id })
}

/** Corrects what was paid with a purchase. This works after the goods were sold too, because only money moves. */
async function correctPaidAmount(
  tx: Transaction,
  asker: Asker,
  { id, paid_now, payment, due_date, reason }: RequestTo<'POST /purchases/:id/paid'>,
) {
  const bill = await readPurchaseBill(tx, asker.shop, id)
  const difference = toPaisa(paid_now) - bill.paid_paisa
  if (!difference) throw new Refusal('nothing_to_correct', { no: bill.no })
  if (toPaisa(paid_now) > bill.max_paid_paisa)
    throw new Refusal('paid_above_total', { total: formatRupees(bill.max_paid_paisa) })

  const journalLines = await changePaidAmount(tx, asker, bill, difference, { payment })
  await correctDebt(tx, asker, bill, -difference, due_date)
  await bookCorrection(tx, asker, bill, {
    data: { field: 'paid', from: toRupees(bill.paid_paisa), to: paid_now, reason },
    amount_paisa: -difference,
    units: (await listBoughtUnits(tx, asker.shop, id)).map((unit) => ({ unit })),
    journalLines,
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
  if (!line) throw new Refusal('no_purchase_bill', { unit: formatUnitName(unit) })
  if (line.was_sold) throw new Refusal('sold_since_purchase', { unit: formatUnitName(unit) })
  if (!isOwnedByShop(unit.status)) throw new Refusal('unit_not_free', describeUnitState(unit))

  const bill = await readPurchaseBill(tx, shop, line.bill)
  const difference = toPaisa(cost) - line.price
  if (!difference) throw new Refusal('nothing_to_correct', { no: bill.no })
  if (line.net + difference < 0)
    throw new Refusal('price_below_discount', { share: formatRupees(line.price - line.net) })
  if (mode === 'paid' && bill.paid_paisa + difference < 0)
    throw new Refusal('more_back_than_paid', { paid: formatRupees(bill.paid_paisa) })
  refuseTooLargeAmount(toRupees(bill.total_paisa + difference))

  await tx.run(sql`
    with line as (
      update purchase_line set unit_cost_paisa = unit_cost_paisa + ${difference}, net_cost_paisa = net_cost_paisa + ${difference},
        landed_cost_paisa = landed_cost_paisa + ${difference}
      where shop_id = ${shop} and id = ${line.id}
    )
    update purchase set subtotal_paisa = subtotal_paisa + ${difference}, total_paisa = total_paisa + ${difference},
      edited_by = ${asker.user.id}
    where shop_id = ${shop} and id = ${bill.id}`)
  const journalLines = [debit({ unit: unit.id }, difference), credit(khataAccount(bill.party_id), difference)]
  if (mode === 'paid')
    journalLines.push(
      ...(await changePaidAmount(tx, asker, bill, difference, { account: bill.cash_account_id })),
    )
  else await correctDebt(tx, asker, bill, difference)
  await bookCorrection(tx, asker, bill, {
    data: { field: 'cost', from: toRupees(line.price), to: cost, reason },
    amount_paisa: -difference,
    units: [{ unit, changes: { cost_paisa: unit.cost_paisa + difference } }],
    journalLines,
  })
}

/**
 * Changes what the shop owes for a purchase. If it owes less, the seller's payments and debts that had paid the difference are
 * free again, as after an edit.
 */
async function correctDebt(
  tx: Transaction,
  asker: Asker,
  { id, no, party_id, day }: PurchaseBill,
  difference: Paisa,
  due_date?: Day | null,
) {
  const debt = (await findDebt(tx, asker.shop, id))!
  await replaceDebt(tx, asker, id, {
    type: 'purchase',
    document: { id, no },
    party: party_id,
    day,
    amount_paisa: debt.amount_paisa + difference,
    due_date: due_date ?? debt.due_date,
  })
}

/** Changes what was paid with a purchase. A reduction goes back to the accounts that had paid. */
async function changePaidAmount(
  tx: Transaction,
  asker: Asker,
  bill: PurchaseBill,
  difference: Paisa,
  { account, payment }: { account?: string | null; payment?: PaymentDetails | null | undefined },
): Promise<JournalLine[]> {
  const accountPayments =
    difference > 0
      ? [
          {
            cash: account ?? (await findOrCreateCashAccount(tx, asker.shop, asker.day, payment)),
            paisa: difference,
          },
        ]
      : planRefunds(await listAccountPayments(tx, asker.shop, bill.id), -difference)
  const paidAfterChange = bill.paid_paisa + difference
  // The bill shows the method of its first payment.
  const paymentMethodSql =
    bill.paid_paisa && paidAfterChange
      ? sql`(cash_account_id, payment)`
      : sql`(${paidAfterChange ? accountPayments[0]!.cash : null}::uuid, ${paidAfterChange && payment ? JSON.stringify(payment) : null}::jsonb)`
  await tx.run(sql`
    update purchase set paid_paisa = ${paidAfterChange}, (cash_account_id, payment) = ${paymentMethodSql}
    where shop_id = ${asker.shop} and id = ${bill.id}`)
  const reason = bill.exchange_id ? 'refunds' : 'stock_now'
  return [
    debit(khataAccount(bill.party_id), difference),
    ...accountPayments.map(({ cash, paisa }) => credit({ cash, reason }, paisa)),
  ]
}

interface Correction {
  data: { field: keyof typeof correctionMemos; from: string | number; to: string | number; reason: string }
  /** What the owner's security list shows. Absent: the correction isn't listed there. */
  amount_paisa: Paisa | undefined
  units: Pick<UnitEvent, 'unit' | 'changes'>[]
  journalLines: JournalLine[]
}

/** Posts a correction on the bill's day, or today if that day is closed. */
async function bookCorrection(
  tx: Transaction,
  asker: Asker,
  bill: PurchaseBill,
  { data, amount_paisa, units, journalLines }: Correction,
) {
  const day = await chooseBookingDay(tx, asker.shop, bill.day)
  const document = { type: 'purchase', id: bill.id, no: bill.no } as const
  await postEntry(
    tx,
    asker,
    { type: 'purchase', document, day, party: bill.party_id, memo: correctionMemos[data.field] },
    journalLines,
  )
  await applyUnitEvents(
    tx,
    asker,
    units.map((event) => ({ ...event, type: 'corrected', document, data, day })),
  )
  await correctPartyMessage(tx, asker.shop, 'purchase', bill.id)
  await logActivity(tx, asker, {
    action: 'update',
    entity: 'purchase',
    ref: bill.no,
    ...(amount_paisa && {
      amount_paisa: Math.abs(amount_paisa),
      security: {
        kind: 'reversal',
        before: data.from,
        after: data.to,
        reason: data.reason,
        amount_paisa,
        link: { type: 'purchase', id: bill.id },
      },
    }),
  })
}

interface PurchaseBill extends LiveBill {
  party_id: string
  day: Day
  /** What was paid in money after the purchase. What the seller's own debts have paid isn't included. */
  paid_later_paisa: Paisa
  /**
   * The highest amount that can be recorded as paid: what was paid with the bill, what is still due, and what the seller's own
   * debts have paid. If the shop has paid this last part in money instead, the seller owes those debts again.
   */
  max_paid_paisa: Paisa
}

async function readPurchaseBill(tx: Transaction, shop: string, id: string): Promise<PurchaseBill> {
  const bill = await readLiveBill(tx, shop, 'purchase', id)
  const details = await tx.one<Omit<PurchaseBill, keyof LiveBill> & { party_id: string }>(sql`
    select purchase.party_id, purchase.day, paid_in_money as paid_later_paisa,
      paid_paisa + due_paisa - credit_paisa + set_off as max_paid_paisa
    from purchase ${withDebt('purchase')} cross join lateral (
      select coalesce(sum(amount_paisa) filter (where not paid_by_document), 0)::bigint as paid_in_money,
        coalesce(sum(amount_paisa) filter (where paid_by_document), 0)::bigint as set_off
      from ${laterPayments} later where later.shop_id = purchase.shop_id and later.document_id = purchase.id
    ) paid
    where purchase.shop_id = ${shop} and purchase.id = ${id}`)
  return { ...bill, ...details }
}

const listBoughtUnits = (tx: Transaction, shop: string, purchaseId: string) =>
  listUnits(
    tx,
    shop,
    sql`id = any(array(select device_id from purchase_line where shop_id = ${shop} and purchase_id = ${purchaseId}))`,
  )

const khataAccount = (party: string) => ({ party, movement: 'udhaar_taken' }) as const
