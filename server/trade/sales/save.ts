import { randomBytes, randomUUID } from 'node:crypto'
import { daysBetween, shopDay } from '../../../contract/days.ts'
import { type Paisa, sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import type { LineTotals } from '../../../contract/trade/sale-totals.ts'
import { authorColumns } from '../../core/activity.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import type { Asker } from '../../core/http/requests.ts'
import { saveSecurityEvents } from '../../core/security-events.ts'
import { createDebt, type NewDebt } from '../../money/debts.ts'
import { bookPayment, correctPayment, voidPayment } from '../../money/payments.ts'
import type { BoxItemHandover } from '../../stock/box-items.ts'
import { type BookedBill, runSaleFollowUps } from '../after-bills.ts'
import { idOfPaymentSavedWithSaleSql } from '../bill-sql.ts'
import { type BillOptions, insertBill } from '../bills.ts'
import { moveDebtToNewBill, moveReturnsToNewBill, returnedToKhataPaisa } from '../carried-returns.ts'
import { type CheckedSale, excessFromAbroad, type UnitLine } from './check.ts'
import { listPriceEvents } from './price-events.ts'

/** Saves a sale after its goods were moved and its journal entry was posted. */
export async function saveSale(
  tx: Transaction,
  asker: Asker,
  sale: CheckedSale,
  { id, no, cashAccountId }: { id: string; no: string; cashAccountId: string | null },
  options: BillOptions,
): Promise<BookedBill> {
  const { shop } = asker
  const { request, day, party, totals, plan } = sale
  const { replacedBill } = options
  const debt: NewDebt | null = party
    ? {
        type: 'invoice',
        document: { id, no },
        party,
        day,
        amount_paisa: sale.open - returnedToKhataPaisa(replacedBill?.carriedReturns),
        due_date: request.due_date ?? null,
      }
    : null
  if (replacedBill) await moveDebtToNewBill(tx, asker, replacedBill, debt)
  // The change that a customer leaves is meant for old udhaar. Save this payment before the new bill's debt exists, so that it
  // doesn't pay this bill.
  const change_payment_id = await bookPaymentAboveBill(tx, asker, party, sale.kept, {
    notes: `Change of ${no}`,
  })
  if (debt && !replacedBill) await createDebt(tx, asker, debt)

  const lines = listSaleLines(sale).map((line) => ({ ...line, id: randomUUID(), sale_id: id, day }))
  const bill = {
    id,
    no,
    party_id: party,
    day,
    total_paisa: sale.total,
    replaces_id: replacedBill?.id ?? null,
  }
  const row = {
    ...bill,
    at: sale.at,
    subtotal_paisa: toPaisa(totals.subtotal),
    discount_paisa: toPaisa(totals.discount),
    tax_rate: request.tax_rate,
    tax_paisa: toPaisa(totals.tax),
    cost_paisa: sumOf([...lines, ...(replacedBill?.carriedReturns?.lines ?? [])], (line) => line.cost_paisa),
    paid_paisa: sale.paid,
    trade_in_paisa: sale.tradeIn,
    payment: cashAccountId && request.payment ? JSON.stringify(request.payment) : null,
    cash_account_id: cashAccountId,
    tendered_paisa:
      request.cash_tendered == null
        ? cashTenderedBeforeEdit(sale, replacedBill)
        : toPaisa(request.cash_tendered),
    change_payment_id,
    advance_payment_id: await saveAdvance(tx, asker, sale, no, replacedBill),
    override_reason: sale.units.some(isIdCheckSkipped) ? request.override_reason : null,
    approved_by: sale.approvals.billApprover?.id ?? null,
    public_token: randomBytes(18).toString('base64url'),
    exchange_id: options.exchange?.id ?? null,
    ...authorColumns(asker, options.replacedBill),
  }
  await insertBill(tx, shop, 'sale', row, lines)
  if (replacedBill?.carriedReturns) await moveReturnsToNewBill(tx, shop, 'sale', replacedBill.id, id)
  if (plan)
    await tx.run(sql`
      insert into installment_plan
        (shop_id, sale_id, financed_paisa, months, monthly_paisa, due_day, first_due, guarantor_name, guarantor_phone, guarantor_cnic)
      values (${shop}, ${id}, ${plan.financed_paisa}, ${plan.months}, ${plan.monthly_paisa}, ${plan.due_day}, ${plan.first_due},
        ${plan.guarantor_name}, ${plan.guarantor_phone}, ${plan.guarantor_cnic})`)
  // An edit is possible if other money on the khata covers the plan. The new bill keeps the plan, because that money can be needed
  // elsewhere later. What the edit adds to the bill is paid with the last installment.
  else if (replacedBill && debt)
    await tx.run(sql`
      update installment_plan set sale_id = ${id}, financed_paisa = greatest(financed_paisa, ${debt.amount_paisa})
      where shop_id = ${shop} and sale_id = ${replacedBill.id} and cancelled_at is null`)
  await saveSecurityEvents(tx, asker, listPriceEvents(sale, bill, lines))
  await runSaleFollowUps(tx, asker, bill)
  return bill
}

/** Books money that a customer pays in addition to a bill as a payment of its own, and returns its id. `null`: there is none. */
const bookPaymentAboveBill = async (
  tx: Transaction,
  asker: Asker,
  party: string | null,
  amount_paisa: Paisa,
  payment: Pick<Parameters<typeof bookPayment>[2], 'notes' | 'details' | 'chosenDebts'>,
) =>
  party && amount_paisa
    ? (await bookPayment(tx, asker, { party, direction: 'in', amount_paisa, ...payment })).id
    : null

/**
 * Saves the money from abroad that exceeds the bill as a payment, and returns its id. If a user has corrected or deleted that payment
 * since, an edit of the bill changes it only by the difference, unless the bill now says that another amount was sent.
 */
async function saveAdvance(
  tx: Transaction,
  asker: Asker,
  { party, advance, request }: CheckedSale,
  no: string,
  replacedBill: BillOptions['replacedBill'],
): Promise<string | null> {
  const notes = `Above ${no}`
  const previousPayment =
    replacedBill &&
    (await tx.find<{ id: string; amount_paisa: Paisa; reason: string }>(sql`
      select payment.id, amount_paisa, sale.void_reason as reason
      from sale join payment on payment.shop_id = sale.shop_id and payment.id = ${idOfPaymentSavedWithSaleSql('advance_payment_id')}
      where sale.shop_id = ${asker.shop} and sale.id = ${replacedBill.id}`))
  const isSameAmountSent = excessFromAbroad(replacedBill?.payment, 0) === excessFromAbroad(request.payment, 0)
  const previousAdvance = excessFromAbroad(replacedBill?.payment, replacedBill?.paid_paisa ?? 0)
  const amount = isSameAmountSent
    ? Math.max(0, (previousPayment?.amount_paisa ?? 0) + advance - previousAdvance)
    : advance
  if (previousPayment) {
    const { id, reason } = previousPayment
    const isSameCustomer = replacedBill.party_id === party
    if (isSameCustomer && amount === previousPayment.amount_paisa) return id
    if (isSameCustomer && amount)
      return (await correctPayment(tx, asker, { id, amount: toRupees(amount), notes, reason })).id
    await voidPayment(tx, asker, { id, reason })
  }
  const details = request.payment ?? null
  return bookPaymentAboveBill(tx, asker, party, amount, { notes, details, chosenDebts: [] })
}

/** An edited bill keeps the cash that the customer gave, as long as he has paid the same amount in cash. */
const cashTenderedBeforeEdit = (
  { request, edited: previousSale, paid }: CheckedSale,
  replacedBill: BillOptions['replacedBill'],
) => (!request.payment && paid === replacedBill?.paid_paisa ? (previousSale?.tendered_paisa ?? null) : null)

/** Lists units first, then the other lines, in the same order as the totals. */
function listSaleLines({ units, otherLines, totals, day }: CheckedSale) {
  return [
    ...units.map((line) => ({
      ...lineDefaults,
      device_id: line.unit.id,
      round: line.unit.round,
      label: line.unit.label,
      unit_price_paisa: line.price_paisa,
      cost_paisa: line.unit.cost_paisa,
      asking_paisa: line.asking_paisa,
      warranty_days: line.warranty_days,
      accessories: splitBoxItems(line),
      faults: line.unit.faults,
      lock_type: line.unit.lock_type,
      condition: line.unit.condition,
      days_in_stock: Math.max(0, daysBetween(shopDay(new Date(line.unit.came_in_at)), day)),
    })),
    ...otherLines.map((line) => ({
      ...lineDefaults,
      item_id: line.item?.id ?? null,
      movement_id: line.movement_id,
      qty: line.qty,
      label: line.description,
      unit_price_paisa: line.price_paisa,
      cost_paisa: line.cost_paisa,
      asking_paisa: line.item?.min_price_paisa ?? null,
      warranty_days: line.item?.warranty_days ?? 0,
      warranty_terms: line.item?.warranty_terms ?? null,
    })),
  ].map((line, position) => ({ ...line, position, ...taxColumns(totals.lines[position]!) }))
}

const lineDefaults = {
  warranty_terms: null,
  device_id: null,
  round: null,
  item_id: null,
  movement_id: null,
  qty: 1,
  accessories: null,
  faults: null,
  lock_type: null,
  condition: null,
  days_in_stock: null,
}

const taxColumns = (line: LineTotals) => ({
  discount_paisa: toPaisa(line.discount),
  tax_rate: line.rate,
  tax_inclusive: line.inclusive,
  tax_paisa: toPaisa(line.tax),
  net_total_paisa: toPaisa(line.net_total),
})

export const isIdCheckSkipped = ({ unit }: UnitLine) =>
  unit.verification_status === 'pending' || unit.verification_status === 'flagged'

/** Returns the box items that the customer got and those that the shop owes him. A box item in both lists counts as given. */
export function splitBoxItems(line: UnitLine): BoxItemHandover {
  const given = [...new Set(line.accessories_given)]
  const owedByKind = new Map(
    line.accessories_pending.map(({ kind, promised_at }) => [
      kind,
      { kind, promised_at: promised_at ?? null },
    ]),
  )
  return { given, pending: [...owedByKind.values()].filter(({ kind }) => !given.includes(kind)) }
}
