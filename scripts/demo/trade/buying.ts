/*
 * Moves stock between the demo shop and the people from whom it buys: it refills from the dealer,
 * buys a used phone from a regular, or gives a phone back. Each purchase first makes sure of the
 * cash, then posts the bill, and uses the device ids in the answer for the verification that
 * follows. A return goes the other way, from a phone to the bill on which it came.
 */
import type { ItemRow } from '../../../contract/accessories/items.ts'
import { addDays } from '../../../contract/days.ts'
import { sumOf } from '../../../contract/money.ts'
import type { Party } from '../../../contract/parties.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { Purchase, PurchaseRequest } from '../../../contract/trade/purchases.ts'
import { ensureCash } from '../accounts.ts'
import type { ShopDay } from '../days.ts'
import { listPhones, phonesPerModel } from './goods.ts'
import type { TradeContext } from './trade-context.ts'

/** Buys missing phones and accessories from the dealer, and pays the rest of his older bills. */
export async function restock({ manager, goods, dealer, random }: TradeContext, day: ShopDay) {
  const phonesInStock = await manager.get<Device[]>('/devices?status=in_stock')
  const devices = goods.models.flatMap((phoneModel) => {
    // A model with more phones than `phonesPerModel` gives a negative count, for which
    // `Array.from` makes an empty list.
    const missingCount =
      phonesPerModel - phonesInStock.filter(({ model_id }) => model_id === phoneModel.model.id).length
    return Array.from({ length: missingCount }, () => goods.newPhone(phoneModel))
  })
  const lowItems = await manager.get<ItemRow[]>('/accessories?low_only=true')
  // Quantity and cost are per dozen: an item that costs 150 is bought as 2 dozen at 1,800 each,
  // 3,600 in all.
  const misc = goods.items
    .filter((item) => lowItems.some(({ id }) => id === item.id))
    .map(({ id, name, cost }) => ({
      description: name,
      accessory_id: id,
      unit: 'dozen' as const,
      qty: cost > 1_000 ? 1 : 2,
      unit_cost: cost * 12,
    }))
  const total = sumOf(devices, (line) => line.cost) + sumOf(misc, (line) => line.qty * line.unit_cost)
  // Without anything to buy, the older bills wait, too.
  if (!total) return

  // A negative balance is money that the shop owes: -50,000 gives 50,000, and a positive balance
  // gives 0. It is read before the new bill is posted, so that the unpaid rest of this bill isn't
  // paid at once.
  const unpaid = Math.max(0, -(await manager.get<Party>(`/parties/${dealer.id}`)).balance)
  // In 35 percent of the cases, a part stays open: of 200,000, the shop pays 120,000 to 180,000
  // now, and the rest is due in 14 days.
  const paid = random.chance(0.35) ? random.wholeNumber(total * 0.6, total * 0.9, 100) : total
  await ensureCash(manager, paid + unpaid)
  if (unpaid) await manager.post('/payments', { party_id: dealer.id, direction: 'out', amount: unpaid })
  const bill = await manager.post<Purchase>('/purchases', {
    kind: 'supplier',
    party_id: dealer.id,
    devices,
    misc,
    paid,
    supplier_invoice_no: `ST-${4100 + day.number}`,
    due_date: paid < total ? addDays(day.date, 14) : null,
  } satisfies PurchaseRequest)
  // Matches by position, so the bill must list the devices first and in the order in which they
  // were sent.
  for (const [index, { device }] of devices.entries())
    if (device.condition === 'used')
      await manager.post(`/devices/${bill.lines[index]!.device_id}/verification/override`, {
        reason: 'Dealer ka maal hai',
      })
}

/**
 * Buys a used phone from a customer. The demo has no photos for the ID check, so the check is skipped, or stays pending. Customers
 * sell every model except the last and most expensive one.
 */
export async function buyFromCustomer({ manager, salesmen, goods, regulars, random }: TradeContext) {
  const [salesman, seller] = [random.pick(salesmen), random.pick(regulars)]
  const line = goods.newPhone(random.pick(goods.models.slice(0, -1)), { fromCustomer: true })
  await ensureCash(manager, line.cost)
  const bill = await salesman.post<Purchase>('/purchases', {
    kind: 'walk_in',
    party_id: seller.id,
    devices: [line],
    paid: line.cost,
  } satisfies PurchaseRequest)
  const idCheckPath = `/devices/${bill.lines[0]!.device_id}/verification`
  await salesman.put(idCheckPath, {
    seller_party_id: seller.id,
    cnic_no: `35202-${random.wholeNumber(1_000_000, 9_999_999)}-1`,
    egadget_result: 'clear',
  })
  if (random.chance(0.9)) await salesman.post(`${idCheckPath}/override`, { reason: 'Purana gahak hai' })
}

/** Gives a faulty new phone back to the dealer. */
export async function returnToDealer({ manager, dealer }: TradeContext) {
  const phone = (await listPhones(manager, `&supplier_id=${dealer.id}`)).at(-1)
  if (!phone) return
  const history = await manager.get<{ type: string; document_id: string }[]>(`/devices/${phone.id}/history`)
  // The last purchase in the history counts, in case the shop bought the same phone more than
  // once.
  const bill = await manager.get<Purchase>(
    `/purchases/${history.findLast(({ type }) => type === 'purchased')!.document_id}`,
  )
  const request = {
    purchase_id: bill.id,
    line_ids: bill.lines.filter(({ device_id }) => device_id === phone.id).map(({ id }) => id),
    reason_code: 'fault',
    reason: 'Dabbe se hi on nahi hua',
  }
  // The return carries the token from the preview, and both get the same `request`.
  const { token } = await manager.post<{ token: string }>('/returns/purchase/preview', request)
  await manager.post('/returns/purchase', { ...request, preview_token: token })
}
