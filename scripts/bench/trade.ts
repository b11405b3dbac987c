import type { AccessoryItem } from '../../contract/accessories/items.ts'
import type { CatalogueModel } from '../../contract/catalogue.ts'
import { addDays, type Day, shopDay } from '../../contract/days.ts'
import type { CashAccount } from '../../contract/ledger/accounts.ts'
import type { DayClosePreview, ExpenseCategory } from '../../contract/ledger/expenses.ts'
import { sumOf } from '../../contract/money.ts'
import type { Party, PartyKind } from '../../contract/parties.ts'
import type { DeviceLine } from '../../contract/stock/devices.ts'
import { luhnValid } from '../../contract/stock/values.ts'
import type { Purchase, PurchaseRequest } from '../../contract/trade/purchases.ts'
import type { Sale, SaleRequest } from '../../contract/trade/sales.ts'
import { momentOf } from '../demo/days.ts'
import { generatePeople } from '../demo/names.ts'
import { createSeededRandom, type SeededRandom } from '../demo/seeded-random.ts'
import type { Staff } from '../demo/staff.ts'

/* The trade of the benchmark's shop, made with the requests that screens send. */

export const stretchDays = 14

type Model = Pick<CatalogueModel, 'id' | 'brand_id'>
type Item = Pick<AccessoryItem, 'id' | 'name'>

export function newImei(random: SeededRandom) {
  const start = `86${random.round(100_000, 999_999)}${random.round(100_000, 999_999)}`
  return [...'0123456789'].map((digit) => start + digit).find(luhnValid)!
}

export function newPhone(random: SeededRandom, models: Model[], isUsed = false): DeviceLine {
  const { id: model_id, brand_id } = random.pick(models)
  const state = isUsed
    ? ({ condition: 'used', lock_checked: true } as const)
    : ({ condition: 'box_pack', imei2: newImei(random) } as const)
  const cost = random.round(20_000, 120_000, 500)
  return {
    device: { brand_id, model_id, imei1: newImei(random), pta_status: 'pta_approved', ...state },
    cost,
    asking_price: cost + 6_000,
    accessories: isUsed ? [] : (['box', 'charger'] as const).map((kind) => ({ kind, came_with: true })),
  }
}

export const onePiece = ({ id, name }: Item) => ({
  accessory_id: id,
  description: name,
  qty: 1,
  unit_price: 500,
})

/**
 * Creates the parties and items with which the shop trades in all years: dealers, other shops, labs, and items that sell every
 * day.
 */
