/*
 * Checks the day report, the dashboard, the trends and the audit overview against the same
 * trading. The tests move the clock, trade as the shop's users and then read the reports. The
 * order matters, because the dashboard and the trends end on the current day and the example days
 * build on each other. Separate tests cover how a bill was paid, what a salesman sees, where a day
 * begins, and shops that are empty or have no phones.
 */
import { expect, test } from 'vitest'
import { addDays } from '../../../contract/days.ts'
import { sql } from '../../core/database/database.ts'
import {
  addParty,
  enterItem,
  enterPhone,
  expectOk,
  itemLine,
  sell,
  startStockedShop,
} from '../../testing/goods.ts'
import { startShop, type TestUser, testApp } from '../../testing/shop.ts'
import { exampleDays, startWorkedExample, travelTo } from '../../testing/worked-example.ts'

const on = (from: string, to = from) => `date_from=${from}&date_to=${to}`
/**
 * Returns the body without looking at the status, so a refused request shows up as a failed
 * comparison.
 */
const read = async (user: TestUser, path: string) => (await user.get(path)).body

test('all daily reports match the worked example on its second day', async () => {
  const { owner, bills, secondDay } = await startWorkedExample()
  await secondDay()
  // The parts add up to the totals: 125,590 + 8,000 + 25,000 = 158,590 came in, and 10,000 +
  // 20,500 + 3,000 + 25,000 + 5,000 = 63,500 went out. Of the 144,190 sold, 125,590 was received
  // and 18,600 became udhaar. The profit is 144,100 of sales without tax, less 120,450 of cost and
  // 10,000 of expenses.
  const day = await read(owner, `/reports/day?${on(exampleDays[1])}`)
  expect(day).toMatchObject({
    phones_sold: 3,
    sales_total: 144_190,
    money_in: 158_590,
    money_out: 63_500,
    cash_net: 95_090,
    udhaar_given: 18_600,
    udhaar_received: 8_000,
    expenses: 10_000,
    profit: 13_650,
    received: { cash: 95_590, easypaisa: 30_000, jazzcash: 0, bank: 0 },
    came_in: { sales: 125_590, udhaar_back: 8_000, transfer: 25_000, other: 0 },
    // What the owner took for himself isn't an expense.
    went_out: { expenses: 10_000, paid_out: 20_500, lending: 3_000, transfer: 25_000, other: 5_000 },
  })
  expect(day.items).toMatchObject([
    { invoice_id: bills.sana, party_name: 'Sana', sold_by: 'Bilal', how: 'cash', amount: 59_000 },
    { party_name: null, amount: 36_000 },
    { name: 'Cable', amount: 590 },
    { how: 'part', amount: 48_000 },
    { qty: 2, amount: 600 },
  ])
  // The overview keeps transfers between the shop's own accounts out of both flows: 158,590 -
  // 25,000 = 133,590 and 63,500 - 25,000 = 38,500. The money then closes at 48,500 + 133,590 -
  // 38,500 = 143,590.
  expect(await read(owner, '/shop-audit/overview?preset=today')).toMatchObject({
    sales: { net_sales: 144_100, invoices: 3, phones_sold: 3, discounts: 1_000 },
    profit: { net_profit: 13_650, cogs: 120_450 },
    previous: { net_profit: -500, inflows: 100_000, outflows: 51_500 },
    money: {
      opening: 48_500,
      inflows: 133_590,
      outflows: 38_500,
      transfers: 25_000,
      closing: 143_590,
      by_kind: { bank: 4_500 },
    },
    stock: { opening: { count: 3, cost_value: 120_000 }, closing: { count: 0 } },
    debt: {
      receivable: { opening: 5_000, closing: 18_600, parties: 2 },
      received_in_period: 8_000,
      paid_in_period: 20_500,
    },
    coverage: { first_day: exampleDays[0] },
  })
  const { rows, totals } = await read(owner, '/reports/trends?days=7')
  expect(rows.slice(-2)).toEqual([
    { date: exampleDays[0], sales: 0, purchases: 92_000, profit: -500, to_get: 5_000, to_give: 40_500 },
    { date: exampleDays[1], sales: 144_190, purchases: 0, profit: 13_650, to_get: 18_600, to_give: 20_000 },
  ])
  expect(totals).toEqual({
    sales: 144_190,
    purchases: 92_000,
    profit: 13_150,
    to_get: 18_600,
    to_give: 20_000,
  })
  expect(await read(owner, '/reports/dashboard')).toMatchObject({
    cash_in_hand: 143_590,
    today_cash: 60_590,
    today_bank: 34_500,
    stock_count: 0,
  })
  const sheet = await read(owner, `/exports/day?format=csv&${on(exampleDays[1])}`)
  for (const figure of ['144190', '13650', '158590', '63500', 'Part udhaar']) expect(sheet).toContain(figure)
})

