import {
  type Rupees,
  remainingRupees,
  roundDownRupees,
  sumOf,
  toPaisa,
  toRupees,
} from '../../../contract/money.ts'
import type { Party } from '../../../contract/parties.ts'
import type { ShopSettings } from '../../../contract/settings/settings.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { Sale, SaleLine } from '../../../contract/trade/sales.ts'
import { refreshShopData } from '../../foundation/connection/queries.ts'
import { apiGet } from '../../foundation/connection/requests.ts'
import { mergeFields, mergeRows, restoreRowKeys } from '../../foundation/mergeChanges.ts'
import { newPaymentDraft, paymentDraftFromDetails } from '../../parties/payments/paymentDraft.ts'
import { deviceTitle } from '../../stock/units/labels.ts'
import { readBillUnits } from '../billUnits.ts'
import { hideUncertainFreeMoney, reloadCustomer } from '../customer.ts'
import {
  amountText,
  type CartItemLine,
  type CartLine,
  newSaleDraft,
  type SaleDraft,
  saleLineOf,
} from './draft.ts'
import { calculateSaleFigures } from './figures.ts'

/** Loads a saved sale into a bill, without goods that were returned. */
export async function loadSaleForEdit(id: string): Promise<SaleDraft> {
  const sale = await apiGet(`/api/v1/sales/${id}`)
  // The sale was edited in the meantime, so load the one that has replaced it.
  if (sale.replaced_by) return loadSaleForEdit(sale.replaced_by.id)
  const liveLines = sale.lines.filter((line) => !line.returned_at)
  const readUnit = await readBillUnits(id)
  const loadUnitLine = async (line: SaleLine) => unitLineFromSaved(line, await readUnit(line.device_id!))
  const [lines, misc, party] = await Promise.all([
    Promise.all(liveLines.filter((line) => line.device_id).map(loadUnitLine)),
    Promise.all(liveLines.filter((line) => !line.device_id).map(loadItemLine)),
    // The bill hides used money. Hide it in `loaded`, too: otherwise the customer would seem to be changed by the user.
    sale.party_id ? apiGet(`/api/v1/parties/${sale.party_id}`).then(hideUncertainFreeMoney) : null,
  ])
  const addedToKhata = remainingRupees(sumRupees(liveLines, 'net_total'), sale.paid_for_rest)
  const { replaces: _, ...loaded }: SaleDraft = {
    ...newSaleDraft(),
    lines,
    misc,
    party,
    walkIn: !party,
    discount: amountText(sumRupees(liveLines, 'discount')),
    ...paymentFromSaved(sale, addedToKhata),
    overrideReason: sale.override_reason ?? '',
    taxOn: sale.tax_rate !== 0,
    taxRate: amountText(sale.tax_rate),
  }
  return {
    ...loaded,
    replaces: {
      id,
      no: sale.no,
      bill_token: sale.bill_token,
      seller: sale.created_by_name,
      sold: { tax_rate: sale.tax_rate, lines: liveLines },
      gaveBack: changeGivenOn(sale),
      addedToKhata,
      unpaid: Math.min(sale.balance_due, addedToKhata),
      loaded,
    },
  }
}

const sumRupees = (lines: SaleLine[], field: 'net_total' | 'discount') =>
  toRupees(sumOf(lines, (line) => toPaisa(line[field])))

/** Returns how the bill was paid when it was saved. `addedToKhata` is what the customer didn't pay with it. */
function paymentFromSaved(sale: Sale, addedToKhata: Rupees): Partial<SaleDraft> {
  const hasReturns = sale.lines.some((line) => line.returned_at)
  const savedPayment = paymentDraftFromDetails(sale.payment)
  const isFromAbroad = savedPayment.method === 'remittance'
  // After a return, nobody knows how much of the foreign money is left, so the user must enter it.
  if (isFromAbroad && hasReturns) savedPayment.foreign = ''
  // The customer paid only what his own money left open. Any other open rest was udhaar, even if he has paid it since.
  const fromKhata = addedToKhata > 0 && sale.paid_from_khata >= addedToKhata
  const isUdhaar = !isFromAbroad && addedToKhata > 0 && !fromKhata
  return {
    paidNow: String(sale.paid_for_rest),
    // After a return, leave this field empty, because the saved amount of cash also paid for the returned goods.
    cashGiven: hasReturns ? '' : amountText(sale.cash_tendered),
    ...(isUdhaar
      ? { payment: newPaymentDraft('udhaar'), partPay: savedPayment }
      : { payment: savedPayment, fromKhata }),
    dueDate: sale.due_date ?? '',
  }
}

