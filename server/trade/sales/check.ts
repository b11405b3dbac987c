import type { z } from 'zod'
import { type Day, shopDay } from '../../../contract/days.ts'
import { type Paisa, type Rupees, toPaisa, toRupees } from '../../../contract/money.ts'
import { minReasonLength } from '../../../contract/reasons.ts'
import { isHeldByLock, isOnShelf } from '../../../contract/stock/values.ts'
import {
  type EditedSale,
  judgedPaisa,
  type SaleTotals,
  saleTotals,
  sumUpLines,
} from '../../../contract/trade/sale-totals.ts'
import type { SaleRequest } from '../../../contract/trade/sales.ts'
import { dueDates, dueDayOf, evenMonthly, isSoundPlan } from '../../../contract/trade/schedule.ts'
import { itemLabel } from '../../accessories/item-sql.ts'
import { movesByLine } from '../../accessories/moves.ts'
import { planMoves } from '../../accessories/plan-moves.ts'
import { readKhata } from '../../books/khata.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, canManage } from '../../core/http/requests.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { type Approver, approvePrice, type Offer, priceRefusal } from '../../stock/price-rules.ts'
import { describeReservation, describeUnitState, nameOf, readUnits, type Unit } from '../../stock/units.ts'
import { type BillOptions, checkPaid, formatRupees, isSameSum, refuseTooLarge } from '../bills.ts'
import { type Carried, carriedTotals, refuseOtherTerms } from '../carried-returns.ts'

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
  fromLoan?: string | undefined
  /** For an edit: the total that its screen has shown. */
  seenTotal?: Rupees | null | undefined
}

export type CheckedSale = Awaited<ReturnType<typeof checkSale>>

/** Checks the request and calculates everything that will be saved. Writes nothing. */
export async function checkSale(tx: Transaction, asker: Asker, request: NewSale, options: SaleOptions) {
  const { shop } = asker
  const at = options.replaces?.at ?? asker.at
  const day = shopDay(at)
  const party = request.party_id ? (await readKhata(tx, shop, request.party_id)).id : null
  const edited = options.replaces && (await readSoldBefore(tx, shop, options.replaces.id))
  const units = await readUnitLines(tx, asker, request, options.fromLoan)
  const typed = await readOtherLines(tx, shop, request, edited)

  const sums = {
    ...request,
    units: units.map((line) => ({ ...line, category: line.unit.category })),
    misc: typed.map(({ item, ...line }) => ({
      ...line,
      tax_rate: item?.tax_rate,
      tax_inclusive: item?.tax_inclusive,
    })),
  }
  const settings = await readShopSettings(tx, shop)
  const totals = saleTotals({ ...sums, edited }, settings)
  if (edited) refuseOtherTotal(totals, options.seenTotal, saleTotals(sums, settings))
  const money = checkMoney(request, totals, options.exchange?.set_off_paisa ?? 0)
  const plan = checkPlan(request, money.open, day)

  const counted = typed.filter((line) => line.item)
  const moves = counted.map((line) => ({ item: line.item!.id, out: line.qty }))
  const pieces = await planMoves(tx, asker, { reason: 'sale', party, replaces: options.replaces?.id }, moves)
  const moveOf = movesByLine(counted, pieces.moved)
  const others = typed.map((line) => {
    const move = moveOf.get(line)
    return { ...line, movement_id: move?.id ?? null, cost_paisa: 0 - (move?.value_paisa ?? 0) }
  })
  const judged = listJudged(totals, units, others)
  const approved = await checkPrices(tx, asker, request, units, judged, options.approver)
  const sale = { request, edited, at, day, party, units, others, pieces, totals, ...money, plan, approved }
  const carried = options.replaces?.carried
  if (!carried) return sale
  refuseOtherTerms(carried, party, day)
  return { ...sale, ...withCarried(totals, money, carried) }
}

/** Adds the lines that the customer has already returned to the totals of an edited sale. */
function withCarried(kept: SaleTotals, money: { paid: Paisa }, carried: Carried) {
  const totals = sumUpLines([...kept.lines, ...carriedTotals(carried)])
  const [total, paid] = [toPaisa(totals.total), money.paid + carried.paid_paisa]
  return { totals, total, paid, open: total - paid }
}

/**
 * Refuses an edit if its total isn't the one that the screen has shown. The user may already have taken the shown amount from the
 * customer.
 */
