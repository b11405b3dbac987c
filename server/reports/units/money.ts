import { type Paisa, toRupees } from '../../../contract/money.ts'
import type { DeviceHistoryEntry } from '../../../contract/stock/devices.ts'
import type { UnitDealSide, UnitMoney, UnitTimelineEntry } from '../../../contract/stock/unit-page.ts'
import { rawSql, sql, type Transaction } from '../../core/database/database.ts'
import { defineRoutes, shopStaff } from '../../core/http/requests.ts'
import { readLeftToPay } from '../../money/left-to-pay.ts'
import { listUnitHistory } from '../../stock/devices.ts'
import { readUnit, type Unit } from '../../stock/units.ts'
import type { BillKind } from '../../trade/bill-kinds.ts'
import { listUnitDeals, type UnitDeal } from '../../trade/unit-deals.ts'

/** What one unit was bought and sold for, what is still owed on it, and its whole history. */
export const unitMoney = defineRoutes((on) => {
  on.get('/devices/:id/money', { who: shopStaff }, async (tx, { shop }, { id }) =>
    readUnitMoney(tx, shop, await readUnit(tx, shop, id)),
  )
})

export async function readUnitMoney(tx: Transaction, shop: string, unit: Unit): Promise<UnitMoney> {
  const purchases = await listDealsOfUnit(tx, shop, 'purchase', unit.id)
  const sales = await listDealsOfUnit(tx, shop, 'sale', unit.id)
  const purchase = purchases.findLast(({ round }) => round === unit.round)
  const salesInRound = sales.filter(({ round }) => round === unit.round)
  const liveSale = salesInRound.find(({ returned }) => !returned)
  const shownSale = liveSale ?? salesInRound.at(-1)
  const saleLine =
    shownSale &&
    (await tx.one<{ price_paisa: Paisa; cost_paisa: Paisa; asking_paisa: Paisa | null }>(sql`
      select net_total_paisa - tax_paisa as price_paisa, cost_paisa, asking_paisa
      from sale_line where shop_id = ${shop} and id = ${shownSale.line_id}`))
  const liveSaleLine = liveSale && saleLine
  return {
    summary: {
      source: unit.source_type === 'branch_transfer' ? 'branch' : unit.source_type,
      asking_price: rupeesOrNull(unit.asking_paisa),
      original_asking: rupeesOrNull(unit.first_asking_paisa),
      cost: toRupees(unit.cost_paisa),
      payable: rupeesOrNull(purchase?.remaining_paisa),
      sold_for: rupeesOrNull(liveSaleLine?.price_paisa),
      receivable: rupeesOrNull(liveSale?.remaining_paisa),
      margin: rupeesOrNull(liveSaleLine && liveSaleLine.price_paisa - liveSaleLine.cost_paisa),
    },
    purchase: purchase
      ? { ...toDealSide(purchase), held: await readCoveredAmount(tx, shop, purchase) }
      : null,
    sale: shownSale
      ? {
          ...toDealSide(shownSale, saleLine?.asking_paisa),
          held: await readCoveredAmount(tx, shop, shownSale),
        }
      : null,
    timeline: mergePayments(unit.id, await listUnitHistory(tx, shop, unit.id), [...purchases, ...sales]),
  }
}

async function listDealsOfUnit(tx: Transaction, shop: string, kind: BillKind, unit: string) {
  const containsUnitSql = sql`bill.id = any(array(
    select ${rawSql(kind)}_id from ${rawSql(kind)}_line where shop_id = ${shop} and device_id = ${unit}
  ))`
  return (await listUnitDeals(tx, shop, kind, containsUnitSql)).filter((deal) => deal.device_id === unit)
}

const rupeesOrNull = (paisa: Paisa | null | undefined) => (paisa == null ? null : toRupees(paisa))

/** Returns the part of a phone's unpaid price that the party's free money covers. The party isn't asked to pay this part. */
async function readCoveredAmount(tx: Transaction, shop: string, { bill, remaining_paisa }: UnitDeal) {
  if (!remaining_paisa) return 0
  return toRupees(Math.max(0, remaining_paisa - (await readLeftToPay(tx, shop, bill.id))))
}

const toDealSide = (
  { bill, ...deal }: UnitDeal,
  asking_paisa?: Paisa | null,
): Omit<UnitDealSide, 'held'> => ({
  party_id: bill.party_id,
  party_name: bill.party_name,
  party_phone: bill.party_phone,
  no: bill.no,
  date: bill.day,
  doc_type: bill.type,
  doc_id: bill.id,
  shared_bill: bill.is_shared,
  doc_total: toRupees(bill.total_paisa),
  asking_at_sale: rupeesOrNull(asking_paisa),
  returned_at: deal.returned?.day ?? null,
  line_total: toRupees(deal.agreed_paisa),
  upfront: toRupees(deal.upfront_paisa),
  paid: toRupees(deal.paid_paisa),
  remaining: toRupees(deal.remaining_paisa),
  payments: deal.payments.map(({ payment_id, no, day, method, amount_paisa }) => ({
    payment_id,
    no,
    date: day,
    method,
    amount: toRupees(amount_paisa),
  })),
})

