/*
 * Stocks the demo shop with phones and accessories, sells them, and reorders what was sold. The
 * set-up looks up catalogue ids, creates the parties and enters the opening stock. After that,
 * `sell` and `restock` work together through two pieces of shared state: the local quantities in
 * `items`, and the list of phone models sold since the last delivery. Both must change along with
 * the requests, or later deliveries and sales no longer fit the stock.
 */
import type { AccessoryItem, NewItemRequest } from '../../contract/accessories/items.ts'
import type { CatalogueModel, CatalogueRow } from '../../contract/catalogue.ts'
import { addDays } from '../../contract/days.ts'
import { sumOf } from '../../contract/money.ts'
import type { Party } from '../../contract/parties.ts'
import type { Device, DeviceLine } from '../../contract/stock/devices.ts'
import { luhnValid } from '../../contract/stock/values.ts'
import type { PurchaseRequest } from '../../contract/trade/purchases.ts'
import type { SaleRequest } from '../../contract/trade/sales.ts'
import { bringCash } from './accounts.ts'
import type { ShopDay, Subject } from './days.ts'
import { throwDice } from './luck.ts'

/** What a dealer takes for a sealed box. iPhones come used, at about this price. */
const phones: [model: string, storage: string, cost: number][] = [
  ['Galaxy A06', '64GB', 22_500],
  ['Galaxy A16', '128GB', 44_000],
  ['Galaxy A56', '256GB', 118_000],
  ['Redmi Note 13', '128GB', 42_500],
  ['Hot 40i', '128GB', 26_000],
  ['Spark 30C', '128GB', 27_500],
  ['Y19s', '128GB', 35_500],
  ['iPhone 11', '64GB', 62_000],
  ['iPhone 13', '128GB', 128_000],
  ['iPhone 15 Pro Max', '256GB', 285_000],
]

const shelf: [name: string, kind: string, brand: string, cost: number, price: number][] = [
  ['25W Type-C charger', 'charger', 'Samsung', 1_450, 2_200],
  ['20W PD charger', 'charger', 'Anker', 2_300, 3_200],
  ['Type-C cable 1m', 'cable', 'Ronin', 220, 450],
  ['Lightning cable 1m', 'cable', 'Faster', 260, 550],
  ['Silicone cover', 'cover', 'Local', 140, 400],
  ['9D glass protector', 'glass', 'Local', 55, 250],
  ['Handsfree 3.5mm', 'earphones', 'Ronin', 330, 650],
  ['Airbud 425', 'earphones', 'Audionic', 3_100, 4_200],
  ['Power bank 10000mAh', 'power_bank', 'Xiaomi', 3_600, 4_800],
  ['Memory card 64GB', 'memory', 'SanDisk', 1_150, 1_700],
]

