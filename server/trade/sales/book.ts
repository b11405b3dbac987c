import { randomBytes, randomUUID } from 'node:crypto'
import { daysBetween, shopDay } from '../../../contract/days.ts'
import { type Paisa, sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import { type LineTotals, roundTax, saleTotals } from '../../../contract/trade/sale-totals.ts'
import { moveItems } from '../../accessories/moves.ts'
import { accountFor } from '../../books/cash-accounts.ts'
import { readKhata } from '../../books/khata.ts'
import { credit, debit, post } from '../../books/ledger.ts'
import { sql, type Transaction } from '../../core/database/database.ts'
import type { Asker } from '../../core/http/requests.ts'
import { nextNumber } from '../../core/numbers.ts'
import { readShopSettings } from '../../core/shop-settings.ts'
import { openDebt } from '../../money/debts.ts'
import { bookPayment } from '../../money/payments.ts'
import { type HandedOver, handOverBoxItems } from '../../stock/box-items.ts'
import { recordUnitEvents } from '../../stock/moves.ts'
import type { Approver } from '../../stock/price-rules.ts'
import { recordSkippedChecks } from '../../stock/skipped-checks.ts'
import { afterSale, type BookedBill } from '../after-bills.ts'
import { type BillOptions, checkPaid, insertBill, paisaOrNull, refuseTooLarge } from '../bills.ts'
import {
  checkDiscount,
  checkOtherMoney,
  checkPlan,
  checkPrices,
  type NewSale,
  readOtherLines,
  readUnitLines,
  type UnitLine,
} from './rules.ts'

export interface SaleOptions extends BillOptions {
  /** What `checkOwnerPin` answered. Left out by a form that has no field for a PIN. */
  approver?: Approver | null
  /** The unit that is on amanat, and is sold from there. Closing the loan is the caller's. */
  fromLoan?: string | undefined
}

export async function nextSaleNumber(tx: Transaction, shop: string, prefix?: string) {
  const letters = prefix ?? (await readShopSettings(tx, shop)).invoice_prefix
  return nextNumber(tx, shop, 'invoice', letters.toUpperCase() || 'INV')
}

/** The one door for sold goods: bill, stock, money and the customer's khata. Other callers make their request by `SaleRequest.parse`. */
export async function bookSale(
  tx: Transaction,
  asker: Asker,
  request: NewSale,
  options: SaleOptions = {},
): Promise<BookedBill> {
  const { shop } = asker
  const at = options.replaces?.at ?? asker.at
  const day = shopDay(at)
  const party = request.party_id ? (await readKhata(tx, shop, request.party_id)).id : null
  const settings = await readShopSettings(tx, shop)
  const units = await readUnitLines(tx, asker, request, options.fromLoan)
  const typed = await readOtherLines(tx, shop, request)

  const totals = saleTotals(
    {
      ...request,
      units: units.map(({ price, unit }) => ({ price, category: unit.category })),
      misc: typed.map(({ qty, unit_price, item }) => ({
        qty,
        unit_price,
        tax_rate: item?.tax_rate,
        tax_inclusive: item?.tax_inclusive,
      })),
    },
    settings,
  )
  refuseTooLarge(Math.max(totals.subtotal, totals.total))
  const total = toPaisa(totals.total)
  const tax = toPaisa(totals.tax)
  const setOff = options.exchange?.set_off_paisa ?? 0
  const paid = checkPaid(total, setOff, toPaisa(request.paid))
  const { kept, advance } = checkOtherMoney(request, total - setOff, paid)
  refuseTooLarge(toRupees(advance))
  const plan = checkPlan(request, total - setOff - paid, day)

  const id = randomUUID()
  const document = {
    type: 'invoice',
    id,
    no: options.no ?? (await nextSaleNumber(tx, shop, settings.invoice_prefix)),
  } as const
  // Before the prices are judged: what pieces cost is known once they are taken.
  const counted = typed.filter((line) => line.item)
  const moved = await moveItems(
    tx,
    asker,
    { reason: 'sale', document, day, party },
    counted.map((line) => ({ item: line.item!.id, out: line.qty })),
  )
  const others = typed.map((line) => {
    const move = moved[counted.indexOf(line)]
    return { ...line, movement_id: move?.id ?? null, cost_paisa: Math.abs(move?.value_paisa ?? 0) }
  })
  const approved = await checkPrices(tx, asker, request, units, others, options.approver)
  await handOverUnits(
    tx,
    asker,
    units,
    { document, day, party },
    { ...approved, reason: request.override_reason },
  )

  const lines = [
    ...units.map((line) => ({
      ...blankLine,
      device_id: line.unit.id,
      round: line.unit.round,
      label: line.unit.label,
      unit_price_paisa: line.price_paisa,
      cost_paisa: line.unit.cost_paisa,
      asking_paisa: line.asking_paisa,
      warranty_days: line.warranty_days,
      accessories: boxItemsOf(line),
      faults: line.unit.faults,
      lock_type: line.unit.lock_type,
      condition: line.unit.condition,
      days_in_stock: Math.max(0, daysBetween(shopDay(new Date(line.unit.came_in_at)), day)),
    })),
    ...others.map((line) => ({
      ...blankLine,
      item_id: line.item?.id ?? null,
      movement_id: line.movement_id,
      qty: line.qty,
      label: line.description,
      unit_price_paisa: line.price_paisa,
      cost_paisa: line.cost_paisa,
      asking_paisa: line.item?.min_price_paisa ?? null,
      warranty_days: line.item?.warranty_days ?? 0,
    })),
  ].map((line, position) => ({
    ...line,
    id: randomUUID(),
    sale_id: id,
    position,
    day,
    ...taxColumns(totals.lines[position]!),
  }))
  checkDiscount(asker, request, total - tax, lines)
  const cost = sumOf(lines, (line) => line.cost_paisa)

  const cash = paid ? await accountFor(tx, shop, asker.day, request.payment) : null
  const listed = sumOf(totals.lines, withoutTax)
  const khata = party ? ({ party, movement: 'udhaar_given' } as const) : null
  await post(tx, asker, { type: 'invoice', document, day, party }, [
    ...(khata ? [debit(khata, total), credit(khata, paid)] : []),
    ...(cash ? [debit({ cash, reason: 'sales_now' }, paid)] : []),
    debit('discounts', listed - (total - tax)),
    credit('sales', listed),
    credit('tax_payable', tax),
    debit('cogs', cost),
    ...units.map(({ unit }) => credit({ unit: unit.id }, unit.cost_paisa)),
    ...moved.map(({ item, value_paisa }) => debit({ item }, value_paisa)),
  ])
  if (party)
    await openDebt(tx, asker, {
      type: 'invoice',
      document,
      party,
      day,
      amount_paisa: total - setOff - paid,
      due_date: request.due_date ?? null,
    })
  const take = async (
    amount_paisa: Paisa,
    payment: Pick<Parameters<typeof bookPayment>[2], 'notes' | 'details' | 'pays'>,
  ) =>
    party && amount_paisa
      ? (await bookPayment(tx, asker, { party, direction: 'in', amount_paisa, ...payment })).id
      : null

  const bill = {
    id,
    no: document.no,
    party_id: party,
    total_paisa: total,
    replaces_id: options.replaces?.id ?? null,
  }
  const row = {
    ...bill,
    day,
    at,
    subtotal_paisa: toPaisa(totals.subtotal),
    discount_paisa: toPaisa(totals.discount),
    tax_rate: request.tax_rate,
    tax_paisa: tax,
    cost_paisa: cost,
    paid_paisa: paid,
    set_off_paisa: setOff,
    payment: cash && request.payment ? JSON.stringify(request.payment) : null,
    cash_account_id: cash,
    tendered_paisa: paisaOrNull(request.cash_tendered),
    change_payment_id: await take(kept, { notes: `Change of ${document.no}` }),
    advance_payment_id: await take(advance, {
      notes: `Above ${document.no}`,
      details: request.payment ?? null,
      pays: [],
    }),
    override_reason: units.some(isUnchecked) ? request.override_reason : null,
    approved_by: approved.ofBill?.id ?? null,
    public_token: randomBytes(18).toString('base64url'),
    exchange_id: options.exchange?.id ?? null,
    user_id: asker.user.id,
  }
  await insertBill(tx, shop, 'sale', row, lines)
  if (plan)
    await tx.run(sql`
      insert into installment_plan
        (shop_id, sale_id, rest_paisa, months, monthly_paisa, due_day, first_due, guarantor_name, guarantor_phone, guarantor_cnic)
      values (${shop}, ${id}, ${plan.rest_paisa}, ${plan.months}, ${plan.monthly_paisa}, ${plan.due_day}, ${plan.first_due},
        ${plan.guarantor_name}, ${plan.guarantor_phone}, ${plan.guarantor_cnic})`)
  await afterSale(tx, asker, bill)
  return bill
}

const blankLine = {
  ...{ device_id: null, round: null, item_id: null, movement_id: null, qty: 1 },
  ...{ accessories: null, faults: null, lock_type: null, condition: null, days_in_stock: null },
}

const taxColumns = (line: LineTotals) => ({
  discount_paisa: toPaisa(line.discount),
  tax_rate: line.rate,
  tax_inclusive: line.inclusive,
  tax_paisa: toPaisa(line.tax),
  net_total_paisa: toPaisa(line.net_total),
})

/** The books take sales and discounts without the tax that a price holds. */
const withoutTax = ({ amount, rate, inclusive }: LineTotals): Paisa =>
  toPaisa(amount) - (inclusive ? toPaisa(roundTax((amount * rate) / (100 + rate))) : 0)

const isUnchecked = ({ unit }: UnitLine) =>
  unit.verification_status === 'pending' || unit.verification_status === 'flagged'

/** Each kind once: what is given is not owed. */
function boxItemsOf(line: UnitLine): HandedOver {
  const given = [...new Set(line.accessories_given)]
  const owed = new Map(
    line.accessories_pending.map(({ kind, promised_at }) => [
      kind,
      { kind, promised_at: promised_at ?? null },
    ]),
  )
  return { given, pending: [...owed.values()].filter(({ kind }) => !given.includes(kind)) }
}

async function handOverUnits(
  tx: Transaction,
  asker: Asker,
  lines: UnitLine[],
  sale: { document: { type: 'invoice'; id: string; no: string }; day: string; party: string | null },
  allowed: { ofRevision: Approver | null; ofBill: Approver | null; reason: string | null },
) {
  const rupees = (paisa: Paisa | null) => paisa && toRupees(paisa)
  await recordUnitEvents(
    tx,
    asker,
    lines
      .filter(({ unit, asking_paisa }) => asking_paisa !== unit.asking_paisa)
      .map(({ unit, asking_paisa, asking_reason: reason }) => ({
        ...sale,
        unit,
        type: 'price_changed',
        changes: { asking_paisa },
        data: {
          from: rupees(unit.asking_paisa),
          to: rupees(asking_paisa),
          source: 'checkout',
          reason,
          approved_by: allowed.ofRevision?.name,
        },
      })),
  )
  await recordUnitEvents(
    tx,
    asker,
    lines.map((line) => ({
      ...sale,
      unit: line.unit,
      type: 'sold',
      amount_paisa: line.price_paisa,
      data: { reason: isUnchecked(line) ? allowed.reason : undefined, approved_by: allowed.ofBill?.name },
    })),
  )
  const unchecked = lines.filter(isUnchecked).map((line) => line.device_id)
  if (unchecked.length) await recordSkippedChecks(tx, asker, unchecked, allowed.reason!)
  await handOverBoxItems(
    tx,
    asker.shop,
    lines.map((line) => ({ id: line.unit.id, round: line.unit.round, ...boxItemsOf(line) })),
  )
}
