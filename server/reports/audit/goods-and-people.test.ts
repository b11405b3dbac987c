import { describe, expect, test } from 'vitest'
import { addDays } from '../../../contract/days.ts'
import { sumOf } from '../../../contract/money.ts'
import type { AuditAgeing, AuditInventory } from '../../../contract/reports/audit-goods.ts'
import {
  AuditPeopleMetric,
  type AuditUdhaar,
  type UdhaarMovement,
} from '../../../contract/reports/audit-people.ts'
import { addParty, buy, enterPhone, expectOk, phoneLine, sell, unitLine } from '../../testing/goods.ts'
import { startShop, type TestUser } from '../../testing/shop.ts'
import { exampleDays, startWorkedExample, travelTo } from '../../testing/worked-example.ts'
import { movementSigns } from '../figures/khatas.ts'
import { calculateDebtAges, type OpenKhata } from './udhaar/ageing.ts'

// biome-ignore lint/suspicious/noExplicitAny: the gate holds every answer to the contract
const read = <Answer = any>(user: TestUser, path: string) => expectOk<Answer>(user.get(`/shop-audit/${path}`))
const on = (from: string, to = from) => `date_from=${from}&date_to=${to}`
const always = 'preset=all_time'
const sections = 'customers,suppliers,udhaar,inventory,ageing,verification,products,invoices'
const csv = (user: TestUser, which = sections, more = always) =>
  read<string>(user, `report?${more}&sections=${which}&mode=detail&format=csv&lang=en`)

async function rank(user: TestUser, metric: string, period = always) {
  const { rows, total } = await read(user, `rankings?${period}&metric=${metric}`)
  return [total, ...rows.map(({ name, value, count }: Record<string, string>) => `${name} ${value} ${count}`)]
}

