import { expect, test } from 'vitest'
import { sumOf } from '../../../contract/money.ts'
import type {
  AuditCash,
  AuditExpenses,
  AuditInternational,
  AuditPnl,
} from '../../../contract/reports/audit-finance.ts'
import type { AuditRepairs } from '../../../contract/reports/audit-repairs.ts'
import type { AuditPurchases, AuditSales } from '../../../contract/reports/audit-trade.ts'
import { addParty, buy, enterPhone, expectOk, phoneLine, sell, unitLine } from '../../testing/goods.ts'
import { startShop, type TestUser } from '../../testing/shop.ts'
import { exampleDays, startWorkedExample, travelTo } from '../../testing/worked-example.ts'

const [first, second, third, fourth] = exampleDays
const on = (from: string, to = from) => `date_from=${from}&date_to=${to}`
const read = <Answer>(user: TestUser, section: string, query = on(first, fourth)) =>
  expectOk<Answer>(user.get(`/shop-audit/${section}?${query}`))
const print = async (user: TestUser, sections: string, period = on(first, third)) =>
  String((await user.get(`/shop-audit/report?${period}&sections=${sections}&mode=detail&format=csv`)).body)
const sections = 'summary,insights,sales,purchases,pnl,cash,expenses,tax,repairs,checks'

async function tradeThreeDays() {
  const example = await startWorkedExample()
  await example.secondDay()
  await example.thirdDay()
  return example
}

test('the reports of profit, expenses and tax match the worked example, also after a bill was deleted', async () => {
  const { owner, fourthDay } = await tradeThreeDays()
  expect(await read(owner, 'pnl', on(third))).toMatchObject({
    current: {
      net_sales: -48_000,
      cogs: -40_000,
      repair_income: 1_150,
      other_income: 2_000,
      net_profit: -5_000,
    },
    previous: { gross_sales: 145_100, discounts: 1_000, operating_expenses: 10_000, net_profit: 13_650 },
  })
  const spent = await read<AuditExpenses>(owner, 'expenses')
  expect(spent).toMatchObject({
    total: 10_650,
    count: 1,
    owner_drawing: 5_000,
    by_user: [{ amount: 15_000, count: 2 }],
  })
  expect(spent.series.map(({ amount }) => amount)).toEqual([500, 10_000, 150, 0])
  expect(spent.by_category.map(({ key, count, amount }) => [key, count, amount])).toEqual([
    ['rent', 1, 10_000],
    ['owner_drawing', 1, 5_000],
    ['purchases', 0, 500],
    ['stock_loss', 0, 150],
  ])
  expect(await read(owner, 'tax')).toMatchObject({
    invoices: 3,
    taxed_invoices: 1,
    taxable_sales: 36_500,
    tax_on_invoices: 90,
    tax_net_of_returns: 90,
    rows: [{ party_name: null, tax_rate: 18, tax_inclusive: false, tax_amount: 90 }],
  })

  await fourthDay()
  const { current, series } = await read<AuditPnl>(owner, 'pnl')
  expect([current.net_profit, ...series.map((row) => row.net_profit)]).toEqual([-850, -500, 4_650, -5_000, 0])
})

test('opening balance + money in − money out = closing balance, for each money account and in total', async () => {
  const { owner, fourthDay } = await tradeThreeDays()
  await fourthDay()
  for (const [period, figures] of [
    [on(first), [0, 100_000, 51_500, 48_500]],
    [on(second), [48_500, 158_590, 63_500, 143_590]],
    // The tea was entered and voided on the same day, so it isn't included.
    [on(third), [143_590, 1_700, 35_600, 109_690]],
    [on(fourth), [109_690, 0, 59_000, 50_690]],
  ] as const) {
    const cash = await read<AuditCash>(owner, 'cash', period)
    expect([cash.opening, cash.in_total, cash.out_total, cash.closing]).toEqual(figures)
    expect([cash.in, cash.out].map((side) => sumOf(Object.values(side), Number))).toEqual(figures.slice(1, 3))
    for (const one of cash.accounts) expect(one.opening + one.cash_in - one.cash_out).toBe(one.closing)
    expect(
      [cash.accounts, cash.by_kind].map((rows) => sumOf<{ closing: number }>(rows, (row) => row.closing)),
    ).toEqual([figures[3], figures[3]])
  }
  const cash = await read<AuditCash>(owner, 'cash', `${on(second)}&as_of=${third}`)
  expect(cash).toMatchObject({ as_of: 109_690, current: 50_690 })
  expect(cash.by_kind).toContainEqual({ kind: 'bank', in: 0, out: 20_500, closing: 4_500 })
  expect(cash.payments_by_method).toEqual([
    { method: 'cash', in: 8_000, out: 3_000, count: 2 },
    { method: 'online', in: 0, out: 20_500, count: 1 },
  ])
})