/** The glass case and the shelves: what lay there on the first day, what the dealers bring, and what is sold. */
export const goods: Subject = async ({ manager, salesmen }) => {
  const luck = throwDice('goods')
  const storages = await manager.get<CatalogueRow[]>('/catalogue/storages')
  const colours = (await manager.get<CatalogueRow[]>('/catalogue/colours')).slice(0, 5)
  const models: { model: CatalogueModel; storage_id: string; cost: number }[] = []
  for (const [name, storage, cost] of phones) {
    // The search can return several models, so the exact name is picked from the results.
    const found = await manager.get<CatalogueModel[]>(`/catalogue/models?q=${encodeURIComponent(name)}`)
    models.push({
      model: found.find((model) => model.name === name)!,
      storage_id: storages.find((row) => row.name === storage)!.id,
      cost,
    })
  }
  const addParty = (name: string, phone: string, kind: string) =>
    manager.post<Party>('/parties', { name, phone, kinds: [kind], city: 'Lahore' })
  const dealer = await addParty('Sheikh Traders, Hafeez Centre', '03008400411', 'supplier')
  const regulars = [
    await addParty('Kashif Mehmood', '03214400512', 'customer'),
    await addParty('Sadia Anwar', '03334400613', 'customer'),
    await addParty('Rana Waqas', '03454400714', 'customer'),
  ]

  // `35` and two six-digit numbers make 14 digits. Exactly one of the ten possible last digits
  // satisfies the Luhn check, so `find` always has a result. For 35100000100000, it is 4.
  const newImei = () => {
    const start = `35${luck.round(100_000, 999_999)}${luck.round(100_000, 999_999)}`
    return [...'0123456789'].map((digit) => start + digit).find(luhnValid)!
  }
  // Makes a purchase line for one phone. Used iPhones vary in cost, from 93 to 105 percent of the
  // listed amount, and come with a grade and battery health. Sealed phones cost exactly the listed
  // amount, and have a second IMEI and a warranty. The asking price is drawn from 7 to 12 percent
  // above the cost.
  const newPhone = ({ model, storage_id, cost }: (typeof models)[number]) => {
    const isUsed = model.name.startsWith('iPhone')
    const price = isUsed ? luck.round(cost * 0.93, cost * 1.05, 500) : cost
    const state = isUsed
      ? ({ condition: 'used', grade: 'a', battery_health: luck.round(78, 96), lock_checked: true } as const)
      : ({ condition: 'box_pack', imei2: newImei(), warranty_months: 12, warranty_by: 'brand' } as const)
    const names = {
      brand_id: model.brand_id,
      model_id: model.id,
      storage_id,
      colour_id: luck.pick(colours).id,
    }
    return {
      device: {
        ...names,
        ...state,
        imei1: newImei(),
        pta_status: isUsed && luck.chance(0.3) ? 'non_pta' : 'pta_approved',
      },
      cost: price,
      asking_price: luck.round(price * 1.07, price * 1.12, 500),
      accessories: (isUsed ? (['cable'] as const) : (['box', 'charger', 'cable'] as const)).map((kind) => ({
        kind,
        came_with: true,
      })),
    } satisfies DeviceLine
  }

  // Three phones of each model, so the shop opens with 30. Each one is generated separately, with
  // its own IMEI.
  for (const model of [...models, ...models, ...models]) {
    // Opening stock takes the device's fields at the top level and calls the cost `cost_price`,
    // whereas a purchase line nests the device.
    const { device, cost, ...rest } = newPhone(model)
    await manager.post('/devices/opening-stock', { ...device, ...rest, cost_price: cost })
  }
  // `qty` starts with the server's value and is then updated here by `sell` and `restock`, without
  // reading it again.
  const items: (AccessoryItem & { cost: number })[] = []
  for (const [name, category, brand, cost, price] of shelf) {
    // Expensive accessories start with 8 pieces and cheap ones with 36. The charger for 1,450 gets
    // 8, the cable for 220 gets 36.
    const request = { name, category, brand, price, opening_qty: cost > 1_000 ? 8 : 36, opening_cost: cost }
    items.push({
      ...(await manager.post<AccessoryItem>('/accessories', request satisfies NewItemRequest)),
      cost,
    })
  }

  // Holds one model id for each phone sold. Repeated ids are kept, so two sales of a model lead to
  // two new phones.
  let soldSinceDelivery: string[] = []
  const restock = async (day: ShopDay) => {
    const devices = soldSinceDelivery.map((id) => newPhone(models.find(({ model }) => model.id === id)!))
    const low = items.filter((item) => item.qty < 6)
    // Ordered as one dozen, so `unit_cost` is the price of twelve: 2,640 for a cable that costs
    // 220. With a quantity of 1, the total can simply add up these costs.
    const misc = low.map((item) => ({
      description: item.name,
      accessory_id: item.id,
      unit: 'dozen' as const,
      qty: 1,
      unit_cost: item.cost * 12,
    }))
    const total = sumOf(devices, (line) => line.cost) + sumOf(misc, (line) => line.unit_cost)
    // Nothing was sold or ran low, so no purchase is entered.
    if (!total) return
    soldSinceDelivery = []
    // These are the same objects as in `items`, so `sell` sees the new quantity.
    for (const item of low) item.qty += 12
    // One delivery in four is paid only in part. Of a total of 100,000, between 80,000 and 90,000
    // are paid, and the rest is due after 14 days.
    const paid = luck.chance(0.25) ? luck.round(total * 0.8, total * 0.9, 100) : total
    await bringCash(manager, paid)
    // At most one delivery is planned per day, so the day's number makes the invoice number
    // unique. Day 12 gives ST-4112.
    const bill = {
      supplier_invoice_no: `ST-${4100 + day.number}`,
      due_date: paid < total ? addDays(day.date, 14) : null,
    }
    await manager.post('/purchases', {
      kind: 'supplier',
      party_id: dealer.id,
      devices,
      misc,
      paid,
      ...bill,
    } satisfies PurchaseRequest)
  }

  const sell = async (withPhone: boolean, day: ShopDay) => {
    const item = luck.pick(items)
    // An accessory that has run out is left off the bill. A phone can still be sold without it.
    const misc =
      item.qty > 0 ? [{ description: item.name, accessory_id: item.id, qty: 1, unit_price: item.price }] : []
    const phone = withPhone ? luck.pick(await manager.get<Device[]>('/devices?status=in_stock')) : undefined
    const given = phone?.accessories.map(({ kind }) => kind) ?? []
    const devices = phone
      ? [{ device_id: phone.id, price: phone.asking_price!, warranty_days: 7, accessories_given: given }]
      : []
    const total = (phone?.asking_price ?? 0) + sumOf(misc, (line) => line.unit_price)
    if (!total) return
    // `misc` has one line or none, so the quantity drops by one only if a piece was there, and
    // never below zero.
    item.qty -= misc.length
    if (phone) soldSinceDelivery.push(phone.model_id)
    const customer = phone && luck.chance(0.4) ? luck.pick(regulars) : undefined
    // Only a known customer may leave a part unpaid, and only when buying a phone. With 3,000 open
    // on a bill of 25,400, he pays 22,400 now and the rest is due in 10 days.
    const udhaar = customer && luck.chance(0.3) ? luck.round(2_000, 6_000, 500) : 0
    await luck.pick(salesmen).post('/sales', {
      ...{ party_id: customer?.id ?? null, devices, misc, paid: total - udhaar },
      due_date: udhaar ? addDays(day.date, 10) : null,
      override_reason: phone?.verification_status === 'pending' ? 'Dealer ka maal hai' : null,
    } satisfies SaleRequest)
  }

  return (day) => {
    // Deliveries come before the first possible sale at 12.7, so new goods can be sold on the same
    // day.
    if (day.weekday === 'Tue' || day.weekday === 'Fri') day.at(12.2, () => restock(day))
    for (let sales = luck.round(3, 6); sales > 0; sales--) {
      // The loop counts down, so the last two rounds sell phones. With five sales, three are
      // accessories only. Their hours are random, so this isn't the order in which they happen.
      const withPhone = sales <= 2
      day.at(luck.between(12.7, 20), () => sell(withPhone, day))
    }
  }
}
