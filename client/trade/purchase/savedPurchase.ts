import { type Rupees, sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { Purchase, PurchaseLine } from '../../../contract/trade/purchases.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import { mergeFields, mergeRows, restoreRowKeys } from '../../foundation/mergeChanges.ts'
import { newPaymentDraft, savedPaymentDraft } from '../../parties/payments/paymentDraft.ts'
import { type DeviceFormLine, deviceLineOf } from '../../stock/form/line.ts'
import { readBillUnits } from '../billUnits.ts'
import { localDateTime, type MiscLine, newPurchaseDraft, type PurchaseDraft } from './draft.ts'

/**
 * Loads a saved purchase for an edit, without goods that were returned. `null`: the bill was deleted or belongs to an exchange,
 * so it can't be edited.
 */
export async function loadPurchase(id: string): Promise<PurchaseDraft | null> {
  const bill = await apiGet(`/api/v1/purchases/${id}`)
  // The bill was edited in the meantime, so load the bill that has replaced it.
  if (bill.replaced_by) return loadPurchase(bill.replaced_by.id)
  if (bill.status === 'voided' || bill.kind === 'trade_in') return null
  const lines = bill.lines.filter((line) => !line.returned_at)
  const readUnit = await readBillUnits(id)
  const [party, ...devices] = await Promise.all([
    apiGet(`/api/v1/parties/${bill.party_id}`),
    ...lines
      .filter((line) => line.device_id)
      .map(async (line) => lineFromDevice(await readUnit(line.device_id!), line)),
  ])
  const sum = (rupeesOf: (line: PurchaseLine) => Rupees | undefined) =>
    sumOf(lines, (line) => toPaisa(rupeesOf(line)!))
  const [value, net, landed] = [
    sum((line) => line.qty * line.unit_cost!),
    sum((line) => line.net_cost),
    sum((line) => line.landed_cost),
  ]
  const isUdhaar = toPaisa(bill.paid_for_rest!) < landed
  const extras = {
    discount: typed(toRupees(value - net)),
    reference: typed(bill.reference),
    supplierBill: typed(bill.supplier_invoice_no),
    extraCosts: typed(toRupees(landed - net)),
    extraNote: typed(bill.extra_costs_note),
  }
  const { replaces: _, ...loaded }: PurchaseDraft = {
    ...newPurchaseDraft(),
    kind: bill.kind,
    chosen: true,
    party,
    devices,
    misc: lines.filter((line) => !line.device_id).map(miscLineOf),
    payment: isUdhaar ? newPaymentDraft('udhaar') : paymentDraftOf(bill),
    partPay: paymentDraftOf(bill),
    paidNow: typed(bill.paid_for_rest),
    dueDate: typed(bill.due_date),
    earlier: true,
    when: localDateTime(new Date(bill.purchased_at)),
    ...extras,
    more: Object.values(extras).some(Boolean),
  }
  const { no, purchased_at, bill_token } = bill
  return { ...loaded, replaces: { id, no, purchased_at, bill_token, loaded } }
}

/**
 * Loads the bill again after somebody else has changed it, and keeps what the user has typed. `gone`: goods that were returned in
 * the meantime.
 */
export async function reloadEdited(
  draft: PurchaseDraft,
): Promise<{ draft: PurchaseDraft; gone: string[] } | null> {
  const { id, loaded } = draft.replaces!
  const now = await loadPurchase(id)
  if (!now) return null
  now.misc = restoreRowKeys(now.misc, loaded.misc, (line) => line.accessory_id ?? line.description)
  const unitOf = ({ unit_id, key }: DeviceFormLine) => unit_id ?? key
  const isGone = (line: DeviceFormLine) => !now.devices.some((one) => unitOf(one) === unitOf(line))
  return {
    draft: {
      ...mergeFields(draft, { ...loaded, replaces: draft.replaces }, now),
      devices: mergeRows(draft.devices, loaded.devices, now.devices, unitOf),
      misc: mergeRows(draft.misc, loaded.misc, now.misc, ({ key }) => key),
    },
    gone: [
      ...loaded.devices.filter(isGone).map((line) => `${line.brand_name} ${line.model_name}`.trim()),
      ...loaded.misc.flatMap((line) =>
        now.misc.some(({ key }) => key === line.key) ? [] : [line.description],
      ),
    ],
  }
}

const typed = (value: string | number | null | undefined) => (value ? String(value) : '')

/** Use the price on the bill: the cost in the books includes the share of discount and freight. */
const lineFromDevice = (unit: Device, line: PurchaseLine) => deviceLineOf(unit, line.unit_cost)

const miscLineOf = (line: PurchaseLine): MiscLine => ({
  key: line.id,
  description: typed(line.description),
  qty: String(line.qty),
  unit_cost: typed(line.unit_cost),
  ...(line.accessory_id && {
    accessory_id: line.accessory_id,
    unit: line.unit,
    sizes: { piece: 1, [line.unit]: line.pieces / line.qty },
  }),
})

// The type allows remittance, but a purchase is never paid that way.
const paymentDraftOf = ({ payment }: Purchase) =>
  savedPaymentDraft(payment?.method === 'remittance' ? null : payment)