test('bills add up to the same total in every grouping, and a filter still counts the bills of its unselected options', async () => {
  const { owner, fourthDay } = await tradeThreeDays()
  const sales = await read<AuditSales>(owner, 'sales')
  expect(sales.totals).toMatchObject({
    billed: 144_190,
    bills: 3,
    units: 6,
    at_counter: 125_590,
    cash_bills: 2,
    on_credit: 18_600,
    credit_bills: 1,
    due: 0,
    discount: 1_000,
    tax: 90,
    returned: 48_000,
    profit: 15_650,
    margin_pct: 11,
    change_pct: null,
  })
  for (const rows of [sales.series, sales.by_user, sales.by_party, sales.rows])
    expect(sumOf<{ billed: number }>(rows, (row) => row.billed)).toBe(144_190)
  expect(sales.by_user).toMatchObject([{ returns: 1 }])

  for (const [filter, bills, byStatus, byUser] of [
    ['q=sana', 1, 1, 1],
    [`q=${sales.rows[0]?.no.toLowerCase()}`, 1, 1, 1],
    ['status=unpaid', 0, 3, 0],
    [`user_id=${crypto.randomUUID()}`, 0, 0, 3],
  ] as const) {
    const found = await read<AuditSales>(owner, 'sales', `${on(second)}&${filter}`)
    expect(
      [
        found.rows_total,
        found.rows.length,
        sumOf(found.by_status, (row) => row.count),
        sumOf(found.by_user, (row) => row.bills),
      ],
      filter,
    ).toEqual([bills, bills, byStatus, byUser])
  }
  expect(await read(owner, 'purchases')).toMatchObject({
    totals: {
      total: 92_000,
      bills: 2,
      phones: 2,
      items: 11,
      at_counter: 51_500,
      on_credit: 40_500,
      owed: 20_000,
    },
    by_party: [{ name: 'Hamza', owed: 20_000 }],
    rows: [{ pay_status: 'paid' }, { pay_status: 'partial' }],
  })
  await fourthDay()
  expect(await read(owner, 'sales', on(third))).toMatchObject({ totals: { billed: 0, change_pct: -100 } })
  expect(await read(owner, 'sales')).toMatchObject({ totals: { billed: 85_190, units: 5, discount: 0 } })
})

test('the amount paid at purchase equals the money that left the accounts, also after corrections', async () => {
  await travelTo(first)
  const { owner } = await startShop()
  const bill = await buy(owner, { devices: [await phoneLine(50_000)], paid: 50_000 })
  const reason = 'a slip of the hand'
  const readPurchaseMoney = async (query: string) => {
    const { totals } = await read<AuditPurchases>(owner, 'purchases', query)
    const { in: came, out } = await read<AuditCash>(owner, 'cash', query)
    return { paid: totals.at_counter, on_credit: totals.on_credit, came, out }
  }

  // After the cost is corrected, the seller owes the shop 5,000. The money that he was paid doesn't change: 50,000.
  await expectOk(
    owner.post('/purchases/cost', {
      device_id: bill.lines[0]!.device_id,
      cost: 45_000,
      mode: 'khata',
      reason,
    }),
  )
  expect(await readPurchaseMoney(on(first))).toEqual({
    paid: 50_000,
    on_credit: 0,
    came: {},
    out: { stock_now: 50_000 },
  })
  await expectOk(owner.post(`/purchases/${bill.id}/paid`, { paid_now: 40_000, reason }))
  expect(await readPurchaseMoney(on(first))).toEqual({
    paid: 40_000,
    on_credit: 5_000,
    came: {},
    out: { stock_now: 40_000 },
  })

  await expectOk(owner.post('/expenses/day-close', { counted: 0 }))
  await travelTo(second)
  await expectOk(owner.post(`/purchases/${bill.id}/paid`, { paid_now: 30_000, reason }))
  expect(await readPurchaseMoney(on(second))).toMatchObject({
    paid: 0,
    came: { reversal_of_stock_now: 10_000 },
    out: {},
  })
  expect(await readPurchaseMoney(on(first, second))).toMatchObject({
    paid: 30_000,
    came: {},
    out: { stock_now: 30_000 },
  })
})

test('a purchase is found by the reference that was written on it', async () => {
  await travelTo(first)
  const { owner } = await startShop()
  for (const reference of ['Lot 7', 'Lot 8'])
    await buy(owner, { reference, devices: [await phoneLine(40_000)] })
  expect((await read<AuditPurchases>(owner, 'purchases', `${on(first)}&q=lot+7`)).rows_total).toBe(1)
})