test("a return lowers the sales of the bill's day, and the profit of the day of the return", async () => {
  const { owner, secondDay, thirdDay, fourthDay } = await startWorkedExample()
  await secondDay()
  await thirdDay()
  // The return of 48,000 takes the second day's sales from 144,190 to 96,190. The phones sold and
  // the profit of that day stay as they were, and the loss falls on the third day.
  const second = await read(owner, `/reports/day?${on(exampleDays[1])}`)
  expect(second).toMatchObject({ sales_total: 96_190, phones_sold: 3, profit: 13_650 })
  expect(second.items.filter((item: { returned: boolean }) => item.returned)).toMatchObject([
    { amount: 48_000 },
  ])
  expect(await read(owner, `/reports/day?${on(exampleDays[2])}`)).toMatchObject({
    // The tea expense was voided, and the cable was lost: no money was paid for either.
    money_in: 1_700,
    money_out: 35_600,
    expenses: 150,
    returns_refunded: 35_400,
    returns_kept: 2_000,
    profit: -5_000,
    came_in: { repairs: 1_700, other: 0 },
    went_out: { returns: 35_400, expenses: 0, other: 200 },
  })
  expect(await read(owner, '/reports/dashboard')).toMatchObject({
    cash_in_hand: 109_690,
    receivable: 8_200,
    payable: 20_400,
    returns_today: 1,
    stock_value_cost: 40_750,
  })
  const allTime = () => read(owner, '/shop-audit/overview?preset=all_time')
  expect(await allTime()).toMatchObject({
    sales: { net_sales: 96_100, sales_returns: 48_000 },
    profit: { net_profit: 8_150 },
  })

  await fourthDay()
  // The deleted bill of Sana counts as 59,000 going out on the day of the deletion. Her own day
  // isn't changed by that payment.
  expect((await read(owner, `/reports/day?${on(exampleDays[3])}`)).went_out.other).toBe(59_000)
  // The fourth day takes the profit from 8,150 to -850. The two agree only if the trends reach
  // back to the first day when no number of days is given.
  expect([(await allTime()).profit.net_profit, (await read(owner, '/reports/trends')).totals.profit]).toEqual(
    [-850, -850],
  )
  expect((await read(owner, '/shop-audit/reconcile?preset=all_time')).ok).toBe(true)
})

test('the day report shows how a bill was paid at the counter, regardless of earlier and later payments', async () => {
  const { owner, cable } = await startStockedShop()
  const naveed = await addParty(owner, 'Naveed')
  const pay = () => expectOk(owner.post('/payments', { party_id: naveed.id, direction: 'in', amount: 500 }))
  const buyFor = (price: number, paid: number) =>
    sell(owner, { party_id: naveed.id, misc: [itemLine(cable, 1, price)], paid })
  // The two payments of 500 equal the 500 + 500 left unpaid on the first two bills, so in the end
  // Naveed owes nothing. The bills must still read udhaar and part, because the report shows what
  // was paid when each was made.
  await pay()
  await buyFor(500, 0)
  await buyFor(800, 300)
  await pay()
  await buyFor(900, 900)
  expect((await read(owner, '/reports/day')).items).toMatchObject([
    { amount: 900, how: 'cash' },
    { amount: 800, how: 'part' },
    { amount: 500, how: 'udhaar' },
  ])
})

test('the daily reports show a salesman no costs, no profits and only the current day', async () => {
  const { shop, secondDay } = await startWorkedExample()
  const salesman = await shop.hire('salesman')
  // For a salesman, stock_worth is the asking price of the phones. It is 3,000 lower than
  // stock_value_asking, which includes the items.
  expect(await read(salesman, '/reports/dashboard')).toMatchObject({
    stock_value_cost: null,
    cash_in_hand: null,
    stock_value_asking: 147_000,
    stock_worth: 144_000,
  })
  await secondDay()
  // The request names the first day, but the answer has the second day's sales of 144,190. A
  // salesman gets the current day whatever dates he sends.
  expect(await read(salesman, `/reports/day?${on(exampleDays[0])}`)).toMatchObject({
    sales_total: 144_190,
    profit: null,
  })
  expect(await read(salesman, '/reports/trends?days=30')).toMatchObject({
    show_cost: false,
    totals: { purchases: null, profit: null },
  })
  const sheet = await read(salesman, `/exports/day?format=csv&${on(exampleDays[0])}`)
  expect(sheet).toContain('144190')
  const all = [
    sheet,
    await read(salesman, '/reports/trends'),
    await read(salesman, '/shop-audit/overview?preset=today'),
  ]
  // Looks for the known profit, costs and first day's loss in the whole text, so a cost in a newly
  // added field is found too. The word boundary keeps -5000 from matching as -500.
  expect(JSON.stringify(all)).not.toMatch(/13650|120450|120000|-500\b|Profit|cogs|cost_value/)
})

