import {
  type Rupees,
  roundDownRupees,
  roundUpRupees,
  subtractRupees,
  toPaisa,
  toRupees,
} from '../../../contract/money.ts'
import type { ShopSettings } from '../../../contract/settings/settings.ts'
import {
  calculateSaleTotals,
  discountedPaisa,
  isTaxOnTop,
  type LineTotals,
} from '../../../contract/trade/sale-totals.ts'
import { equalInstallment, isValidPlan } from '../../../contract/trade/schedule.ts'
import { toNumber } from '../../foundation/format/index.ts'
import { remittanceRupees } from '../../parties/payments/paymentDraft.ts'
import { findUsableFreeMoney } from '../customer.ts'
import { type ChangeSaleDraft, type InstallmentDraft, revisedAskingPrice, type SaleDraft } from './draft.ts'

/** The calculated amounts of a bill. The screen, the confirmation, held sales and the request all use these. */
export interface SaleFigures extends PriceFigures, PaymentFigures, CashFigures {
  /** The bill's tax rate, even while tax is switched off. */
  rate: number
  /** Whether the tax rate is known. `false`: no rate was typed, and the shop's own rate hasn't been loaded yet. */
  isTaxRateKnown: boolean
  tax: Rupees
  isTaxOnTop: boolean
  /** Some items have a different rate than the bill. */
  isTaxByItem: boolean
  /** The tax of each line. Units come first. */
  lineTaxes: { rate: number; inclusive: boolean }[]
  total: Rupees
  monthly: Rupees
  isPlanValid: boolean
}

/** The props of a section of the sale form. */
export interface SaleDraftProps {
  draft: SaleDraft
  figures: SaleFigures
  changeDraft: ChangeSaleDraft
}

interface PriceFigures {
  /**
   * For each line, how far its price after discount is below the asking price of the unit or the lowest price of the item. Units
   * come first.
   */
  amountsBelowLimit: Rupees[]
  /** For each unit, whether it is sold below cost. Always false for salesmen, who don't know the cost: the server checks it. */
  lossFlags: boolean[]
}

interface PaymentFigures {
  /** What is paid now, with this bill. */
  paid: Rupees
  /** `freeMoney`: the customer's free money, for example an advance. `fromKhata`: the part of it that pays this bill. */
  freeMoney: Rupees
  fromKhata: Rupees
  /** What the customer pays now if his free money pays a part of the bill. */
  dueAfterFreeMoney: Rupees
  /** The user must choose whether the customer's free money pays a part of the bill. */
  asksAboutFreeMoney: boolean
  /** What stays as udhaar, or is paid in installments. */
  unpaid: Rupees
  /** Money from abroad above the bill's total. It becomes the customer's advance. */
  advance: Rupees
}

interface CashFigures {
  /** The cash that the customer gives. `undefined` while it doesn't cover the bill. */
  tenderedCash: Rupees | undefined
  /** The cash given is less than the bill's total. */
  isCashShort: boolean
  /** The change that the customer gets, without the part that pays his old udhaar. */
  changeToGive: Rupees
  /** `maxChangeToKhata`: the part of the change that can pay the customer's old udhaar. `changeToKhata`: the part that does. */
  oldUdhaar: Rupees
  maxChangeToKhata: Rupees
  changeToKhata: Rupees
}

const defaultTaxRate = 18

/** Calculates all amounts of a bill. `inst`: its installments. `replaces.sold`: the saved sale, if this bill is an edit of one. */
export function calculateSaleFigures(draft: SaleDraft, shop: Partial<ShopSettings> = {}): SaleFigures {
  const taxRate = draft.taxRate === '' ? toNumber(shop.tax_rate) || defaultTaxRate : toNumber(draft.taxRate)
  const totals = calculateSaleTotals(
    {
      units: draft.lines.map(({ price, device: { id, category } }) => ({
        device_id: id,
        price: toNumber(price),
        category,
      })),
      misc: draft.misc.map((line) => ({
        ...line,
        qty: toNumber(line.qty),
        unit_price: toNumber(line.unit_price),
      })),
      discount: toNumber(draft.discount),
      tax_rate: draft.taxOn ? taxRate : 0,
      edited: draft.replaces?.sold,
    },
    shop,
  )
  const payment = calculatePayment(draft, totals.total)
  return {
    rate: taxRate,
    isTaxRateKnown: draft.taxRate !== '' || shop.tax_rate !== undefined,
    tax: totals.tax,
    isTaxOnTop: isTaxOnTop(totals),
    isTaxByItem: totals.lines.slice(draft.lines.length).some((line) => line.rate !== taxRate),
    lineTaxes: totals.lines.map(({ rate, inclusive }) => ({ rate, inclusive })),
    total: totals.total,
    ...comparePrices(draft, totals.lines),
    ...payment,
    ...calculateCash(draft, payment.paid),
    ...calculateInstallmentPlan(draft.inst, payment.unpaid),
  }
}

