/*
 * Checks the item reports against one small trading history with known amounts. `startTrading`
 * builds a new shop for each test, and `listReportPaths` names the six reports with a period that
 * ends today. The tests cover voided bills, a returned purchase, and the costs that a salesman
 * must not get.
 */
import { expect, test } from 'vitest'
import { addDays, shopDay } from '../../contract/days.ts'
import { buy, enterItem, expectOk, itemLine, sell } from '../testing/goods.ts'
import { startShop } from '../testing/shop.ts'

/**
 * The period has 30 days, because both its first day and today count.
 */
function listReportPaths() {
  const today = shopDay(new Date())
  const dates = `date_from=${addDays(today, -29)}&date_to=${today}`
  return [
    'low-stock',
    'valuation',
    `movers?${dates}`,
    `profit?${dates}&group=brand`,
    'dead-stock',
    `suppliers?${dates}`,
  ]
}

/** Ten cables were bought at 137 and eight sold at 300. A sale and a purchase were voided. Four covers weren't sold. */
async function startTrading() {
  const shop = await startShop()
  const { owner } = shop
  // The cable opens with no stock and no cost, so its cost of 137 comes from the purchase alone.
  const cable = await enterItem(owner, { brand: 'Ronin', opening_qty: 0, opening_cost: 0 })
  await enterItem(owner, { name: 'Cover', category: 'cover', price: 500, opening_qty: 4, opening_cost: 211 })
  await buy(owner, { misc: [itemLine(cable, 10, 137)] })
  const mistaken = await buy(owner, { misc: [itemLine(cable, 5, 137)] })
  await expectOk(owner.post(`/purchases/${mistaken.id}/void`, { reason: 'entered twice' }))
  await sell(owner, { misc: [itemLine(cable, 8, 300)] })
  const wrong = await sell(owner, { misc: [itemLine(cable, 1, 300)] })
  await expectOk(owner.post(`/sales/${wrong.id}/void`, { reason: 'entered twice' }))
  return { ...shop, cable }
}

test('the six item reports ignore voided sales and purchases', async () => {
  const { owner } = await startTrading()
  const answers = await Promise.all(
    listReportPaths().map(async (report) => (await owner.get(`/accessories/reports/${report}`)).body),
  )
  // Two cables and four covers are left: 2 × 137 + 4 × 211 = 1118 in cost, and 2 × 300 + 4 × 500 =
  // 2600 at retail. The profit on eight cables is 8 × (300 - 137) = 1304. The cover for the cable
  // is 2 × 30 / 8 = 7.5 days, rounded to 8. The answers must stay in the order of
  // `listReportPaths`.
  expect(answers).toMatchObject([
    {
      count: 1,
      groups: [
        { party_name: 'Hamza', estimated_cost: 959, lines: [{ qty: 2, suggest_qty: 7, last_cost: 137 }] },
      ],
    },
    {
      items: 2,
      units: 6,
      cost: 1118,
      retail: 2600,
      expected_profit: 1482,
      by_category: [{ cost: 844 }, { cost: 274 }],
    },
    {
      fast: [{ name: 'Cable', sold: 8, days_of_cover: 8, profit: 1304 }],
      slow: [{ name: 'Cover', sold: 0 }, { sold: 8 }],
    },
    [{ key: 'Ronin', units: 8, revenue: 2400, profit: 1304 }],
    [{ name: 'Cover', last_sold: null, value: 844 }],
    [{ party_name: 'Hamza', bills: 1, units: 10, amount: 1370 }],
  ])
})

test('the low-stock report suggests the supplier and price of the last purchase, even if it was returned', async () => {
  const { owner, cable } = await startTrading()
  const dearer = await buy(owner, { misc: [itemLine(cable, 5, 150)] })
  await expectOk(
    owner.post('/returns/purchase', { purchase_id: dearer.id, line_ids: dearer.lines.map(({ id }) => id) }),
  )
  // The last price is 150, but the estimate uses the average cost, which is 137 again after the
  // return: 7 × 137 = 959.
  expect((await owner.get('/accessories/reports/low-stock')).body.groups).toMatchObject([
    { party_id: dearer.party_id, estimated_cost: 959, lines: [{ suggest_qty: 7, last_cost: 150 }] },
  ])
})

test('the reports and the history of an item show a salesman no costs', async () => {
  const { hire, cable } = await startTrading()
  const salesman = await hire('salesman')
  // These are the costs and profits from `startTrading`, including 685 for the voided purchase of
  // five cables. Update the list when those amounts change, or the test stops finding them.
  const secretAmounts = [137, 211, 959, 1118, 1482, 844, 274, 1304, 1370, 685]
  for (const path of [
    ...listReportPaths().map((report) => `reports/${report}`),
    `${cable.id}/timeline`,
    `${cable.id}/variants`,
  ]) {
    const answer = JSON.stringify(await expectOk(salesman.get(`/accessories/${path}`)))
    // Matches only a whole number after a colon, so digits inside an id or a longer number don't
    // fail the test.
    expect(answer, path).not.toMatch(new RegExp(`":(${secretAmounts.join('|')})[,}]`))
  }
})
