/*
 * Stocks the demo shop and supplies phones to the rest of the trade. enterGoods looks up the names
 * from the phone table in the server's catalogue, posts the opening stock, and returns the
 * resolved models together with two functions: newPhone builds a phone in memory without saving
 * it, and pickPhone chooses one that the server lists as sellable. Both draw from the generator
 * passed to enterGoods, so an added or moved draw changes the values that come after it.
 */
import type { AccessoryItem, NewItemRequest } from '../../../contract/accessories/items.ts'
import type { CatalogueModel, CatalogueRow } from '../../../contract/catalogue.ts'
import type { Device, DeviceLine } from '../../../contract/stock/devices.ts'
import { luhnValid } from '../../../contract/stock/values.ts'
import type { SeededRandom } from '../seeded-random.ts'
import type { Colleague } from '../staff.ts'

/** The phones that the shop sells. `cost`: the dealer's price for a new one, or for a used iPhone. */
const phones: [model: string, storage: string, cost: number][] = [
  ['Galaxy A06', '64GB', 22_500],
  ['Galaxy A16', '128GB', 44_000],
  ['Galaxy A56', '256GB', 118_000],
  ['Redmi Note 13', '128GB', 42_500],
  ['Hot 40i', '128GB', 26_000],
  ['Spark 30C', '128GB', 27_500],
  ['Y19s', '128GB', 35_500],
  ['Galaxy A26', '256GB', 79_000],
  ['Redmi 14C', '128GB', 28_500],
  ['Y28', '128GB', 43_000],
  ['iPhone 11', '64GB', 62_000],
  ['iPhone 13', '128GB', 128_000],
  ['iPhone 15 Pro Max', '256GB', 285_000],
]

/**
 * The kind is sent as the item's category; writeOffPiece in keeping.ts finds the protector by
 * 'glass'.
 */
const accessories: [name: string, kind: string, brand: string, cost: number, price: number][] = [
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

export type DemoGoods = Awaited<ReturnType<typeof enterGoods>>

/**
 * Lists the phones that can be sold to anybody, the oldest first. Phones with the same timestamp are sorted by IMEI, so that the
 * demo is the same every time.
 */
export async function listPhones(colleague: Colleague, filter = ''): Promise<Device[]> {
  // The filter is appended to the query string as it stands, so it must begin with '&' unless it
  // is empty.
  const phones = await colleague.get<Device[]>(`/devices?sellable=true${filter}`)
  const sortKey = ({ first_seen_at, imei1 }: Device) => `${first_seen_at} ${imei1}`
  return phones.sort((a, b) => (sortKey(a) < sortKey(b) ? -1 : 1))
}

export const phonesPerModel = 3

/** Enters the goods that the shop has on its first day. Returns what is needed to buy and sell more of them. */
export async function enterGoods(manager: Colleague, random: SeededRandom) {
  const storages = await manager.get<CatalogueRow[]>('/catalogue/storages')
  const colours = (await manager.get<CatalogueRow[]>('/catalogue/colours')).slice(0, 5)
  const models: { model: CatalogueModel; storage_id: string; cost: number }[] = []
  for (const [name, storage, cost] of phones) {
    const matches = await manager.get<CatalogueModel[]>(`/catalogue/models?q=${encodeURIComponent(name)}`)
    // The search may return several models, so the exact name decides. Model and storage names in
    // the table must therefore be spelled as in the catalogue.
    models.push({
      model: matches.find((model) => model.name === name)!,
      storage_id: storages.find((row) => row.name === storage)!.id,
      cost,
    })
  }

  // The last digit of an IMEI is a Luhn check digit. For 14 given digits, here 35 and two groups
  // of six, exactly one of the ten candidates passes, so find has a result.
  const newImei = () => {
    const firstDigits = `35${random.wholeNumber(100_000, 999_999)}${random.wholeNumber(100_000, 999_999)}`
    return [...'0123456789'].map((digit) => firstDigits + digit).find(luhnValid)!
  }
  const newPhone = ({ model, storage_id, cost }: (typeof models)[number], { fromCustomer = false } = {}) => {
    const isUsed = fromCustomer || model.name.startsWith('iPhone')
    // A customer gets about 70% of the dealer's price: for an iPhone 11 at 62,000 the usual cost
    // is 43,400, and the price is drawn between 40,362 and 45,570. A new phone costs exactly the
    // table price.
    const usualCost = fromCustomer ? cost * 0.7 : cost
    const purchasePrice = isUsed ? random.wholeNumber(usualCost * 0.93, usualCost * 1.05, 500) : cost
    // Used phones carry grade and battery health, while new ones get a second IMEI and the brand's
    // warranty.
    const conditionFields = isUsed
      ? ({
          condition: 'used',
          grade: 'a',
          battery_health: random.wholeNumber(78, 96),
          lock_checked: true,
        } as const)
      : ({ condition: 'box_pack', imei2: newImei(), warranty_months: 12, warranty_by: 'brand' } as const)
    const modelFields = {
      brand_id: model.brand_id,
      model_id: model.id,
      storage_id,
      colour_id: random.pick(colours).id,
    }
    return {
      device: {
        ...modelFields,
        ...conditionFields,
        imei1: newImei(),
        pta_status: isUsed && random.chance(0.3) ? 'non_pta' : 'pta_approved',
      },
      cost: purchasePrice,
      asking_price: random.wholeNumber(purchasePrice * 1.07, purchasePrice * 1.12, 500),
      accessories: (isUsed ? (['cable'] as const) : (['box', 'charger', 'cable'] as const)).map((kind) => ({
        kind,
        came_with: true,
      })),
    } satisfies DeviceLine
  }

  // Each model is repeated phonesPerModel times, so 13 models give 39 phones. The copies share one
  // model object, but newPhone draws separate IMEIs and colours for each.
  for (const model of models.flatMap((model) => Array(phonesPerModel).fill(model))) {
    // newPhone returns the shape of a purchase line; opening stock takes the device fields at the
    // top level and the cost as cost_price.
    const { device, cost, ...otherFields } = newPhone(model)
    await manager.post('/devices/opening-stock', { ...device, ...otherFields, cost_price: cost })
  }
  const items: (AccessoryItem & { cost: number })[] = []
  for (const [name, category, brand, cost, price] of accessories) {
    // Items that cost more than 1,000 start with 8 pieces, the others with 36. supplyBranch relies
    // on some items having more than 20.
    const request = { name, category, brand, price, opening_qty: cost > 1_000 ? 8 : 36, opening_cost: cost }
    items.push({
      ...(await manager.post<AccessoryItem>('/accessories', request satisfies NewItemRequest)),
      cost,
    })
  }

  return {
    models,
    items,
    newPhone,
    /** Picks the cheaper one of two random phones, so that some expensive phones stay unsold for long. */
    async pickPhone(): Promise<Device> {
      // The list is fetched anew for each pick, because earlier sales and loans change what is
      // sellable. It must not be empty.
      const sellablePhones = await listPhones(manager)
      // Both draws can hit the same phone, which is then returned. Callers that need different
      // phones must remove duplicates themselves.
      const [phone, otherPhone] = [random.pick(sellablePhones), random.pick(sellablePhones)]
      return phone.asking_price! < otherPhone.asking_price! ? phone : otherPhone
    },
  }
}
