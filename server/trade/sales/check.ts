import type { z } from 'zod'
import { type Day, shopDay } from '../../../contract/days.ts'
import type { PaymentDetails } from '../../../contract/money/payments.ts'
import { type Paisa, toPaisa, toRupees } from '../../../contract/money.ts'
import { minReasonLength } from '../../../contract/reasons.ts'
import { isOnShelf, isSaleBlockedByLock } from '../../../contract/stock/values.ts'
import {
  calculateSaleTotals,
  discountedPaisa,
  type EditedSale,
  findSavedLine,
  type SaleTotals,
  sumUpLines,
} from '../../../contract/trade/sale-totals.ts'
import type { SaleRequest } from '../../../contract/trade/sales.ts'
import { dueDates, dueDayOfMonth, equalInstallment, isValidPlan } from '../../../contract/trade/schedule.ts'
import { itemLabelSql } from '../../accessories/item-sql.ts'
import { assignMovesToLines } from '../../accessories/moves.ts'
import { planMoves } from '../../accessories/plan-moves.ts'
import { readKhata } from '../../books/khata.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, canManage } from '../../core/http/requests.ts'
import { shopDaySql } from '../../core/periods.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { billsBalancePaisaSql } from '../../parties/parties.ts'
import { type Approver, approvePrice, type Offer, priceRefusal } from '../../stock/price-rules.ts'
import {
  describeReservation,
  describeUnitState,
  formatUnitName,
  readUnits,
  type Unit,
} from '../../stock/units.ts'
import {
  type BillOptions,
  checkPaidAmount,
  formatRupees,
  isNearlySameAmount,
  refuseTooLargeAmount,
} from '../bills.ts'
import { type CarriedReturns, carriedLineTotals, refuseOtherPartyOrDay } from '../carried-returns.ts'

/* Checks a sale before it is saved. */

export type NewSale = z.output<typeof SaleRequest>

export type UnitLine = NewSale['devices'][number] & {
  unit: Unit
  price_paisa: Paisa
  /** The valid asking price: the new one if this sale changes it. */
  asking_paisa: Paisa | null
}

export interface SaleOptions extends BillOptions {
  /** The result of `checkOwnerPin`. Absent if the form has no field for a PIN. */
  approver?: Approver | null
  /** The unit that is sold to the person who has it on amanat. The caller closes the loan. */
  loanedUnitId?: string | undefined
}

export type CheckedSale = Awaited<ReturnType<typeof checkSale>>

