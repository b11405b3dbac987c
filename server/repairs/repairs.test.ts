import { describe, expect, test } from 'vitest'
import { addDays, shopDay } from '../../contract/days.ts'
import type { NewRepair, RepairJob } from '../../contract/repairs/repairs.ts'
import type { ActivityEntry, StaffActivityRow } from '../../contract/reports/staff-activity.ts'
import type { StockCountResult } from '../../contract/stock/shelf.ts'
import { formatDay } from '../core/documents/format.ts'
import { checkBooks } from '../testing/books.ts'
import {
  addParty,
  buy,
  enterItem,
  enterPhone,
  expectOk,
  itemLine,
  readLedger,
  sell,
  unitLine,
} from '../testing/goods.ts'
import { givePin, sendRequest, staffPin, startShop } from '../testing/shop.ts'
import { exampleDays, travelTo } from '../testing/worked-example.ts'

async function startRepairShop() {
  const shop = await startShop()
  const { owner } = shop
  const zain = await addParty(owner, 'Zain', { phone: '03001234567' })
  const lab = await addParty(owner, 'Chip Masters', { kinds: ['technician'] })
  const cable = await enterItem(owner)
  const balanceOf = async ({ id }: { id: string }) => (await owner.get(`/parties/${id}`)).body.balance

  async function createRepair(more: NewRepair = {}) {
    const whose = more.device_id ? {} : { party_id: zain.id, device_desc: 'Oppo A57' }
    const { id, no } = await expectOk<RepairJob>(
      owner.post('/repairs', { ...whose, fault_codes: ['screen'], ...more }),
    )
    const at = `/repairs/${id}`
    const read = () => expectOk<RepairJob>(owner.get(at))
    const post = (path: string, body: object = {}) => owner.post(`${at}/${path}`, body)
    const send = async (to = lab, trip = {}) =>
      (await expectOk<{ id: string }>(post('lab', { lab_party_id: to.id, ...trip }))).id
    return {
      id,
      no,
      at,
      read,
      post,
      send,
      setStatus: (status: string) => expectOk(post('status', { status })),
      async bill(labour: number, cables = 0) {
        const part = { description: 'Cable', accessory_id: cable.id, qty: cables, unit_price: 400 }
        await expectOk(owner.put(`${at}/parts`, cables ? [part] : []))
        await expectOk(owner.patch(at, { labour }))
      },
      completeLabTrip: async (outcome: string, final_cost: number, paid_now = 0, to = lab) =>
        expectOk(post(`lab/${await send(to)}/back`, { outcome, final_cost, paid_now })),
      seen: async () => (await readStatusPage((await read()).status_token!)).body,
    }
  }
  const pay = (party: { id: string }, direction: string, amount: number) =>
    expectOk(owner.post('/payments', { party_id: party.id, direction, amount }))
  const messages = async () => (await owner.get('/notifications')).body
  return {
    ...shop,
    zain,
    lab,
    cable,
    createRepair,
    balanceOf,
    pay,
    messages,
    ledger: () => readLedger(shop.id),
  }
}
const readStatusPage = (token: string, address = '127.0.0.1') =>
  sendRequest(`/public/repair/${token}`, undefined, { method: 'GET', address })

test('the unpaid part of a delivered repair stays on the customer’s khata until he pays it', async () => {
  const { id, owner, zain, cable, createRepair, balanceOf, pay, ledger, messages } = await startRepairShop()
  const job = await createRepair({ advance: 500, estimate: 2_500 })
  await job.bill(2_200, 2)
  expect(await ledger()).toMatchObject({ cash: 500, suspense: -500, inventory: 1_500 })
  await job.setStatus('repaired')
  expect(await messages()).toMatchObject([
    { recipient: '03001234567', body: expect.stringContaining(job.no) },
  ])
  await checkBooks(id)

  const once = { 'idempotency-key': crypto.randomUUID() }
  for (const _ of [1, 2])
    await expectOk(owner.post(`${job.at}/deliver`, { paid: 2_000, warranty_days: 30 }, once))
  expect(await ledger()).toEqual({
    cash: 2_500,
    people: 500,
    inventory: 1_200,
    repair_income: -2_700,
    equity: -1_500,
  })
  expect((await owner.get(`/accessories/${cable.id}`)).body.qty).toBe(8)
  expect(await job.seen()).toMatchObject({
    bill: 3_000,
    paid: 2_500,
    left: 500,
    closed: true,
    warranty_days: 30,
  })
  expect(await messages()).toEqual([])
  const allBills = async () => (await owner.get('/invoices?kind=repair')).body
  expect(await allBills()).toMatchObject({ rows: [{ no: job.no, total: 3_000, state: 'due' }], to_get: 500 })

  const open = async () => (await owner.get('/balances')).body
  expect((await open()).groups).toMatchObject([
    { items: [{ source: 'repair', source_id: job.id, amount: 500 }] },
  ])

  await pay(zain, 'in', 500)
  expect((await open()).groups).toEqual([])
  expect(await balanceOf(zain)).toBe(0)
  expect(await allBills()).toMatchObject({ rows: [{ due: 0, state: 'paid' }], to_get: 0 })
  expect(await job.seen()).toMatchObject({ paid: 3_000, left: 0 })
  expect((await job.read()).status_log.map((line) => line.to_status).join()).toBe(
    'received,diagnosed,repaired,delivered',
  )
  await checkBooks(id)
})

test('free money on the customer’s khata pays his repairs, and each rupee counts for one repair only', async () => {
  const { id, owner, zain, cable, createRepair, balanceOf, pay } = await startRepairShop()
  await pay(zain, 'in', 2_000)
  const job = await createRepair({ advance: 500, estimate: 2_800 })
  expect(await job.read()).toMatchObject({ khata: 2_000, paid: 500 })
  expect(await job.seen()).toMatchObject({ bill: 2_800, paid: 2_500, left: 300 })
  expect(String((await owner.get(`${job.at}/job-sheet`)).body)).toMatch(
    /Advance.*500.*From your khata.*2,000.*Left to pay.*300/s,
  )
  // The first repair uses this money, so it can't count for the second one, too.
  const second = await createRepair({ estimate: 1_800 })
  expect(await second.seen()).toMatchObject({ paid: 0, left: 1_800 })
  await job.bill(1_000)
  expect(await job.seen()).toMatchObject({ bill: 1_000, paid: 1_000, left: 0 })
  expect(await second.seen()).toMatchObject({ paid: 1_500, left: 300 })
  await job.setStatus('repaired')
  await expectOk(job.post('deliver', { paid: 0 }))
  expect(await job.read()).toMatchObject({ khata: 0, paid: 1_000, due: 0 })
  expect(await balanceOf(zain)).toBe(-1_500)
  // The second repair gets the money that the first has left.
  expect(await second.seen()).toMatchObject({ paid: 1_500, left: 300 })
  await expectOk(second.post('cancel', { reason: 'He took it back' }))

  // The bill of 2,000 is more than the free money of 1,500. So the customer owes 500, and nothing is left for a repair.
  await sell(owner, { party_id: zain.id, misc: [itemLine(cable, 5, 400)], paid: 0 })
  const next = await createRepair({ advance: 300 })
  expect((await next.read()).khata).toBe(-500)
  // What the customer has borrowed as len-den is deducted, too.
  await pay(zain, 'in', 1_000)
  await expectOk(
    owner.post('/payments', { party_id: zain.id, direction: 'out', amount: 800, purpose: 'lending' }),
  )
  expect((await next.read()).khata).toBe(-300)
  await checkBooks(id)
})