function refuseOtherTotal({ total }: SaleTotals, seen: Rupees | null | undefined, today: SaleTotals) {
  if (!isSameSum(toPaisa(total), toPaisa(seen ?? today.total)))
    throw new Refusal(seen == null ? 'older_screen' : 'preview_stale')
}

interface SoldBefore extends EditedSale {
  tendered_paisa: Paisa | null
  override_reason: string | null
  /** `terms`: the item's lowest price and its warranty on the day of the sale. */
  lines: (EditedSale['lines'][number] & {
    terms: Pick<SoldItem, 'min_price_paisa' | 'warranty_days' | 'warranty_terms'>
  })[]
}

/** Reads the tax, the prices and the lines of an edited bill, which its new version takes over. */
const readSoldBefore = (tx: Transaction, shop: string, id: string) =>
  tx.one<SoldBefore>(sql`
    select tax_rate, tendered_paisa, override_reason, (
      select coalesce(json_agg(json_build_object(
        'device_id', device_id, 'accessory_id', item_id, 'description', label, 'tax_rate', line.tax_rate, 'tax_inclusive', tax_inclusive,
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
  sale: NewSale,
  fromLoan: string | undefined,
): Promise<UnitLine[]> {
  const units = await readUnits(
    tx,
    asker.shop,
    sale.devices.map((line) => line.device_id),
  )
  return sale.devices.map((line, index) => {
    const unit = units[index]!
    refuseUnsellable(asker, unit, sale, fromLoan)
    const asking_paisa =
      line.new_asking_price == null ? unit.asking_paisa : toPaisa(line.new_asking_price) || null
    return { ...line, unit, price_paisa: toPaisa(line.price), asking_paisa }
  })
}

function refuseUnsellable(
  asker: Asker,
  unit: Unit,
  { party_id, override_reason }: NewSale,
  fromLoan: string | undefined,
) {
  const refusal = (state?: [string, string]) => new Refusal('not_sellable', describeUnitState(unit, state))
  if (!isOnShelf(unit.status) && unit.id !== fromLoan) throw refusal()
  if (unit.reserved_party_id && unit.reserved_party_id !== party_id) throw refusal(describeReservation(unit))
  if (isHeldByLock(unit)) throw refusal(['still locked', 'ابھی لاک ہے'])
  if (
    unit.verification_status === 'flagged' &&
    (asker.user.role !== 'owner' || (override_reason ?? '').length < minReasonLength)
  )
    throw new Refusal('device_flagged', describeUnitState(unit))
  if (unit.verification_status === 'pending' && !override_reason)
    throw refusal(['waiting for its ID check', 'شناختی کارڈ چیک کے انتظار میں ہے'])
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

/** Reads the lines without a unit. In an edited bill, an item keeps its old lowest price and warranty. */
async function readOtherLines(
  tx: Transaction,
  shop: string,
  { misc }: NewSale,
  edited: SoldBefore | undefined,
): Promise<OtherLine[]> {
  const ids = misc.flatMap((line) => line.accessory_id ?? [])
  const items = ids.length
    ? await tx.list<SoldItem>(sql`
        select id, ${itemLabel} as label, min_price_paisa, warranty_days, warranty_terms, tax_rate, tax_inclusive
        from item where shop_id = ${shop} and id = any(${ids}::uuid[])`)
    : []
  return misc.map((line) => {
    const item = items.find(({ id }) => id === line.accessory_id)
    if (line.accessory_id && !item) throw new Refusal('not_found')
    const sold = edited?.lines.find((old) => old.accessory_id === line.accessory_id)
    return { ...line, item: item && { ...item, ...sold?.terms }, price_paisa: toPaisa(line.unit_price) }
  })
}

interface JudgedLine extends Offer {
  /** The asking price of a unit, or the lowest price of an item. */
  lowest_paisa: Paisa
  cost_paisa: Paisa
}

/** Lists each line with the price to which the price rules apply: the price after the line's share of the discount. */
function listJudged(totals: SaleTotals, units: UnitLine[], others: CostedLine[]): JudgedLine[] {
  const lines = [
    ...units.map(({ unit, asking_paisa }) => ({
      about: { entity: 'device' as const },
      name: nameOf(unit),
      lowest_paisa: asking_paisa ?? 0,
      cost_paisa: unit.cost_paisa,
    })),
    ...others.map(({ item, description, qty, cost_paisa }) => ({
      about: { entity: 'accessory' as const },
      name: item?.label ?? description,
      lowest_paisa: qty * (item?.min_price_paisa ?? 0),
      cost_paisa,
    })),
  ]
  return lines.map((line, at) => ({ ...line, paisa: judgedPaisa(totals.lines[at]!) }))
}

/**
 * Checks whether the user may sell at these prices. If he needed an owner's PIN, returns that owner: `ofBill` for the bill, `ofRevision` for a changed asking price.
 */
async function checkPrices(
  tx: Transaction,
  asker: Asker,
  sale: NewSale,
  units: UnitLine[],
  judged: JudgedLine[],
  pinOf: Approver | null | undefined,
) {
  if (canManage(asker)) {
    // Check only units: the screen has no checkbox to confirm an item's price below cost.
    const atLoss = judged.slice(0, units.length).find((line) => line.paisa < line.cost_paisa)
    if (atLoss && !sale.below_cost_ok) throw new Refusal('below_cost', { what: atLoss.name })
    return { ofRevision: null, ofBill: null }
  }
  const revised = units.findIndex((line) => line.asking_paisa !== line.unit.asking_paisa)
  const cheap = judged.find((line) => line.paisa < line.lowest_paisa)
  const ofRevision =
    revised >= 0 ? await approvePrice(tx, asker, 'asking_change', judged[revised]!, pinOf) : null
  const ofPrice = cheap ? await approvePrice(tx, asker, 'below_asking', cheap, pinOf) : null
  // Check the cost last, so that only a user who may sell at this price learns that it is below cost.
  const atLoss = judged.find((line) => line.paisa < line.cost_paisa)
  if (atLoss) throw priceRefusal(atLoss)
  return { ofRevision, ofBill: ofPrice ?? ofRevision }
}

/** Returns what is paid with the bill, what stays open, and other money received at the same time. */
function checkMoney(sale: NewSale, totals: SaleTotals, setOff: Paisa) {
  refuseTooLarge(Math.max(totals.subtotal, totals.total))
  const total = toPaisa(totals.total)
  const paid = checkPaid(total, setOff, toPaisa(sale.paid))
  const beside = checkOtherMoney(sale, total - setOff, paid)
  refuseTooLarge(toRupees(beside.advance))
  return { total, setOff, paid, open: total - setOff - paid, ...beside }
}

/**
 * Checks the other money that a customer pays with a sale: change that the shop keeps to pay off his old udhaar, and money from
 * abroad above the bill.
 */
function checkOtherMoney(sale: NewSale, toPay: Paisa, paid: Paisa) {
  const { party_id, payment } = sale
  if (paid < toPay && !party_id) throw new Refusal('udhaar_needs_customer')
  // `khata_adjust`: change that the customer has left to pay his old udhaar. What exceeds the udhaar becomes his advance.
  const kept = toPaisa(sale.khata_adjust ?? 0)
  if (kept && (!party_id || kept > toPaisa(sale.cash_tendered ?? 0) - paid))
    throw new Refusal('change_too_small')
  const arrived =
    payment?.method === 'remittance' ? Math.round(payment.foreign_amount * payment.rate * 100) : paid
  // Ignore differences below one rupee, because they come from rounding the exchange rate.
  const isOther = (paisa: Paisa) => Math.abs(paisa - paid) >= 100
  if (isOther(Math.min(arrived, toPay)))
    throw new Refusal('not_as_sent', { sent: formatRupees(arrived), paid: formatRupees(paid) })
  const advance = isOther(arrived) ? arrived - paid : 0
  if (advance && !party_id) throw new Refusal('advance_needs_customer')
  return { kept, advance }
}

function checkPlan({ installments: terms, party_id, devices }: NewSale, rest_paisa: Paisa, day: Day) {
  if (!terms) return undefined
  const plan = {
    ...terms,
    rest_paisa,
    monthly_paisa: terms.monthly ? toPaisa(terms.monthly) : evenMonthly(rest_paisa, terms.months),
    due_day: dueDayOf(terms.due_day, terms.first_due),
    first_due: dueDates(terms, day)[0]!,
  }
  if (!party_id || !devices.length || !isSoundPlan(plan)) throw new Refusal('bad_plan')
  return plan
}
