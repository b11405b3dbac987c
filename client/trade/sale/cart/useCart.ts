import { useEffect, useEffectEvent, useState } from 'react'
import type { ItemRow, ItemSalePrice } from '../../../../contract/accessories/items.ts'
import type { Device } from '../../../../contract/stock/devices.ts'
import { itemTitle } from '../../../accessories/record.ts'
import { newUuid } from '../../../foundation/connection/keys.ts'
import { isOnline } from '../../../foundation/connection/online.ts'
import { queryString } from '../../../foundation/connection/queries.ts'
import { apiGet, apiRequest } from '../../../foundation/connection/requests.ts'
import { useUiLanguage } from '../../../foundation/text/uiLanguage.ts'
import { amountText, type Bill, type ChangeBill, saleLineOf, typedLine } from '../bill.ts'
import { findKnownItem } from './known.ts'

/** As much of an item as a list or a scan tells. */
export type PickedItem = Pick<ItemRow, 'id' | 'name' | 'name_ur' | 'variant' | 'qty' | 'price'>

export interface Cart {
  /** `isFresh`: their records have just come from the server, not from a list that may be old. */
  addUnits: (units: Device[], isFresh?: boolean) => void
  addItemLine: (item: PickedItem) => Promise<void>
  addTypedLine: () => void
  /** An answer is on its way that will change the bill. Completed now, the goods would leave without being on it. */
  isWaiting: boolean
  waitFor: <Answer>(answer: Promise<Answer>) => Promise<Answer>
}

/** A customer is waiting: after this the counter goes on with what the device knows. */
export const atTheCounter = { patience: 8_000 }

/** Puts goods on the bill. Answers come in any order, so each changes only what nobody has touched meanwhile. */
export function useCart(bill: Bill, change: ChangeBill, sellsPastZero: boolean, onAdded: () => void): Cart {
  const { pick } = useUiLanguage()
  const partyId = bill.party?.id
  const [awaited, setAwaited] = useState(0)
  const waitFor: Cart['waitFor'] = (answer) => {
    setAwaited((count) => count + 1)
    return answer.finally(() => setAwaited((count) => count - 1))
  }
  usePricesOfCustomer(bill, change, waitFor)

  async function refreshUnit({ id }: Device) {
    const device = await apiGet(`/api/v1/devices/${id}`).catch(() => undefined)
    if (!device) return
    change(({ lines }) => ({
      lines: lines.map((line) =>
        line.device.id === id
          ? { ...line, device, acc: Object.keys(line.acc).length ? line.acc : saleLineOf(device).acc }
          : line,
      ),
    }))
  }

  return {
    isWaiting: awaited > 0,
    waitFor,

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

    async addItemLine(item) {
      const { price, qty: stock, ...terms } = (await waitFor(findPrice(item.id, partyId))) ?? ownPriceOf(item)
      const added = {
        ...terms,
        key: newUuid(),
        description: itemTitle(item, pick),
        qty: '1',
        unit_price: amountText(price),
        accessory_id: item.id,
        stock,
        auto: true,
      }
      change(({ misc }) => {
        const there = misc.find((line) => line.accessory_id === item.id)
        if (!there) return { misc: [...misc, added] }
        const qty = Number(there.qty) + 1
        // A line of an edited bill knows no stock: its own pieces are not among those on the shelf.
        if (!sellsPastZero && there.stock !== undefined && qty > stock) return {}
        return { misc: misc.map((line) => (line === there ? { ...line, qty: String(qty) } : line)) }
      })
      onAdded()
    },

    addTypedLine() {
      const line = typedLine()
      change(({ misc }) => ({ misc: [...misc, line] }))
      onAdded()
    },
  }
}

/** Prices that nobody typed follow the customer: a dealer gets his own. */
function usePricesOfCustomer({ misc, party }: Bill, change: ChangeBill, waitFor: Cart['waitFor']) {
  const reprice = useEffectEvent(async (partyId: string | undefined, signal: AbortSignal) => {
    const items = misc.flatMap(({ auto, accessory_id }) => (auto && accessory_id) || [])
    if (!items.length) return
    const priceOf = async (id: string) => {
      const known = findKnownItem((item) => item.id === id)
      return [id, (await findPrice(id, partyId)) ?? (known && ownPriceOf(known))] as const
    }
    const prices = new Map(await waitFor(Promise.all(items.map(priceOf))))
    if (signal.aborted) return
    change((bill) => ({
      misc: bill.misc.map((line) => {
        const now = line.auto && prices.get(line.accessory_id!)
        return now
          ? { ...line, unit_price: amountText(now.price), tier: now.tier, min_price: now.min_price }
          : line
      }),
    }))
  })
  const partyId = party?.id
  useEffect(() => {
    // The prices of a customer who was taken off again must not arrive after those of the next.
    const asking = new AbortController()
    void reprice(partyId, asking.signal)
    return () => asking.abort()
  }, [partyId])
}

async function findPrice(item: string, party_id: string | undefined): Promise<ItemSalePrice | undefined> {
  if (!isOnline()) return
  const path = `/api/v1/accessories/${item}/price${queryString({ party_id })}` as const
  return apiRequest('GET', path, undefined, atTheCounter).catch(() => undefined)
}

/** With its own tax and lowest price where a list tells them: the server will come to that total, and refuse another. */
function ownPriceOf({ id, price, qty }: PickedItem): ItemSalePrice {
  const known = findKnownItem((item) => item.id === id)
  const { tax_rate = null, tax_inclusive = null, min_price = null } = known ?? {}
  return { price, qty, tier: 'retail', min_price, warranty_days: 0, tax_rate, tax_inclusive }
}
