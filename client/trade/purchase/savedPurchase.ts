import { type Rupees, sumOf, toPaisa, toRupees } from '../../../contract/money.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { Purchase, PurchaseLine } from '../../../contract/trade/purchases.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import { mergeFields, mergeRows, restoreRowKeys } from '../../foundation/mergeChanges.ts'
import { newPaymentDraft, paymentDraftFromDetails } from '../../parties/payments/paymentDraft.ts'
import { type DeviceFormLine, deviceLineFromUnit } from '../../stock/form/line.ts'
import { readBillUnits } from '../billUnits.ts'
import { formatLocalDateTime, type MiscLine, newPurchaseDraft, type PurchaseDraft } from './draft.ts'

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
  const sumLines = (rupeesOf: (line: PurchaseLine) => Rupees | undefined) =>
    sumOf(lines, (line) => toPaisa(rupeesOf(line)!))
  const [grossValue, netValue, landedValue] = [
    sumLines((line) => line.qty * line.unit_cost!),
    sumLines((line) => line.net_cost),
    sumLines((line) => line.landed_cost),
  ]
  const isUdhaar = toPaisa(bill.paid_for_rest!) < landedValue
  const moreFields = {
    discount: fieldText(toRupees(grossValue - netValue)),
    reference: fieldText(bill.reference),
    supplierBill: fieldText(bill.supplier_invoice_no),
    extraCosts: fieldText(toRupees(landedValue - netValue)),
    extraNote: fieldText(bill.extra_costs_note),
  }
  const { replaces: _, ...loaded }: PurchaseDraft = {
    ...newPurchaseDraft(),
    kind: bill.kind,
    chosen: true,
    party,
    devices,
    misc: lines.filter((line) => !line.device_id).map(miscLineFromSaved),
    payment: isUdhaar ? newPaymentDraft('udhaar') : paymentDraftFromSaved(bill),
    partPay: paymentDraftFromSaved(bill),
    paidNow: fieldText(bill.paid_for_rest),
    dueDate: fieldText(bill.due_date),
    earlier: true,
    when: formatLocalDateTime(new Date(bill.purchased_at)),
    ...moreFields,
    more: Object.values(moreFields).some(Boolean),
  }
  const { no, purchased_at, bill_token } = bill
  return { ...loaded, replaces: { id, no, purchased_at, bill_token, loaded } }
}

/** A saved purchase that was loaded again while a user edits it. */
interface ReloadedPurchase {
  id: string
  /** Returns the bill as it is now, with what the user has typed. He may have typed more while it was being loaded. */
  mergeInto: (draft: PurchaseDraft) => PurchaseDraft
  /** The goods that were returned or removed in the meantime. */
  removedGoods: string[]
}

/** Loads the bill again after somebody else has changed it. */
export async function reloadEditedPurchase({ replaces }: PurchaseDraft): Promise<ReloadedPurchase | null> {
  const { id, loaded } = replaces!
  const latest = await loadPurchase(id)
  if (!latest) return null
  latest.misc = restoreRowKeys(latest.misc, loaded.misc, (line) => line.accessory_id ?? line.description)
  // Somebody may change the bill once more, and then these rows are compared again.
  latest.replaces!.loaded.misc = latest.misc
  const isRemoved = (line: DeviceFormLine) =>
    !latest.devices.some((latestLine) => unitKeyOf(latestLine) === unitKeyOf(line))
  return {
    id: latest.replaces!.id,
    mergeInto: (draft) => mergePurchase(draft, latest),
    removedGoods: [
      ...loaded.devices.filter(isRemoved).map((line) => `${line.brand_name} ${line.model_name}`.trim()),
      ...loaded.misc.flatMap((line) =>
        latest.misc.some(({ key }) => key === line.key) ? [] : [line.description],
      ),
    ],
  }
}

function mergePurchase(draft: PurchaseDraft, latest: PurchaseDraft): PurchaseDraft {
  const { loaded } = draft.replaces!
  const isUdhaar = [draft, loaded].every(({ payment }) => payment.method === 'udhaar')
  return {
    ...mergeFields(draft, { ...loaded, replaces: draft.replaces }, latest),
    // What the user has typed as paid only counts with udhaar, so keep that method, too.
    ...(isUdhaar && draft.paidNow !== loaded.paidNow && { payment: draft.payment }),
    devices: mergeRows(draft.devices, loaded.devices, latest.devices, unitKeyOf),
    misc: mergeRows(draft.misc, loaded.misc, latest.misc, ({ key }) => key),
  }
}

const unitKeyOf = ({ unit_id, key }: DeviceFormLine) => unit_id ?? key

const fieldText = (value: string | number | null | undefined) => (value ? String(value) : '')

/** Use the price on the bill: the cost in the books includes the share of discount and freight. */
const lineFromDevice = (unit: Device, line: PurchaseLine) => deviceLineFromUnit(unit, line.unit_cost)

const miscLineFromSaved = (line: PurchaseLine): MiscLine => ({
  key: line.id,
  description: fieldText(line.description),
  qty: String(line.qty),
  unit_cost: fieldText(line.unit_cost),
  ...(line.accessory_id && {
    accessory_id: line.accessory_id,
    unit: line.unit,
    sizes: { piece: 1, [line.unit]: line.pieces / line.qty },
  }),
})

// The type allows remittance, but a purchase is never paid that way.
const paymentDraftFromSaved = ({ payment }: Purchase) =>
  paymentDraftFromDetails(payment?.method === 'remittance' ? null : payment)
