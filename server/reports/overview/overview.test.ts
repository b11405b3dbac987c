/*
 * The first test walks through the days of a worked example and reads the overview after each
 * step, going back to an earlier day to see how later returns and deletions change it. The second
 * makes bills that are hard to settle, with returns and an exchange, and compares the exported
 * sheets with the overview. The days of the example must be played in order, because each adds to
 * the same books.
 */
import { expect, test } from 'vitest'
import type { BusinessOverview } from '../../../contract/reports/overview.ts'
import type { Purchase } from '../../../contract/trade/purchases.ts'
import { addParty, buy, enterPhone, expectOk, phoneLine, sell, unitLine } from '../../testing/goods.ts'
import { startShop } from '../../testing/shop.ts'
import { exampleDays, startWorkedExample, travelTo } from '../../testing/worked-example.ts'

test('the business overview matches the worked example, also after a bill was deleted and in a later month', async () => {
  const { owner, secondDay, thirdDay, fourthDay } = await startWorkedExample()
  // Without a second date the period is the single day `from`.
  const read = async (from: string, to = from) =>
    (await owner.get(`/reports/overview?date_from=${from}&date_to=${to}`)).body

  // 51,500 paid and 40,500 on credit make up the 92,000. The top list counts only models, so the
  // other 2,000 does not appear there.
  const first = await read(exampleDays[0])
  // No repair job exists yet, so the field is missing and not filled with zeros.
  expect(first.repairs).toBeUndefined()
  expect(first).toMatchObject({
    purchases: {
      total: 92_000,
      count: 2,
      phones: 2,
      paid: 51_500,
      credit: 40_500,
      top: [{ qty: 2, amount: 90_000 }],
    },
    payments: { in: { total: 0, people: [] }, out: { total: 51_500, people: [{ name: 'Hamza', count: 2 }] } },
  })

  await secondDay()
  // The three payers add up to the 133,590 received. Of the 18,600 given on udhaar, 8,000 was
  // collected, which leaves the credit of 10,600. The month's profit is 23,650 less all its
  // expenses of 10,500, of which 10,000 fell on this day.
  expect(await read(exampleDays[1])).toMatchObject({
    sales: { total: 144_190, count: 3, phones: 3, profit: 23_650, paid: 133_590, credit: 10_600 },
    payments: {
      in: {
        total: 133_590,
        people_count: 3,
        people: [
          { name: 'Sana', amount: 59_000 },
          { name: 'Ali', amount: 38_000, count: 2 },
          { party_id: null, amount: 36_590 },
        ],
      },
      out: { total: 23_500, people_count: 2 },
    },
    udhaar_given: 18_600,
    udhaar_collected: 8_000,
    expenses: 10_000,
    month: { from: '2025-03-01', sales: 144_190, expenses: 10_500, profit: 13_150 },
    dues: {
      to_get: 18_600,
      to_get_count: 2,
      to_give: 20_000,
      to_get_list: [{ name: 'Ali' }, { name: 'Bilal' }],
      to_give_list: [{ amount: 20_000 }],
    },
  })

  await thirdDay()
  // A return on the third day lowers the sales of the second day, when the phone was sold: 144,190
  // - 48,000 = 96,190.
  expect((await read(exampleDays[1])).sales.total).toBe(96_190)
  // Of the 48,000 returned, 35,400 was handed back and 2,000 kept. The other 10,600 is neither.
  expect(await read(exampleDays[2])).toMatchObject({
    payments: { in: { total: 1_700 }, out: { total: 200 } },
    returns: { sale: { amount: 48_000, count: 1, phones: 1, refund: 35_400, kept: 2_000 } },
    repairs: { came: 1, customer: 1, delivered: 1, open: 0, income: 1_900, profit: 1_150 },
    month: { profit: 8_150 },
    alerts: { on_hand: 1 },
  })

  await fourthDay()
  await travelTo('2025-04-02')
  const later = await read(exampleDays[1])
  // The deleted bill takes 59,000 off both figures: sales go from 96,190 to 37,190, and money
  // received from 133,590 to 74,590. The month is still March although the clock is in April,
  // because it follows the chosen days.
  expect(later).toMatchObject({
    sales: { total: 37_190, count: 2 },
    payments: { in: { total: 74_590 } },
    month: { from: '2025-03-01', profit: 4_150 },
    counts: { sales: 2, purchases: 2, returns: 1, transfers: 0, payments: 3 },
  })
  expect(later.recent[0]).toMatchObject({ action: 'void', entity: 'invoice' })
  const { body } = await owner.get(
    `/reports/overview/export?date_from=${exampleDays[1]}&date_to=${exampleDays[1]}&format=csv`,
  )
  for (const figure of [37_190, 74_590, 4_150]) expect(body).toContain(String(figure))
})

test('the amounts in each row of exported bills add up, and the totals equal the business overview', async () => {
  const { owner } = await startShop()
  const { id: party_id } = await addParty(owner)
  const buyFor = async (cost: number, paid = 0) =>
    buy(owner, { party_id, devices: [await phoneLine(cost)], paid })
  const giveBack = ({ id, lines }: Purchase) =>
    expectOk(owner.post('/returns/purchase', { purchase_id: id, line_ids: [lines[0]!.id] }))
  // The money that had paid the first bill now pays the second one.
  await giveBack(await buyFor(10_000, 10_000))
  await buyFor(10_000)
  await giveBack(await buyFor(7_000))
  const phone = await enterPhone(owner)
  const sold = await sell(owner, { party_id, devices: [unitLine(phone, 45_000)] })
  const back = { invoice_id: sold.id, line_ids: [sold.lines[0]!.id], settlement: 'credit' }
  await expectOk(owner.post('/returns/sale', back))
  await sell(owner, { party_id, devices: [unitLine(phone, 50_000)], paid: 0 })
  await expectOk(
    owner.post('/exchanges', {
      party_id,
      trade_in: [await phoneLine(20_000, { condition: 'used' })],
      devices: [unitLine(await enterPhone(owner), 45_000)],
      paid: 5_000,
    }),
  )
  const overview = await expectOk<BusinessOverview>(owner.get('/reports/overview'))
  for (const kind of ['sales', 'purchases'] as const) {
    const sheet = await expectOk<string>(owner.get(`/exports/${kind}?format=csv`))
    // The bills are the first block of the sheet, up to the first empty line.
    const [heading, ...rows] = sheet.split('\r\n\r\n')[0]!.trim().split('\r\n')
    const names = heading!.split(',').map((name) => name.replace(' (Rs.)', ''))
    const bills = rows.map((row) => {
      const cells = row.split(',')
      // The last column has another name in each sheet, so several names are accepted. A heading
      // that is not found gives NaN, and an empty cell counts as 0.
      const amount = (...called: string[]) => Number(cells[names.findIndex((name) => called.includes(name))])
      const total = amount('Total') - amount('Returned')
      const [paid, exchanged, credit] = [amount('Paid'), amount('Exchanged goods'), amount('Due', 'Left')]
      expect(paid + exchanged + credit, row).toBe(total)
      return { total, paid, exchanged, credit }
    })
    // The last row holds the totals. It has passed the same check as the bills above it.
    expect(overview[kind]).toMatchObject(bills.at(-1)!)
    // Splitting gives one part more than there are matches, so this expects one returned sale and
    // two returned purchases.
    expect(sheet.split(',Returned,')).toHaveLength(kind === 'sales' ? 2 : 3)
  }
})