/** Checks the request and calculates everything that will be saved. Writes nothing. */
export async function checkSale(tx: Transaction, asker: Asker, request: NewSale, options: SaleOptions) {
  const { shop } = asker
  const at = options.replacedBill?.at ?? asker.at
  const day = shopDay(at)
  const customer = request.party_id ? await readKhata(tx, shop, request.party_id) : null
  const party = customer?.id ?? null
  const previousSale = options.replacedBill && (await readPreviousSale(tx, shop, options.replacedBill.id))
  const units = await readUnitLines(tx, asker, request, options.loanedUnitId)
  const otherLines = await readOtherLines(tx, asker, request, previousSale)

  const totalsInput = {
    ...request,
    edited: previousSale,
    usesSeenTax: Boolean(asker.madeAt),
    units: units.map((line) => ({ ...line, category: line.unit.category })),
    misc: otherLines.map(({ item, ...line }) => ({
      ...line,
      tax_rate: item?.tax_rate,
      tax_inclusive: item?.tax_inclusive,
    })),
  }
  const settings = await readShopSettings(tx, shop)
  const totals = calculateSaleTotals(totalsInput, settings)
  const isSeenTotal =
    request.total == null || isNearlySameAmount(toPaisa(totals.total), toPaisa(request.total))
  if (!isSeenTotal && !asker.madeAt) throw new Refusal('preview_stale')
  const carriedReturns = options.replacedBill?.carriedReturns
  const paidForReturned = carriedReturns?.paid_paisa ?? 0
  const amounts = checkPayment(request, totals, options.exchange?.trade_in_paisa ?? 0, paidForReturned)
  const plan = checkInstallmentPlan(request, amounts.open, day)
  if (party && !options.replacedBill) await checkCustomerMoney(tx, asker, party, request, amounts.tradeIn)

  const itemLines = otherLines.filter((line) => line.item)
  const itemMoves = itemLines.map((line) => ({ item: line.item!.id, out: line.qty }))
  const movePlan = await planMoves(
    tx,
    asker,
    { reason: 'sale', party, replaces: options.replacedBill?.id },
    itemMoves,
  )
  const moveByLine = assignMovesToLines(itemLines, movePlan.plannedMoves)
  const costedLines = otherLines.map((line) => {
    const move = moveByLine.get(line)
    return { ...line, movement_id: move?.id ?? null, cost_paisa: 0 - (move?.value_paisa ?? 0) }
  })
  const pricedLines = listPricedLines(totals, units, costedLines)
  // Check the prices after everything else. Otherwise a salesman could find out the cost with a sale that is refused in any case:
  // which refusal he gets would depend on the cost.
  const approvals = await checkPrices(tx, asker, request, units, pricedLines, options.approver)
  const sale = {
    request,
    edited: previousSale,
    at,
    day,
    party,
    party_name: customer?.name ?? null,
    units,
    otherLines: costedLines,
    plannedMoves: movePlan,
    totals,
    ...amounts,
    plan,
    approvals,
  }
  if (!carriedReturns) return sale
  refuseOtherPartyOrDay(carriedReturns, party, day)
  return { ...sale, ...addCarriedReturns(totals, amounts, carriedReturns) }
}

/** Adds the lines that the customer has already returned to the totals of an edited sale. */
function addCarriedReturns(newTotals: SaleTotals, amounts: { paid: Paisa }, carriedReturns: CarriedReturns) {
  const totals = sumUpLines([...newTotals.lines, ...carriedLineTotals(carriedReturns)])
  const [total, paid] = [toPaisa(totals.total), amounts.paid + carriedReturns.paid_paisa]
  return { totals, total, paid, open: total - paid }
}

interface PreviousSale extends EditedSale {
  tendered_paisa: Paisa | null
  override_reason: string | null
  /** `terms`: the item's lowest price and its warranty on the day of the sale. */
  lines: (EditedSale['lines'][number] & {
    terms: Pick<SoldItem, 'min_price_paisa' | 'warranty_days' | 'warranty_terms'>
  })[]
}

/** Reads the tax, the prices and the lines of an edited bill, which its new version takes over. */
const readPreviousSale = (tx: Transaction, shop: string, id: string) =>
  tx.one<PreviousSale>(sql`
    select tax_rate, tendered_paisa, override_reason, (
      select coalesce(json_agg(json_build_object(
        'id', line.id, 'device_id', device_id, 'accessory_id', item_id, 'tax_rate', line.tax_rate, 'tax_inclusive', tax_inclusive,
        'line_total', rupees(qty * unit_price_paisa), 'discount', rupees(line.discount_paisa), 'net_total', rupees(net_total_paisa),
        'terms', json_build_object('min_price_paisa', asking_paisa, 'warranty_days', warranty_days, 'warranty_terms', warranty_terms)
      ) order by position), '[]')
      from sale_line line where line.shop_id = sale.shop_id and sale_id = sale.id and return_id is null
    ) as lines
    from sale where shop_id = ${shop} and id = ${id}`)

