import type { BoxItemKind } from '../../../contract/stock/values.ts'
import type { InstallmentTerms, SaleDeviceLine, SaleRequest } from '../../../contract/trade/sales.ts'
import { billPaymentDetails } from '../../parties/payments/paymentDraft.ts'
import { type CartLine, type InstallmentDraft, revisedAskingPrice, type SaleDraft } from './draft.ts'
import type { SaleFigures } from './figures.ts'

/** Builds the request for the server. Leaves out values that were typed for another payment method. */
export function toSaleRequest(draft: SaleDraft, figures: SaleFigures, pin?: string): SaleRequest {
  const { rate: taxRate, lineTaxes, total, paid, tenderedCash, changeToKhata, fromKhata, lossFlags } = figures
  const isUdhaar = draft.payment.method === 'udhaar' && !draft.inst.on
  const payment = billPaymentDetails(draft.payment, draft.partPay, paid)
  return {
    party_id: draft.party?.id ?? null,
    devices: draft.lines.map((line, index) => ({
      ...toSaleDevicePayload(line),
      seen_tax: lineTaxes[index],
      // The server restores the asking price of an edited sale's phones.
      ...(!draft.replaces && { seen_asking_price: line.device.asking_price ?? 0 }),
    })),
    misc: draft.misc.map(({ description, qty, unit_price, accessory_id, sold_line_id }, index) => ({
      description: description.trim(),
      qty: Number(qty),
      unit_price: Number(unit_price),
      seen_tax: lineTaxes[draft.lines.length + index],
      ...(accessory_id && { accessory_id }),
      ...(sold_line_id && { sold_line_id }),
    })),
    discount: Number(draft.discount),
    tax_rate: draft.taxOn ? taxRate : 0,
    total,
    paid,
    below_cost_ok: draft.lossOk && lossFlags.includes(true),
    ...(payment && { payment }),
    ...(tenderedCash !== undefined && { cash_tendered: tenderedCash }),
    ...(changeToKhata > 0 && { khata_adjust: changeToKhata }),
    ...(isUdhaar && draft.dueDate && { due_date: draft.dueDate }),
    // Leave out `from_khata` for an edited bill: the free money that has paid the saved bill also pays the edited one.
    ...(fromKhata > 0 && !draft.replaces && { from_khata: fromKhata }),
    ...(draft.inst.on && { installments: toInstallmentTerms(draft.inst) }),
    ...(draft.overrideReason && { override_reason: draft.overrideReason }),
    ...(draft.heldSaleId && { held_sale_id: draft.heldSaleId, resumption_id: draft.resumptionId }),
    ...(pin && { approval_pin: pin }),
  }
}

function toSaleDevicePayload(line: CartLine): SaleDeviceLine {
  const newAskingPrice = revisedAskingPrice(line)
  return {
    device_id: line.device.id,
    price: Number(line.price),
    warranty_days: Number(line.warranty_days),
    ...(newAskingPrice !== undefined && { new_asking_price: newAskingPrice }),
    ...(line.revise && line.asking_reason && { asking_reason: line.asking_reason }),
    ...saleAccessoryFields(line.acc),
  }
}

function saleAccessoryFields(choices: CartLine['acc']) {
  const kindsInState = (state: string) =>
    (Object.keys(choices) as BoxItemKind[]).filter((kind) => choices[kind]?.state === state)
  return {
    accessories_given: kindsInState('now'),
    accessories_pending: kindsInState('later').map((kind) => ({
      kind,
      promised_at: choices[kind]?.date || null,
    })),
  }
}

const toInstallmentTerms = (plan: InstallmentDraft): InstallmentTerms => ({
  months: Number(plan.months),
  monthly: plan.monthly ? Number(plan.monthly) : null,
  due_day: Number(plan.dueDay) || null,
  first_due: plan.firstDue || null,
  guarantor_name: plan.gName || null,
  guarantor_phone: plan.gPhone || null,
  guarantor_cnic: plan.gCnic || null,
})