export async function openTrade(staff: Staff) {
  const random = createSeededRandom('benchmark')
  const persons = generatePeople(random)
  const addParty = (kind: PartyKind) =>
    staff.manager.post<Party>('/parties', { ...persons.next().value, kinds: [kind] })
  let itemsAdded = 0
  const addItem = () => {
    const category = random.pick(['cover', 'glass', 'cable', 'charger', 'earphones'])
    return staff.manager.post<Item>('/accessories', {
      name: `${category} ${++itemsAdded}`,
      category,
      price: 500,
    })
  }
  const dealers = await several(4, () => addParty('supplier'))
  const shops = await several(3, () => addParty('shop'))
  const labs = await several(2, () => addParty('technician'))
  const staples = await several(6, addItem)
  const models = random
    .shuffle(await staff.manager.get<Model[]>('/catalogue/models?category=phone'))
    .slice(0, 60)
  const categories = await staff.owner.get<ExpenseCategory[]>('/expenses/categories')
  const [drawer, bank] = await staff.owner.get<CashAccount[]>('/ledger/accounts')
  await staff.owner.post('/ledger/accounts', { kind: 'easypaisa', name: 'Easypaisa' })

  const shelf: { device_id: string; price: number }[] = []
  const counter = () => random.pick(staff.salesmen)
  const pay = (party_id: string, direction: 'in' | 'out', amount: number, more = {}) =>
    staff.manager.post('/payments', { party_id, direction, amount, ...more })
  const spend = (key: string, amount: number) =>
    staff.manager.post('/expenses', { category_id: categories.find((one) => one.key === key)?.id, amount })

  /** A dealer gets half of the money immediately. Other sellers get all of it. */
  async function buyPhones(count: number, from: Party, more: Partial<PurchaseRequest> = {}) {
    const isDealer = dealers.includes(from)
    const devices = Array.from({ length: count }, () => newPhone(random, models, !isDealer))
    const bill = await staff.manager.post<Purchase>('/purchases', {
      kind: isDealer ? 'supplier' : 'walk_in',
      party_id: from.id,
      devices,
      paid: sumOf(devices, (line) => Number(line.cost)) / (isDealer ? 2 : 1),
      ...more,
    } satisfies PurchaseRequest)
    for (const line of bill.lines) shelf.push({ device_id: line.device_id!, price: line.unit_cost! + 6_000 })
    return bill
  }
  const buyItems = (items: Item[], qty: number) =>
    staff.manager.post('/purchases', {
      kind: 'supplier',
      party_id: dealers[0]!.id,
      misc: items.map((item) => ({ ...onePiece(item), qty, unit_cost: 200 })),
      paid: items.length * qty * 200,
    } satisfies PurchaseRequest)

  function sell(phones: number, items: Item[], to?: Party, udhaar = 0, more: Partial<SaleRequest> = {}) {
    const devices = shelf.splice(0, phones)
    const discount = random.chance(0.15) ? 50 : 0
    return (discount ? staff.manager : counter()).post<Sale>('/sales', {
      party_id: to?.id ?? null,
      devices,
      misc: items.map(onePiece),
      discount,
      paid: sumOf(devices, (line) => line.price) + items.length * 500 - discount - udhaar,
      payment: random.chance(0.2) ? { method: 'online', bank: 'Easypaisa' } : null,
      override_reason: 'Known seller',
      ...more,
    } satisfies SaleRequest)
  }

  async function takeIn(from: Party) {
    const job = {
      party_id: from.id,
      device_desc: 'Oppo A57',
      fault_codes: ['screen'],
      estimate: 2_500,
      advance: 500,
    }
    return `/repairs/${(await counter().post<{ id: string }>('/repairs', job)).id}`
  }
  async function repair(job: string, part: Item | undefined) {
    if (part) {
      await staff.technician.put(`${job}/parts`, [onePiece(part)])
      await staff.technician.post(`${job}/status`, { status: 'repaired' })
    } else {
      const trip = await counter().post<{ id: string }>(`${job}/lab`, { lab_party_id: random.pick(labs).id })
      await counter().post(`${job}/lab/${trip.id}/back`, { outcome: 'fixed', final_cost: 900, paid_now: 900 })
    }
    await counter().patch(job, { labour: part ? 2_000 : 2_500 })
    await counter().post(`${job}/deliver`, { paid: 2_000, warranty_days: 15 })
  }

  /**
   * Simulates two weeks of trade. At the end, nearly everything is sold, repaired and paid, so that copies of these weeks can
   * follow each other.
   */
  async function simulateStretch(first: Day, goTo: (moment: Date) => void) {
    const novelties = await several(23, addItem)
    const customers: Party[] = []
    const promised: (() => Promise<unknown>)[][] = Array.from({ length: stretchDays }, () => [])
    // Buy enough staples (items that always sell) for the two weeks.
    await buyItems(staples, stretchDays)
    await buyItems(novelties, 24)
    let pieces = 0
    const novelty = () => novelties[pieces++ % novelties.length]!

    for (let day = 0; day < stretchDays; day++) {
      const at = (hour: number) => goTo(momentOf(addDays(first, day), hour))
      const later = (days: number, what: () => Promise<unknown>) =>
        promised[Math.min(day + days, stretchDays - 1)]!.push(what)
      at(10)
      for (const colleague of staff.salesmen) await colleague.post('/attendance/check-in', {})
      const newcomers = await several(5 + (day % 2), () => addParty('customer'))
      customers.push(...newcomers)
      const delivery = await buyPhones(9, random.pick(dealers))
      later(3, () => pay(delivery.party_id, 'out', delivery.balance_due))
      for (const seller of newcomers.slice(0, 2)) await buyPhones(1, seller)

      for (let bill = 0; bill < 11; bill++) {
        at(11 + bill * 0.8)
        const to = bill < 2 ? random.pick(shops) : bill < 9 ? random.pick(customers) : undefined
        const udhaar = bill < 4 ? 9_000 : 0
        const hasPlan = bill === 3 && day % 4 === 0
        const sale = await sell(
          1,
          bill % 2 ? [novelty()] : [],
          to,
          udhaar,
          hasPlan ? { installments: { months: 3 } } : {},
        )
        if (to && udhaar && !(bill === 2 && day % 4 === 1))
          later(random.round(1, 6), () => pay(to.id, 'in', udhaar))
        if (bill === 8 && day % 5 === 0) {
          const back = {
            invoice_id: sale.id,
            line_ids: [sale.lines[0]!.id],
            settlement: 'refund',
            item_condition: 'ok',
          }
          await staff.manager.post('/returns/sale', { ...back, reason_code: 'changed_mind' })
          shelf.unshift({ device_id: sale.lines[0]!.device_id!, price: sale.lines[0]!.unit_price })
          await sell(1, [])
        } else await sell(0, [staples[bill] ?? novelty(), ...(bill % 3 ? [] : [novelty()])])
      }
      if (day % 7 === 3) {
        const twice = await sell(0, [novelty()])
        await staff.manager.post(`/sales/${twice.id}/void`, { reason: 'Entered twice' })
        const { id } = random.pick(shops)
        await pay(id, 'out', 20_000, { purpose: 'lending' })
        later(2, () => pay(id, 'in', 20_000, { purpose: 'lending' }))
      }
      for (const [index, customer] of newcomers.entries()) {
        const job = await takeIn(customer)
        later(2, () => repair(job, index ? novelty() : undefined))
      }

      at(20)
      for (const keep of promised[day]!) await keep()
      for (const key of ['tea', 'transport', random.pick(['rent', 'bills', 'salary', 'owner_drawing'])])
        await spend(key, random.round(300, 9_000, 100))
      await staff.manager.post('/ledger/transfers', {
        from_account_id: drawer!.id,
        to_account_id: bank!.id,
        amount: 5_000,
      })
      const { expected } = await staff.manager.get<DayClosePreview>('/expenses/day-close/preview')
      await staff.manager.post('/expenses/day-close', { counted: Math.max(0, expected) })
      for (const colleague of staff.salesmen) await colleague.post('/attendance/check-out', {})
    }
  }

  /** Creates what is open in a shop on any day: 500 phones from the last three months, 40 repairs and 20 installment plans. */
  async function simulateToday() {
    const today = shopDay(new Date())
    for (let bill = 26; bill > 0; bill--)
      await buyPhones(20, random.pick(dealers), {
        purchased_at: momentOf(addDays(today, -3 * bill), 12).toISOString(),
      })
    await buyItems(staples, 2_000)
    for (const customer of await several(20, () => addParty('customer'))) {
      await sell(1, [random.pick(staples)], customer, 9_000, { installments: { months: 3 } })
      await several(2, () => takeIn(customer))
    }
  }

  return { simulateStretch, simulateToday }
}

async function several<Thing>(count: number, make: () => Promise<Thing>): Promise<Thing[]> {
  const things: Thing[] = []
  while (things.length < count) things.push(await make())
  return things
}
