import { useEffect, useEffectEvent, useState } from 'react'
import type { ItemRow, ItemSalePrice } from '../../../../contract/accessories/items.ts'
import type { Device } from '../../../../contract/stock/devices.ts'
import { itemTitle } from '../../../accessories/record.ts'
import { newUuid } from '../../../foundation/connection/keys.ts'
import { isOnline } from '../../../foundation/connection/online.ts'
import { queryString, refreshShopData } from '../../../foundation/connection/queries.ts'
import { apiRequest } from '../../../foundation/connection/requests.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  type CartItemLine,
  type ChangeSaleDraft,
  isAboveStock,
  newTypedLine,
  type SaleDraft,
  saleLineOf,
  toAmountFieldText,
  updateLineUnit,
} from '../draft.ts'
import { listCachedItems } from './cachedStock.ts'

/** The fields of an item that both a list and a scan return. */
export type PickedItem = Pick<ItemRow, 'id' | 'name' | 'name_ur' | 'variant' | 'qty' | 'price'>

export interface Cart {
  /** `areUnitsFresh`: the records were just loaded from the server, and don't come from the cache. */
  addUnits: (units: Device[], areUnitsFresh?: boolean) => void
  addItemLine: (item: PickedItem) => void
  /** `sharedCode`: a scanned code that several items have. The line offers them. */
  addTypedLine: (sharedCode?: string) => void
  /** True while goods are being looked up. The sale can't be completed until they are on the bill. */
  isLookingUpGoods: boolean
  /** Waits for a lookup. The sale can't be completed until its answer has arrived. */
  trackLookup: <Answer>(answer: Promise<Answer>) => Promise<Answer>
  /** Loads the price limits and the tax of all goods again, and the shop's rules. Typed prices stay. */
  refreshTerms: () => void
}

/** A customer is waiting: after this timeout, the sale continues with cached data. */
export const shortTimeout = { timeout: 8_000 }

/** Adds goods to the bill. An answer that arrives late doesn't overwrite what the user has changed in the meantime. */
export function useCart(
  draft: SaleDraft,
  changeDraft: ChangeSaleDraft,
  allowsNegativeStock: boolean,
  onAdded: () => void,
): Cart {
  const { pick } = useUiLanguage()
  const [pendingCount, setPendingCount] = useState(0)
  const trackLookup: Cart['trackLookup'] = (answer) => {
    setPendingCount((count) => count + 1)
    return answer.finally(() => setPendingCount((count) => count - 1))
  }
  const isLookingUpPrices = useRefreshCustomerPrices(draft, changeDraft)

  // Load the unit again, because its price may have changed since the list was loaded.
  async function refreshUnit({ id }: Device) {
    if (!isOnline()) return
    const request = apiRequest('GET', `/api/v1/devices/${id}`, undefined, shortTimeout)
    const device = await trackLookup(request).catch(() => undefined)
    if (!device) return
    changeDraft(({ lines }) => ({
      lines: lines.map((line) =>
        line.device.id === id
          ? {
              ...updateLineUnit(line, device),
              // If no box items are selected, select all that came with the unit.
              acc: Object.keys(line.acc).length ? line.acc : saleLineOf(device).acc,
            }
          : line,
      ),
    }))
  }

  async function refreshItemTerms(id: string) {
    const latestPrice = await trackLookup(findPrice(id, draft.party?.id))
    if (!latestPrice) return
    const { min_price, tax_rate, tax_inclusive } = latestPrice
    changeDraft(({ misc }) => ({
      misc: misc.map((line) =>
        line.accessory_id === id ? { ...line, min_price, tax_rate, tax_inclusive } : line,
      ),
    }))
  }

  return {
    isLookingUpGoods: pendingCount > 0 || isLookingUpPrices,
    trackLookup,

    refreshTerms() {
      void trackLookup(refreshShopData())
      for (const { device } of draft.lines) void refreshUnit(device)
      for (const { accessory_id } of draft.misc) if (accessory_id) void refreshItemTerms(accessory_id)
    },

    addUnits(units, areUnitsFresh = false) {
      changeDraft(({ lines }) => ({
        lines: [
          ...lines,
          ...units.filter(({ id }) => !lines.some(({ device }) => device.id === id)).map(saleLineOf),
        ],
      }))
      onAdded()
      if (!areUnitsFresh) for (const unit of units) void refreshUnit(unit)
    },

    // Add the item before the server has answered. Otherwise the user would tap again and add a second piece.
    addItemLine(item) {
      const newLine = newItemLine(item, itemTitle(item, pick))
      changeDraft(({ misc }) => ({ misc: addPiece(misc, newLine, allowsNegativeStock) }))
      onAdded()
    },

    addTypedLine(sharedCode) {
      const line = { ...newTypedLine(), shared_code: sharedCode }
      changeDraft(({ misc }) => ({ misc: [...misc, line] }))
      onAdded()
    },
  }
}

