import { expect, test } from 'vitest'
import { addDays } from '../../../contract/days.ts'
import { enterPhone, expectOk, findModel, sell, unitLine } from '../../testing/goods.ts'
import { startShop } from '../../testing/shop.ts'
import { exampleDays, startWorkedExample, travelTo } from '../../testing/worked-example.ts'

const datesQuery = (from: string, to = from) => `date_from=${from}&date_to=${to}`

test('the reports of profit and best sellers match the worked example, on the screen and in exports', async () => {
  const { owner, secondDay, thirdDay, fourthDay } = await startWorkedExample()
  const read = async (address: string) => (await owner.get(address)).body
  await secondDay()
  await thirdDay()
  expect(
    await Promise.all(exampleDays.slice(0, 3).map((day) => read(`/reports/profit-loss?${datesQuery(day)}`))),
  ).toMatchObject([
    { net_sales: 0, expenses: { purchases: 500 }, net_profit: -500 },
    {
      sales: 144_100,
      cogs: 120_450,
      discounts: 1_000,
      net_profit: 13_650,
      tax_collected: 90,
      owner_drawing: 5_000,
    },
    {
      net_sales: -48_000,
      cogs: -40_000,
      total_expenses: 150,
      repair_income: 1_150,
      other_income: 2_000,
      net_profit: -5_000,
    },
  ])
  const statement = await read(`/exports/profit-loss?${datesQuery(exampleDays[2])}&format=csv`)
  expect(statement.split(/\r?\n/)).toEqual(
    expect.arrayContaining([
      'Net sales,-48000',
      'Buying price of what was sold,40000',
      'Lost or damaged stock,-150',
      'Loss (after expenses),-5000',
    ]),
  )
  // The phone that was returned doesn't count as sold.
  expect(await read(`/reports/top-sellers?${datesQuery(exampleDays[1])}`)).toMatchObject([
    { kind: 'item', qty: 3, amount: 1_190, profit: 650 },
    { kind: 'device', name: 'Samsung Galaxy A15', qty: 2, amount: 95_000, profit: 15_000 },
  ])

  await fourthDay()
  expect((await read(`/reports/profit-loss?${datesQuery(exampleDays[1])}`)).net_profit).toBe(4_650)
  expect((await read(`/reports/profit-loss?${datesQuery(exampleDays[0], exampleDays[3])}`)).net_profit).toBe(
    -850,
  )
  expect(await read(`/exports/top-sellers?${datesQuery(exampleDays[1])}&format=csv`)).toContain(
    '2,Samsung Galaxy A15,Device,1,36000,6000',
  )
})

test('the sales forecast of a day is the average of that weekday over four weeks, and lists models to reorder', async () => {
  const today = '2025-03-31'
  await travelTo(addDays(today, -28))
  const { owner } = await startShop()
  for (const [ago, price] of [
    [28, 99_000],
    [27, 40_000],
    [13, 44_000],
    [6, 48_000],
    [0, 60_000],
  ] as const) {
    await travelTo(addDays(today, -ago))
    await sell(owner, { devices: [unitLine(await enterPhone(owner, { asking_price: price }), price)] })
  }
  await enterPhone(owner)
  await enterPhone(owner, await findModel('iPhone 13'))
  await travelTo(today, '20:00')
  const forecastReport = (await owner.get('/reports/forecast')).body
  expect(forecastReport).toMatchObject({
    next_7_total: 48_000,
    last_7_days: 108_000,
    previous_7_days: 44_000,
  })
  expect([forecastReport.next_7_days[0], forecastReport.next_7_days[6]]).toEqual([
    { date: '2025-04-01', expected: 33_000 },
    { date: '2025-04-07', expected: 15_000 },
  ])
  expect(forecastReport.models).toMatchObject([
    { sold_30_days: 5, in_stock: 1, days_left: 6, advice: 'buy_more' },
    { sold_30_days: 0, in_stock: 1, days_left: null, advice: 'slow' },
  ])
})

