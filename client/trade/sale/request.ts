import type { AccessoryKind } from '../../../contract/stock/values.ts'
import type { InstallmentTerms, SaleDeviceLine, SaleRequest } from '../../../contract/trade/sales.ts'
import { billPaymentDetails } from '../../parties/payments/paymentDraft.ts'
import { type Bill, type CartLine, type InstallmentForm, newAskingOf } from './bill.ts'
import type { BillFigures } from './figures.ts'

/** Builds the request for the server. Leaves out values that were typed for another payment method. */
export function saleRequestOf(bill: Bill, figures: BillFigures, pin?: string): SaleRequest {
  const { rate, paid, tendered, kept, fromKhata, atLoss } = figures
  const isUdhaar = bill.payment.method === 'udhaar' && !bill.inst.on
  const payment = billPaymentDetails(bill.payment, bill.partPay, paid)
  return {
    party_id: bill.party?.id ?? null,
    devices: bill.lines.map(deviceLineOf),
    misc: bill.misc.map(({ description, qty, unit_price, accessory_id }) => ({
      description: description.trim(),
      qty: Number(qty),
      unit_price: Number(unit_price),
      ...(accessory_id && { accessory_id }),
    })),
    discount: Number(bill.discount),
    tax_rate: bill.taxOn ? rate : 0,
    paid,
    below_cost_ok: bill.lossOk && atLoss.includes(true),
    ...(payment && { payment }),
    ...(tendered !== undefined && { cash_tendered: tendered }),
    ...(kept > 0 && { khata_adjust: kept }),
    // What is promised for a later day isn't paid with the customer's money.
    ...(isUdhaar && bill.dueDate ? { due_date: bill.dueDate } : fromKhata > 0 && { from_khata: fromKhata }),
    ...(bill.inst.on && { installments: termsOf(bill.inst) }),
    ...(bill.overrideReason && { override_reason: bill.overrideReason }),
    ...(pin && { approval_pin: pin }),
  }
}

function deviceLineOf(line: CartLine): SaleDeviceLine {
  const newAsking = newAskingOf(line)
  return {
    device_id: line.device.id,
    price: Number(line.price),
    warranty_days: Number(line.warranty_days),
    ...(newAsking !== undefined && { new_asking_price: newAsking }),
    ...(line.revise && line.asking_reason && { asking_reason: line.asking_reason }),
    ...saleAccessoryFields(line.acc),
  }
}

function saleAccessoryFields(choices: CartLine['acc']) {
  const kinds = (state: string) =>
    (Object.keys(choices) as AccessoryKind[]).filter((kind) => choices[kind]?.state === state)
  return {
    accessories_given: kinds('now'),
    accessories_pending: kinds('later').map((kind) => ({ kind, promised_at: choices[kind]?.date || null })),
  }
}

const termsOf = (plan: InstallmentForm): InstallmentTerms => ({
  months: Number(plan.months),
  monthly: plan.monthly ? Number(plan.monthly) : null,
  due_day: Number(plan.dueDay) || null,
  first_due: plan.firstDue || null,
  guarantor_name: plan.gName || null,
  guarantor_phone: plan.gPhone || null,
  guarantor_cnic: plan.gCnic || null,
})
