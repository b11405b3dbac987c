import { type Rupees, sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { Purchase, PurchaseLine } from '../../../contract/trade/purchases.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import { newPaymentDraft, paymentDraftFromDetails } from '../../parties/payments/paymentDraft.ts'
import { deviceLineFromUnit } from '../../stock/form/line.ts'
import { createBillUnitReader } from '../billUnits.ts'
import { formatLocalDateTime, type MiscLine, newPurchaseDraft, type PurchaseDraft } from './draft.ts'

/**
 * Loads a saved purchase for an edit, without goods that were returned. `null`: the bill was deleted or belongs to an exchange,
 * so it can't be edited.
 */
export async function loadPurchaseDraft(id: string): Promise<PurchaseDraft | null> {
  const bill = await apiGet(`/api/v1/purchases/${id}`)
  // The bill was edited in the meantime, so load the bill that has replaced it.
  if (bill.replaced_by) return loadPurchaseDraft(bill.replaced_by.id)
  if (bill.status === 'voided' || bill.kind === 'trade_in') return null
  const unreturnedLines = bill.lines.filter((line) => !line.returned_at)
  const readUnit = await createBillUnitReader(id)
  const [party, ...deviceLines] = await Promise.all([
    apiGet(`/api/v1/parties/${bill.party_id}`),
    ...unreturnedLines
      .filter((line) => line.device_id)
      .map(async (line) => lineFromDevice(await readUnit(line.device_id!), line)),
  ])
  const sumLines = (rupeesOf: (line: PurchaseLine) => Rupees | undefined) =>
    sumOf(unreturnedLines, (line) => toPaisa(rupeesOf(line)!))
  const [grossValue, netValue, landedValue] = [
    sumLines((line) => line.qty * line.unit_cost!),
    sumLines((line) => line.net_cost),
    sumLines((line) => line.landed_cost),
  ]
  const isUdhaar = toPaisa(bill.paid_for_rest!) < landedValue
  const moreFields = {
    discount: toFieldText(toRupees(grossValue - netValue)),
    reference: toFieldText(bill.reference),
    supplierBill: toFieldText(bill.supplier_invoice_no),
    extraCosts: toFieldText(toRupees(landedValue - netValue)),
    extraNote: toFieldText(bill.extra_costs_note),
  }
  const { no, purchased_at, bill_token } = bill
  return {
    ...newPurchaseDraft(),
    kind: bill.kind,
    chosen: true,
    party,
    devices: deviceLines,
    misc: unreturnedLines.filter((line) => !line.device_id).map(miscLineFromSaved),
    payment: isUdhaar ? newPaymentDraft('udhaar') : paymentDraftFromSaved(bill),
    partPay: paymentDraftFromSaved(bill),
    paidNow: isUdhaar ? toFieldText(bill.paid_for_rest) : '',
    dueDate: toFieldText(bill.due_date),
    earlier: true,
    when: formatLocalDateTime(new Date(bill.purchased_at)),
    ...moreFields,
    more: Object.values(moreFields).some(Boolean),
    replaces: { id, no, purchased_at, bill_token },
  }
}

const toFieldText = (value: string | number | null | undefined) => (value ? String(value) : '')

/** Use the price on the bill: the cost in the books includes the share of discount and freight. */
const lineFromDevice = (unit: Device, line: PurchaseLine) => deviceLineFromUnit(unit, line.unit_cost)

const miscLineFromSaved = (line: PurchaseLine): MiscLine => ({
  key: line.id,
  description: toFieldText(line.description),
  qty: String(line.qty),
  unit_cost: toFieldText(line.unit_cost),
  ...(line.accessory_id && {
    accessory_id: line.accessory_id,
    unit: line.unit,
    sizes: { piece: 1, [line.unit]: line.pieces / line.qty },
  }),
})

// The type allows remittance, but a purchase is never paid that way.
const paymentDraftFromSaved = ({ payment }: Purchase) =>
  paymentDraftFromDetails(payment?.method === 'remittance' ? null : payment)
