import type { AccessoryItem } from '../../contract/accessories/items.ts'
import type { CatalogueModel } from '../../contract/catalogue.ts'
import { addDays, type Day, shopDay } from '../../contract/days.ts'
import type { CashAccount } from '../../contract/money/accounts.ts'
import type { DayClosePreview, ExpenseCategory } from '../../contract/money/expenses.ts'
import { sumOf } from '../../contract/money.ts'
import type { Party, PartyKind } from '../../contract/parties.ts'
import type { DeviceLine } from '../../contract/stock/devices.ts'
import { luhnValid } from '../../contract/stock/values.ts'
import type { Purchase, PurchaseRequest } from '../../contract/trade/purchases.ts'
import type { Sale, SaleRequest } from '../../contract/trade/sales.ts'
import { timestampAtHour } from '../demo/days.ts'
import { generatePeople } from '../demo/names.ts'
import { createSeededRandom, type SeededRandom } from '../demo/seeded-random.ts'
import type { Staff } from '../demo/staff.ts'

/* The trade of the benchmark's shop, made with the requests that screens send. */

/** A stretch: the two weeks of trade that are simulated once and then copied for the other years. */
export const stretchDays = 14

type Model = Pick<CatalogueModel, 'id' | 'brand_id'>
type Item = Pick<AccessoryItem, 'id' | 'name'>

export function newImei(random: SeededRandom) {
  const firstDigits = `86${random.wholeNumber(100_000, 999_999)}${random.wholeNumber(100_000, 999_999)}`
  return [...'0123456789'].map((digit) => firstDigits + digit).find(luhnValid)!
}

export function newPhone(random: SeededRandom, models: Model[], isUsed = false): DeviceLine {
  const { id: model_id, brand_id } = random.pick(models)
  const conditionFields = isUsed
    ? ({ condition: 'used', lock_checked: true } as const)
    : ({ condition: 'box_pack', imei2: newImei(random) } as const)
  const cost = random.wholeNumber(20_000, 120_000, 500)
  return {
    device: { brand_id, model_id, imei1: newImei(random), pta_status: 'pta_approved', ...conditionFields },
    cost,
    asking_price: cost + 6_000,
    accessories: isUsed ? [] : (['box', 'charger'] as const).map((kind) => ({ kind, came_with: true })),
  }
}

export const onePieceLine = ({ id, name }: Item) => ({
  accessory_id: id,
  description: name,
  qty: 1,
  unit_price: 500,
})

/**
 * Creates the parties and items with which the shop trades in all years: dealers, other shops, labs, and items that sell every
 * day.
 */