test('an old balance in the customer’s favour pays his repair, and is restored when the repair is reopened', async () => {
  const { id, owner, zain, createRepair, balanceOf } = await startRepairShop()
  await expectOk(
    owner.post(`/ledger/parties/${zain.id}/opening-balance`, { party_owes: false, amount: 2_000 }),
  )
  const job = await createRepair({ advance: 500 })
  await job.bill(3_000)
  await job.setStatus('repaired')
  await expectOk(job.post('deliver', { paid: 500 }))
  expect(await balanceOf(zain)).toBe(0)
  expect((await owner.get('/balances')).body).toEqual({ totals: { get: 0, give: 0 }, groups: [] })
  await expectOk(job.post('reopen', { reason: 'Typed wrong' }))
  expect((await owner.get('/balances')).body.totals).toEqual({ get: 0, give: 2_000 })
  await checkBooks(id)
})

test('the payment of a reopened repair pays that repair again, not another bill that is due later', async () => {
  const { id, owner, zain, createRepair, pay } = await startRepairShop()
  const misc = [{ description: 'Phone', qty: 1, unit_price: 3_000 }]
  await sell(owner, { party_id: zain.id, misc, paid: 0, due_date: addDays(shopDay(new Date()), 9) })
  const job = await createRepair()
  await job.bill(1_000)
  await job.setStatus('repaired')
  await expectOk(job.post('deliver'))
  await pay(zain, 'in', 1_000)
  await expectOk(job.post('reopen', { reason: 'Typed wrong' }))
  expect(await job.read()).toMatchObject({ paid: 0, due: 0, credit: 0 })
  await expectOk(job.post('deliver'))
  expect(await job.read()).toMatchObject({ paid: 1_000, due: 0 })
  expect((await owner.get('/notifications/reminders')).body).toMatchObject([{ balance: 3_000, due: 0 }])
  await checkBooks(id)
})

test('money that the customer has lent to the shop does not pay his repair', async () => {
  const { id, owner, zain, createRepair } = await startRepairShop()
  await expectOk(
    owner.post('/payments', { party_id: zain.id, direction: 'in', amount: 5_000, purpose: 'lending' }),
  )
  const job = await createRepair({})
  await job.bill(1_500)
  expect((await job.read()).khata).toBe(0)
  expect(await job.seen()).toMatchObject({ bill: 1_500, paid: 0, left: 1_500 })
  await job.setStatus('repaired')
  await expectOk(job.post('deliver', { paid: 1_500 }))
  expect(await job.read()).toMatchObject({ paid: 1_500, due: 0, credit: 0 })
  expect((await owner.get(`/payments/lending/${zain.id}`)).body).toMatchObject({ lending: -5_000, bills: 0 })
  await checkBooks(id)
})

test('a delivery is refused if another till has used the khata money that should pay the repair', async () => {
  const { id, owner, zain, cable, createRepair, balanceOf, pay } = await startRepairShop()
  await pay(zain, 'in', 2_000)
  const job = await createRepair({})
  await job.bill(1_500)
  await job.setStatus('repaired')
  await sell(owner, { party_id: zain.id, misc: [itemLine(cable, 5, 200)], paid: 0, from_khata: 1_000 })
  expect((await job.post('deliver', { paid: 0, from_khata: 1_500 })).code).toBe('customer_money_used')
  expect(await job.read()).toMatchObject({ status: 'repaired', khata: 1_000 })
  await expectOk(job.post('deliver', { paid: 500, from_khata: 1_000 }))
  expect(await job.read()).toMatchObject({ paid: 1_500, due: 0 })
  expect(await balanceOf(zain)).toBe(0)
  await checkBooks(id)
})

test('a customer to whom the shop owes more for his old phone pays nothing for his repair', async () => {
  const { id, owner, zain, createRepair, balanceOf } = await startRepairShop()
  await buy(owner, { party_id: zain.id, misc: [{ description: 'Old phone', qty: 1, unit_cost: 10_000 }] })
  const job = await createRepair({})
  await job.bill(1_500)
  expect(await job.seen()).toMatchObject({ bill: 1_500, left: 0 })
  await job.setStatus('repaired')
  await expectOk(job.post('deliver', { paid: 0 }))
  expect(await job.seen()).toMatchObject({ bill: 1_500, left: 0 })
  expect(await balanceOf(zain)).toBe(-8_500)
  await checkBooks(id)
})

test('if two labs worked on a repair, both charges are booked as its cost once, on delivery', async () => {
  const { id, owner, lab, createRepair, ledger } = await startRepairShop()
  const second = await addParty(owner, 'Board Care', { kinds: ['technician'] })
  const job = await createRepair()
  await job.completeLabTrip('not_fixed', 300, 300)
  expect((await job.read()).status).toBe('in_progress')
  await job.completeLabTrip('fixed', 1_200, 500, second)
  expect(await ledger()).toMatchObject({ suspense: 1_500, cash: -800, people: -700 })
  await checkBooks(id)

  expect((await owner.get('/balances')).body).toMatchObject({
    totals: { get: 0, give: 700 },
    groups: [{ items: [{ source: 'lab', no: job.no }] }],
  })

  await job.bill(4_000)
  await expectOk(job.post('deliver', { paid: 4_000 }))
  expect(await ledger()).toEqual({
    repair_income: -2_500,
    cash: 3_200,
    people: -700,
    inventory: 1_500,
    equity: -1_500,
  })
  expect((await owner.get('/repairs/labs')).body).toMatchObject([
    { name: 'Board Care', sent: 1, fix_rate: 100, cost: 1_200, paid_now: 500, balance: -700 },
    { name: 'Chip Masters', sent: 1, fix_rate: 0, balance: 0 },
  ])
  expect((await owner.get(`/repairs/labs/${lab.id}`)).body.trips).toMatchObject([
    { job_no: job.no, final_cost: 300 },
  ])
  // A lab can be deleted while a phone is at another lab.
  await (await createRepair()).send(second)
  expect((await owner.delete(`/parties/${lab.id}`)).status).toBe(204)
  await checkBooks(id)
})

