import { expect, test } from 'vitest'
import { shopDay } from '../../../contract/days.ts'
import { createSeededRandom } from '../../../scripts/demo/seeded-random.ts'
import { checkBooks } from '../../testing/books.ts'
import {
  addParty,
  aSale,
  buy,
  enterItem,
  expectOk,
  itemLine,
  phoneLine,
  readLedger,
  sell,
  unitLine,
} from '../../testing/goods.ts'
import { startShop } from '../../testing/shop.ts'

const reason = { reason: 'A mistake' }
const none = { opening_qty: 0, opening_cost: 0 }

test('discount and freight of a purchase go into the cost of its goods, and deletion reverses the purchase', async () => {
  const { id, owner, hire } = await startShop()
  const [buyer, other] = [await hire('salesman'), await hire('salesman')]
  const cable = await enterItem(owner, {
    ...none,
    pack_units: { box: 20 },
    pricing_mode: 'markup',
    markup_pct: 40,
  })
  const misc = [
    { ...itemLine(cable, 2, 4000), unit: 'box' as const },
    { description: 'Bags', qty: 1, unit_cost: 2000 },
  ]
  const line = await phoneLine(40_000)
  const purchase = await buy(buyer, { devices: [line], misc, discount: 5000, extra_costs: 1000, paid: 6000 })
  const unit = purchase.lines[0]!.device_id
  expect(purchase).toMatchObject({
    total: 46_000,
    balance_due: 40_000,
    lines: [{ net_cost: 36_000, verification_status: 'not_required' }, { pieces: 40 }, {}],
  })
  expect(JSON.stringify((await other.get(`/purchases/${purchase.id}`)).body)).not.toMatch(/_cost"|discount/)
  expect((await owner.get(`/devices/${unit}`)).body.cost_price).toBe(36_800)
  expect((await owner.get(`/accessories/${cable.id}`)).body).toMatchObject({
    qty: 40,
    avg_cost: 184,
    price: 260,
  })
  expect(await readLedger(id)).toEqual({ cash: -6000, people: -40_000, inventory: 44_160, purchases: 1840 })

  const sale = await sell(owner, {
    devices: [unitLine({ id: unit! }, 45_000)],
    misc: [itemLine(cable, 1, 300)],
  })
  expect((await owner.get(`/delete-check/purchase/${purchase.id}`)).body.blockers).toMatchObject([
    { code: 'sold', ref: sale.no, to: `/sales/${sale.id}` },
    { code: 'not_in_shop', phone: '1 × Cable' },
  ])
  await expectOk(owner.post(`/sales/${sale.id}/void`, reason))
  await expectOk(owner.post(`/purchases/${purchase.id}/void`, reason))
  expect(await readLedger(id)).toEqual({})
  expect((await owner.get('/devices')).body).toEqual([])
  expect((await owner.get(`/devices/imei/${line.device.imei1}`)).body).toMatchObject({
    found: false,
    luhn_ok: true,
  })
  expect((await owner.get('/purchases')).body).toMatchObject([{ status: 'voided', balance_due: 0 }])
  expect(
    (
      await owner.post('/purchases', {
        kind: 'supplier',
        party_id: purchase.party_id,
        paid: 0,
        devices: [line, line],
      })
    ).code,
  ).toBe('unit_twice')
  await checkBooks(id)
})

test.each([
  { kind: 'supplier', condition: 'box_pack', check: 'not_required' },
  { kind: 'supplier', condition: 'used', check: 'pending' },
  { kind: 'walk_in', condition: 'box_pack', check: 'pending' },
] as const)('a $condition phone from a $kind has its ID check $check', async ({ kind, condition, check }) => {
  const { owner } = await startShop()
  const { lines } = await buy(owner, { kind, devices: [await phoneLine(40_000, { condition })] })
  expect(lines).toMatchObject([{ verification_status: check }])
})

interface Away {
  id: string
  lines?: { id: string }[]
}
interface WayOut {
  code: string
  leave: [path: string, request: (who: { phone: string; ali: string }) => object]
  back: (away: Away & { phone: string }) => [path: string, request: object]
  undo: (away: Away) => string
  to: (away: Away) => string
}

test.each<WayOut>([
  {
    code: 'on_loan',
    leave: ['/loans', ({ phone, ali }) => ({ device_id: phone, party_id: ali })],
    back: ({ id }) => [`/loans/${id}/return`, {}],
    undo: ({ id }) => `/loans/${id}/cancel`,
    to: () => '/loans',
  },
  {
    code: 'in_repair',
    leave: ['/repairs', ({ phone }) => ({ device_id: phone, fault_text: 'Speaker' })],
    back: ({ phone }) => [`/devices/${phone}/events`, { type: 'repair_returned' }],
    undo: ({ id }) => `/repairs/${id}/cancel`,
    to: ({ id }) => `/repairs/${id}`,
  },
  {
    code: 'sold',
    leave: ['/sales', ({ phone }) => aSale({ devices: [unitLine({ id: phone }, 45_000)] })],
    back: ({ id, lines }) => [
      '/returns/sale',
      { invoice_id: id, line_ids: [lines![0]!.id], settlement: 'refund' },
    ],
    undo: ({ id }) => `/sales/${id}/void`,
    to: ({ id }) => `/sales/${id}`,
  },
])(
  'a purchase whose phone was $code can be deleted if this event was undone, not if the phone came back',
  async ({ code, leave: [path, request], back, undo, to }) => {
    const { owner } = await startShop()
    const ali = (await addParty(owner)).id
    const purchase = await buy(owner, { devices: [await phoneLine(40_000)] })
    const phone = purchase.lines[0]!.device_id!
    const obstacles = async () => (await owner.get(`/delete-check/purchase/${purchase.id}`)).body.blockers
    const leave = async () => ({
      phone,
      ...(await expectOk<Away>(owner.post(path, request({ phone, ali })))),
    })

    const mistake = await leave()
    expect(await obstacles()).toMatchObject([{ code, to: to(mistake) }])
    await expectOk(owner.post(undo(mistake), reason))
    expect(await obstacles()).toEqual([])

    await expectOk(owner.post(...back(await leave())))
    expect(await obstacles()).toContainEqual(expect.objectContaining({ code: 'went_out_and_back' }))
  },
)

test('a phone that the shop buys again keeps its record, and deleting the second purchase restores its old state', async () => {
  const { id, owner } = await startShop()
  const line = await phoneLine(40_000)
  const unit = { id: (await buy(owner, { devices: [line] })).lines[0]!.device_id! }
  const ali = await addParty(owner)
  const sale = await sell(owner, { party_id: ali.id, devices: [unitLine(unit, 45_000)] })
  const sold = (await owner.get(`/devices/${unit.id}`)).body

  const again = await buy(owner, {
    kind: 'walk_in',
    party_id: ali.id,
    devices: [await phoneLine(30_000, { ...line.device, condition: 'used' })],
  })
  expect((await owner.get(`/devices/imei/${line.device.imei1}`)).body).toMatchObject({
    times_bought: 2,
    device: {
      ...unit,
      barcode: sold.barcode,
      cost_price: 30_000,
      verification_status: 'pending',
      source_party_name: 'Ali',
      current_party_name: null,
    },
  })
  expect((await owner.get(`/sales/${sale.id}`)).body.profit).toBe(5000)
  expect((await owner.get(`/delete-check/sale/${sale.id}`)).body.blockers).toMatchObject([
    { code: 'moved_after_sale' },
  ])

  await expectOk(owner.post(`/purchases/${again.id}/void`, reason))
  expect((await owner.get(`/devices/${unit.id}`)).body).toEqual({
    ...sold,
    last_event_at: expect.any(String),
  })
  await expectOk(owner.post(`/sales/${sale.id}/void`, reason))
  const history: { type: string }[] = (await owner.get(`/devices/${unit.id}/history`)).body
  expect(history.map(({ type }) => type)).toEqual(['barcode_assigned', 'purchased', 'note', 'note'])
  await checkBooks(id)
})

test('a purchase dated before the books began keeps its date on the khata, but its cash is booked today', async () => {
  const { id, owner } = await startShop()
  const { party_id } = await buy(owner, { misc: [{ description: 'Covers', qty: 1, unit_cost: 500 }] })
  const purchase = await buy(owner, {
    party_id,
    devices: [await phoneLine(40_000)],
    paid: 40_000,
    purchased_at: '2020-03-01T20:00:00.000Z',
  })
  expect(purchase.date).toBe('2020-03-02')
  const balancesOf = async (path: string) =>
    (await owner.get(path)).body.rows.map((row: { at: string; balance: number }) => [
      shopDay(new Date(row.at)),
      row.balance,
    ])
  const today = shopDay(new Date())
  expect(await balancesOf(`/ledger/parties/${party_id}/statement`)).toEqual([
    ['2020-03-02', -40_000],
    ['2020-03-02', 0],
    [today, -500],
  ])
  const [drawer] = (await owner.get('/ledger/accounts')).body
  expect(await balancesOf(`/ledger/accounts/${drawer.id}/book`)).toEqual([[today, -40_000]])
  await checkBooks(id)
})

const itemPrefs = (valuation: string) => ({
  item_prefs: { valuation, allow_negative_stock: true, units: { piece: 1, dozen: 12, box: 10, carton: 120 } },
})

test.each([
  {
    rule: 'at average cost',
    steps: ['avg', [10, 400], [10, 500], 12],
    cogs: 5400,
    qty: 8,
    stock_value: 3600,
  },
  {
    rule: 'from the oldest pieces first',
    steps: ['fifo', [10, 400], [10, 500], 12],
    cogs: 5000,
    qty: 8,
    stock_value: 4000,
  },
  {
    rule: 'from stock value after a method change',
    steps: ['avg', [10, 400], [10, 500], 10, 'fifo', 5],
    cogs: 6750,
    qty: 5,
    stock_value: 2250,
  },
  {
    rule: 'from the next purchase if oversold',
    steps: ['avg', [2, 100], 5, [10, 130]],
    cogs: 590,
    qty: 7,
    stock_value: 910,
  },
  {
    rule: 'as an estimate while still oversold',
    steps: ['fifo', [1, 100], 5, [2, 130]],
    cogs: 560,
    qty: -2,
    stock_value: -200,
  },
])('the cost of sold pieces is calculated $rule', async ({ steps, cogs, qty, stock_value }) => {
  const { id, owner } = await startShop()
  const item = await enterItem(owner, none)
  for (const step of steps) {
    if (typeof step === 'string') await expectOk(owner.patch('/shops/current', itemPrefs(step)))
    else if (typeof step === 'number') await sell(owner, { misc: [itemLine(item, step, 900)] })
    else await buy(owner, { misc: [itemLine(item, step[0]!, step[1]!)] })
  }
  expect((await owner.get(`/accessories/${item.id}`)).body).toMatchObject({ qty, stock_value })
  expect((await readLedger(id)).cogs).toBe(cogs)
  await checkBooks(id)
})

test('stock value and ledger agree after random purchases, sales, deletions and changes of the cost method', {
  timeout: 60_000,
}, async () => {
  const { id, owner } = await startShop()
  const random = createSeededRandom('goods')
  const party_id = (await addParty(owner)).id
  const items = [await enterItem(owner, none), await enterItem(owner, { opening_cost: 33.33 })]
  const phones = [await phoneLine(9999.99), await phoneLine(777.77)]
  const units = new Set<string>()
  const bills: string[] = []
  const lines = () =>
    [1, 2].map(() =>
      itemLine(random.pick(items), random.wholeNumber(1, 7), random.wholeNumber(1000, 90_000) / 100),
    )
  const make = async (path: string, body: object) => {
    const answer = await owner.post(path, body)
    expect([undefined, 'duplicate_imei', 'not_sellable'], JSON.stringify(answer.body)).toContain(answer.code)
    if (answer.code) return
    bills.push(`${path}/${answer.body.id}`)
    if (answer.body.lines[0].device_id) units.add(answer.body.lines[0].device_id)
  }
  let deleted = 0
  for (let step = 0; step < 160; step++) {
    if (step % 20 === 0) await expectOk(owner.patch('/shops/current', itemPrefs(step % 40 ? 'fifo' : 'avg')))
    const withPhone = random.chance(0.3)
    if (random.chance(0.35))
      await make('/purchases', {
        kind: 'supplier',
        party_id,
        paid: 1,
        discount: 0.07,
        extra_costs: 10,
        misc: lines(),
        devices: withPhone ? [random.pick(phones)] : [],
      })
    else if (random.chance(0.55) || !bills.length) {
      const known = (await owner.get('/devices')).body
      const devices = withPhone && known.length ? [unitLine(random.pick<{ id: string }>(known), 12_000)] : []
      await make('/sales', aSale({ party_id, misc: lines(), devices, discount: 0.11, tax_rate: 17, paid: 2 }))
    } else {
      const { code } = await owner.post(`${random.pick(bills.slice(-5))}/void`, reason)
      expect([undefined, 'blocked', 'already_voided']).toContain(code)
      if (!code) deleted++
    }
    if (step % 10 === 9) await checkBooks(id)
  }
  expect(deleted).toBeGreaterThan(10)
  expect(units.size).toBe(phones.length)
})
