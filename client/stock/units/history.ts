import type { DeviceHistoryEntry } from '../../../contract/stock/devices.ts'
import { toNumber } from '../../foundation/format/index.ts'

/* Functions that read facts about a unit's present round from its history, which is sorted oldest first. */

type History = readonly DeviceHistoryEntry[]

/** Returns the purchase of the unit. Its `document_id` is the purchase bill. */
export const findPurchaseEvent = (history: History) =>
  history.findLast((entry) => entry.type === 'purchased' && entry.document_type === 'purchase')

/** Returns the sale of the unit. Its `document_id` is the sale bill. */
export const findSaleEvent = (history: History) =>
  history.findLast((entry) => entry.type === 'sold' && entry.document_type === 'invoice')

function listEventsSincePurchase(history: History) {
  const purchaseEvent = findPurchaseEvent(history)
  return purchaseEvent ? history.filter(({ seq }) => seq > purchaseEvent.seq) : []
}

/** Returns the purchase price, as last corrected. `null`: there is no purchase bill, or the user may not see the price. */
export function findPurchasePrice(history: History): number | null {
  const originalPrice = findPurchaseEvent(history)?.amount ?? null
  const correction = listEventsSincePurchase(history).findLast(
    ({ type, data }) => type === 'corrected' && data.field === 'cost',
  )
  return correction && originalPrice !== null ? toNumber(correction.data.to) : originalPrice
}

/** Whether the unit was sold after its last purchase, even if the customer has returned it. */
export const wasSoldSincePurchase = (history: History) =>
  listEventsSincePurchase(history).some(({ type }) => type === 'sold')

/** Returns the event with which the unit was entered as old stock. */
export const findOpeningStockEvent = (history: History) =>
  history.findLast((entry) => entry.type === 'purchased' && entry.document_type === 'opening_stock')

/** Whether the unit was entered as old stock and can still be removed. */
export function isUntouchedOpeningStock(history: History) {
  const openingEvent = findOpeningStockEvent(history)
  return Boolean(
    openingEvent && history.every((entry) => entry.seq <= openingEvent.seq || allowsRemovalOfOldStock(entry)),
  )
}

/** Whether old stock can still be removed after this event. The server has the same rule. */
const allowsRemovalOfOldStock = ({ type, document_type, data }: DeviceHistoryEntry) =>
  type === 'verified' || (type === 'note' && document_type !== null) || data.field === 'model'