test.each([
  { end: 'the repair costs less', labour: 600, status: 'repaired', owed: 400, income: -400 },
  {
    end: 'the phone is returned unrepaired',
    labour: 600,
    status: 'returned_unrepaired',
    owed: 1_000,
    income: 200,
  },
])(
  'the unused part of an advance is owed to the customer on his khata if $end',
  async ({ labour, status, owed, income }) => {
    const { id, zain, createRepair, balanceOf, ledger } = await startRepairShop()
    const job = await createRepair({ advance: 1_000 })
    await job.completeLabTrip('not_fixed', 200)
    await job.bill(labour)
    await job.setStatus(status)
    if (status === 'repaired') await expectOk(job.post('deliver'))
    expect([await balanceOf(zain), (await job.read()).credit]).toEqual([-owed, owed])
    expect((await ledger()).repair_income).toBe(income)
    expect((await job.seen()).left).toBe(0)
    await checkBooks(id)
  },
)

describe('repairs of the shop’s own phones', () => {
  async function startOwnRepair() {
    const desk = await startRepairShop()
    const phone = await enterPhone(desk.owner, { faults: ['lcd'] })
    const unit = async () => (await desk.owner.get(`/devices/${phone.id}`)).body
    return { ...desk, phone, unit, job: await desk.createRepair({ device_id: phone.id }) }
  }

  test('the costs are added to the phone’s cost price, and no income is booked', async () => {
    const { id, owner, phone, job, unit, ledger } = await startOwnRepair()
    expect((await owner.post('/repairs', { device_id: phone.id, fault_text: 'Again' })).code).toBe(
      'unit_not_free',
    )
    await job.completeLabTrip('fixed', 2_000)
    await job.bill(900, 1)
    await expectOk(job.post('deliver', { paid: 1_300, outside_cost: 500 }))
    expect(await unit()).toMatchObject({ status: 'in_stock', faults: [], cost_price: 42_650 })
    expect(await ledger()).toEqual({ inventory: 44_000, cash: -500, people: -2_000, equity: -41_500 })
    const log = (await owner.get(`/staff-activity/${owner.id}/log`)).body
    expect(log[0]).toMatchObject({ entity: 'repair', ref: `${job.no} · Samsung Galaxy A15`, amount: 500 })
    expect(log.slice(0, 3).map(({ action }: ActivityEntry) => action)).toEqual(['deliver', 'update', 'parts'])
    await checkBooks(id)
  })

  test('a technician can finish the repair by taking the phone back on its own page', async () => {
    const { id, owner, hire, job, phone, unit } = await startOwnRepair()
    const technician = await hire('technician')
    await expectOk(owner.patch(job.at, { technician_id: technician.id }))
    const back = () => technician.post(`/devices/${phone.id}/events`, { type: 'repair_returned' })
    const trip = await job.send()
    expect((await back()).code).toBe('repair_at_lab')
    await expectOk(job.post(`lab/${trip}/cancel`, { reason: 'Shut today' }))
    expect((await job.read()).status).toBe('received')
    await job.bill(0, 2)
    await expectOk(back())
    expect(await unit()).toMatchObject({ status: 'in_stock', faults: [], cost_price: 40_300 })
    expect((await job.read()).status).toBe('delivered')
    const staff = await expectOk<StaffActivityRow[]>(owner.get('/staff-activity'))
    expect(staff.find(({ user_id }) => user_id === technician.id)?.repairs_count).toBe(1)
    await checkBooks(id)
    // Reopening the repair gives the phone its fault back.
    await expectOk(job.post('reopen', { reason: 'Still broken' }))
    expect([(await job.read()).status, (await unit()).faults]).toEqual(['diagnosed', ['lcd']])
  })

  test('a phone that was returned damaged is sold as faulty until it is repaired', async () => {
    const { owner, createRepair } = await startRepairShop()
    const phone = await enterPhone(owner)
    const { id, lines } = await sell(owner, { devices: [unitLine(phone, 50_000)], paid: 50_000 })
    const back = { invoice_id: id, line_ids: [lines[0]!.id], settlement: 'refund', item_condition: 'damaged' }
    await expectOk(owner.post('/returns/sale', back))
    await (await createRepair({ device_id: phone.id })).setStatus('returned_unrepaired')
    expect((await owner.get(`/devices/${phone.id}`)).body).toMatchObject({ status: 'faulty', faults: [] })
    const printed = async () => {
      const sale = await sell(owner, { devices: [unitLine(phone, 45_000)], paid: 45_000 })
      const page = await expectOk<string>(owner.get(`/sales/${sale.id}/receipt`))
      await expectOk(owner.post(`/sales/${sale.id}/void`, { reason: 'Not taken' }))
      return page
    }
    expect(await printed()).toContain('Sold as faulty')
    const again = await sell(owner, { devices: [unitLine(phone, 45_000)], paid: 45_000 })
    const asItWas = { invoice_id: again.id, line_ids: [again.lines[0]!.id], settlement: 'refund' }
    await expectOk(owner.post('/returns/sale', asItWas))
    expect(await printed(), 'still sold as faulty after a second buyer has returned it').toContain(
      'Sold as faulty',
    )

    const job = await createRepair({ device_id: phone.id })
    await job.setStatus('repaired')
    await expectOk(job.post('deliver', { paid: 0 }))
    expect(await printed()).not.toContain('Sold as faulty')
  })

  test('a unit that a lab could not fix is faulty, unless somebody else has fixed it since', async () => {
    const { owner, createRepair } = await startRepairShop()
    const laptop = await enterPhone(owner, { category: 'laptop', imei1: null, serial: 'C02-AB-1234' })
    const back = async () =>
      (await owner.post(`/devices/${laptop.id}/events`, { type: 'repair_returned' })).body.status
    const job = await createRepair({ device_id: laptop.id })
    expect(await expectOk(owner.get(`${job.at}/job-sheet`))).toMatch(/S\/N.*C02-AB-1234/s)
    await job.completeLabTrip('not_fixed', 0)
    expect([await back(), (await job.read()).status]).toEqual(['faulty', 'returned_unrepaired'])
    await expectOk(job.post('reopen', { reason: 'Another try' }))
    await job.setStatus('repaired')
    expect([await back(), (await job.read()).status]).toEqual(['in_stock', 'delivered'])
  })

  test('a fault that was found between two failed repairs remains after the second', async () => {
    const { owner, phone, job, unit } = await startOwnRepair()
    await job.setStatus('returned_unrepaired')
    const fault = { type: 'marked_faulty', data: { faults: ['speaker'] } }
    await expectOk(owner.post(`/devices/${phone.id}/events`, fault))
    await expectOk(job.post('reopen', { reason: 'Another try' }))
    await job.setStatus('returned_unrepaired')
    expect(await unit()).toMatchObject({ status: 'faulty', faults: ['speaker'] })
  })

  test('deleting the repair restores the phone’s previous status', async () => {
    const { id, owner, createRepair, job, unit } = await startOwnRepair()
    const phone = await enterPhone(owner)
    const statusAfterDeletion = async (eventMeanwhile?: object) => {
      const givenUp = await createRepair({ device_id: phone.id })
      await givenUp.setStatus('returned_unrepaired')
      if (eventMeanwhile) await expectOk(owner.post(`/devices/${phone.id}/events`, eventMeanwhile))
      await expectOk(givenUp.post('cancel', { reason: 'Wrong phone' }))
      return (await owner.get(`/devices/${phone.id}`)).body.status
    }
    expect(await statusAfterDeletion()).toBe('in_stock')
    const fault = { type: 'marked_faulty', data: { faults: ['mic'] } }
    expect(await statusAfterDeletion(fault), 'a fault that was found after the repair remains').toBe('faulty')

    await job.send()
    await expectOk(job.post('cancel', { reason: 'Wrong phone' }))
    expect((await unit()).status).toBe('faulty')
    expect(await job.read()).toMatchObject({
      status: 'cancelled',
      at_lab: null,
      trips: [{ status: 'cancelled' }],
    })
    await checkBooks(id)
  })
})