test('the sales forecast of a new shop ignores the weeks before its first sale', async () => {
  const today = '2025-03-31'
  await travelTo(addDays(today, -3))
  const { owner } = await startShop()
  for (const ago of [3, 2, 1]) {
    await travelTo(addDays(today, -ago))
    await sell(owner, { devices: [unitLine(await enterPhone(owner, { asking_price: 50_000 }), 50_000)] })
  }
  for (let left = 3; left > 0; left--) await enterPhone(owner)
  await travelTo(today)
  expect((await owner.get('/reports/forecast')).body).toMatchObject({
    next_7_total: 150_000,
    models: [{ days_left: 4, advice: 'buy_more' }],
  })
})

test('if a shop sells the same every day, the forecast for the next seven days equals the last seven days', async () => {
  const today = '2025-03-31'
  await travelTo(addDays(today, -8))
  const { owner } = await startShop()
  for (let ago = 8; ago >= 0; ago--) {
    await travelTo(addDays(today, -ago))
    await sell(owner, { devices: [unitLine(await enterPhone(owner, { asking_price: 50_000 }), 50_000)] })
  }
  expect((await owner.get('/reports/forecast')).body).toMatchObject({
    last_7_days: 350_000,
    next_7_total: 350_000,
  })
})

test('units that are exactly 15, 30 or 60 days old belong to the younger age group', async () => {
  const today = '2025-06-30'
  await travelTo(addDays(today, -61))
  const { owner } = await startShop()
  for (const age of [61, 60, 31, 30, 16, 15]) {
    await travelTo(addDays(today, -age), '00:30')
    const condition = ({ 60: 'used', 31: 'patched' } as const)[age] ?? 'box_pack'
    await enterPhone(owner, { cost_price: age * 100, asking_price: 10_000, condition })
  }
  await travelTo(today, '23:30')
  expect((await owner.get('/reports/stock-ageing')).body).toEqual([
    { bucket: '0-15', count: 1, value: 1_500 },
    { bucket: '16-30', count: 2, value: 4_600 },
    { bucket: '31-60', count: 2, value: 9_100 },
    { bucket: '60+', count: 1, value: 6_100 },
  ])
  expect((await owner.get('/reports/stock-by-type')).body).toMatchObject({
    types: [{ category: 'phone', count: 6, used: 2, slow_60d: 1 }],
    total: { count: 6, cost: 21_300, retail: 60_000 },
  })
})

test("a phone counts as sold below its asking price if its share of the bill's discount makes it cheaper", async () => {
  const { owner } = await startShop()
  const phones = [
    await enterPhone(owner, { asking_price: 50_000 }),
    await enterPhone(owner, { asking_price: 50_000 }),
  ]
  await sell(owner, { devices: phones.map((phone) => unitLine(phone, 50_000)), discount: 2_000 })
  const { by_user, rows } = (await owner.get('/reports/price-changes')).body
  expect(by_user).toMatchObject([{ below_asking: 2, under_by: 2_000 }])
  expect(rows).toMatchObject([{ sold_price: 49_000 }, { sold_price: 49_000 }])
})

test('the price changes report lists lowered prices and sales below them, without those of deleted bills', async () => {
  const { owner } = await startShop()
  const phone = await enterPhone(owner, { cost_price: 40_000, asking_price: 50_000 })
  await expectOk(owner.patch(`/devices/${phone.id}`, { asking_price: 48_000, asking_reason: 'Slow' }))
  const bill = await sell(owner, { devices: [{ ...unitLine(phone, 45_500), new_asking_price: 47_000 }] })
  expect((await owner.get('/reports/price-changes')).body).toMatchObject({
    by_user: [{ asking_changed: 2, below_asking: 1, under_by: 1_500 }],
    rows: [
      {
        kind: 'below_asking',
        invoice_no: bill.no,
        old_asking: 47_000,
        sold_price: 45_500,
        diff: -1_500,
        profit: 5_500,
      },
      { kind: 'asking_changed', source: 'checkout', old_asking: 48_000, new_asking: 47_000 },
      { kind: 'asking_changed', source: 'stock', diff: -2_000, reason: 'Slow' },
    ],
  })
  await expectOk(owner.post(`/sales/${bill.id}/void`, { reason: 'Wrong phone' }))
  expect((await owner.get('/reports/price-changes')).body.rows).toMatchObject([{ reason: 'Slow' }])
})

