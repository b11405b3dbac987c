/*
 * Plays the shop's repairs from intake to payment through the requests that its staff would send.
 * The setup creates the labs, customers and parts once. After that, each repair is an async
 * generator whose local variables keep its state between days. The function returned at the end
 * starts new repairs and plans one `next()` for every open one, so the number of `yield`s on a
 * path is the number of days that it waits. A generator that finishes leaves the set.
 */
import type { AccessoryItem } from '../../contract/accessories/items.ts'
import { addDays } from '../../contract/days.ts'
import type { Party } from '../../contract/parties.ts'
import type { NewRepair } from '../../contract/repairs/repairs.ts'
import { ensureCash } from './accounts.ts'
import type { DemoPart, ShopDay } from './days.ts'
import { createSeededRandom } from './seeded-random.ts'

const phones = [
  'Samsung A32',
  'Oppo A57',
  'Vivo Y21',
  'Redmi Note 11',
  'iPhone XR',
  'Infinix Hot 12',
  'Tecno Spark 8',
]

const customers = ['Zain Abbas', 'Nadia Pervez', 'Faisal Jutt', 'Master Ilyas', 'Hina Tariq', 'Shoaib Akram']

/** The faults that phones have. `part`: the shop's technician replaces this part. Without `part`, the phone goes to a lab. */
const faults: { fault: string; labour: number; part?: [name: string, cost: number, price: number] }[] = [
  { fault: 'screen', labour: 800, part: ['Display panel', 2_400, 3_500] },
  { fault: 'battery', labour: 400, part: ['Battery 5000mAh', 1_100, 1_800] },
  { fault: 'charging', labour: 500, part: ['Charging board', 250, 600] },
  { fault: 'dead', labour: 4_000 },
  { fault: 'water', labour: 3_000 },
  { fault: 'network', labour: 2_500 },
]

/** Repairs by the shop's technician and by two labs. Each repair makes one step a day. */
export const repairs: DemoPart = async ({ manager, salesmen, technician }) => {
  const random = createSeededRandom('repairs')
  const addParty = (name: string, phone: string, kind: string) =>
    manager.post<Party>('/parties', { name, phone, kinds: [kind], city: 'Lahore' })
  const labs = [
    await addParty('Chip Masters, Hafeez Centre', '03004400815', 'technician'),
    await addParty('Hall Road Board Care', '03224400916', 'technician'),
  ]
  const people: Party[] = []
  // The index is the last digit of the phone number, so the numbers keep their 11 digits only for
  // up to ten customers.
  for (const [index, name] of customers.entries())
    people.push(await addParty(name, `0313440101${index}`, 'customer'))
  const [technicianUser] = await manager.get<{ id: string }[]>('/repairs/technicians')
  const itemByPartName = new Map<string, AccessoryItem>()
  // Faults without a part drop out here, which leaves three parts to create. The map key must be
  // the name that `part[0]` holds, because `simulateRepair` looks the item up without a check.
  for (const [name, opening_cost, price] of faults.flatMap(({ part }) => (part ? [part] : []))) {
    const item = { name, category: 'part', price, opening_cost, opening_qty: 48, show_in_sale: false }
    itemByPartName.set(name, await manager.post('/accessories', item))
  }

  /** Each `yield` waits for the next day. */
  async function* simulateRepair(day: ShopDay) {
    const { fault, labour, part } = random.pick(faults)
    const salesman = random.pick(salesmen)
    const customer = random.pick(people)
    const stockedPart = part && itemByPartName.get(part[0])!
    // A screen costs 800 + 3,500 = 4,300, while a dead phone has no part and costs just its labour
    // of 4,000.
    const bill = labour + (stockedPart?.price ?? 0)
    const advance = random.chance(0.6) ? 500 : 0
    const { id } = await salesman.post<{ id: string }>('/repairs', {
      party_id: customer.id,
      device_desc: random.pick(phones),
      fault_codes: [fault],
      estimate: bill,
      advance,
      received_accessories: random.chance(0.4) ? ['sim', 'cover'] : [],
      promised_at: addDays(day.date, part ? 2 : 3),
      technician_id: part ? technicianUser!.id : null,
    } satisfies NewRepair)
    const repairPath = `/repairs/${id}`

    if (stockedPart) {
      yield
      await technician.post(`${repairPath}/status`, {
        status: random.chance(0.25) ? 'waiting_parts' : 'in_progress',
      })
      // `qty` is counted down on the item object in the map, which all repairs share, and isn't
      // read from the server again. Once it has reached 0, the part is sent without an accessory
      // id, but at the same price.
      yield
      // If the part is out of stock, the technician buys one in the market.
      const accessory_id = stockedPart.qty-- > 0 ? stockedPart.id : null
      await technician.put(`${repairPath}/parts`, [
        { description: stockedPart.name, accessory_id, qty: 1, unit_price: stockedPart.price },
      ])
      await technician.post(`${repairPath}/status`, { status: 'repaired' })
    } else {
      const lab = random.pick(labs)
      // The lab gets half of the labour: 2,000 of the 4,000 for a dead phone. If it can't fix the
      // phone, it takes 200 instead.
      const quote = labour / 2
      const labRequest = { lab_party_id: lab.id, problem: 'Board check karein', quoted_cost: quote }
      const labTrip = await salesman.post<{ id: string }>(`${repairPath}/lab`, {
        ...labRequest,
        expected_back: addDays(day.date, 2),
      })
      // Each pass ends the step of one day, so the phone comes back two to four days after it went
      // to the lab.
      for (let remainingDays = random.wholeNumber(2, 4); remainingDays > 0; remainingDays--) yield
      const isFixed = random.chance(0.8)
      const final_cost = isFixed ? quote : 200
      const paid_now = random.chance(0.7) ? final_cost : 0
      if (paid_now) await ensureCash(manager, paid_now)
      await salesman.post(`${repairPath}/lab/${labTrip.id}/back`, {
        outcome: isFixed ? 'fixed' : 'not_fixed',
        final_cost,
        paid_now,
      })
      // The repair ends here, without labour, delivery or a later payment.
      if (!isFixed)
        return void (await salesman.post(`${repairPath}/status`, { status: 'returned_unrepaired' }))
    }
    // Labour and part now add up to `bill`. At delivery, the customer pays what the advance and
    // the udhaar leave: 4,300 - 500 - 500 = 3,300 for a screen.
    await salesman.patch(repairPath, { labour })
    for (let remainingDays = random.wholeNumber(1, 3); remainingDays > 0; remainingDays--) yield
    const udhaar = random.chance(0.15) ? 500 : 0
    await salesman.post(`${repairPath}/deliver`, { paid: bill - advance - udhaar, warranty_days: 15 })
    if (!udhaar) return
    for (let remainingDays = random.wholeNumber(3, 9); remainingDays > 0; remainingDays--) yield
    await salesman.post('/payments', { party_id: customer.id, direction: 'in', amount: udhaar })
  }

  const openRepairs = new Set<ReturnType<typeof simulateRepair>>()
  return (day) => {
    for (let remainingRepairs = random.wholeNumber(1, 2); remainingRepairs > 0; remainingRepairs--)
      openRepairs.add(simulateRepair(day))
    for (const openRepair of openRepairs)
      day.planAt(
        random.between(12.5, 19.5),
        async () => (await openRepair.next()).done && openRepairs.delete(openRepair),
      )
  }
}