test('if two users edit the same repair bill, the second save is rejected and overwrites nothing', async () => {
  const { owner, createRepair } = await startRepairShop()
  const { at, read } = await createRepair()
  const part = (description: string) => ({ description, qty: 1, unit_price: 400 })
  const { parts_token, labour } = await read()
  const saveParts = (name: string) => owner.put(`${at}/parts?parts_token=${parts_token}`, [part(name)])
  const saveLabour = (amount: number) => owner.patch(at, { labour: amount, labour_before: labour })
  expect([(await saveParts('Glass')).status, (await saveParts('Flex')).code]).toEqual([204, 'preview_stale'])
  expect([(await saveLabour(900)).status, (await saveLabour(500)).code]).toEqual([204, 'preview_stale'])
  expect(await read()).toMatchObject({ parts: [{ description: 'Glass' }], labour: 900, total: 1_300 })
})

test('the parts, labour and status of a repair are saved together or not at all', async () => {
  const { owner, createRepair } = await startRepairShop()
  const { at, read } = await createRepair()
  const { parts_token, labour } = await read()
  const bill = { parts: [{ description: 'Glass', qty: 1, unit_price: 400 }], parts_token, status: 'repaired' }
  const refused = await owner.patch(at, { ...bill, labour: 900, labour_before: labour + 1 })
  expect([refused.code, await read()]).toMatchObject(['preview_stale', { status: 'received', parts: [] }])
  await expectOk(owner.patch(at, { ...bill, labour: 900, labour_before: labour }))
  expect(await read()).toMatchObject({ status: 'repaired', labour: 900, total: 1_300 })

  // The owner's security list shows only by how much the total falls, not what moves from the labour to a part.
  const lowered = async () =>
    (await owner.get('/shop-audit/security?preset=today&kind=reversal')).body.rows.map(
      ({ before, after }: Record<string, number>) => [before, after],
    )
  const glassAt = (unit_price: number) => [{ description: 'Glass', qty: 1, unit_price }]
  await expectOk(owner.patch(at, { parts: glassAt(300), labour: 1_000 }))
  expect(await lowered()).toEqual([])
  await expectOk(owner.patch(at, { parts: glassAt(500), labour: 200 }))
  expect(await lowered()).toEqual([[1_300, 700]])
})

test('a salesman can’t deliver a repair below the cost of its parts and labs, and the owner sees that he tried', async () => {
  const { owner, hire, cable, createRepair } = await startRepairShop()
  const [salesman, manager] = [await hire('salesman'), await hire('manager')]
  const job = await createRepair()
  await expectOk(
    owner.put(`${job.at}/parts`, [{ description: 'Cable', accessory_id: cable.id, qty: 3, unit_price: 0 }]),
  )
  await expectOk(owner.patch(job.at, { labour: 449 }))
  await job.setStatus('repaired')
  const refused = await salesman.post(`${job.at}/deliver`, {})
  expect([refused.code, JSON.stringify(refused.body)]).toEqual([
    'approval_required',
    expect.not.stringContaining('450'),
  ])
  const [logged] = (await owner.get(`/staff-activity/${salesman.id}/log`)).body
  expect(logged).toMatchObject({ action: 'price_refused', ref: job.no, amount: 449 })
  await expectOk(manager.post(`${job.at}/deliver`, {}))

  const sentAway = await createRepair()
  await sentAway.completeLabTrip('fixed', 600)
  await sentAway.bill(599)
  expect((await salesman.post(`${sentAway.at}/deliver`, {})).code).toBe('approval_required')
  await sentAway.bill(600)
  await expectOk(salesman.post(`${sentAway.at}/deliver`, {}))
})

test('a salesman needs the owner’s PIN to deliver a repair below the lowest price of its parts', async () => {
  const { owner, hire, createRepair } = await startRepairShop()
  const salesman = await hire('salesman')
  const panel = await enterItem(owner, { name: 'Panel', price: 3_500, min_price: 3_000, opening_cost: 200 })
  await expectOk(
    owner.patch('/shops/current', { sale_rules: { below_asking: 'pin', asking_change: 'manager' } }),
  )
  const ready = async (parts: number, labour: number) => {
    const job = await createRepair()
    const part = { description: 'Panel', accessory_id: panel.id, qty: 2, unit_price: parts / 2 }
    await expectOk(owner.put(`${job.at}/parts`, [part]))
    await expectOk(owner.patch(job.at, { labour }))
    await job.setStatus('repaired')
    return (more = {}, who = salesman) => who.post(`${job.at}/deliver`, more)
  }
  const giveBack = await ready(500, 0)
  expect((await giveBack()).code, 'the owner has no PIN yet').toBe('approval_required')
  await givePin(owner, '4321')
  expect((await giveBack()).code).toBe('pin_required')
  expect((await giveBack({ approval_pin: staffPin })).code).toBe('pin_wrong')
  await expectOk(giveBack({ approval_pin: '4321' }))
  const seen = async (kind: string) =>
    (await owner.get(`/shop-audit/security?preset=today&kind=${kind}`)).body.rows
  expect(await seen('pin_wrong')).toMatchObject([{ user_name: 'salesman' }])
  expect(await seen('below_asking'), 'logged under the user who delivered the repair').toMatchObject([
    { user_name: 'salesman', approved_by: 'Bilal', before: 6_000, after: 500 },
  ])

  await expectOk((await ready(0, 6_000))())
  const [cheap, free] = [await ready(500, 0), await ready(0, 0)]
  await expectOk(
    owner.patch('/shops/current', { sale_rules: { below_asking: 'manager', asking_change: 'manager' } }),
  )
  expect((await cheap()).code, 'asks for the PIN, too, if sales below the price need a manager').toBe(
    'pin_required',
  )
  await expectOk(cheap({ approval_pin: '4321' }))
  await expectOk(
    owner.patch('/shops/current', { sale_rules: { below_asking: 'allow', asking_change: 'manager' } }),
  )
  expect((await free()).code, 'below cost, asks for the PIN even if sales below the price are allowed').toBe(
    'pin_required',
  )
  await expectOk(free({ approval_pin: '4321' }))
  const byOwner = await ready(0, 0)
  expect((await byOwner()).code).toBe('pin_required')
  await expectOk(byOwner({}, owner))
  expect(await seen('below_cost')).toMatchObject([
    { user_name: 'Bilal', approved_by: null, after: 0 },
    { user_name: 'salesman', approved_by: 'Bilal', after: 0 },
  ])
})