describe('audit reports of the worked example', () => {
  test('match the expected figures after its third day', async () => {
    const { owner, units, secondDay, thirdDay } = await startWorkedExample()
    await secondDay()
    expect(await read(owner, `udhaar?${always}`)).toMatchObject({
      phones: [
        ...Array(2).fill({
          label: 'Samsung Galaxy A15',
          party_name: 'Hamza',
          doc_remaining: 20_000,
          side: 'payable',
          age_days: 1,
        }),
        { device_id: units.b.id, party_name: 'Ali', doc_remaining: 10_600, side: 'receivable', age_days: 0 },
      ],
    })
    await thirdDay()

    const ranks = []
    for (const metric of AuditPeopleMetric.options) ranks.push(await rank(owner, metric))
    expect(ranks).toEqual([
      [59_600, 'Sana 59000 1', 'Ali 600 1'],
      [2, expect.any(String), expect.any(String)],
      [9_300, 'Sana 9000 1', 'Ali 300 1'],
      [92_000, 'Hamza 92000 2'],
      [2, 'Hamza 2 1'],
      [9_000, 'Hamza 9000 1'],
      [8_200, 'Bilal 8000 0', 'Zain 200 1'],
      [20_400, 'Hamza 20000 1', 'Chip Masters 400 1'],
    ])
    expect(await rank(owner, 'receivable', `${always}&as_of=${exampleDays[1]}`)).toEqual([
      18_600,
      'Ali 10600 0',
      'Bilal 8000 0',
    ])
    expect(await read(owner, `rankings?${on(exampleDays[1])}&limit=1`)).toMatchObject({
      counts: { customer: { total: 4, new: 0, active: 2 }, supplier: { active: 0 }, shop: { total: 0 } },
      parties: 2,
      rows: [{ rank: 1, share: 99 }],
    })

    expect(await read(owner, `udhaar?${on(exampleDays[1])}`)).toMatchObject({
      receivable: { opening: 5_000, closing: 18_600, current: 8_200, parties: 2 },
      payable: { opening: 40_500, closing: 20_000, current: 20_400 },
      lending: { receivable: 3_000, payable: 0 },
      movement: { udhaar_given: 18_600, received: 8_000, paid: 20_500, lent: 3_000, other: 0 },
      receivable_rows: [
        { name: 'Bilal', amount: 8_000, age_days: null, last_payment: null },
        { name: 'Zain', amount: 200, age_days: 0 },
      ],
      payable_rows: [{ name: 'Hamza', age_days: 2, last_payment: exampleDays[1] }, { amount: 400 }],
    })

    expect(await read(owner, `inventory?as_of=${exampleDays[0]}`)).toMatchObject({
      count: 3,
      cost_value: 120_000,
      asking_value: 144_000,
      expected_margin: 24_000,
      expected_margin_pct: 20,
      by_supplier: [
        { name: 'Hamza', count: 2, cost: 90_000 },
        { party_id: null, count: 1, cost: 30_000 },
      ],
      most_expensive_cost: [{ cost: 50_000 }, { cost: 40_000 }, { cost: 30_000 }],
      lowest_margin: [{ margin: 6_000 }, { margin: 8_000 }, { margin: 10_000 }],
      status_counts: { in_stock: 1, sold: 2 },
    })
    // The age of the phone counts from the day on which Ali returned it.
    expect((await read(owner, 'inventory/ageing')).rows).toMatchObject([
      {
        device_id: units.b.id,
        days: 0,
        intake_date: exampleDays[2],
        supplier: 'Hamza',
        margin_pct: 20,
        band: 'fresh',
      },
    ])

    const { sales, profit } = await read(owner, `overview?${always}`)
    expect(await read(owner, `products?${always}`)).toMatchObject({
      total_units: 5,
      total_revenue: sales.net_sales,
      total_profit: profit.gross_profit,
      series: [
        { units: 0, bought_units: 13 },
        { units: 5, revenue: 96_100 },
        { units: 0, revenue: 0 },
      ],
      rows: [
        { label: 'Cable', kind: 'item', units: 3, revenue: 1_100, share: 60, in_stock: 5, model_id: null },
        {
          units: 2,
          revenue: 95_000,
          profit: 15_000,
          margin_pct: 18.8,
          avg_price: 47_500,
          avg_holding_days: 1,
          returns: 1,
          in_stock: 1,
        },
      ],
    })
    for (const group of ['brand', 'category'])
      expect(await read(owner, `products?${always}&group=${group}`)).toMatchObject({
        total_units: 2,
        series: [{ bought_units: 2 }, { units: 2, revenue: 95_000 }, { units: 0, revenue: 0 }],
        rows: [{ kind: 'device', model_id: null, revenue: 95_000, in_stock: 1, performance: 'top' }],
      })

    const paper = await csv(owner)
    for (const line of [
      /Sana,.*59000/,
      /Hamza,.*92000/,
      /Bilal,.*8000/,
      /At cost.*40000/,
      /Cable,Top,3,60,1100,650/,
    ])
      expect(paper).toMatch(line)
    expect(await csv(owner, 'inventory', `${always}&as_of=${exampleDays[0]}`)).toMatch(/At cost.*120000/)
  })

  test('add up on every day, also after a bill was deleted', async () => {
    const { owner, bills, secondDay, thirdDay, fourthDay } = await startWorkedExample()
    for (const simulateDay of [secondDay, thirdDay, fourthDay]) await simulateDay()

    // The units in stock at the end of each day: three were bought, three sold, one was returned, and one sale was voided.
    const stockOn = [
      [3, 120_000],
      [0, 0],
      [1, 40_000],
      [2, 90_000],
    ]
    for (const [index, day] of exampleDays.entries()) {
      const stock = await read<AuditInventory>(owner, `inventory?as_of=${day}`)
      expect([stock.count, stock.cost_value]).toEqual(stockOn[index])
      for (const rows of [
        stock.by_condition,
        stock.by_pta,
        stock.by_verification,
        stock.by_category,
        stock.by_supplier,
      ] as { count: number; cost: number }[][])
        expect([sumOf(rows, (row) => row.count), sumOf(rows, (row) => row.cost)]).toEqual(stockOn[index])

      for (const from of exampleDays.slice(0, index + 1)) {
        const { receivable, payable, movement } = await read<Required<AuditUdhaar>>(
          owner,
          `udhaar?${on(from, day)}`,
        )
        const moved = sumOf(
          Object.entries(movement),
          ([name, amount]) => movementSigns[name as UdhaarMovement] * amount!,
        )
        expect(receivable.opening - payable!.opening + moved).toBe(receivable.closing - payable!.closing)
      }
    }
    const udhaar = await read<AuditUdhaar>(owner, `udhaar?${always}`)
    for (const rows of [udhaar.receivable_rows, udhaar.receivable_bands])
      expect(sumOf<{ amount: number }>(rows, (row) => row.amount)).toBe(udhaar.receivable.current)

    expect(await rank(owner, 'customers_profit')).toEqual([300, 'Ali 300 1'])
    expect(await read(owner, `invoices?${always}`)).toMatchObject({
      totals: { documents: 8, voided: 1 },
      by_kind: [
        { kind: 'sale', count: 2, amount: 85_190, voided: 1 },
        { kind: 'purchase', count: 2, amount: 92_000 },
        { kind: 'payment_in', count: 1, amount: 8_000 },
        { kind: 'payment_out', count: 2, amount: 23_500 },
        { kind: 'sale_return', count: 1, amount: 48_000 },
        { kind: 'purchase_return', count: 0, amount: 0 },
      ],
      by_status: [
        { status: 'paid', count: 2, due: 0 },
        { status: 'void', amount: 59_000 },
      ],
      by_user: [{ sales: 2, sales_amount: 85_190, purchases: 2, payments: 3, voids: 1 }],
      voided: [
        {
          kind: 'sale',
          id: bills.sana,
          date: exampleDays[1],
          by: 'Bilal',
          reason: 'Entered twice',
          amount: 59_000,
        },
      ],
    })
  })
})

