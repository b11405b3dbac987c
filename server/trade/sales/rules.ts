import type { z } from 'zod'
import type { Day } from '../../../contract/days.ts'
import { type Paisa, sumOf, toPaisa } from '../../../contract/money.ts'
import { isOnShelf } from '../../../contract/stock/values.ts'
import type { SaleRequest } from '../../../contract/trade/sales.ts'
import { dueDayAfter, evenMonthly, isSoundPlan } from '../../../contract/trade/schedule.ts'
import { itemLabel } from '../../accessories/item-sql.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import { Refusal } from '../../core/http/refusal.ts'
import { type Asker, mayManage } from '../../core/http/requests.ts'
import { type Approver, approvePrice } from '../../stock/price-rules.ts'
import { keptFor, nameOf, readUnits, type Unit, wordsFor } from '../../stock/units.ts'

/* What must hold before a sale is saved. */

export type NewSale = z.output<typeof SaleRequest>

export type UnitLine = NewSale['devices'][number] & {
  unit: Unit
  price_paisa: Paisa
  /** The one that counts: the new one where this sale revises it. */
  asking_paisa: Paisa | null
}

/** Each with its unit, which this user may sell to this customer now. */
export async function readUnitLines(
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
  const refusal = (state?: [string, string]) => new Refusal('not_sellable', wordsFor(unit, state))
  if (!isOnShelf(unit.status) && unit.id !== fromLoan) throw refusal()
  if (unit.reserved_party_id && unit.reserved_party_id !== party_id) throw refusal(keptFor(unit))
  // A phone that is tied to one network still works, and one that was bought as locked is sold as such.
  const isLocked = Object.entries(unit.lock_checks ?? {}).some(
    ([item, answer]) => answer === 'not_cleared' && item !== 'carrier',
  )
  if (isLocked && !unit.lock_type) throw refusal(['still locked', 'ابھی لاک ہے'])
  if (
    unit.verification_status === 'flagged' &&
    (asker.user.role !== 'owner' || (override_reason ?? '').length < 3)
  )
    throw new Refusal('device_flagged', wordsFor(unit))
  if (unit.verification_status === 'pending' && !override_reason)
    throw refusal(['waiting for its ID check', 'شناختی کارڈ چیک کے انتظار میں ہے'])
}

interface SoldItem {
  id: string
  label: string
  min_price_paisa: Paisa | null
  warranty_days: number
  tax_rate: number | null
  tax_inclusive: boolean | null
}

export type OtherLine = NewSale['misc'][number] & { item: SoldItem | undefined; price_paisa: Paisa }

/** Items and typed lines, the former with what their item says of price, tax and warranty. */
export async function readOtherLines(tx: Transaction, shop: string, { misc }: NewSale): Promise<OtherLine[]> {
  const ids = misc.flatMap((line) => line.accessory_id ?? [])
  const items = ids.length
    ? await tx.list<SoldItem>(sql`
        select id, ${itemLabel} as label, min_price_paisa, warranty_days, tax_rate, tax_inclusive
        from item where shop_id = ${shop} and id = any(${ids}::uuid[])`)
    : []
  return misc.map((line) => {
    const item = items.find(({ id }) => id === line.accessory_id)
    if (line.accessory_id && !item) throw new Refusal('not_found')
    return { ...line, item, price_paisa: toPaisa(line.unit_price) }
  })
}

/** Answers the owner whose PIN it took, for the bill and for a revised asking price. No refusal names a cost. */
export async function checkPrices(
  tx: Transaction,
  asker: Asker,
  sale: NewSale,
  units: UnitLine[],
  others: (OtherLine & { cost_paisa: Paisa })[],
  pinOf: Approver | null | undefined,
) {
  const unitAtLoss = units.find((line) => line.price_paisa < line.unit.cost_paisa)
  const itemAtLoss = others.find((line) => line.qty * line.price_paisa < line.cost_paisa)
  const atLoss = unitAtLoss ? nameOf(unitAtLoss.unit) : itemAtLoss?.item?.label
  // First, so that nobody fetches the owner for a PIN that would not help.
  if (atLoss && !mayManage(asker)) throw new Refusal('approval_required', { what: atLoss })
  // The screen offers the tick for units only.
  if (unitAtLoss && !sale.below_cost_ok) throw new Refusal('below_cost', { what: nameOf(unitAtLoss.unit) })

  const revised = units.find((line) => line.asking_paisa !== line.unit.asking_paisa)
  const cheapUnit = units.find((line) => line.price_paisa < (line.asking_paisa ?? 0))
  const cheapItem = others.find((line) => line.price_paisa < (line.item?.min_price_paisa ?? 0))
  const cheap = cheapUnit ? nameOf(cheapUnit.unit) : cheapItem?.item?.label
  const ofRevision = revised
    ? await approvePrice(tx, asker, 'asking_change', nameOf(revised.unit), pinOf)
    : null
  const ofPrice = cheap ? await approvePrice(tx, asker, 'below_asking', cheap, pinOf) : null
  return { ofRevision, ofBill: ofPrice ?? ofRevision }
}

/** A discount is a lower price too: with it a salesman could give away what he may not price under its cost. */
export function checkDiscount(
  asker: Asker,
  { discount }: NewSale,
  net: Paisa,
  lines: { label: string; cost_paisa: Paisa }[],
) {
  if (discount > 0 && !mayManage(asker) && net < sumOf(lines, (line) => line.cost_paisa))
    throw new Refusal('approval_required', { what: lines[0]!.label })
}

/** What came beside the bill's own money: change that is kept against old udhaar, and too much from abroad. */
export function checkOtherMoney(sale: NewSale, toPay: Paisa, paid: Paisa) {
  const { party_id, payment } = sale
  if (paid < toPay && !party_id) throw new Refusal('udhaar_needs_customer')
  // He may owe less by now than when a phone without internet took it. The cash is in the drawer: the rest is his advance.
  const kept = toPaisa(sale.khata_adjust ?? 0)
  if (kept && (!party_id || kept > toPaisa(sale.cash_tendered ?? 0) - paid))
    throw new Refusal('change_too_small')
  const arrived =
    payment?.method === 'remittance' && paid === toPay
      ? Math.round(payment.foreign_amount * payment.rate * 100)
      : 0
  // Less than a rupee is the rate's rounding.
  const advance = arrived - paid >= 100 ? arrived - paid : 0
  if (advance && !party_id) throw new Refusal('advance_needs_customer')
  return { kept, advance }
}

export function checkPlan({ installments: terms, party_id, devices }: NewSale, rest_paisa: Paisa, day: Day) {
  if (!terms) return undefined
  const plan = {
    ...terms,
    rest_paisa,
    monthly_paisa: terms.monthly ? toPaisa(terms.monthly) : evenMonthly(rest_paisa, terms.months),
    first_due: terms.first_due ?? dueDayAfter(day, 1, terms.due_day),
  }
  if (!party_id || !devices.length || !isSoundPlan(plan)) throw new Refusal('bad_plan')
  return plan
}