describe('parts of a repair', () => {
  /** Creates a shop with ten cables that cost 150 each, and a repair that needs some of them. */
  async function startRepairWithCables(cables: number) {
    const desk = await startRepairShop()
    const { owner, cable } = desk
    const job = await desk.createRepair()
    await job.bill(1_000, cables)
    const count = (qty_delta: number) =>
      owner.post(`/accessories/${cable.id}/adjust`, { qty_delta, note: 'Counted' })
    const item = async () => (await owner.get(`/accessories/${cable.id}`)).body
    return { ...desk, job, count, item }
  }

  test('can’t be reserved or written off once they are fitted, and leave the stock on delivery', async () => {
    const { id, owner, zain, cable, job, count, item, ledger } = await startRepairWithCables(9)
    await job.setStatus('repaired')
    expect(await item()).toMatchObject({ qty: 10, fitted: 9 })
    expect((await owner.get('/accessories?low_only=true')).body).toMatchObject([{ qty: 10, fitted: 9 }])
    expect((await owner.get('/accessories/reports/low-stock')).body.groups).toMatchObject([
      { lines: [{ id: cable.id, qty: 1, suggest_qty: 8 }] },
    ])
    expect((await owner.get(`/accessories/${cable.id}/price`)).body.qty).toBe(1)
    expect((await owner.post(`/accessories/${cable.id}/reserve`, { party_id: zain.id, qty: 2 })).code).toBe(
      'no_stock',
    )
    expect((await count(-2)).code).toBe('pieces_in_repairs')
    await expectOk(count(-1))
    await expectOk(job.post('deliver', { paid: 4_600 }))
    expect(await item()).toMatchObject({ qty: 0, fitted: 0 })
    expect(await ledger()).toEqual({
      cash: 4_600,
      repair_income: -3_250,
      'expense:stock_loss': 150,
      equity: -1_500,
    })
    await checkBooks(id)
  })

  test('use up the customer’s reservation on delivery, and reopening the repair restores it', async () => {
    const { owner, zain, cable, job, item } = await startRepairWithCables(2)
    await expectOk(owner.post(`/accessories/${cable.id}/reserve`, { party_id: zain.id, qty: 3 }))
    const reserved = async () => (await owner.get(`/accessories/${cable.id}/reservations`)).body
    await job.setStatus('repaired')
    // Two of the three reserved cables are in the customer's phone. The other seven can be sold to anybody.
    expect((await owner.get(`/accessories/${cable.id}/price`)).body.qty).toBe(7)
    await expectOk(job.post('deliver', { paid: 1_000 }))
    expect([await item(), await reserved()]).toMatchObject([{ qty: 8 }, [{ left: 1, status: 'open' }]])
    await expectOk(job.post('reopen', { reason: 'Wrong bill' }))
    expect([await item(), await reserved()]).toMatchObject([{ qty: 10 }, [{ left: 3 }]])
  })

  test('block deleting their purchase once they are fitted, with a link to the repair', async () => {
    const { owner, cable, createRepair } = await startRepairShop()
    await expectOk(owner.post(`/accessories/${cable.id}/adjust`, { qty_delta: -10, note: 'Counted' }))
    const purchase = await buy(owner, { misc: [itemLine(cable, 2, 150)] })
    const job = await createRepair()
    await job.bill(1_000, 1)
    const check = async () => (await owner.get(`/delete-check/purchase/${purchase.id}`)).body
    expect(await check()).toMatchObject({ ok: true })
    await job.setStatus('repaired')
    expect((await check()).blockers).toEqual([
      { code: 'fitted', phone: 'Cable', ref: job.no, to: job.at, who: null },
    ])
  })

  test('do not count as missing in a stock count before the repair is finished', async () => {
    const { id, owner, cable, job, count, item, ledger } = await startRepairWithCables(3)
    const codes = Array(7).fill(cable.barcode)
    const { found_items } = await expectOk<StockCountResult>(owner.post('/barcodes/count', { codes }))
    expect(found_items).toMatchObject([{ scanned: 7, qty: 10, fitted: 3 }])
    expect(await item()).toMatchObject({ in_repairs: 3, fitted: 0 })
    expect((await count(-8)).code).toBe('pieces_in_repairs')
    await expectOk(count(-7))
    await job.setStatus('repaired')
    await expectOk(job.post('deliver', { paid: 2_200 }))
    expect((await item()).qty).toBe(0)
    expect(await ledger()).toMatchObject({ 'expense:stock_loss': 1_050, repair_income: -1_750 })
    await checkBooks(id)
  })

  test('stay fitted when the phone goes to a lab, until the repair is given up', async () => {
    const { job, item } = await startRepairWithCables(4)
    const fitted = async () => (await item()).fitted
    await job.completeLabTrip('not_fixed', 0)
    expect(await fitted(), 'on the bill, but not fitted yet').toBe(0)
    await job.setStatus('repaired')
    await job.completeLabTrip('not_fixed', 0)
    expect(await fitted()).toBe(4)
    await expectOk(job.post('status', { status: 'returned_unrepaired' }))
    expect(await fitted()).toBe(0)
  })

  test('can be more than the stock has: the count is negative until the next purchase', async () => {
    const { id, owner, cable, job, item } = await startRepairWithCables(12)
    await job.setStatus('repaired')
    expect((await owner.get('/accessories/reports/low-stock')).body.groups).toMatchObject([
      { lines: [{ qty: 0, suggest_qty: 9 }] },
    ])
    await expectOk(job.post('deliver', { paid: 5_800 }))
    expect((await item()).qty).toBe(-2)
    await buy(owner, { misc: [itemLine(cable, 5, 160)] })
    expect((await item()).qty).toBe(3)
    await checkBooks(id)
  })
})