test('sales at 23:30 and at 00:30 Pakistan time count on different days', async () => {
  // Pakistan is five hours ahead of UTC, so the two sales are at 18:30 and 19:30 UTC on the same
  // date. Grouping by the UTC date would put them on one day.
  await travelTo(exampleDays[0], '23:30')
  const { owner } = await startShop()
  await sell(owner, { misc: [{ description: 'Glass', qty: 1, unit_price: 300 }] })
  await travelTo(exampleDays[1], '00:30')
  await sell(owner, { misc: [{ description: 'Cover', qty: 1, unit_price: 500 }] })
  expect(await read(owner, `/reports/day?${on(exampleDays[0])}`)).toMatchObject({
    sales_total: 300,
    profit: 300,
    money_in: 300,
  })
  expect((await read(owner, '/reports/dashboard')).sales_7d.slice(-2)).toEqual([
    { date: exampleDays[0], total: 300 },
    { date: exampleDays[1], total: 500 },
  ])
})

test('the day report of a long period lists each sold line once, latest first', async () => {
  // The sales are on both sides of the period's start, and on both sides of the borders between its quarters. The third quarter
  // has no sale.
  const daysAgo = [301, 300, 276, 183, 92, 91, 0]
  await travelTo(addDays(exampleDays[0], -301))
  const { owner } = await startShop()
  // The list runs from the oldest sale to the newest, so the clock moves forward and the shop
  // exists before its first sale.
  for (const ago of daysAgo) {
    await travelTo(addDays(exampleDays[0], -ago))
    await sell(owner, { misc: [{ description: `${ago} days ago`, qty: 1, unit_price: 300 }] })
  }
  // The period includes its first day, so the sale of 300 days ago is listed and the one of 301
  // days ago isn't.
  const { items } = await read(owner, `/reports/day?${on(addDays(exampleDays[0], -300), exampleDays[0])}`)
  expect(items).toMatchObject([0, 91, 92, 183, 276, 300].map((ago) => ({ name: `${ago} days ago` })))
})

test('the daily reports of an empty shop show only zeros', async () => {
  const { owner } = await startShop()
  for (const path of [
    '/reports/day',
    '/reports/dashboard',
    '/reports/trends?days=30',
    '/shop-audit/overview?preset=all_time',
  ]) {
    const { status, body } = await owner.get(path)
    // Searches the JSON for a value that starts with a digit other than 0, with or without a
    // minus. Dates are in quotes and don't match. The path is compared as well, so that a failure
    // names the report.
    expect([path, status, JSON.stringify(body).match(/:-?[1-9]/)]).toEqual([path, 200, null])
  }
  expect((await owner.get('/exports/day?lang=ur')).status).toBe(200)
})

test('the overview counts stock alerts, and hides alerts that reveal costs from a salesman', async () => {
  await travelTo('2025-01-01')
  const shop = await startShop()
  const salesman = await shop.hire('salesman')
  await enterPhone(shop.owner)
  await travelTo('2025-03-01')
  await enterPhone(shop.owner, { cost_price: 50_000, asking_price: 52_000 })
  await travelTo('2025-04-02')
  const alerts = async (user: TestUser) => (await read(user, '/shop-audit/overview')).attention.alerts
  // On 2 April the first phone has been in stock for 91 days and the second for 32. The second has
  // just 2,000 between its cost and its asking price. The salesman's answer must lack the two
  // other keys, since toEqual would reject them even with a count of 0.
  expect(await alerts(shop.owner)).toEqual({ dead_stock: 1, high_value_slow: 1, low_margin: 1 })
  expect(await alerts(salesman)).toEqual({ dead_stock: 1 })
})

test("the stock value of a shop without phones counts its items, and its exports don't mention phones", async () => {
  const { id, owner } = await startShop()
  await enterItem(owner, { opening_qty: 2, reorder_level: 2 })
  const { database } = await testApp()
  // The modules belong to the business and not to the shop, so the row is found through the shop's
  // business_id.
  await database.transaction((tx) =>
    tx.run(
      sql`update business set modules = '{no_mobiles,accessories}' where id = (select business_id from shop where id = ${id})`,
    ),
  )
  // The two items cost 150 and sell for 300 each. Without phones, stock_worth is the cost of the
  // items. A quantity equal to the reorder level already counts as low.
  expect(await read(owner, '/reports/dashboard')).toMatchObject({
    stock_value_cost: 300,
    stock_value_asking: 600,
    stock_worth: 300,
    low_stock_items: 1,
  })
  for (const paper of ['/exports/day', '/reports/overview/export']) {
    const sheet = await read(owner, `${paper}?format=csv&lang=en`)
    // Makes sure that the sheet has content, because an empty answer would pass the next check.
    expect(sheet).toMatch(/Udhaar/)
    expect(sheet).not.toMatch(/Phones|ID check/)
  }
})