/** Reads the units of a sale, and refuses those that this user can't sell to this customer now. */
async function readUnitLines(
  tx: Transaction,
  asker: Asker,
  request: NewSale,
  loanedUnitId: string | undefined,
): Promise<UnitLine[]> {
  const units = await readOfferedUnits(
    tx,
    asker,
    request.devices.map((line) => line.device_id),
  )
  return request.devices.map((line, index) => {
    const unit = units[index]!
    refuseUnsellableUnit(asker, unit, request, loanedUnitId)
    // Refuse the sale if the asking price has changed since the screen showed it. A late write isn't refused, because the customer
    // has already left with the goods.
    if (
      line.seen_asking_price != null &&
      !asker.madeAt &&
      toPaisa(line.seen_asking_price) !== (unit.asking_paisa ?? 0)
    )
      throw new Refusal('asking_changed', { unit: formatUnitName(unit) })
    const asking_paisa =
      line.new_asking_price == null ? unit.asking_paisa : toPaisa(line.new_asking_price) || null
    return { ...line, unit, price_paisa: toPaisa(line.price), asking_paisa }
  })
}

/**
 * Reads the units of a sale. For a late write, `asking_paisa` is the lowest price that was asked since the morning of its day: the
 * device may have been offline since then, and showed that price. `null`: at some time since, the unit had no price.
 */
async function readOfferedUnits(
  tx: Transaction,
  { shop, day, madeAt }: Asker,
  ids: string[],
): Promise<Unit[]> {
  const units = await readUnits(tx, shop, ids)
  if (!madeAt) return units
  // Use the day on which the sale is booked, not `madeAt`: on a closed day, a salesman could otherwise claim any old price.
  const lowestPrices = await tx.list<Pick<Unit, 'id' | 'asking_paisa'>>(sql`
    select device.id,
      nullif(least(coalesce(asking_paisa, 0), min(coalesce((data ->> 'from')::numeric * 100, 0))::bigint), 0) as asking_paisa
    from device join device_event event on event.shop_id = device.shop_id and device_id = device.id
    where device.shop_id = ${shop} and device.id = any(${ids}::uuid[]) and type = 'price_changed' and not reversed and event.day >= ${day}
    group by device.id, asking_paisa`)
  return units.map((unit) => ({ ...unit, ...lowestPrices.find(({ id }) => id === unit.id) }))
}

/**
 * Refuses a unit that isn't on the shelf, is locked or is reserved for somebody else. With an open ID check, it is only sold with a
 * reason, and a flagged one only by the owner.
 */
function refuseUnsellableUnit(
  asker: Asker,
  unit: Unit,
  { party_id, override_reason }: NewSale,
  loanedUnitId: string | undefined,
) {
  const createRefusal = (state?: [string, string]) =>
    new Refusal('not_sellable', describeUnitState(unit, state))
  if (!isOnShelf(unit.status) && unit.id !== loanedUnitId) throw createRefusal()
  if (unit.reserved_party_id && unit.reserved_party_id !== party_id)
    throw createRefusal(describeReservation(unit))
  if (isSaleBlockedByLock(unit)) throw createRefusal(['still locked', 'ابھی لاک ہے'])
  if (
    unit.verification_status === 'flagged' &&
    (asker.user.role !== 'owner' || (override_reason ?? '').length < minReasonLength)
  )
    throw new Refusal('device_flagged', describeUnitState(unit))
  if (unit.verification_status === 'pending' && !override_reason)
    throw createRefusal(['waiting for its ID check', 'شناختی کارڈ چیک کے انتظار میں ہے'])
}

interface SoldItem {
  id: string
  label: string
  min_price_paisa: Paisa | null
  warranty_days: number
  warranty_terms: string | null
  tax_rate: number | null
  tax_inclusive: boolean | null
}

type OtherLine = NewSale['misc'][number] & { item: SoldItem | undefined; price_paisa: Paisa }
type CostedLine = OtherLine & { cost_paisa: Paisa }

/**
 * Reads the lines without a unit. In an edited bill, an item keeps its old lowest price and warranty. For a late write, the
 * lowest price is the lowest one that was valid since the morning of the sale's day, as for units.
 */