describe('reopening a delivered repair', () => {
  test('restores the books, so that the corrected bill is booked only once', async () => {
    const { id, owner, zain, createRepair, pay, balanceOf, ledger } = await startRepairShop()
    const job = await createRepair({ advance: 500 })
    await job.completeLabTrip('fixed', 700, 200)
    await job.bill(2_000, 2)
    const before = await ledger()
    await expectOk(job.post('deliver', { paid: 300, warranty_days: 30 }))
    expect(await balanceOf(zain)).toBe(2_000)
    await pay(zain, 'in', 900)
    const once = { 'idempotency-key': crypto.randomUUID() }
    for (const _ of [1, 2]) await expectOk(owner.post(`${job.at}/reopen`, { reason: 'Wrong bill' }, once))
    expect(await ledger()).toEqual({ ...before, cash: before.cash! + 900, people: before.people! - 900 })
    expect(await job.read()).toMatchObject({ status: 'repaired', paid: 500, due: 0, taken_before: 300 })
    await checkBooks(id)

    await job.bill(1_200, 1)
    await expectOk(job.post('deliver', { paid: 200 }))
    expect(await job.read()).toMatchObject({
      status: 'delivered',
      total: 1_600,
      paid: 1_600,
      due: 0,
      credit: 0,
    })
    expect([await balanceOf(zain), (await ledger()).repair_income]).toEqual([0, -(1_600 - 150 - 700)])
    await checkBooks(id)
  })

  test('takes the shop’s own phone off the shelf again, and is refused if the phone was sold', async () => {
    const { id, owner, createRepair, ledger } = await startRepairShop()
    const phone = await enterPhone(owner, { faults: ['lcd'] })
    const unit = async () => (await owner.get(`/devices/${phone.id}`)).body
    const job = await createRepair({ device_id: phone.id })
    await job.bill(0, 2)
    await job.setStatus('repaired')
    const before = await ledger()
    await expectOk(job.post('deliver', { outside_cost: 500 }))
    await expectOk(job.post('reopen', { reason: 'Wrong part' }))
    expect(await unit()).toMatchObject({ status: 'in_repair', faults: ['lcd'], cost_price: 40_000 })
    const { body: history } = await owner.get(`/devices/${phone.id}/history`)
    expect(JSON.stringify(history)).toMatch(/"R-\d+ opened again"/)
    expect(await ledger()).toEqual(before)
    await checkBooks(id)
    await expectOk(job.post('deliver'))
    await sell(owner, { devices: [unitLine(phone, 45_000)] })
    expect((await job.post('reopen', { reason: 'Too late' })).code).toBe('unit_not_free')
    await checkBooks(id)
  })
})

test('work on one repair changes nothing on the repairs of another customer at another lab', async () => {
  const { id, owner, zain, lab, cable, createRepair, pay, ledger } = await startRepairShop()
  const sana = await addParty(owner, 'Sana')
  const board = await addParty(owner, 'Board Care', { kinds: ['technician'] })
  const panel = await enterItem(owner, { name: 'Panel', opening_cost: 900 })
  const hers = { party_id: sana.id, device_desc: 'Vivo Y20' }
  const [given, away] = [
    await createRepair({ ...hers, advance: 300 }),
    await createRepair({ ...hers, estimate: 4_000 }),
  ]
  const parts = [panel, cable].map((item) => ({
    description: item.name,
    accessory_id: item.id,
    qty: 1,
    unit_price: 2_000,
  }))
  await expectOk(owner.put(`${given.at}/parts`, parts))
  await given.setStatus('repaired')
  expect(
    (await owner.get(`/accessories/${panel.id}/price`)).body.qty,
    'the fitted cable does not count as a panel',
  ).toBe(9)
  await expectOk(given.post('deliver', { paid: 1_000 }))
  await away.completeLabTrip('not_fixed', 650, 250, board)
  await away.send(board, { notes: 'Her board' })
  await pay(sana, 'in', 1_000)
  await pay(zain, 'in', 1_100)
  const read = async () => [await given.read(), await away.read(), await ledger()]
  const before = await read()

  const job = await createRepair({ estimate: 1_500 })
  expect((await job.read()).khata, 'Sana’s repairs use none of Zain’s money').toBe(1_100)
  const trip = await job.send(undefined, { notes: 'His glass' })
  expect((await owner.get('/repairs?open_only=true')).body).toMatchObject([
    { id: job.id, at_lab: { lab_name: 'Chip Masters' } },
    { id: away.id, at_lab: { lab_name: 'Board Care' } },
  ])
  expect((await owner.get(`/repairs/labs/${lab.id}`)).body.trips).toMatchObject([
    { job_no: job.no, customer_name: 'Zain' },
  ])
  const stickers = `/labels/repairs?ids=${away.id},${job.id}&size=58x40&fields=no,notes`
  expect(String((await owner.get(stickers)).body)).toMatch(/R-000002.*Her board.*R-000003.*His glass/s)
  await job.bill(900, 2)
  await job.bill(700, 2)
  const lowered = await owner.get('/shop-audit/security?preset=today&kind=reversal')
  expect(lowered.body.rows, 'a lower bill is not reported while the repair is unfinished').toEqual([])
  await expectOk(job.post(`lab/${trip}/back`, { outcome: 'fixed' }))
  await expectOk(job.post('deliver', { paid: 0 }))
  const report = await expectOk<string>(owner.get('/repairs/report?format=csv'))
  for (const row of [
    'Sana,Vivo Y20,,Delivered,4000,2300,1700,1050',
    'Zain,Oppo A57,Chip Masters,Delivered,1500,1100,400,300',
    'R-000001,1700',
    'R-000003,400',
    'Cable,3,2800,450',
    'Panel,1,2000,900',
  ])
    expect(report).toContain(row)
  await (await createRepair(hers)).setStatus('waiting_parts')
  await expectOk(job.post('reopen', { reason: 'Wrong phone' }))
  expect((await job.read()).status).toBe('repaired')
  await job.send()
  await expectOk(job.post('cancel', { reason: 'Wrong phone' }))
  expect(await read()).toEqual(before)
  expect((await owner.get('/repairs/report?format=csv')).body).toContain('Panel,1,2000,900')
  await checkBooks(id)
})

test('the credit from an overpaid repair is reduced by the other debts of the customer', async () => {
  const { createRepair, pay, zain } = await startRepairShop()
  await pay(zain, 'out', 300)
  const job = await createRepair({ advance: 2_000 })
  await job.bill(1_500)
  await job.setStatus('repaired')
  await expectOk(job.post('deliver'))
  expect(await job.read()).toMatchObject({ paid: 2_000, due: 0, credit: 200 })
  await pay(zain, 'out', 200)
  expect(await job.read()).toMatchObject({ due: 0, credit: 0, paid: 2_000 })
  expect(await job.seen()).toMatchObject({ bill: 1_500, paid: 2_000, left: 0 })
})

test('the technician of a repair can be changed after the intake without changing its bill', async () => {
  const { owner, hire, createRepair } = await startRepairShop()
  const job = await createRepair()
  await job.bill(300)
  await hire('salesman')
  const technician = await hire('technician')
  const stranger = await (await startShop()).hire('technician')
  expect((await owner.get('/repairs/technicians')).body).toMatchObject([{ id: technician.id }])
  await expectOk(owner.patch(job.at, { technician_id: technician.id }))
  expect(await job.read()).toMatchObject({ technician_id: technician.id, labour: 300, total: 300 })
  await expectOk(owner.patch(job.at, { technician_id: null }))
  expect((await job.read()).technician_id).toBeNull()
  expect((await owner.patch(job.at, { technician_id: stranger.id })).code).toBe('not_a_technician')
})

