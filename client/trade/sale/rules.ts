import { minReasonLength } from '../../../contract/reasons.ts'
import type { SaleRules } from '../../../contract/settings/settings.ts'
import { isManagerRole } from '../../../contract/users/roles.ts'
import type { Role } from '../../../contract/users/users.ts'
import { billPaymentComplete } from '../../parties/payments/paymentDraft.ts'
import { maySellDespiteIdCheck } from '../../stock/IdCheckNotice.tsx'
import { isUnavailableTo } from '../../stock/reservations/UnavailableNotice.tsx'
import type { TextKey } from '../../texts/index.ts'
import { isAboveStock, revisedAskingPrice, type SaleDraft } from './draft.ts'
import type { SaleFigures } from './figures.ts'

export const maxDueDay = 28
export const maxTaxRate = 100

/**
 * The form's parts, in the order in which they are shown, with their names for the text beside the main button: on a phone, the
 * part itself may be out of sight. The keys are the `data-part` names. `held`: the customer's free money. `kept`: a unit that is
 * reserved for somebody else or locked. `check`: the ID check of a unit. `edit`: the reason for an edit, which is asked for last.
 */
export const billPartNames = {
  lines: 'sale.goodsAndPrices',
  loss: 'sale.price',
  discount: 'common.discount',
  tax: 'saleTax.rate',
  payment: 'gl.type.payment',
  customer: 'party.one',
  held: 'sale.amountToTake',
  plan: 'inst.title',
  cash: 'sale.cashGiven',
  kept: 'counter.whichPhone',
  check: 'stock.verify',
  edit: 'common.reason',
} satisfies Record<string, TextKey>
type BillPart = keyof typeof billPartNames

interface SaleContext {
  role: Role | undefined
  allowsNegativeStock: boolean
}

/**
 * Returns the first part of the bill that is missing or wrong, so that the sale can't be completed yet. The server checks
 * everything again.
 */
export function findUnfinishedPart(
  draft: SaleDraft,
  figures: SaleFigures,
  { role, allowsNegativeStock }: SaleContext,
) {
  const { lines, misc, party, inst: installments } = draft
  const { total, paid, unpaid, advance, lossFlags } = figures
  const isPriced = (price: string) => Number(price) > 0
  // Without this check, a typing error with an extra zero would book the whole bill as paid.
  const isOverpaid = draft.payment.method === 'udhaar' && Number(draft.paidNow) > total
  const validity: Record<BillPart, boolean> = {
    lines:
      lines.length + misc.length > 0 &&
      lines.every(({ price }) => isPriced(price)) &&
      misc.every(
        (line) =>
          line.description.trim() !== '' &&
          isPriced(line.unit_price) &&
          isValidQuantity(line.qty) &&
          !isAboveStock(line, allowsNegativeStock),
      ),
    // If the discount leaves nothing to pay, report the discount and not the loss.
    loss: total <= 0 || !lossFlags.includes(true) || (draft.lossOk && isManagerRole(role)),
    discount: Number(draft.discount) >= 0 && total > 0,
    tax: !draft.taxOn || (figures.isTaxRateKnown && figures.rate >= 0 && figures.rate <= maxTaxRate),
    payment: paid >= 0 && !isOverpaid && billPaymentComplete(draft.payment, draft.partPay, paid),
    // An unpaid rest or an advance needs a customer's khata.
    customer: party !== null || (draft.walkIn && !installments.on && unpaid === 0 && advance === 0),
    // The user must choose whether the customer's free money pays a part of the bill. Otherwise the whole bill would be booked as
    // paid now, even if the customer gave less.
    held: !figures.asksAboutFreeMoney || draft.fromKhata !== null,
    plan: !installments.on || (figures.isPlanValid && Number(installments.dueDay) <= maxDueDay),
    // The cash must cover the bill, or the drawer would be short in the evening.
    cash: !figures.isCashShort,
    // No unit may be locked, or reserved for somebody else.
    kept: !lines.some(({ device }) => isUnavailableTo(device, party?.id)),
    check: lines.every(({ device }) => maySellDespiteIdCheck(device, draft.overrideReason, role)),
    edit: !draft.replaces || draft.reason.trim().length >= minReasonLength,
  }
  return (Object.keys(validity) as BillPart[]).find((part) => !validity[part])
}

/**
 * Returns the approval that these prices need, according to the shop's rules. `pin`: the owner's PIN. `manager`: only an owner or
 * manager may save the sale.
 */
export function findNeededApproval(
  { lines }: SaleDraft,
  { amountsBelowLimit }: SaleFigures,
  rules: SaleRules,
) {
  const isAskingPriceChanged = lines.some(
    (line) => (revisedAskingPrice(line) ?? line.device.asking_price) !== line.device.asking_price,
  )
  const neededApprovals = [
    amountsBelowLimit.some((amount) => amount > 0) && rules.below_asking,
    isAskingPriceChanged && rules.asking_change,
  ]
  return (['manager', 'pin'] as const).find((approval) => neededApprovals.includes(approval))
}

export const isValidQuantity = (qty: string) => Number.isInteger(Number(qty)) && Number(qty) >= 1