test('goods returned to a supplier count on the day of the return, not on the day of their bill', async () => {
  await travelTo(first)
  const { owner } = await startShop()
  const { id: party_id } = await addParty(owner, 'Hamza')
  const bill = await buy(owner, { party_id, devices: [await phoneLine(40_000), await phoneLine(50_000)] })
  await travelTo(second)
  const sendBack = (line: number) =>
    expectOk<{ id: string }>(
      owner.post('/returns/purchase', { purchase_id: bill.id, line_ids: [bill.lines[line]!.id] }),
    )
  await sendBack(0)
  await expectOk(owner.post(`/returns/${(await sendBack(1)).id}/void`, { reason: 'A mistake' }))
  for (const [query, returns, returns_amount] of [
    [on(first), 0, 0],
    [on(second), 1, 40_000],
    [`${on(second)}&q=Hamza&status=unpaid`, 1, 40_000],
    [`${on(second)}&q=Bilal`, 0, 0],
  ] as const)
    expect(await read(owner, 'purchases', query), query).toMatchObject({
      totals: { returns, returns_amount },
    })
})

test('in the sales report, a return counts for the day and the user of the sale, whoever took the goods back', async () => {
  await travelTo(first)
  const { owner, hire } = await startShop()
  const [seller, taker] = [await hire('salesman'), await hire('manager')]
  const bill = await sell(seller, { devices: [unitLine(await enterPhone(owner), 45_000)] })
  await travelTo(second)
  await sell(owner, { devices: [unitLine(await enterPhone(owner), 46_000)] })
  const back = { invoice_id: bill.id, line_ids: [bill.lines[0]!.id], settlement: 'refund' }
  await expectOk(taker.post('/returns/sale', back))
  expect(await read(owner, 'sales', on(first))).toMatchObject({
    totals: { billed: 45_000, returned: 45_000, profit: 0 },
    by_user: [{ user_id: seller.id, bills: 1, returns: 1, profit: 0 }],
  })
  expect(await read(owner, 'sales', on(second))).toMatchObject({
    totals: { returned: 0, profit: 6_000 },
    by_user: [{ user_id: owner.id, bills: 1, returns: 0, profit: 6_000 }],
  })
})

test('repair profit is income minus the cost of parts and labs, and late repairs are listed', async () => {
  const { owner, people } = await tradeThreeDays()
  const before = await read<AuditRepairs>(owner, 'repairs')
  expect(before.money).toMatchObject({
    income: 1_900,
    parts: 150,
    lab_customer: 600,
    profit: 1_150,
    avg_bill: 1_900,
  })

  const make = (path: string, body: object) => expectOk<{ id: string }>(owner.post(path, body))
  const job = await make('/repairs', {
    party_id: people.ali.id,
    device_desc: 'Vivo',
    fault_codes: ['screen', 'mic'],
    promised_at: third,
  })
  const send = () =>
    make(`/repairs/${job.id}/lab`, { lab_party_id: before.labs[0]?.party_id, expected_back: third })
  await make(`/repairs/${job.id}/lab/${(await send()).id}/back`, { outcome: 'not_fixed', final_cost: 300 })
  await send()
  await travelTo(fourth)
  expect(await read(owner, 'repairs')).toMatchObject({
    counts: { came: 2, given: 1, open_now: 1, ready_now: 0, late_now: 1, at_lab_now: 1, late_at_lab: 1 },
    money: { lab_customer: 600, lab_waiting: 300, profit: 1_150 },
    labs: [{ sent: 3, fixed: 1, not_fixed: 1, at_lab: 1, fix_rate: 50, cost: 900 }],
    late_at_lab: [{ job_id: job.id, days: 1 }],
    late_jobs: [{ customer: 'Ali', days_late: 1 }],
    faults: [
      { code: 'screen', count: 2 },
      { code: 'mic', count: 1 },
    ],
  })

  // A repair of the shop's own phone has no bill, so it doesn't lower the average.
  const own = await make('/repairs', { device_id: (await enterPhone(owner)).id, fault_text: 'dead' })
  await make(`/repairs/${own.id}/status`, { status: 'repaired' })
  await make(`/repairs/${own.id}/deliver`, {})
  expect((await read<AuditRepairs>(owner, 'repairs')).money.avg_bill).toBe(1_900)
})