test('a repair without a chosen technician is assigned to the technician who finishes it', async () => {
  const { owner, zain, hire, createRepair } = await startRepairShop()
  const [usman, shahid] = [await hire('technician'), await hire('technician')]
  for (const technician_id of [null, shahid.id]) {
    const job = await createRepair({ technician_id })
    await expectOk(usman.post(`${job.at}/status`, { status: 'repaired' }))
    expect((await job.read()).technician_id).toBe(technician_id ?? usman.id)
  }
  // A phone that a lab has fixed counts for no technician, even if one had tried before.
  await (await createRepair({ technician_id: usman.id })).completeLabTrip('fixed', 300)
  // A repair counts once for a technician who has both taken it in and finished it.
  const own = { party_id: zain.id, device_desc: 'Oppo A57', fault_codes: ['screen'] }
  const { id } = await expectOk<RepairJob>(usman.post('/repairs', own))
  await expectOk(usman.post(`/repairs/${id}/status`, { status: 'repaired' }))
  const rows: StaffActivityRow[] = (await owner.get('/staff-activity')).body
  const repairs = rows.map((row) => [row.user_id, row.repairs_count])
  expect(Object.fromEntries(repairs)).toEqual({ [owner.id]: 3, [usman.id]: 2, [shahid.id]: 1 })
})

test('invalid steps of a repair are rejected, and book nothing', async () => {
  const { id, owner, zain, lab, createRepair, hire, ledger } = await startRepairShop()
  const [given, away, ready, fresh] = [
    await createRepair(),
    await createRepair(),
    await createRepair({ advance: 100 }),
    await createRepair(),
  ]
  for (const job of [given, away, ready]) await job.setStatus('repaired')
  await expectOk(given.post('deliver'))
  const trip = await away.send()
  const [technician, salesman, stranger] = [
    await hire('technician'),
    await hire('salesman'),
    (await startShop()).owner,
  ]
  const before = await ledger()

  for (const [code, ask] of [
    ['repair_closed', () => given.post('deliver', { paid: 100 })],
    ['repair_closed', () => owner.patch(given.at, { labour: 1 })],
    ['repair_at_lab', () => away.post('deliver')],
    ['repair_at_lab', () => away.post('status', { status: 'returned_unrepaired' })],
    ['repair_at_lab', () => away.post('status', { status: 'repaired' })],
    ['repair_at_lab', () => away.post('lab', { lab_party_id: lab.id })],
    ['party_holds_phone', () => owner.delete(`/parties/${lab.id}`)],
    ['technician_gives_back', () => technician.post(`${ready.at}/deliver`, {})],
    ['repair_not_given_back', () => ready.post('reopen', { reason: 'Still here' })],
    ['repair_not_ready', () => fresh.post('deliver')],
    ['not_a_lab', () => fresh.post('lab', { lab_party_id: zain.id })],
    ['not_found', () => fresh.post(`lab/${trip}/back`, { outcome: 'fixed', final_cost: 5 })],
    ['not_found', () => stranger.get(fresh.at)],
    ['forbidden', () => salesman.post(`${fresh.at}/cancel`, { reason: 'Mine now' })],
    ['forbidden', () => salesman.get('/repairs/report')],
    ['blocked', () => given.post('cancel', { reason: 'Too late' })],
    [
      'repair_needs_fault',
      () => owner.post('/repairs', { party_id: zain.id, device_desc: 'Nokia', advance: 5 }),
    ],
    ['repair_needs_phone', () => owner.post('/repairs', { party_id: zain.id, fault_text: 'Dead' })],
  ] as const)
    expect((await ask()).code, String(ask)).toBe(code)
  expect(await ledger()).toEqual(before)
  await checkBooks(id)
})

test.each([
  { since: 'nothing', blockers: [] },
  { since: 'advance paid back', blockers: ['later_payment'] },
  { since: 'lab charge', blockers: ['lab_charge_booked'] },
])(
  'an unsuccessful repair can be deleted unless money was booked since: $since',
  async ({ since, blockers }) => {
    const { id, owner, zain, createRepair, pay, ledger } = await startRepairShop()
    const job = await createRepair({ advance: 700 })
    await job.completeLabTrip('not_fixed', since === 'lab charge' ? 100 : 0)
    await job.setStatus('returned_unrepaired')
    if (since === 'advance paid back') await pay(zain, 'out', 700)
    const check = (await owner.get(`/delete-check/repair/${job.id}`)).body
    expect(check.blockers.map(({ code }: { code: string }) => code)).toEqual(blockers)
    expect((await job.post('cancel', { reason: 'A mistake' })).code).toBe(
      blockers.length ? 'blocked' : undefined,
    )
    if (!blockers.length) expect(await ledger()).toEqual({ inventory: 1_500, equity: -1_500 })
    await checkBooks(id)
  },
)

test('as days pass, a repair becomes overdue, a lab trip late and a ready phone unclaimed', async () => {
  await travelTo(exampleDays[0])
  const { owner, createRepair } = await startRepairShop()
  const [away, ready] = [
    await createRepair({ promised_at: exampleDays[1] }),
    await createRepair({ promised_at: exampleDays[1] }),
  ]
  await away.send(undefined, { expected_back: exampleDays[1] })
  await ready.setStatus('repaired')
  const rows = async (day: string) => travelTo(day).then(() => expectOk(owner.get('/repairs?open_only=true')))
  expect(await rows(exampleDays[1])).toMatchObject([
    { status: 'repaired', overdue: false },
    { overdue: false, at_lab: { late: false } },
  ])
  expect(await rows(addDays(exampleDays[0], 30))).toMatchObject([
    { status: 'unclaimed', overdue: true },
    { overdue: true, at_lab: { late: true } },
  ])
  expect((await away.read()).at_lab?.days).toBe(30)
  const givenOn = async (day: string) => {
    await travelTo(day)
    await expectOk(ready.post('deliver', { warranty_days: 7 }))
    return expectOk<string>(owner.get(`${ready.at}/job-sheet`))
  }
  const [first, second] = [30, 33].map((later) => addDays(exampleDays[0], later)) as [string, string]
  expect(await givenOn(first)).toContain(formatDay(addDays(first, 7)))
  await expectOk(ready.post('reopen', { reason: 'Came back' }))
  expect(await givenOn(second)).toContain(formatDay(addDays(second, 7)))
})

test('a repair is found by its number, IMEI, customer or barcode', async () => {
  const { owner, createRepair } = await startRepairShop()
  const job = await createRepair({ imei: '356938035643809' })
  await (await createRepair({ party_id: (await addParty(owner, 'Sana')).id })).setStatus(
    'returned_unrepaired',
  )
  const find = async (query: string) =>
    (await owner.get(`/repairs?${query}`)).body.map((row: RepairJob) => row.no)
  for (const q of ['r-1', job.no, '643809', 'zAI', '+92 300 1234567'])
    expect(await find(`q=${encodeURIComponent(q)}`), q).toEqual([job.no])
  expect([await find('open_only=true'), await find('')]).toEqual([[job.no], ['R-000002', job.no]])
  // The barcode on the slip holds the repair's number or, if the shop has a public URL, the URL of the status page.
  const page = `https://shop.example/r/${(await job.read()).status_token}`
  for (const code of [job.no, page])
    expect((await owner.get(`/barcodes/lookup?code=${encodeURIComponent(code)}`)).body, code).toMatchObject({
      kind: 'repair',
      repair: { id: job.id },
    })
})

