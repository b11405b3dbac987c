import type { AccessoryItem } from '../../contract/accessories/items.ts'
import { addDays } from '../../contract/days.ts'
import type { Party } from '../../contract/parties.ts'
import type { NewRepair } from '../../contract/repairs/jobs.ts'
import { ensureCash } from './accounts.ts'
import type { ShopDay, Subject } from './days.ts'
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
const faults: { fault: string; work: number; part?: [name: string, cost: number, price: number] }[] = [
  { fault: 'screen', work: 800, part: ['Display panel', 2_400, 3_500] },
  { fault: 'battery', work: 400, part: ['Battery 5000mAh', 1_100, 1_800] },
  { fault: 'charging', work: 500, part: ['Charging board', 250, 600] },
  { fault: 'dead', work: 4_000 },
  { fault: 'water', work: 3_000 },
  { fault: 'network', work: 2_500 },
]

/** Repairs by the shop's technician and by two labs. Each repair makes one step a day. */
export const repairs: Subject = async ({ manager, salesmen, technician }) => {
  const random = createSeededRandom('repairs')
  const addParty = (name: string, phone: string, kind: string) =>
    manager.post<Party>('/parties', { name, phone, kinds: [kind], city: 'Lahore' })
  const labs = [
    await addParty('Chip Masters, Hafeez Centre', '03004400815', 'technician'),
    await addParty('Hall Road Board Care', '03224400916', 'technician'),
  ]
  const people: Party[] = []
  for (const [at, name] of customers.entries())
    people.push(await addParty(name, `0313440101${at}`, 'customer'))
  const [ustad] = await manager.get<{ id: string }[]>('/repairs/technicians')
  const parts = new Map<string, AccessoryItem>()
  for (const [name, opening_cost, price] of faults.flatMap(({ part }) => (part ? [part] : []))) {
    const item = { name, category: 'part', price, opening_cost, opening_qty: 48, show_in_sale: false }
    parts.set(name, await manager.post('/accessories', item))
  }

  /** Each `yield` waits for the next day. */
  async function* repair(day: ShopDay) {
    const { fault, work, part } = random.pick(faults)
    const counter = random.pick(salesmen)
    const customer = random.pick(people)
    const shelved = part && parts.get(part[0])!
    const bill = work + (shelved?.price ?? 0)
    const advance = random.chance(0.6) ? 500 : 0
    const { id } = await counter.post<{ id: string }>('/repairs', {
      party_id: customer.id,
      device_desc: random.pick(phones),
      fault_codes: [fault],
      estimate: bill,
      advance,
      received_accessories: random.chance(0.4) ? ['sim', 'cover'] : [],
      promised_at: addDays(day.date, part ? 2 : 3),
      technician_id: part ? ustad!.id : null,
    } satisfies NewRepair)
    const job = `/repairs/${id}`

    if (shelved) {
      yield
      await technician.post(`${job}/status`, {
        status: random.chance(0.25) ? 'waiting_parts' : 'in_progress',
      })
      yield
      // If the part is out of stock, the technician buys one in the market.
      const accessory_id = shelved.qty-- > 0 ? shelved.id : null
      await technician.put(`${job}/parts`, [
        { description: shelved.name, accessory_id, qty: 1, unit_price: shelved.price },
      ])
      await technician.post(`${job}/status`, { status: 'repaired' })
    } else {
      const lab = random.pick(labs)
      const quote = work / 2
      const sending = { lab_party_id: lab.id, problem: 'Board check karein', quoted_cost: quote }
      const trip = await counter.post<{ id: string }>(`${job}/lab`, {
        ...sending,
        expected_back: addDays(day.date, 2),
      })
      for (let days = random.round(2, 4); days > 0; days--) yield
      const isFixed = random.chance(0.8)
      const final_cost = isFixed ? quote : 200
      const paid_now = random.chance(0.7) ? final_cost : 0
      if (paid_now) await ensureCash(manager, paid_now)
      await counter.post(`${job}/lab/${trip.id}/back`, {
        outcome: isFixed ? 'fixed' : 'not_fixed',
        final_cost,
        paid_now,
      })
      if (!isFixed) return void (await counter.post(`${job}/status`, { status: 'returned_unrepaired' }))
    }
    await counter.patch(job, { labour: work })
    for (let days = random.round(1, 3); days > 0; days--) yield
    const udhaar = random.chance(0.15) ? 500 : 0
    await counter.post(`${job}/deliver`, { paid: bill - advance - udhaar, warranty_days: 15 })
    if (!udhaar) return
    for (let days = random.round(3, 9); days > 0; days--) yield
    await counter.post('/payments', { party_id: customer.id, direction: 'in', amount: udhaar })
  }

  const openRepairs = new Set<ReturnType<typeof repair>>()
  return (day) => {
    for (let phones = random.round(1, 2); phones > 0; phones--) openRepairs.add(repair(day))
    for (const job of openRepairs)
      day.at(random.between(12.5, 19.5), async () => (await job.next()).done && openRepairs.delete(job))
  }
}
