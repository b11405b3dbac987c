import type { DeviceHistoryEntry } from '../../../contract/stock/devices.ts'
import { toNumber } from '../../foundation/format/index.ts'

/*
 * What a unit's history, oldest first, says of its present round.
 */

type History = readonly DeviceHistoryEntry[]

/** Its `document_id` is the purchase bill. */
export const purchaseEntry = (history: History) =>
  history.findLast((entry) => entry.type === 'purchased' && entry.document_type === 'purchase')

/** Its `document_id` is the sale bill. */
export const saleEntry = (history: History) =>
  history.findLast((entry) => entry.type === 'sold' && entry.document_type === 'invoice')

function sincePurchase(history: History) {
  const purchase = purchaseEntry(history)
  return purchase ? history.filter(({ seq }) => seq > purchase.seq) : []
}

/** As last corrected. None without a purchase bill, and for those who may not see it. */
export function purchasePrice(history: History): number | null {
  const bought = purchaseEntry(history)?.amount ?? null
  const corrected = sincePurchase(history).findLast(
    ({ type, data }) => type === 'corrected' && data.field === 'cost',
  )
  return corrected && bought !== null ? toNumber(corrected.data.to) : bought
}

/** Also when its buyer has brought it back since. */
export const isSoldSincePurchase = (history: History) =>
  sincePurchase(history).some(({ type }) => type === 'sold')

/** The latest: old stock that was removed may have been entered again. */
export const openingStockEntry = (history: History) =>
  history.findLast((entry) => entry.type === 'purchased' && entry.document_type === 'opening_stock')

/** It came as opening stock, and nothing that still stands has happened to it: it can be taken out. */
export function isUntouchedOpeningStock(history: History) {
  const opening = openingStockEntry(history)
  return Boolean(opening && history.every((entry) => entry.seq <= opening.seq || changesNothing(entry)))
}

/** The server judges alike. A note with a document stands for one that was deleted. */
const changesNothing = ({ type, document_type, data }: DeviceHistoryEntry) =>
  type === 'verified' || (type === 'note' && document_type !== null) || data.field === 'model'