/** Merges payments into the unit's history by time. A payment never comes before its bill. */
function mergePayments(
  device_id: string,
  history: DeviceHistoryEntry[],
  deals: UnitDeal[],
): UnitTimelineEntry[] {
  const timeline: UnitTimelineEntry[] = []
  let pendingPayments: UnitTimelineEntry[] = []
  for (const event of history) {
    timeline.push(...pendingPayments.filter((payment) => payment.at < event.at))
    pendingPayments = pendingPayments.filter((payment) => payment.at >= event.at)
    const [entry, ...payments] = toTimelineEntries(device_id, event, deals)
    timeline.push(entry!)
    pendingPayments.push(...payments)
  }
  return [...timeline, ...pendingPayments]
}

/**
 * Lists the kinds of the timeline entries for a bill, its payments and its return. `unpaidField`: the field that says what was
 * unpaid after an entry.
 */
const entryKinds = {
  purchase: {
    bill: 'purchase',
    payment: 'payment_out',
    returned: 'return_purchase',
    unpaidField: 'payable_after',
  },
  invoice: { bill: 'sale', payment: 'payment_in', returned: 'return_sale', unpaidField: 'receivable_after' },
} as const

type BillFields = Omit<UnitTimelineEntry, 'kind' | 'date'>

/** Converts an event into a timeline entry. The payments of a bill follow its entry. */
function toTimelineEntries(
  device_id: string,
  event: DeviceHistoryEntry,
  deals: UnitDeal[],
): UnitTimelineEntry[] {
  const { type, at, user_name, document_id } = event
  const isBill = type === 'purchased' || type === 'sold'
  const isReturn = type === 'sale_returned' || type === 'returned_to_supplier'
  const deal = deals.find(({ bill, returned }) =>
    isBill ? bill.id === document_id : isReturn && returned?.id === document_id,
  )
  const commonFields = {
    device_id,
    at,
    no: event.document_no,
    party_id: event.party_id,
    party_name: event.party_name,
  }
  if (!deal) {
    const details = { doc_type: event.document_type, doc_id: document_id, data: event.data, user_name }
    return [
      {
        ...commonFields,
        ...details,
        kind: 'event',
        event: type,
        ...((type === 'verified' || type === 'transferred_in') && { check: event.seq }),
        ...(event.amount !== null && { amount: event.amount }),
      },
    ]
  }

  // Use the party that the bill names now, because it may have been corrected after the event.
  const { bill, returned } = deal
  const kinds = entryKinds[bill.type]
  const billFields = {
    ...commonFields,
    party_id: bill.party_id,
    party_name: bill.party_name,
    doc_type: bill.type,
    doc_id: bill.id,
  }
  if (isReturn && returned) {
    const figures = { amount: toRupees(returned.amount_paisa), refund: toRupees(returned.refund_paisa) }
    return [
      {
        ...billFields,
        ...figures,
        kind: kinds.returned,
        date: returned.day,
        reason: returned.reason,
        user_name,
      },
    ]
  }
  return toBillEntries({ ...billFields, data: event.data, user_name }, deal)
}

/** The entry of a bill, and one for each of its payments. Each entry says what was unpaid after it. */
function toBillEntries(
  { data, user_name, ...billFields }: BillFields,
  { bill, ...deal }: UnitDeal,
): UnitTimelineEntry[] {
  const kinds = entryKinds[bill.type]
  let unpaid = deal.agreed_paisa - deal.upfront_paisa
  const figures = {
    amount: toRupees(deal.agreed_paisa),
    upfront: toRupees(deal.upfront_paisa),
    [kinds.unpaidField]: toRupees(unpaid),
  }
  return [
    // If the phone was sold before its ID check, the `data` of the sale contain the reason.
    { ...billFields, ...figures, kind: kinds.bill, date: bill.day, data, user_name },
    ...deal.payments.map(({ payment_id, no, day, at, method, amount_paisa }) => {
      unpaid -= amount_paisa
      const figures = { amount: toRupees(amount_paisa), [kinds.unpaidField]: toRupees(unpaid) }
      // `other`: this amount was paid with the credit of another document, not with a payment.
      const paymentField = method !== 'other' && { payment_id }
      return { ...billFields, ...figures, ...paymentField, kind: kinds.payment, no, date: day, at }
    }),
  ]
}
