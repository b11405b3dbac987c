import type { SaleRules } from '../../../contract/settings/settings.ts'
import { manages } from '../../../contract/users/roles.ts'
import type { Role } from '../../../contract/users/users.ts'
import { billPaymentComplete } from '../../parties/payments/paymentDraft.ts'
import { mayPassIdCheck } from '../../stock/IdCheckNotice.tsx'
import { isReservedForOther } from '../../stock/reservations/ReservedNotice.tsx'
import { type Bill, isAboveStock, newAskingOf } from './bill.ts'
import type { BillFigures } from './figures.ts'

export const maxDueDay = 28
export const maxRate = 100

/** The `data-part` names of the form's parts, in the order in which they are shown. */
export type BillPart =
  'lines' | 'loss' | 'discount' | 'tax' | 'payment' | 'customer' | 'held' | 'plan' | 'cash' | 'kept' | 'check'

interface Counter {
  role: Role | undefined
  sellsPastZero: boolean
}

/**
 * Returns the first part of the bill that is missing or wrong, so that the sale can't be completed yet. The server checks
 * everything again.
 */
export function findUnfinished(bill: Bill, figures: BillFigures, { role, sellsPastZero }: Counter) {
  const { lines, misc, party, inst } = bill
  const { total, paid, rest, advance, atLoss } = figures
  const isPriced = (price: string) => Number(price) > 0
  // Without this check, a typing error with an extra zero would book the whole bill as paid.
  const isOverpaid = bill.payment.method === 'udhaar' && Number(bill.paidNow) > total
  const holds: Record<BillPart, boolean> = {
    lines:
      lines.length + misc.length > 0 &&
      lines.every(({ price }) => isPriced(price)) &&
      misc.every(
        (line) =>
          line.description.trim() !== '' &&
          isPriced(line.unit_price) &&
          isQuantity(line.qty) &&
          !isAboveStock(line, sellsPastZero),
      ),
    // If the discount leaves nothing to pay, report the discount and not the loss.
    loss: total <= 0 || !atLoss.includes(true) || (bill.lossOk && manages(role)),
    discount: Number(bill.discount) >= 0 && total > 0,
    tax: !bill.taxOn || (figures.isRateKnown && figures.rate >= 0 && figures.rate <= maxRate),
    payment: paid >= 0 && !isOverpaid && billPaymentComplete(bill.payment, bill.partPay, paid),
    // An unpaid rest or an advance needs a customer's khata.
    customer: party !== null || (bill.walkIn && !inst.on && rest === 0 && advance === 0),
    // The user must choose whether the customer's free money pays a part of the bill. Otherwise the whole bill would be booked as
    // paid now, even if the customer gave less.
    held: !figures.asksAboutHeld || bill.fromKhata !== null,
    plan: !inst.on || (figures.isPlanSound && Number(inst.dueDay) <= maxDueDay),
    // The cash must cover the bill, or the drawer would be short in the evening.
    cash: !figures.isCashShort,
    kept: !lines.some(({ device }) => isReservedForOther(device, party?.id)),
    check: lines.every(({ device }) => mayPassIdCheck(device, bill.overrideReason, role)),
  }
  return (Object.keys(holds) as BillPart[]).find((part) => !holds[part])
}

/** Returns whose approval a salesman needs for these prices, according to the shop's rules. */
export function approvalFor({ lines }: Bill, { under }: BillFigures, rules: SaleRules) {
  const isRevised = lines.some(
    (line) => (newAskingOf(line) ?? line.device.asking_price) !== line.device.asking_price,
  )
  const asked = [under.some((amount) => amount > 0) && rules.below_asking, isRevised && rules.asking_change]
  return (['manager', 'pin'] as const).find((approval) => asked.includes(approval))
}

export const isQuantity = (qty: string) => Number.isInteger(Number(qty)) && Number(qty) >= 1