test("the udhaar report counts a part payment at the counter as the party's last payment", async () => {
  await travelTo(exampleDays[0])
  const { owner } = await startShop()
  const [ali, hamza, zain] = [
    await addParty(owner),
    await addParty(owner, 'Hamza'),
    await addParty(owner, 'Zain'),
  ]
  await buy(owner, { party_id: hamza.id, devices: [await phoneLine(40_000)], paid: 10_000 })
  for (const [party, paid] of [
    [ali, 30_000],
    [zain, 0],
  ] as const)
    await sell(owner, { party_id: party.id, devices: [unitLine(await enterPhone(owner), 45_000)], paid })
  const usman = await addParty(owner, 'Usman')
  const repair = await expectOk<{ id: string }>(
    owner.post('/repairs', { party_id: usman.id, device_desc: 'Vivo', fault_text: 'dead' }),
  )
  await expectOk(owner.patch(`/repairs/${repair.id}`, { labour: 2_000 }))
  await expectOk(owner.post(`/repairs/${repair.id}/status`, { status: 'repaired' }))
  await expectOk(owner.post(`/repairs/${repair.id}/deliver`, { paid: 500 }))
  expect(await read(owner, `udhaar?${always}`)).toMatchObject({
    receivable_rows: [
      { name: 'Zain', last_payment: null },
      { name: 'Ali', last_payment: exampleDays[0] },
      { name: 'Usman', last_payment: exampleDays[0], amount: 1_500 },
    ],
    payable_rows: [{ name: 'Hamza', last_payment: exampleDays[0] }],
  })
})

