import { useEffect, useEffectEvent, useState } from 'react'
import type { ItemRow, ItemSalePrice } from '../../../../contract/accessories/items.ts'
import type { Device } from '../../../../contract/stock/devices.ts'
import { itemTitle } from '../../../accessories/record.ts'
import { newUuid } from '../../../foundation/connection/keys.ts'
import { isOnline } from '../../../foundation/connection/online.ts'
import { queryString, refreshShop } from '../../../foundation/connection/queries.ts'
import { apiRequest } from '../../../foundation/connection/requests.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import {
  amountText,
  type Bill,
  type CartItemLine,
  type ChangeBill,
  newTypedLine,
  refreshLineUnit,
  saleLineOf,
} from '../bill.ts'
import { findCachedItem } from './cachedStock.ts'

/** The fields of an item that both a list and a scan return. */
export type PickedItem = Pick<ItemRow, 'id' | 'name' | 'name_ur' | 'variant' | 'qty' | 'price'>

export interface Cart {
  /** `isFresh`: the records were just loaded from the server, and don't come from the cache. */
  addUnits: (units: Device[], isFresh?: boolean) => void
  addItemLine: (item: PickedItem) => void
  addTypedLine: () => void
  /** True while goods are being looked up. The sale can't be completed until they are on the bill. */
  isWaiting: boolean
  waitFor: <Answer>(answer: Promise<Answer>) => Promise<Answer>
  /** Loads the price limits of all goods and the shop's price rules again. Typed prices stay. */
  refreshLimits: () => void
}

/** A customer is waiting: after this timeout, the sale continues with cached data. */
export const counterRequest = { timeout: 8_000 }

/** Adds goods to the bill. An answer that arrives late doesn't overwrite what the user has changed in the meantime. */
export function useCart(bill: Bill, change: ChangeBill, sellsPastZero: boolean, onAdded: () => void): Cart {
  const { pick } = useUiLanguage()
  const [awaited, setAwaited] = useState(0)
  const waitFor: Cart['waitFor'] = (answer) => {
    setAwaited((count) => count + 1)
    return answer.finally(() => setAwaited((count) => count - 1))
  }
  const isPricing = usePricesOfCustomer(bill, change)

  // Load the unit again, because its price may have changed since the list was loaded.
  async function refreshUnit({ id }: Device) {
    if (!isOnline()) return
    const now = apiRequest('GET', `/api/v1/devices/${id}`, undefined, counterRequest)
    const device = await waitFor(now).catch(() => undefined)
    if (!device) return
    change(({ lines }) => ({
      lines: lines.map((line) =>
        line.device.id === id
          ? {
              ...refreshLineUnit(line, device),
              acc: Object.keys(line.acc).length ? line.acc : saleLineOf(device).acc,
            }
          : line,
      ),
    }))
  }

  async function refreshLowestPrice(id: string) {
    const found = await waitFor(findPrice(id, bill.party?.id))
    if (!found) return
    const { min_price } = found
    change(({ misc }) => ({
      misc: misc.map((line) => (line.accessory_id === id ? { ...line, min_price } : line)),
    }))
  }

  return {
    isWaiting: awaited > 0 || isPricing,
    waitFor,

    refreshLimits() {
      void waitFor(refreshShop())
      for (const { device } of bill.lines) void refreshUnit(device)
      for (const { accessory_id } of bill.misc) if (accessory_id) void refreshLowestPrice(accessory_id)
    },

    addUnits(units, isFresh = false) {
      change(({ lines }) => ({
        lines: [
          ...lines,
          ...units.filter(({ id }) => !lines.some(({ device }) => device.id === id)).map(saleLineOf),
        ],
      }))
      onAdded()
      if (!isFresh) for (const unit of units) void refreshUnit(unit)
    },

    // Add the item before the server has answered. Otherwise the user would tap again and add a second piece.
    addItemLine(item) {
      const added: CartItemLine = {
        ...pricedAs(ownPriceOf(item)),
        key: newUuid(),
        description: itemTitle(item, pick),
        qty: '1',
        accessory_id: item.id,
        auto: true,
      }
      change(({ misc }) => {
        const there = misc.find((line) => line.accessory_id === item.id)
        if (!there) return { misc: [...misc, added] }
        const qty = Number(there.qty) + 1
        // A line of a saved bill has no `stock`, because its own pieces return to stock when the edit is saved. Don't limit its
        // quantity here.
        if (!sellsPastZero && there.stock !== undefined && qty > there.stock) return {}
        return { misc: misc.map((line) => (line === there ? { ...line, qty: String(qty) } : line)) }
      })
      onAdded()
    },

    addTypedLine() {
      const line = newTypedLine()
      change(({ misc }) => ({ misc: [...misc, line] }))
      onAdded()
    },
  }
}

/** Looks up the prices again when the customer changes, because dealers pay less. Returns whether a lookup is running. */
function usePricesOfCustomer({ misc, party }: Bill, change: ChangeBill) {
  const buyer = party?.id ?? null
  const isUnpriced = (line: CartItemLine) => line.auto && line.priced_for !== buyer
  const asked = misc.filter(isUnpriced).map(({ accessory_id }) => accessory_id!)
  const lookUp = useEffectEvent(async (id: string) => {
    const known = findCachedItem((item) => item.id === id)
    const found = (await findPrice(id, party?.id)) ?? (known && ownPriceOf(known))
    // The user may have chosen another customer or typed a price in the meantime. Then ignore the answer.
    change((bill) =>
      (bill.party?.id ?? null) === buyer
        ? {
            misc: bill.misc.map((line) =>
              line.accessory_id === id && line.auto && line.priced_for !== buyer
                ? { ...line, ...(found && pricedAs(found)), priced_for: buyer }
                : line,
            ),
          }
        : {},
    )
  })
  // biome-ignore lint/correctness/useExhaustiveDependencies: once for each item and customer
  useEffect(() => {
    for (const id of asked) void lookUp(id)
  }, [asked.join(), buyer])
  return asked.length > 0
}

const pricedAs = ({ price, qty: stock, ...terms }: ItemSalePrice) => ({
  ...terms,
  unit_price: amountText(price),
  stock,
})

async function findPrice(item: string, party_id: string | undefined): Promise<ItemSalePrice | undefined> {
  if (!isOnline()) return
  const path = `/api/v1/accessories/${item}/price${queryString({ party_id })}` as const
  const ask = () => apiRequest('GET', path, undefined, counterRequest)
  const begun = Date.now()
  // If the connection broke, try once more. Without an answer, the cart uses the item's normal price, but a dealer may have
  // another price.
  const orAgain = () => (Date.now() - begun < 2_000 ? ask() : undefined)
  return ask()
    .catch(orAgain)
    .catch(() => undefined)
}

/** Returns the item's normal price, and its tax and lowest price if a cached list has the item. */
function ownPriceOf({ id, price, qty }: PickedItem): ItemSalePrice {
  const known = findCachedItem((item) => item.id === id)
  const { tax_rate = null, tax_inclusive = null, min_price = null } = known ?? {}
  return { price, qty, tier: 'retail', min_price, warranty_days: 0, tax_rate, tax_inclusive }
}