async function readOtherLines(
  tx: Transaction,
  { shop, day, madeAt }: Asker,
  { misc }: NewSale,
  previousSale: PreviousSale | undefined,
): Promise<OtherLine[]> {
  const ids = misc.flatMap((line) => line.accessory_id ?? [])
  const items = ids.length
    ? await tx.list<SoldItem>(sql`
        select id, ${itemLabelSql} as label, nullif(least(coalesce(min_price_paisa, 0), (
            select min(coalesce(old_paisa, 0)) from item_price_change change
            where ${madeAt !== undefined} and change.shop_id = item.shop_id and item_id = item.id and field = 'min_price' and ${shopDaySql(sql`change.at`)} >= ${day}
          )), 0) as min_price_paisa, warranty_days, warranty_terms, tax_rate, tax_inclusive
        from item where shop_id = ${shop} and id = any(${ids}::uuid[])`)
    : []
  return misc.map((line) => {
    const item = items.find(({ id }) => id === line.accessory_id)
    if (line.accessory_id && !item) throw new Refusal('not_found')
    const previousLine = previousSale && findSavedLine(previousSale.lines, line)
    return {
      ...line,
      item: item && { ...item, ...previousLine?.terms },
      price_paisa: toPaisa(line.unit_price),
    }
  })
}

interface PricedLine extends Offer {
  /** The asking price of a unit, or the lowest price of an item. */
  lowest_paisa: Paisa
  cost_paisa: Paisa
}

/** Lists each line with the price to which the price rules apply: the price after the line's share of the discount. */
function listPricedLines(totals: SaleTotals, units: UnitLine[], otherLines: CostedLine[]): PricedLine[] {
  const lines = [
    ...units.map(({ unit, asking_paisa }) => ({
      entity: 'device' as const,
      name: formatUnitName(unit),
      lowest_paisa: asking_paisa ?? 0,
      cost_paisa: unit.cost_paisa,
    })),
    ...otherLines.map(({ item, description, qty, cost_paisa }) => ({
      entity: 'accessory' as const,
      name: item?.label ?? description,
      lowest_paisa: qty * (item?.min_price_paisa ?? 0),
      cost_paisa,
    })),
  ]
  return lines.map((line, index) => ({ ...line, paisa: discountedPaisa(totals.lines[index]!) }))
}

/**
 * Checks whether the user may sell at these prices. If he needed an owner's PIN, returns that owner: `billApprover` for the bill,
 * `askingPriceApprover` for a changed asking price.
 */
async function checkPrices(
  tx: Transaction,
  asker: Asker,
  request: NewSale,
  units: UnitLine[],
  pricedLines: PricedLine[],
  approver: Approver | null | undefined,
) {
  if (canManage(asker)) {
    // Check only units: the screen has no checkbox to confirm an item's price below cost.
    const lineBelowCost = pricedLines.slice(0, units.length).find((line) => line.paisa < line.cost_paisa)
    if (lineBelowCost && !request.below_cost_ok) throw new Refusal('below_cost', { what: lineBelowCost.name })
    return { askingPriceApprover: null, billApprover: null }
  }
  const repricedUnitIndex = units.findIndex((line) => line.asking_paisa !== line.unit.asking_paisa)
  const lineBelowMinimum = pricedLines.find((line) => line.paisa < line.lowest_paisa)
  const askingPriceApprover =
    repricedUnitIndex >= 0
      ? await approvePrice(tx, asker, 'asking_change', pricedLines[repricedUnitIndex]!, approver)
      : null
  const lowPriceApprover = lineBelowMinimum
    ? await approvePrice(tx, asker, 'below_asking', lineBelowMinimum, approver)
    : null
  // Check the cost last, so that only a user who may sell at this price learns that it is below cost.
  const lineBelowCost = pricedLines.find((line) => line.paisa < line.cost_paisa)
  if (lineBelowCost) throw priceRefusal(lineBelowCost)
  return { askingPriceApprover, billApprover: lowPriceApprover ?? askingPriceApprover }
}