test('audit reports hide costs and profits from a salesman in figures, sort order, alerts and exports', async () => {
  await travelTo(exampleDays[0])
  const shop = await startShop()
  const { owner } = shop
  const [dear, cheap] = [await addParty(owner, 'Dear'), await addParty(owner, 'Cheap')]
  await buy(owner, { party_id: dear.id, devices: [await phoneLine(77_777, {}, { asking_price: 78_000 })] })
  for (const cost of [11_111, 22_222])
    await buy(owner, { party_id: cheap.id, devices: [await phoneLine(cost)], paid: cost })
  await sell(owner, { devices: [unitLine(await enterPhone(owner, { cost_price: 33_333 }), 45_000)] })
  const salesman = await shop.hire('salesman')

  const paths = ['udhaar', 'inventory', 'inventory/ageing', 'verification', 'products', 'invoices']
  const readAllReports = async (user: TestUser) => {
    const answers = [await csv(user), await read(user, `rankings?${always}&metric=suppliers_purchases`)]
    for (const path of paths) answers.push(await read(user, `${path}?${always}`))
    return JSON.stringify(answers)
  }
  expect(await rank(owner, 'suppliers_purchases')).toEqual([111_110, 'Dear 77777 1', 'Cheap 33333 2'])
  expect(await rank(salesman, 'suppliers_purchases')).toEqual([null, 'Cheap null 2', 'Dear null 1'])
  expect(await rank(salesman, 'suppliers_devices')).toEqual([3, 'Cheap 2 2', 'Dear 1 1'])
  let [toOwner, toSalesman] = [await readAllReports(owner), await readAllReports(salesman)]
  await travelTo(addDays(exampleDays[0], 40))
  toOwner += await readAllReports(owner)
  toSalesman += await readAllReports(salesman)
  for (const secret of [
    '77777',
    '22222',
    '111110',
    '11667',
    'high_value_slow',
    'low_margin',
    'most_expensive_cost',
  ]) {
    expect(toOwner).toContain(secret)
    expect(toSalesman).not.toMatch(new RegExp(`\\b${secret}\\b`))
  }
  for (const path of [
    'rankings?metric=customers_profit',
    'rankings?metric=suppliers_profit',
    'report?sections=suppliers',
  ])
    expect((await salesman.get(`/shop-audit/${path}`)).status).toBe(403)
})

test('the audit reports of an empty shop show zeros, and can be exported as PDF, workbook and CSV', async () => {
  const { owner } = await startShop()
  for (const metric of AuditPeopleMetric.options) expect(await rank(owner, metric)).toEqual([0])
  expect(await read(owner, 'udhaar')).toMatchObject({
    receivable_overdue: 0,
    phones: [],
    installments: { open: 0 },
  })
  expect(await read(owner, 'inventory')).toMatchObject({ count: 0, cost_value: 0, expected_margin_pct: null })
  expect(await read(owner, 'inventory/ageing')).toMatchObject({ band_edges: [15, 30, 60, 90], alerts: [] })
  expect(await read(owner, 'verification')).toMatchObject({ bypasses: 0, in_stock: { clear: 0 } })
  expect(await read(owner, 'products')).toMatchObject({
    total_units: 0,
    classes: { top: 0, average: 0, low: 0 },
  })
  expect(await read(owner, 'invoices')).toMatchObject({ totals: { documents: 0, voided: 0 }, by_status: [] })
  for (const format of ['pdf', 'xlsx', 'csv'])
    expect(await read(owner, `report?sections=${sections}&format=${format}&lang=ur`)).not.toMatch(
      /NaN|undefined/,
    )
})