export async function prepareTrade(staff: Staff) {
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
  const dealers = await createSeveral(4, () => addParty('supplier'))
  const otherShops = await createSeveral(3, () => addParty('shop'))
  const labs = await createSeveral(2, () => addParty('technician'))
  const staples = await createSeveral(6, addItem)
  const models = random
    .shuffle(await staff.manager.get<Model[]>('/catalogue/models?category=phone'))
    .slice(0, 60)
  const categories = await staff.owner.get<ExpenseCategory[]>('/expenses/categories')
  const [drawer, bank] = await staff.owner.get<CashAccount[]>('/ledger/accounts')
  await staff.owner.post('/ledger/accounts', { kind: 'easypaisa', name: 'Easypaisa' })

  const shelf: { device_id: string; price: number }[] = []
  const pickSalesman = () => random.pick(staff.salesmen)
  const pay = (party_id: string, direction: 'in' | 'out', amount: number, changes = {}) =>
    staff.manager.post('/payments', { party_id, direction, amount, ...changes })
  const spend = (key: string, amount: number) =>
    staff.manager.post('/expenses', {
      category_id: categories.find((category) => category.key === key)?.id,
      amount,
    })

  /** A dealer gets half of the money immediately. Other sellers get all of it. */
  async function buyPhones(phoneCount: number, seller: Party, changes: Partial<PurchaseRequest> = {}) {
    const isDealer = dealers.includes(seller)
    const devices = Array.from({ length: phoneCount }, () => newPhone(random, models, !isDealer))
    const bill = await staff.manager.post<Purchase>('/purchases', {
      kind: isDealer ? 'supplier' : 'walk_in',
      party_id: seller.id,
      devices,
      paid: sumOf(devices, (line) => Number(line.cost)) / (isDealer ? 2 : 1),
      ...changes,
    } satisfies PurchaseRequest)
    for (const line of bill.lines) shelf.push({ device_id: line.device_id!, price: line.unit_cost! + 6_000 })
    return bill
  }
  const buyItems = (items: Item[], qty: number) =>
    staff.manager.post('/purchases', {
      kind: 'supplier',
      party_id: dealers[0]!.id,
      misc: items.map((item) => ({ ...onePieceLine(item), qty, unit_cost: 200 })),
      paid: items.length * qty * 200,
    } satisfies PurchaseRequest)

  function sell(
    phoneCount: number,
    items: Item[],
    customer?: Party,
    udhaar = 0,
    changes: Partial<SaleRequest> = {},
  ) {
    const devices = shelf.splice(0, phoneCount)
    const discount = random.chance(0.15) ? 50 : 0
    return (discount ? staff.manager : pickSalesman()).post<Sale>('/sales', {
      party_id: customer?.id ?? null,
      devices,
      misc: items.map(onePieceLine),
      discount,
      paid: sumOf(devices, (line) => line.price) + items.length * 500 - discount - udhaar,
      payment: random.chance(0.2) ? { method: 'online', bank: 'Easypaisa' } : null,
      override_reason: 'Known seller',
      ...changes,
    } satisfies SaleRequest)
  }

  async function createRepair(customer: Party) {
    const request = {
      party_id: customer.id,
      device_desc: 'Oppo A57',
      fault_codes: ['screen'],
      estimate: 2_500,
      advance: 500,
    }
    return `/repairs/${(await pickSalesman().post<{ id: string }>('/repairs', request)).id}`
  }
  async function finishRepair(repairPath: string, part: Item | undefined) {
    if (part) {
      await staff.technician.put(`${repairPath}/parts`, [onePieceLine(part)])
      await staff.technician.post(`${repairPath}/status`, { status: 'repaired' })
    } else {
      const labTrip = await pickSalesman().post<{ id: string }>(`${repairPath}/lab`, {
        lab_party_id: random.pick(labs).id,
      })
      await pickSalesman().post(`${repairPath}/lab/${labTrip.id}/back`, {
        outcome: 'fixed',
        final_cost: 900,
        paid_now: 900,
      })
    }
    await pickSalesman().patch(repairPath, { labour: part ? 2_000 : 2_500 })
    await pickSalesman().post(`${repairPath}/deliver`, { paid: 2_000, warranty_days: 15 })
  }

  /**
   * Simulates two weeks of trade. At the end, nearly everything is sold, repaired and paid, so that copies of these weeks can
   * follow each other.
   */
  async function simulateStretch(firstDay: Day, goTo: (moment: Date) => void) {
    const newItems = await createSeveral(23, addItem)
    const customers: Party[] = []
    const actionsByDay: (() => Promise<unknown>)[][] = Array.from({ length: stretchDays }, () => [])
    // Buy enough staples (items that always sell) for the two weeks.
    await buyItems(staples, stretchDays)
    await buyItems(newItems, 24)
    let newItemsUsed = 0
    const nextNewItem = () => newItems[newItemsUsed++ % newItems.length]!

    for (let day = 0; day < stretchDays; day++) {
      const setClock = (hour: number) => goTo(timestampAtHour(addDays(firstDay, day), hour))
      const planLater = (days: number, action: () => Promise<unknown>) =>
        actionsByDay[Math.min(day + days, stretchDays - 1)]!.push(action)
      setClock(10)
      for (const colleague of staff.salesmen) await colleague.post('/attendance/check-in', {})
      const newcomers = await createSeveral(5 + (day % 2), () => addParty('customer'))
      customers.push(...newcomers)
      const dealerBill = await buyPhones(9, random.pick(dealers))
      planLater(3, () => pay(dealerBill.party_id, 'out', dealerBill.balance_due!))
      for (const seller of newcomers.slice(0, 2)) await buyPhones(1, seller)

      for (let billIndex = 0; billIndex < 11; billIndex++) {
        setClock(11 + billIndex * 0.8)
        const customer =
          billIndex < 2 ? random.pick(otherShops) : billIndex < 9 ? random.pick(customers) : undefined
        const udhaar = billIndex < 4 ? 9_000 : 0
        const hasPlan = billIndex === 3 && day % 4 === 0
        const sale = await sell(
          1,
          billIndex % 2 ? [nextNewItem()] : [],
          customer,
          udhaar,
          hasPlan ? { installments: { months: 3 } } : {},
        )
        if (customer && udhaar && !(billIndex === 2 && day % 4 === 1))
          planLater(random.wholeNumber(1, 6), () => pay(customer.id, 'in', udhaar))
        if (billIndex === 8 && day % 5 === 0) {
          const returnRequest = {
            invoice_id: sale.id,
            line_ids: [sale.lines[0]!.id],
            settlement: 'refund',
            item_condition: 'ok',
          }
          await staff.manager.post('/returns/sale', { ...returnRequest, reason_code: 'changed_mind' })
          shelf.unshift({ device_id: sale.lines[0]!.device_id!, price: sale.lines[0]!.unit_price })
          await sell(1, [])
        } else await sell(0, [staples[billIndex] ?? nextNewItem(), ...(billIndex % 3 ? [] : [nextNewItem()])])
      }
      if (day % 7 === 3) {
        const duplicateSale = await sell(0, [nextNewItem()])
        await staff.manager.post(`/sales/${duplicateSale.id}/void`, { reason: 'Entered twice' })
        const { id } = random.pick(otherShops)
        await pay(id, 'out', 20_000, { purpose: 'lending' })
        planLater(2, () => pay(id, 'in', 20_000, { purpose: 'lending' }))
      }
      for (const [index, customer] of newcomers.entries()) {
        const repairPath = await createRepair(customer)
        planLater(2, () => finishRepair(repairPath, index ? nextNewItem() : undefined))
      }

      setClock(20)
      for (const action of actionsByDay[day]!) await action()
      for (const key of ['tea', 'transport', random.pick(['rent', 'bills', 'salary', 'owner_drawing'])])
        await spend(key, random.wholeNumber(300, 9_000, 100))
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
    for (let billIndex = 26; billIndex > 0; billIndex--)
      await buyPhones(20, random.pick(dealers), {
        purchased_at: timestampAtHour(addDays(today, -3 * billIndex), 12).toISOString(),
      })
    await buyItems(staples, 2_000)
    for (const customer of await createSeveral(20, () => addParty('customer'))) {
      await sell(1, [random.pick(staples)], customer, 9_000, { installments: { months: 3 } })
      await createSeveral(2, () => createRepair(customer))
    }
  }

  return { simulateStretch, simulateToday }
}

async function createSeveral<Thing>(count: number, make: () => Promise<Thing>): Promise<Thing[]> {
  const things: Thing[] = []
  while (things.length < count) things.push(await make())
  return things
}