/** Returns what is paid with the bill, what stays unpaid, and other money received at the same time. */
function checkPayment(request: NewSale, totals: SaleTotals, tradeIn: Paisa, paidForReturned: Paisa) {
  refuseTooLargeAmount(Math.max(totals.subtotal, totals.total))
  const total = toPaisa(totals.total)
  const paid = checkPaidAmount(total, tradeIn, toPaisa(request.paid))
  const moneyAboveBill = checkMoneyAboveBill(request, total - tradeIn, paid, paidForReturned)
  refuseTooLargeAmount(toRupees(moneyAboveBill.advance))
  return { total, tradeIn, paid, open: total - tradeIn - paid, ...moneyAboveBill }
}

/**
 * Checks the other money that a customer pays with a sale: change that the shop keeps to pay off his old udhaar, and money from
 * abroad above the bill. For money from abroad, `paid` must be the amount that was sent, or the whole bill if more was sent.
 * `paidForReturned`: for an edit, how much of the money was for goods that the customer has returned since.
 */
function checkMoneyAboveBill(request: NewSale, toPay: Paisa, paid: Paisa, paidForReturned: Paisa) {
  const { party_id, payment } = request
  if (paid < toPay && !party_id) throw new Refusal('udhaar_needs_customer')
  // `khata_adjust`: change that the customer has left to pay his old udhaar. What exceeds the udhaar becomes his advance.
  const keptChange = toPaisa(request.khata_adjust ?? 0)
  if (keptChange && (!party_id || keptChange > toPaisa(request.cash_tendered ?? 0) - paid))
    throw new Refusal('change_too_small')
  const advance = excessFromAbroad(payment, paid + paidForReturned)
  if (Math.abs(Math.min(advance, toPay - paid)) >= 100)
    throw new Refusal('not_as_sent', { sent: formatRupees(paid + advance), paid: formatRupees(paid) })
  if (advance && !party_id) throw new Refusal('advance_needs_customer')
  return { kept: keptChange, advance }
}

/**
 * Refuses a sale if its screen has promised to use more of the customer's money than he still has. A sale that was made offline
 * can't be refused anymore: what is missing stays as udhaar.
 */
async function checkCustomerMoney(
  tx: Transaction,
  { shop, madeAt }: Asker,
  party: string,
  { from_khata }: NewSale,
  tradeIn: Paisa,
) {
  if (!from_khata || madeAt) return
  const { balance_paisa } = await tx.one<{ balance_paisa: Paisa }>(sql`
    select ${billsBalancePaisaSql} as balance_paisa from party where shop_id = ${shop} and id = ${party}`)
  // In an exchange, the balance already includes the customer's old phone, which pays its part of the bill.
  if (toPaisa(from_khata) > -balance_paisa - tradeIn) throw new Refusal('customer_money_used')
}

/**
 * The money from abroad that exceeds what was paid with it on a bill. Negative: less was sent. A difference below one rupee comes
 * from rounding the exchange rate, and is ignored.
 */
export function excessFromAbroad(payment: PaymentDetails | null | undefined, paid: Paisa): Paisa {
  if (payment?.method !== 'remittance') return 0
  const excess = Math.round(payment.foreign_amount * payment.rate * 100) - paid
  return Math.abs(excess) < 100 ? 0 : excess
}

function checkInstallmentPlan(
  { installments: terms, party_id, devices }: NewSale,
  unpaidPaisa: Paisa,
  day: Day,
) {
  if (!terms) return undefined
  const plan = {
    ...terms,
    financed_paisa: unpaidPaisa,
    monthly_paisa: terms.monthly ? toPaisa(terms.monthly) : equalInstallment(unpaidPaisa, terms.months),
    due_day: dueDayOfMonth(terms.due_day, terms.first_due),
    first_due: dueDates(terms, day)[0]!,
  }
  if (!party_id || !devices.length || !isValidPlan(plan)) throw new Refusal('bad_plan')
  return plan
}