test("the stock ageing report uses the shop's own age bands, and lists dead stock only as dead, not as slow", async () => {
  const today = '2025-06-01'
  await travelTo(addDays(today, -46))
  const { owner } = await startShop()
  await expectOk(owner.patch('/shops/current', { audit_prefs: { age_bands: [7, 14, 30, 45] } }))
  for (const age of [46, 45, 15, 14, 7]) {
    await travelTo(addDays(today, -age), '00:30')
    await enterPhone(owner, { cost_price: 50_000, asking_price: age === 7 ? 51_000 : 60_000 })
  }
  await travelTo(today)
  const { rows, alerts, bands } = await read<AuditAgeing>(owner, 'inventory/ageing')
  expect(rows.map(({ band }) => band)).toEqual(['dead', 'attention', 'slow', 'normal', 'fresh'])
  expect(bands.map(({ cost }) => cost)).toEqual(Array(5).fill(50_000))
  expect(alerts.map(({ kind, days }) => `${kind} ${days}`)).toEqual([
    'dead_stock 46',
    'high_value_slow 45',
    'high_value_slow 15',
    'low_margin 7',
  ])
  expect((await read(owner, 'overview')).attention.alerts_total).toBe(alerts.length)
})

test('skipped ID checks are flagged as unusual only if they are at least three and at least half of the purchases', async () => {
  const { owner } = await startShop()
  const buyUsed = async (count: number) => {
    const devices = await Promise.all(
      Array.from({ length: count }, () => phoneLine(9_000, { condition: 'used' })),
    )
    return (await buy(owner, { kind: 'walk_in', devices })).lines.map((line) => line.device_id)
  }
  const skippers = async () => (await read(owner, 'verification')).by_user
  const [first, second, third] = await buyUsed(4)
  const skip = (id: unknown) =>
    expectOk(owner.post(`/devices/${id}/verification/override`, { reason: 'My cousin' }))
  await skip(first)
  await skip(second)
  expect(await skippers()).toMatchObject([{ bypasses: 2, intakes: 4, share: 50, unusual: false }])
  await buyUsed(2)
  await skip(third)
  expect(await skippers()).toMatchObject([{ bypasses: 3, share: 50, unusual: true }])
  await buyUsed(1)
  expect(await read(owner, 'verification')).toMatchObject({
    in_stock: { clear: 3, pending: 4 },
    checks_in_period: { clear: 0 },
    by_user: [{ share: 43, unusual: false }],
    rows: Array(3).fill({
      user_name: 'Bilal',
      party_name: 'Hamza',
      reason: 'My cousin',
      previous: 'pending',
    }),
  })
})

const today = '2025-06-01'
const bill = (age: number, late: number | null, rupees: number) => ({ age, late, rupees })

test.each([
  ['without a bill has no age', 500, [], 'no_bill', {}, 0],
  ['without a due date is never late', 500, [bill(61, null, 500)], '61+', { no_due_date: 500 }, 0],
  ['is not late on its due date', 500, [bill(7, 0, 500)], '0-7', { not_due: 500 }, 0],
  [
    'has the age of its oldest unpaid bill, while lateness is counted per bill',
    900,
    [bill(8, 1, 200), bill(60, 30, 300)],
    '31-60',
    { '1-7': 200, '8-30': 300 },
    500,
  ],
  [
    'is not late for a bill that an advance has covered',
    150,
    [bill(8, 7, 150), bill(90, 61, 0)],
    '8-30',
    { '1-7': 150 },
    150,
  ],
])('udhaar %s', (_, khata, bills, age, lateness, overdue) => {
  const party = { party_id: 'ali', name: 'Ali', name_ur: null, last_payment: null }
  const openBills = bills.map(({ age, late }): OpenKhata['bills'][number] => [
    addDays(today, -age),
    late === null ? null : addDays(today, -late),
    `of ${age} days`,
  ])
  const leftToPay = new Map(bills.map(({ age, rupees }) => [`of ${age} days`, rupees * 100]))
  const aged = calculateDebtAges([{ ...party, paisa: khata * 100, bills: openBills }], leftToPay, today)
  const filled = (bands: typeof aged.byAge) =>
    Object.fromEntries(bands.flatMap(({ band, amount, parties }) => (parties ? [[band, amount]] : [])))
  expect([filled(aged.byAge), filled(aged.byLateness), aged.overdue]).toEqual([
    { [age]: khata },
    lateness,
    overdue,
  ])
})
