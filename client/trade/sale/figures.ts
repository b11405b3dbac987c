import {
  type Rupees,
  remainingRupees,
  rupeesToGive,
  rupeesToTake,
  toPaisa,
  toRupees,
} from '../../../contract/money.ts'
import type { Party } from '../../../contract/parties.ts'
import type { ShopSettings } from '../../../contract/settings/settings.ts'
import { isTaxOnTop, judgedPaisa, saleTotals } from '../../../contract/trade/sale-totals.ts'
import { evenMonthly, isSoundPlan } from '../../../contract/trade/schedule.ts'
import { toNumber } from '../../foundation/format/index.ts'
import { remittanceRupees } from '../../parties/payments/paymentDraft.ts'
import { type Bill, newAskingOf } from './bill.ts'

/** The calculated amounts of a bill. The screen, the confirmation, held sales and the request all use these. */
export interface BillFigures {
  /** The bill's tax rate, even while tax is switched off. */
  rate: number
  /** Whether the tax rate is known. `false`: no rate was typed, and the shop's own rate hasn't been loaded yet. */
  isRateKnown: boolean
  tax: Rupees
  isTaxOnTop: boolean
  /** Some items have a different rate than the bill. */
  isTaxByItem: boolean
  total: Rupees
  /**
   * For each line, how far its price after discount is below the asking price of the unit or the lowest price of the item. Units
   * come first.
   */
  under: Rupees[]
  /** A price is too low only because of the discount on the whole bill. */
  isUnderByDiscount: boolean
  /** For each unit, whether it is sold below cost. Always false for salesmen, who don't know the cost: the server checks it. */
  atLoss: boolean[]
  /** What is paid now, with this bill. */
  paid: Rupees
  /** `held`: the customer's free money, for example an advance. `fromKhata`: the part of it that pays this bill. */
  held: Rupees
  fromKhata: Rupees
  /** The user must choose whether the customer's free money pays a part of the bill. */
  asksAboutHeld: boolean
  /** What stays as udhaar, or is paid in installments. */
  rest: Rupees
  /** Money from abroad above the bill's total. It becomes the customer's advance. */
  advance: Rupees
  /** The cash that the customer gives. `undefined` while it doesn't cover the bill. */
  tendered: Rupees | undefined
  /** The cash given is less than the bill's total. */
  isCashShort: boolean
  /** The change that the customer gets now. In an edit, without the change that he already got with the old bill. */
  change: Rupees
  /** Only in an edit: what the customer must give back, because he got too much change with the old bill. */
  toTake: Rupees
  /** `owed`: the customer's old udhaar. `kept`: the part of his change that pays it. */
  owed: Rupees
  kept: Rupees
  monthly: Rupees
  isPlanSound: boolean
}

const usualRate = 18

/** Only in an edit: the cash that the customer got back with the old bill. It is 0 if the user types another amount of cash. */
export const cashGivenBack = ({ cashGiven, replaces }: Bill) =>
  (cashGiven === replaces?.loaded.cashGiven && replaces.gaveBack) || 0

export const cashKept = (bill: Bill) => remainingRupees(toNumber(bill.cashGiven), cashGivenBack(bill))

/** Returns the customer's free money as it was before a saved bill that has added the given amount to his khata. */
export const heldMoney = (party: Party | null, addedToKhata: Rupees): Rupees =>
  party ? rupeesToGive(remainingRupees(addedToKhata, party.bills_balance)) : 0

export function billFigures(bill: Bill, shop: Partial<ShopSettings> = {}): BillFigures {
  const { payment, inst, party, replaces } = bill
  const rate = bill.taxRate === '' ? toNumber(shop.tax_rate) || usualRate : toNumber(bill.taxRate)
  const totals = saleTotals(
    {
      units: bill.lines.map(({ price, device: { id, category } }) => ({
        device_id: id,
        price: toNumber(price),
        category,
      })),
      misc: bill.misc.map((line) => ({
        ...line,
        qty: toNumber(line.qty),
        unit_price: toNumber(line.unit_price),
      })),
      discount: toNumber(bill.discount),
      tax_rate: bill.taxOn ? rate : 0,
      edited: bill.replaces?.sold,
    },
    shop,
  )
  const { tax, total } = totals
  const lowest = [
    ...bill.lines.map((line) => newAskingOf(line) ?? line.device.asking_price ?? 0),
    ...bill.misc.map(({ min_price, qty }) => toNumber(qty) * (min_price ?? 0)),
  ]
  const judged = totals.lines.map((line) => toRupees(judgedPaisa(line)))
  const under = judged.map((amount, at) => remainingRupees(lowest[at]!, amount))

  const isFromAbroad = payment.method === 'remittance'
  const isOnCredit = inst.on || payment.method === 'udhaar'
  const held = heldMoney(party, party?.id === replaces?.loaded.party?.id ? (replaces?.addedToKhata ?? 0) : 0)
  const paysAll = !isFromAbroad && !isOnCredit
  const inFull = bill.fromKhata ? rupeesToTake(remainingRupees(total, held)) : total
  const offered = isFromAbroad ? remittanceRupees(payment) : isOnCredit ? toNumber(bill.paidNow) : inFull
  const paid = Math.min(offered, total)
  const open = remainingRupees(total, paid)
  const fromKhata = inst.on ? 0 : Math.min(held, open)
  const rest = remainingRupees(open, fromKhata)

  const takesCash = payment.method === 'cash' && !inst.on && bill.cashGiven !== ''
  // A total with tax may contain paisa, but cash is paid in whole rupees.
  const coversBill = toNumber(bill.cashGiven) >= rupeesToGive(paid)
  const tendered = takesCash && coversBill ? toNumber(bill.cashGiven) : undefined
  const stayed = tendered === undefined ? paid : cashKept(bill)
  const change = rupeesToGive(remainingRupees(stayed, paid))
  const owed = Math.max(0, party?.balance ?? 0)

  const plan = { rest_paisa: toPaisa(rest), months: toNumber(inst.months) }
  const monthly_paisa = inst.monthly
    ? toPaisa(toNumber(inst.monthly))
    : evenMonthly(plan.rest_paisa, plan.months)
  return {
    rate,
    isRateKnown: bill.taxRate !== '' || shop.tax_rate !== undefined,
    tax,
    isTaxOnTop: isTaxOnTop(totals),
    isTaxByItem: totals.lines.slice(bill.lines.length).some((line) => line.rate !== rate),
    total,
    under,
    isUnderByDiscount: totals.lines.some(({ amount }, at) => under[at]! > 0 && amount >= lowest[at]!),
    atLoss: bill.lines.map(({ device, price }, at) => price !== '' && judged[at]! < (device.cost_price ?? 0)),
    paid,
    held,
    fromKhata,
    asksAboutHeld: paysAll && held > 0 && total > 0,
    rest,
    // Money from abroad above the total becomes the customer's advance. Less than a rupee is only a rounding difference.
    advance: isFromAbroad && remainingRupees(offered, total) >= 1 ? remainingRupees(offered, total) : 0,
    tendered,
    isCashShort: takesCash && tendered === undefined,
    change,
    toTake: rupeesToGive(remainingRupees(paid, stayed)),
    owed,
    kept: bill.toKhata ? Math.min(change, owed) : 0,
    monthly: toRupees(monthly_paisa),
    isPlanSound: isSoundPlan({ ...plan, monthly_paisa }),
  }
}