test('a remittance counts once, even if a part of it became an advance', async () => {
  const { owner } = await startShop()
  const party_id = (await addParty(owner)).id
  const payment = {
    method: 'remittance',
    currency: 'AED',
    country: 'UAE',
    rate: 75,
    sender_name: 'Umar',
  } as const
  await sell(owner, {
    party_id,
    devices: [unitLine(await enterPhone(owner), 45_000)],
    payment: { ...payment, foreign_amount: 700, fee: 500 },
  })
  const [advance] = (await owner.get('/payments')).body
  await expectOk(
    owner.put(`/payments/${advance.id}`, { amount: 7_500, notes: 'For a cover', reason: 'A note' }),
  )
  await expectOk(
    owner.post('/payments', {
      party_id,
      direction: 'in',
      amount: 7_500,
      payment: { ...payment, foreign_amount: 100 },
    }),
  )
  const { rows, by_currency } = await read<AuditInternational>(owner, 'international', 'preset=today')
  expect(rows.map((row) => [row.document_type, row.pkr_amount, row.fee, row.net])).toEqual([
    ['payment', 7_500, null, 7_500],
    ['sale', 52_500, 500, 52_000],
  ])
  expect(by_currency).toEqual([
    { currency: 'AED', foreign_amount: 800, pkr_amount: 60_000, fees: 500, net: 59_500, count: 2 },
  ])
})

test('the audit export matches the worked example, and hides costs and profits from a salesman, as the screens do', async () => {
  const { shop, owner, secondDay, thirdDay } = await startWorkedExample()
  const salesman = await shop.hire('salesman')
  const compareToday = async (day: string, open: string[], secrets: string[]) => {
    const [owners, salesmanExport] = [
      await print(owner, sections, on(day)),
      await print(salesman, sections, on(day)),
    ]
    for (const figure of open) for (const paper of [owners, salesmanExport]) expect(paper).toContain(figure)
    for (const secret of secrets) {
      expect(owners).toContain(secret)
      expect(salesmanExport).not.toContain(secret)
    }
    return salesmanExport
  }
  // The shopping bags were a typed line of a purchase, so their cost is no expense that the salesman sees.
  await compareToday(first, ['48500'], ['Hamza', '120000', 'Expenses (Rs.),500'])
  await secondDay()
  await compareToday(
    second,
    ['144100', '144190', '143590', '36500'],
    ['13650', '13,650', '120450', '23650', 'Lost stock'],
  )

  const hidden = { cogs: null, gross_profit: null, net_profit: null, owner_drawing: null }
  expect(await read(salesman, 'pnl', on(second))).toMatchObject({
    current: { net_sales: 144_100, ...hidden },
    previous: hidden,
    series: [{ net_profit: null }],
  })
  expect(await read(salesman, 'sales')).toMatchObject({
    totals: { profit: null, margin_pct: null },
    by_user: [{ profit: null }],
  })

  await thirdDay()
  const whole = await print(owner, sections)
  for (const figure of [
    '96100',
    '144190',
    '109690',
    '36500',
    '1900',
    '10650',
    '8150',
    '8,150',
    '80450',
    '15650',
  ])
    expect(whole).toContain(figure)
  // The salesman's expenses leave out the lost cable, because the amount of the loss is its cost.
  expect(await compareToday(third, ['109690', '1900'], ['1150', 'Expenses (Rs.),150'])).toContain(
    'Expenses (Rs.),0',
  )
  expect(await read(salesman, 'repairs')).toMatchObject({
    money: { income: 1_900, parts: null, lab_customer: null, profit: null },
    labs: [{ cost: null }],
  })
  for (const path of ['purchases', 'report?sections=purchases'])
    expect((await salesman.get(`/shop-audit/${path}`)).status).toBe(403)
})

test('the audit reports of an empty shop show zeros, and reject invalid periods and sections', async () => {
  const { owner } = await startShop()
  for (const [section, answer] of Object.entries({
    pnl: { current: { net_profit: 0 }, series: [{ net_sales: 0 }] },
    cash: { opening: 0, closing: 0, in: {} },
    international: { rows: [], by_currency: [] },
    expenses: { total: 0, by_category: [] },
    tax: { invoices: 0, rows: [] },
    sales: { totals: { avg_bill: 0, margin_pct: null }, by_user: [] },
    purchases: { totals: { total: 0 }, rows: [] },
    repairs: { money: { avg_bill: 0 }, labs: [] },
  })) {
    expect(await read(owner, section, 'preset=all_time')).toMatchObject(answer)
    expect((await owner.get(`/shop-audit/${section}?${on(second, first)}`)).status).toBe(422)
  }
  for (const form of ['format=pdf&lang=ur', 'format=xlsx'])
    expect((await owner.get(`/shop-audit/report?sections=${sections}&${form}`)).status).toBe(200)
  expect((await owner.get('/shop-audit/report?sections=nothing')).status).toBe(422)
})