/** The cash that the customer got back because he had given more than he had to pay. */
export const changeGivenOn = ({ cash_tendered, paid, khata_adjust }: Sale) =>
  roundDownRupees(remainingRupees(cash_tendered ?? 0, paid + khata_adjust))

/** A saved sale that was loaded again while a user edits it. */
export interface ReloadedSale {
  id: string
  /** Returns the sale as it is now, with what the user has typed. He may have typed more while it was being loaded. */
  mergeInto: (draft: SaleDraft, shop: Partial<ShopSettings> | undefined) => SaleDraft
  /** The goods that were returned or removed in the meantime. */
  removedGoods: string[]
}

/** Loads the sale again after somebody else has changed it. */
export async function reloadEditedSale({ replaces, party }: SaleDraft): Promise<ReloadedSale> {
  const { id, loaded } = replaces!
  // Load the shop's settings again, too: a changed setting can also be the reason why the server refused the edit.
  void refreshShopData()
  // If the user has chosen another customer, his money may have changed, too.
  const [latest, customer] = await Promise.all([loadSaleForEdit(id), party && reloadCustomer(party)])
  latest.misc = restoreRowKeys(latest.misc, loaded.misc, (line) => line.accessory_id ?? line.description)
  // Somebody may change the bill once more, and then these rows are compared again.
  latest.replaces!.loaded.misc = latest.misc
  const isRemoved = ({ id }: { id: string }) => !latest.lines.some(({ device }) => device.id === id)
  return {
    id: latest.replaces!.id,
    mergeInto: (draft, shop) => mergeSale(draft, latest, customer, shop),
    removedGoods: [
      ...loaded.lines.flatMap(({ device }) => (isRemoved(device) ? [deviceTitle(device)] : [])),
      ...loaded.misc.flatMap((line) =>
        latest.misc.some(({ key }) => key === line.key) ? [] : [line.description],
      ),
    ],
  }
}

function mergeSale(
  draft: SaleDraft,
  latest: SaleDraft,
  customer: Party | null,
  shop: Partial<ShopSettings> | undefined,
): SaleDraft {
  const { loaded } = draft.replaces!
  const merged = mergeFields(...withComparablePayments(draft, latest, shop))
  const latestParty = [latest.party, customer].find((party) => party?.id === merged.party?.id)
  return {
    ...merged,
    party: latestParty ?? merged.party,
    // Whether his money pays a part was chosen for this customer, even if the saved bill had the same choice.
    ...(draft.party?.id !== loaded.party?.id && { fromKhata: draft.fromKhata }),
    lines: mergeRows(draft.lines, loaded.lines, latest.lines, ({ device }) => device.id),
    misc: mergeRows(draft.misc, loaded.misc, latest.misc, ({ key }) => key),
  }
}

/**
 * Returns the draft, the sale as it was loaded and the sale as it is now, ready to be merged. What is paid now is typed only with
 * udhaar. So if one of them has become udhaar and another is not, it gets that form, too.
 */
function withComparablePayments(
  draft: SaleDraft,
  latest: SaleDraft,
  shop: Partial<ShopSettings> | undefined,
): [SaleDraft, SaleDraft, SaleDraft] {
  const { loaded } = draft.replaces!
  const base = { ...loaded, replaces: draft.replaces }
  const isUdhaar = ({ payment }: Pick<SaleDraft, 'payment'>) => payment.method === 'udhaar'
  if (isUdhaar(loaded)) {
    const hasTypedPaid = isUdhaar(draft) && draft.paidNow !== loaded.paidNow
    return [draft, base, hasTypedPaid ? asUdhaarSale(latest, latest.paidNow) : latest]
  }
  if (!isUdhaar(latest)) return [draft, base, latest]
  // Without udhaar, the screen calculates what is paid from the prices. That mustn't replace what somebody else has corrected.
  const isPaidCorrected = latest.paidNow !== loaded.paidNow
  const paidOn = (sale: SaleDraft) =>
    isPaidCorrected ? loaded.paidNow : String(calculateSaleFigures(sale, shop).paid)
  return [asUdhaarSale(draft, paidOn(draft)), asUdhaarSale(base, paidOn(base)), latest]
}

/** Returns a sale in the form in which udhaar is entered: with the amount that is paid now, and its method. */
function asUdhaarSale(draft: SaleDraft, paidNow: string): SaleDraft {
  const { payment, inst } = draft
  if (inst.on || payment.method === 'udhaar' || payment.method === 'remittance') return draft
  return { ...draft, payment: newPaymentDraft('udhaar'), partPay: payment, paidNow }
}

function unitLineFromSaved(savedLine: SaleLine, unit: Device): CartLine {
  // Select only the accessories that the customer got or was promised, not everything that was in the box.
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