const newItemLine = (item: PickedItem, description: string): CartItemLine => ({
  ...toPriceFields(normalPriceOf(item)),
  key: newUuid(),
  description,
  qty: '1',
  accessory_id: item.id,
  // The price wasn't typed, so it changes with the customer.
  auto: true,
})

/** Adds a piece to the item's line, if the stock allows it. If the bill has no line for the item yet, adds the new line. */
function addPiece(lines: CartItemLine[], newLine: CartItemLine, allowsNegativeStock: boolean) {
  const existingLine = lines.find((line) => line.accessory_id === newLine.accessory_id)
  if (!existingLine) return [...lines, newLine]
  const increasedLine = { ...existingLine, qty: String(Number(existingLine.qty) + 1) }
  // A line of a saved bill has no `stock`, because its own pieces return to stock when the edit is saved.
  if (isAboveStock(increasedLine, allowsNegativeStock)) return lines
  return lines.map((line) => (line === existingLine ? increasedLine : line))
}

/** Looks up the prices again when the customer changes, because dealers pay less. Returns whether a lookup is running. */
function useRefreshCustomerPrices({ misc, party }: SaleDraft, changeDraft: ChangeSaleDraft) {
  const customerId = party?.id ?? null
  const needsPrice = (line: CartItemLine) => line.auto && line.priced_for !== customerId
  const itemIds = misc.filter(needsPrice).map(({ accessory_id }) => accessory_id!)
  const updatePrice = useEffectEvent(async (id: string) => {
    const cachedItem = listCachedItems().find((item) => item.id === id)
    const latestPrice = (await findPrice(id, party?.id)) ?? (cachedItem && normalPriceOf(cachedItem))
    // The user may have chosen another customer or typed a price in the meantime. Then ignore the answer.
    changeDraft((draft) =>
      (draft.party?.id ?? null) === customerId
        ? {
            misc: draft.misc.map((line) =>
              line.accessory_id === id && line.auto && line.priced_for !== customerId
                ? { ...line, ...(latestPrice && toPriceFields(latestPrice)), priced_for: customerId }
                : line,
            ),
          }
        : {},
    )
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: runs once for each item and customer
  useEffect(() => {
    for (const id of itemIds) void updatePrice(id)
  }, [itemIds.join(), customerId])
  return itemIds.length > 0
}

const toPriceFields = ({ price, qty: stock, ...otherFields }: ItemSalePrice) => ({
  ...otherFields,
  unit_price: toAmountFieldText(price),
  stock,
})

async function findPrice(itemId: string, party_id: string | undefined): Promise<ItemSalePrice | undefined> {
  if (!isOnline()) return
  const path = `/api/v1/accessories/${itemId}/price${queryString({ party_id })}` as const
  const requestPrice = () => apiRequest('GET', path, undefined, shortTimeout)
  const startTime = Date.now()
  // If the request failed quickly, the connection broke for a moment, so try once more. Without an answer, the cart uses the
  // item's normal price, but a dealer may have another price.
  const retryOnce = () => {
    const hasFailedQuickly = Date.now() - startTime < 2_000
    return hasFailedQuickly ? requestPrice() : undefined
  }
  return requestPrice()
    .catch(retryOnce)
    .catch(() => undefined)
}

/** Returns the item's normal price, and its tax and lowest price if a cached list has the item. */
function normalPriceOf({ id, price, qty }: PickedItem): ItemSalePrice {
  const cachedItem = listCachedItems().find((item) => item.id === id)
  const { tax_rate = null, tax_inclusive = null, min_price = null } = cachedItem ?? {}
  return { price, qty, tier: 'retail', min_price, warranty_days: 0, tax_rate, tax_inclusive }
}