const dated = ['profit-loss', 'top-sellers', 'price-changes', 'overview', 'general-ledger'].map(
  (name) => `/reports/${name}`,
)
const datedFiles = [
  '/exports/profit-loss',
  '/exports/top-sellers',
  '/exports/general-ledger',
  '/reports/overview/export',
]
const undatedReports = [
  'forecast',
  'stock-ageing',
  'stock-by-type',
  'balance-sheet',
  'trial-balance',
  'chart-of-accounts',
].map((name) => `/reports/${name}`)
const files = [...datedFiles, '/exports/forecast', '/exports/stock-ageing', '/exports/parties']

test('every report of an empty shop loads, and can be exported in all formats', async () => {
  const { owner } = await startShop()
  for (const address of [...dated, ...undatedReports]) await expectOk(owner.get(`${address}?account=sales`))
  for (const address of files)
    for (const form of ['format=pdf&lang=en', 'format=pdf&lang=ur', 'format=xlsx&lang=ur', 'format=csv']) {
      const { status, body } = await owner.get(`${address}?account=sales&${form}`)
      expect([address, status]).toEqual([address, 200])
      if (!form.includes('xlsx')) expect(body).not.toMatch(/\bNaN\b|undefined/)
    }
})

test('reports and exports reject reversed and invalid dates', async () => {
  const { owner } = await startShop()
  for (const address of [...dated, ...datedFiles]) {
    expect(
      (await owner.get(`${address}?account=sales&${datesQuery(exampleDays[1], exampleDays[0])}`)).code,
    ).toBe('invalid_period')
    expect((await owner.get(`${address}?account=sales&${datesQuery('2025-02-30')}`)).code).toBe('validation')
  }
  expect((await owner.get('/reports/balance-sheet?as_of=soon')).code).toBe('validation')
})

test('a salesman gets no costs, no profits and no past days from any report URL', async () => {
  const { shop, secondDay, thirdDay } = await startWorkedExample()
  const salesman = await shop.hire('salesman')
  await secondDay()
  const ask = (address: string) =>
    salesman.get(`${address}?account=cogs&${datesQuery(exampleDays[0], exampleDays[1])}&format=csv`)
  const answered: string[] = []
  for (const address of [...dated, ...undatedReports, ...files])
    if ((await ask(address)).status !== 403) answered.push(address)
  expect(answered).toEqual([
    '/reports/top-sellers',
    '/reports/overview',
    '/reports/stock-ageing',
    '/reports/stock-by-type',
    '/reports/overview/export',
  ])
  expect((await ask('/reports/top-sellers')).body).toMatchObject([{ profit: null }, { profit: null }])
  expect((await ask('/reports/overview')).body).toMatchObject({
    show_cost: false,
    sales: { total: 144_190, profit: null },
    purchases: { count: 0, total: null, paid: null, credit: null, top: [] },
    payments: { out: { total: null, people: [] } },
    month: { sales: null, expenses: null, profit: null },
    // Accessories are left out, because phones were sold.
    top_sold: [{ name: 'Samsung Galaxy A15', profit: null }],
    recent: [],
  })
  expect((await ask('/reports/overview/export')).body).not.toMatch(/profit|23650|13650|23500/i)

  await thirdDay()
  expect((await ask('/reports/top-sellers')).body).toEqual([])
  expect((await ask('/reports/overview')).body).toMatchObject({
    sales: { total: 0 },
    repairs: { profit: null },
  })
  expect((await ask('/reports/stock-ageing')).body[0]).toEqual({ bucket: '0-15', count: 1, value: null })
  expect((await ask('/reports/stock-by-type')).body).toMatchObject({
    types: [{ cost: null }],
    total: { cost: null },
  })
})
