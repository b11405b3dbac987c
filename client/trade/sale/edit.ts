import { type Rupees, subtractRupees, sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { Sale, SaleLine } from '../../../contract/trade/sales.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import { newPaymentDraft, paymentDraftFromDetails } from '../../parties/payments/paymentDraft.ts'
import { createBillUnitReader } from '../billUnits.ts'
import {
  type CartItemLine,
  type CartLine,
  newSaleDraft,
  type SaleDraft,
  saleLineOf,
  toAmountFieldText,
} from './draft.ts'

/** Loads a saved sale into a bill, without goods that were returned. */
export async function loadSaleForEdit(id: string): Promise<SaleDraft> {
  const sale = await apiGet(`/api/v1/sales/${id}`)
  // The sale was edited in the meantime, so load the one that has replaced it.
  if (sale.replaced_by) return loadSaleForEdit(sale.replaced_by.id)
  const unreturnedLines = sale.lines.filter((line) => !line.returned_at)
  const readUnit = await createBillUnitReader(id)
  const loadUnitLine = async (line: SaleLine) => unitLineFromSaved(line, await readUnit(line.device_id!))
  const [lines, misc, party] = await Promise.all([
    Promise.all(unreturnedLines.filter((line) => line.device_id).map(loadUnitLine)),
    Promise.all(unreturnedLines.filter((line) => !line.device_id).map(loadItemLine)),
    sale.party_id ? apiGet(`/api/v1/parties/${sale.party_id}`) : null,
  ])
  // `paid_for_rest`: what was paid with the sale for the goods that the customer has kept.
  const amountOnKhata = subtractRupees(sumRupees(unreturnedLines, 'net_total'), sale.paid_for_rest)
  return {
    ...newSaleDraft(),
    lines,
    misc,
    party,
    walkIn: !party,
    discount: toAmountFieldText(sumRupees(unreturnedLines, 'discount')),
    ...paymentFromSaved(sale, amountOnKhata),
    overrideReason: sale.override_reason ?? '',
    taxOn: sale.tax_rate !== 0,
    taxRate: toAmountFieldText(sale.tax_rate),
    replaces: {
      id,
      no: sale.no,
      bill_token: sale.bill_token,
      seller: sale.created_by_name,
      sold: { tax_rate: sale.tax_rate, lines: unreturnedLines },
      party_id: sale.party_id,
      paidForReturned: sale.paid_for_returned,
      paidOnKhata: subtractRupees(amountOnKhata, sale.balance_due),
    },
  }
}

const sumRupees = (lines: SaleLine[], field: 'net_total' | 'discount') =>
  toRupees(sumOf(lines, (line) => toPaisa(line[field])))

/** Returns how the bill was paid when it was saved. `amountOnKhata` is what the customer didn't pay with it. */
function paymentFromSaved(sale: Sale, amountOnKhata: Rupees) {
  const savedPayment = paymentDraftFromDetails(sale.payment)
  const isFromAbroad = savedPayment.method === 'remittance'
  return {
    ...(amountOnKhata > 0 && !isFromAbroad
      ? { payment: newPaymentDraft('udhaar'), partPay: savedPayment, paidNow: String(sale.paid_for_rest) }
      : { payment: savedPayment }),
    dueDate: sale.due_date ?? '',
  }
}

function unitLineFromSaved(savedLine: SaleLine, unit: Device): CartLine {
  // Select only the box items that the customer got or was promised, not everything that was in the box.
  const line = { ...saleLineOf(unit), acc: {} as CartLine['acc'] }
  for (const kind of savedLine.accessories_given) line.acc[kind] = { state: 'now', date: '' }
  for (const { kind, promised_at } of savedLine.accessories_pending)
    line.acc[kind] = { state: 'later', date: promised_at ?? '' }
  return { ...line, price: String(savedLine.unit_price), warranty_days: String(savedLine.warranty_days) }
}

/**
 * Loads an item or typed goods from the old bill. `stock` stays empty, because the item's present stock doesn't include the
 * pieces on that bill.
 */
async function loadItemLine({
  id,
  description,
  qty,
  unit_price,
  accessory_id,
  warranty_days,
}: SaleLine): Promise<CartItemLine> {
  const line = {
    key: id,
    sold_line_id: id,
    description: description ?? '',
    qty: String(qty),
    unit_price: String(unit_price),
  }
  if (!accessory_id) return line
  // The item's tax rate is needed if the user now adds tax to a bill that had none.
  const { tax_rate, tax_inclusive } = await apiGet(`/api/v1/accessories/${accessory_id}`)
  return { ...line, accessory_id, warranty_days, tax_rate, tax_inclusive }
}
