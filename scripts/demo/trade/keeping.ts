/*
 * Plays the events in which phones and accessories change place or state without an ordinary sale
 * at the counter, and the branch's own sales. Each function reads the current state from the
 * server, chooses what to act on and posts the change, so nothing is remembered here between
 * calls. The schedule in trade.ts decides when they run; supplyBranch has to come before
 * sellInBranch, which otherwise may find nothing to sell.
 */
import type { ItemRow } from '../../../contract/accessories/items.ts'
import { addDays } from '../../../contract/days.ts'
import type { Device } from '../../../contract/stock/devices.ts'
import type { Loan } from '../../../contract/stock/loans.ts'
import type { SaleRequest } from '../../../contract/trade/sales.ts'
import type { ShopDay } from '../days.ts'
import { listPhones } from './goods.ts'
import { unitLine } from './selling.ts'
import type { TradeContext } from './trade-context.ts'

/**
 * The loan runs for seven days; endOverdueAmanat only ends it once the server reports it as
 * overdue.
 */
export async function giveAmanat({ manager, goods, neighbour }: TradeContext, day: ShopDay) {
  const { id } = await goods.pickPhone()
  await manager.post('/loans', {
    device_id: id,
    party_id: neighbour.id,
    expected_back_at: addDays(day.date, 7),
  })
}

/** Ends the loans of overdue phones: the other shop returns a phone, or has sold it and pays. */
export async function endOverdueAmanat({ manager, random }: TradeContext) {
  for (const { id, device_id, overdue } of await manager.get<Loan[]>('/loans?status=out')) {
    if (!overdue) continue
    // The neighbour pays 1,000 less than the asking price, at once and in full: a phone marked
    // 48,000 brings 47,000.
    const price = (await manager.get<Device>(`/devices/${device_id}`)).asking_price! - 1_000
    await (random.chance(0.5)
      ? manager.post(`/loans/${id}/return`, {})
      : manager.post(`/loans/${id}/sell`, { price, paid: price }))
  }
}

/** Reserves a phone. The previous reservation is cancelled, because that customer didn't come. */
export async function reservePhone({ manager, goods, regulars, random }: TradeContext, day: ShopDay) {
  // This must run before the new reservation is posted, or the loop would release that one too.
  for (const { id } of await manager.get<Device[]>('/devices?reserved=true'))
    await manager.post(`/devices/${id}/release`, {})
  const reservation = {
    party_id: random.pick(regulars).id,
    until: addDays(day.date, 14),
    note: 'Tankhwah par le jayega',
  }
  await manager.post(`/devices/${(await goods.pickPhone()).id}/reserve`, reservation)
}

export async function markFaulty({ manager, goods, random }: TradeContext) {
  const faults = [random.pick(['speaker', 'lines', 'charging'])]
  await manager.post(`/devices/${(await goods.pickPhone()).id}/events`, {
    type: 'marked_faulty',
    data: { faults },
  })
}

export async function writeOffPiece({ manager }: TradeContext) {
  const [glass] = await manager.get<ItemRow[]>('/accessories?category=glass')
  // Does nothing if there is no glass item or its stock is zero, so the quantity can't go below
  // zero here.
  if (glass?.qty)
    await manager.post(`/accessories/${glass.id}/adjust`, { qty_delta: -1, note: 'Lagate hue toot gaya' })
}

export async function supplyBranch({ owner, branch, goods }: TradeContext) {
  // Nothing leaves the shop between the three picks, so they can return the same phone. The Set
  // keeps each id once, and the transfer holds one to three phones.
  const deviceIds = new Set([
    (await goods.pickPhone()).id,
    (await goods.pickPhone()).id,
    (await goods.pickPhone()).id,
  ])
  // Only items with more than 20 pieces qualify, so sending 3 leaves the shop at least 18.
  const wellStockedItems = (await owner.get<ItemRow[]>('/accessories?sale_only=true')).filter(
    ({ qty }) => qty > 20,
  )
  const items = wellStockedItems.slice(0, 2).map(({ id }) => ({ id, qty: 3 }))
  await owner.post('/transfers', { to_shop_id: branch.id, devices: [...deviceIds], items })
}

/**
 * Uses the branch's own owner login, not the main shop's, so listPhones returns the phones for
 * that login. The oldest one is sold at its asking price.
 */
export async function sellInBranch({ branch: { owner } }: TradeContext) {
  const [phone] = await listPhones(owner)
  if (phone)
    await owner.post('/sales', {
      devices: [unitLine(phone)],
      paid: phone.asking_price!,
    } satisfies SaleRequest)
}
