import { remainingRupees, rupeesToGive, sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { Sale, SaleLine } from '../../../contract/trade/sales.ts'
import { refreshShop } from '../../foundation/connection/queries.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import { mergeFields, mergeRows, restoreRowKeys } from '../../foundation/mergeChanges.ts'
import { newPaymentDraft, savedPaymentDraft } from '../../parties/payments/paymentDraft.ts'
import { deviceTitle } from '../../stock/units/labels.ts'
import { readBillUnits } from '../billUnits.ts'
import { amountText, type Bill, type CartItemLine, type CartLine, newBill, saleLineOf } from './bill.ts'

/**
 * A saved sale as a bill to work on. All of it or nothing: half a bill, once saved, would take the place of the whole. What
 * came back is left out, with its share of the discount and the money: the server takes it over as it is.
 */
export async function loadSaleForEdit(id: string): Promise<Bill> {
  const sale = await apiGet(`/api/v1/sales/${id}`)
  // Another's edit has taken its place.
  if (sale.replaced_by) return loadSaleForEdit(sale.replaced_by.id)
  const live = sale.lines.filter((line) => !line.returned_at)
  const readUnit = await readBillUnits(id)
  const loadUnitLine = async (line: SaleLine) => unitLineOf(line, await readUnit(line.device_id!))
  const [lines, misc, party] = await Promise.all([
    Promise.all(live.filter((line) => line.device_id).map(loadUnitLine)),
    Promise.all(live.filter((line) => !line.device_id).map(loadOtherLine)),
    sale.party_id ? apiGet(`/api/v1/parties/${sale.party_id}`) : null,
  ])
  const worth = sumOf(live, (line) => toPaisa(line.net_total))
  const paidBy = savedPaymentDraft(sale.payment)
  const isFromAbroad = paidBy.method === 'remittance'
  // Its share of what came back is for the user to say.
  if (isFromAbroad && live.length < sale.lines.length) paidBy.foreign = ''
  const addedToKhata = remainingRupees(toRupees(worth), sale.paid_for_rest)
  const isUdhaar = !isFromAbroad && addedToKhata > 0
  const { replaces: _, ...loaded }: Bill = {
    ...newBill(),
    lines,
    misc,
    party,
    walkIn: !party,
    discount: amountText(toRupees(sumOf(live, (line) => toPaisa(line.discount)))),
    paidNow: String(sale.paid_for_rest),
    // Cash that also paid for what came back isn't shown in part: the server keeps it whole.
    cashGiven: live.length < sale.lines.length ? '' : amountText(sale.cash_tendered),
    payment: isUdhaar ? newPaymentDraft('udhaar') : paidBy,
    ...(isUdhaar && { partPay: paidBy }),
    dueDate: sale.due_date ?? '',
    overrideReason: sale.override_reason ?? '',
    taxOn: sale.tax_rate !== 0,
    taxRate: amountText(sale.tax_rate),
  }
  const { no, bill_token, created_by_name: seller, tax_rate } = sale
  const sold = { tax_rate, lines: live }
  return {
    ...loaded,
    replaces: { id, no, bill_token, seller, sold, gaveBack: cashGivenBackOn(sale), addedToKhata, loaded },
  }
}

/** Of the cash that was handed over, what the customer gets back. */
export const cashGivenBackOn = ({ cash_tendered, paid, khata_adjust }: Sale) =>
  rupeesToGive(remainingRupees(cash_tendered ?? 0, paid + khata_adjust))

/** Somebody has changed the saved bill meanwhile: it is loaded anew, and what was typed stays. `gone` names what came back. */
export async function reloadEdited(bill: Bill): Promise<{ bill: Bill; gone: string[] }> {
  const { id, loaded } = bill.replaces!
  // What is new on it goes by the shop's settings, which may be what has changed.
  void refreshShop()
  const now = await loadSaleForEdit(id)
  now.misc = restoreRowKeys(now.misc, loaded.misc, (line) => line.accessory_id ?? line.description)
  const unitOf = ({ device }: CartLine) => device.id
  const keyOf = ({ key }: CartItemLine) => key
  const isGone = ({ id }: { id: string }) => !now.lines.some(({ device }) => device.id === id)
  return {
    bill: {
      ...mergeFields(bill, { ...loaded, replaces: bill.replaces }, now),
      lines: mergeRows(bill.lines, loaded.lines, now.lines, unitOf),
      misc: mergeRows(bill.misc, loaded.misc, now.misc, keyOf),
    },
    gone: [
      ...loaded.lines.flatMap(({ device }) => (isGone(device) ? [deviceTitle(device)] : [])),
      ...loaded.misc.flatMap((line) =>
        now.misc.some((one) => keyOf(one) === keyOf(line)) ? [] : [line.description],
      ),
    ],
  }
}

function unitLineOf(sold: SaleLine, unit: Device): CartLine {
  // Only what he got of the box, which is not all that lay in it.
  const line = { ...saleLineOf(unit), acc: {} as CartLine['acc'] }
  for (const kind of sold.accessories_given) line.acc[kind] = { state: 'now', date: '' }
  for (const { kind, promised_at } of sold.accessories_pending)
    line.acc[kind] = { state: 'later', date: promised_at ?? '' }
  return { ...line, price: String(sold.unit_price), warranty_days: String(sold.warranty_days) }
}

/** Without the item's stock: the pieces of the old bill come back before the new one takes any. */
async function loadOtherLine({
  id,
  description,
  qty,
  unit_price,
  accessory_id,
  warranty_days,
}: SaleLine): Promise<CartItemLine> {
  const line = {
    key: id,
    description: description ?? '',
    qty: String(qty),
    unit_price: String(unit_price),
  }
  if (!accessory_id) return line
  // Of today: it counts where tax is only added now.
  const { tax_rate, tax_inclusive } = await apiGet(`/api/v1/accessories/${accessory_id}`)
  return { ...line, accessory_id, warranty_days, tax_rate, tax_inclusive }
}
