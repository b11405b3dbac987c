import {
  type Rupees,
  remainingRupees,
  rupeesToGive,
  rupeesToTake,
  toPaisa,
  toRupees,
} from '../../../contract/money.ts'
import type { ShopSettings } from '../../../contract/settings/settings.ts'
import { isTaxOnTop, judgedPaisa, saleTotals } from '../../../contract/trade/sale-totals.ts'
import { evenMonthly, isSoundPlan } from '../../../contract/trade/schedule.ts'
import { toNumber } from '../../foundation/format/index.ts'
import { remittanceRupees } from '../../parties/payments/paymentDraft.ts'
import { type Bill, newAskingOf } from './bill.ts'

/** What a bill comes to. The screen, the confirmation, a held cart and the request all read these. */
export interface BillFigures {
  /** The bill's tax rate, also while tax is off. */
  rate: number
  /** False while the shop's own rate has not come, and none was typed. */
  isRateKnown: boolean
  tax: Rupees
  isTaxOnTop: boolean
  /** Some item has another rate than the bill. */
  isTaxByItem: boolean
  total: Rupees
  /** By how much each line goes under its asking or lowest price, its share of the discount taken off. Units first. */
  under: Rupees[]
  /** It is the discount that does it. */
  isUnderByDiscount: boolean
  /** The units that go under their cost so. Only those who know it can see it coming; the server refuses the others. */
  atLoss: boolean[]
  /** Now, with this bill. */
  paid: Rupees
  /** The customer's money that lies with the shop, such as an advance, and how much of it pays this bill. */
  held: Rupees
  fromKhata: Rupees
  /** The whole bill is paid now, so the user has to say whether `held` pays a part of it. */
  asksAboutHeld: boolean
  /** What stays on udhaar, or is paid month by month. */
  rest: Rupees
  /** What money from abroad holds above the bill: the customer's advance. */
  advance: Rupees
  /** The cash that was handed over, once it covers the bill. */
  tendered: Rupees | undefined
  /** Less was handed over than the bill comes to. */
  isCashShort: boolean
  /** What he is still to get: in an edit he had some back with the saved bill. */
  change: Rupees
  /** Or what he has to add, where he had more back with it than he gets by now. */
  toTake: Rupees
  /** The customer's old udhaar, and how much of the change is kept against it. */
  owed: Rupees
  kept: Rupees
  monthly: Rupees
  isPlanSound: boolean
}

const usualRate = 18

/** An edit finds its bill's own cash with the change given back already. Other cash, typed anew, is what lies there now. */
export const cashGivenBack = ({ cashGiven, replaces }: Bill) =>
  (cashGiven === replaces?.loaded.cashGiven && replaces.gaveBack) || 0

export const cashKept = (bill: Bill) => remainingRupees(toNumber(bill.cashGiven), cashGivenBack(bill))

/** As the khata would be without the edited bill. */
function heldMoney({ party, replaces }: Bill): Rupees {
  if (!party) return 0
  const added = party.id === replaces?.loaded.party?.id ? replaces.addedToKhata : 0
  return rupeesToGive(remainingRupees(added, party.balance))
}

export function billFigures(bill: Bill, shop: Partial<ShopSettings> = {}): BillFigures {
  const { payment, inst, party } = bill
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
  const held = heldMoney(bill)
  const paysAll = !isFromAbroad && !isOnCredit
  const inFull = bill.fromKhata ? rupeesToTake(remainingRupees(total, held)) : total
  const offered = isFromAbroad ? remittanceRupees(payment) : isOnCredit ? toNumber(bill.paidNow) : inFull
  const paid = Math.min(offered, total)
  const open = remainingRupees(total, paid)
  const fromKhata = inst.on ? 0 : Math.min(held, open)
  const rest = remainingRupees(open, fromKhata)

  const takesCash = payment.method === 'cash' && !inst.on && bill.cashGiven !== ''
  // With tax a total may hold paisa, which nobody gives or gets in cash.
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
    // Less than a rupee is the rate's rounding.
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