/** Compares the prices after discount with the asking prices, the lowest prices and the costs. */
function comparePrices({ lines, misc }: SaleDraft, lineTotals: LineTotals[]): PriceFigures {
  const minAmounts = [
    ...lines.map((line) => revisedAskingPrice(line) ?? line.device.asking_price ?? 0),
    ...misc.map(({ min_price, qty }) => toNumber(qty) * (min_price ?? 0)),
  ]
  const discountedAmounts = lineTotals.map((line) => toRupees(discountedPaisa(line)))
  return {
    amountsBelowLimit: discountedAmounts.map((amount, index) => subtractRupees(minAmounts[index]!, amount)),
    lossFlags: lines.map(
      ({ device, price }, index) => price !== '' && discountedAmounts[index]! < (device.cost_price ?? 0),
    ),
  }
}

/** Calculates what is paid now, what the customer's free money pays, and what stays unpaid. */
function calculatePayment(draft: SaleDraft, total: Rupees): PaymentFigures {
  const { payment, inst: installments } = draft
  const isFromAbroad = payment.method === 'remittance'
  const isOnCredit = installments.on || payment.method === 'udhaar'
  const freeMoney = findFreeMoney(draft)
  const dueAfterFreeMoney = roundUpRupees(subtractRupees(total, freeMoney))
  const amountToPay = draft.fromKhata ? dueAfterFreeMoney : total
  const offeredAmount = isFromAbroad
    ? // The remittance is the whole amount that was sent. Subtract what it has paid for goods that were returned since.
      Math.max(0, subtractRupees(remittanceRupees(payment), draft.replaces?.paidForReturned ?? 0))
    : isOnCredit
      ? toNumber(draft.paidNow)
      : amountToPay
  const paid = Math.min(offeredAmount, total)
  const unpaidBeforeFreeMoney = subtractRupees(total, paid)
  const fromKhata = installments.on ? 0 : Math.min(freeMoney, unpaidBeforeFreeMoney)
  const remittanceAboveTotal = isFromAbroad ? subtractRupees(offeredAmount, total) : 0
  return {
    paid,
    freeMoney,
    fromKhata,
    dueAfterFreeMoney,
    asksAboutFreeMoney: !isFromAbroad && !isOnCredit && freeMoney > 0 && total > 0,
    unpaid: subtractRupees(unpaidBeforeFreeMoney, fromKhata),
    // Less than a rupee is only a rounding difference.
    advance: remittanceAboveTotal >= 1 ? remittanceAboveTotal : 0,
  }
}

/** Returns the customer's money on his khata that can pay this bill. In an edit, that is only what has already paid it. */
function findFreeMoney({ party, replaces }: SaleDraft): Rupees {
  if (!party) return 0
  if (!replaces) return findUsableFreeMoney(party)
  return party.id === replaces.party_id ? replaces.paidOnKhata : 0
}

/**
 * Calculates the change, if the customer pays in cash and without installments (`inst`). An edit has no change: the customer got it
 * with the old bill.
 */
function calculateCash(draft: SaleDraft, paid: Rupees): CashFigures {
  const hasCashGiven =
    draft.payment.method === 'cash' && !draft.inst.on && !draft.replaces && draft.cashGiven !== ''
  // A total with tax may contain paisa, but cash is paid in whole rupees.
  const isTotalCovered = toNumber(draft.cashGiven) >= roundDownRupees(paid)
  const tenderedCash = hasCashGiven && isTotalCovered ? toNumber(draft.cashGiven) : undefined
  const change = roundDownRupees(subtractRupees(tenderedCash ?? 0, paid))
  const oldUdhaar = Math.max(0, draft.party?.balance ?? 0)
  const maxChangeToKhata = Math.min(change, oldUdhaar)
  const changeToKhata = draft.toKhata ? maxChangeToKhata : 0
  return {
    tenderedCash,
    isCashShort: hasCashGiven && tenderedCash === undefined,
    changeToGive: change - changeToKhata,
    oldUdhaar,
    maxChangeToKhata,
    changeToKhata,
  }
}

/** Calculates the monthly amount of an installment plan, and whether such a plan is possible. */
function calculateInstallmentPlan({ months, monthly }: InstallmentDraft, unpaid: Rupees) {
  const plan = { financed_paisa: toPaisa(unpaid), months: toNumber(months) }
  const monthly_paisa = monthly
    ? toPaisa(toNumber(monthly))
    : equalInstallment(plan.financed_paisa, plan.months)
  return { monthly: toRupees(monthly_paisa), isPlanValid: isValidPlan({ ...plan, monthly_paisa }) }
}