test('the customer’s link shows each step of his repair and no private data, and guessing links is rate-limited', async () => {
  const { createRepair } = await startRepairShop()
  const job = await createRepair({ imei: '356938035643809', estimate: 2_000, advance: 500 })
  const reached = async () =>
    (await job.seen()).steps.flatMap(({ status, at }: { status: string; at: string }) => (at ? status : []))
  await job.completeLabTrip('fixed', 777)
  expect(await reached()).toEqual(['received', 'diagnosed', 'in_progress', 'repaired'])
  await job.send()
  expect(await reached()).toEqual(['received', 'diagnosed', 'in_progress'])
  const seen = await job.seen()
  expect(seen).toMatchObject({
    at_workshop: true,
    imei_last4: '3809',
    final: false,
    bill: 2_000,
    left: 1_500,
  })
  expect(JSON.stringify(seen)).not.toMatch(/Zain|03001234567|35693803|Chip|\b777\b/)

  const token = (await job.read()).status_token!
  const statuses = []
  for (let n = 0; n < 25; n++) await readStatusPage(token, '10.1.1.1')
  for (let n = 0; n < 21; n++) statuses.push((await readStatusPage(`wrong${n}`, '10.1.1.1')).status)
  expect(statuses).toEqual([...Array(20).fill(404), 429])
  expect((await readStatusPage(token, '10.1.1.2')).status).toBe(200)
})

test('the repair report counts only the money that paid bills, not unused advances', async () => {
  const { owner, createRepair } = await startRepairShop()
  for (const [advance, labour, paid] of [
    [500, 2_000, 700],
    [1_000, 800, 0],
  ] as const) {
    const { id: party_id } = await addParty(owner)
    const job = await createRepair({ party_id, advance })
    await job.bill(labour)
    await job.setStatus('repaired')
    await expectOk(job.post('deliver', { paid }))
  }
  await (await createRepair({ advance: 900 })).setStatus('returned_unrepaired')
  const sheet = await expectOk<string>(owner.get('/repairs/report?format=csv'))
  const rows = sheet.split('\r\n').filter((row) => /^R-|Total/.test(row))
  expect(rows.slice(0, 4).map((row) => row.split(',').slice(6, 9).map(Number))).toEqual([
    [2_000, 1_200, 800],
    [800, 800, 0],
    [0, 0, 0],
    [2_800, 2_000, 800],
  ])
})

test('slip, sticker and reports show the data of a repair, and escape HTML in typed text', async () => {
  // Set a time during the day, because the business day only changes at 06:00.
  await travelTo(shopDay(new Date()))
  const { owner, lab, createRepair } = await startRepairShop()
  const job = await createRepair({
    imei: '4567',
    fault_text: '<b>wet',
    received_accessories: ['sim'],
    advance: 500,
  })
  await job.completeLabTrip('fixed', 600, 200)
  await job.bill(1_500, 1)
  await expectOk(job.post('deliver', { paid: 1_000, warranty_days: 30 }))
  const until = addDays(shopDay(new Date()), 30)
  await createRepair({ advance: 300 })
  await expectOk((await createRepair()).post('cancel', { reason: 'Entered twice' }))
  await expectOk(owner.put('/notifications/settings', { owner_whatsapp: '03001234567' }))
  const { body } = await expectOk<{ body: string }>(owner.post('/notifications/daily-report'))
  expect(body).toMatch(/^Repairs given back: 1 \(Rs.\s1,900\)$/m)
  expect(body).toMatch(/^Repairs on udhaar: Rs.\s400$/m)
  for (const [path, says] of [
    [`${job.at}/job-sheet?`, /IMEI\W.*4567.*Screen, &(lt|#60);b.*SIM.*1,900.*1,500.*400/s],
    [`${job.at}/job-sheet?`, new RegExp(`Warranty until.*${formatDay(until)}`)],
    [`/labels/repairs?ids=${job.id}&size=58x40&fields=left,customer,no`, /Left: Rs.\s400.*Zain.*R-000001/s],
    ['/repairs/report?', /Jobs\D+2\D.*Customers still owing.*Parts used.*Repairs earned Rs.\s1,150/s],
    [`/repairs/labs/report?lab_id=${lab.id}`, /R-000001.*The shop owes Rs.\s400/s],
  ] as const) {
    expect(String((await owner.get(path)).body), path).toMatch(says)
    expect((await owner.get(`${path}&lang=ur`)).status).toBe(200)
  }
})

test('a repair whose advance was paid back can’t be deleted, so that the advance isn’t paid back twice', async () => {
  const { id, owner, zain, createRepair, pay, balanceOf, ledger } = await startRepairShop()
  const job = await createRepair({ advance: 2_000 })
  await job.setStatus('returned_unrepaired')
  const paid = await expectOk<{ id: string }>(
    owner.post('/payments', { party_id: zain.id, direction: 'out', amount: 1_900 }),
  )
  const { id: payment } = await expectOk<{ id: string }>(
    owner.put(`/payments/${paid.id}`, { amount: 2_000, reason: 'Miscounted' }),
  )
  await expectOk(job.post('reopen', { reason: 'He left it here' }))
  const blockers = [{ code: 'later_payment', amount: 2_000, to: `/payments?id=${payment}` }]
  expect((await owner.get(`/delete-check/repair/${job.id}`)).body).toMatchObject({ ok: false, blockers })
  expect((await job.post('cancel', { reason: 'Not his' })).code).toBe('blocked')
  await expectOk(owner.post(`/payments/${payment}/void`, { reason: 'Never left' }))
  await expectOk(job.post('cancel', { reason: 'Not his' }))
  expect([await balanceOf(zain), (await ledger()).cash]).toEqual([0, undefined])

  // Money that was paid to the customer for something else must not block deleting his repairs.
  await pay(zain, 'out', 5_000)
  await expectOk((await createRepair({ advance: 500 })).post('cancel', { reason: 'Twice' }))
  const withoutAdvance = await createRepair()
  await withoutAdvance.setStatus('returned_unrepaired')
  await expectOk(withoutAdvance.post('reopen', { reason: 'He left it here' }))
  await expectOk(withoutAdvance.post('cancel', { reason: 'Twice' }))
  await checkBooks(id)
})

test('reopening the repair of the shop’s own phone keeps a fault that was found after the delivery', async () => {
  const { owner, createRepair } = await startRepairShop()
  const phone = await enterPhone(owner, { faults: ['lcd'] })
  const job = await createRepair({ device_id: phone.id })
  await job.setStatus('repaired')
  await expectOk(job.post('deliver'))
  await expectOk(
    owner.post(`/devices/${phone.id}/events`, { type: 'marked_faulty', data: { faults: ['mic'] } }),
  )
  await expectOk(job.post('reopen', { reason: 'Not finished' }))
  expect((await owner.get(`/devices/${phone.id}`)).body).toMatchObject({
    status: 'in_repair',
    faults: ['lcd', 'mic'],
  })
})
