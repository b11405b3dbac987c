import { expect, test } from 'vitest'
import type { AuditLending } from '../../../../contract/reports/audit-lending.ts'
import { addParty, buy, expectOk, phoneLine } from '../../../testing/goods.ts'
import { startShop } from '../../../testing/shop.ts'
import { travelTo } from '../../../testing/worked-example.ts'

test("the len-den report of a past day doesn't change after later repayments, adjustments or deletions", async () => {
  const { owner } = await startShop()
  const [ali, umar, zain] = [
    await addParty(owner),
    await addParty(owner, 'Umar'),
    await addParty(owner, 'Zain'),
  ]
  const pay = (
    { id }: { id: string },
    direction: string,
    amount: number,
    more: object = { purpose: 'lending' },
  ) => expectOk<{ id: string }>(owner.post('/payments', { party_id: id, direction, amount, ...more }))
  const read = async (query: string): Promise<AuditLending> =>
    (await owner.get(`/shop-audit/lending?${query}`)).body
  const balancesByDay = new Map<string, object>()
  const tradeOn = async (day: string, work: () => Promise<unknown>) => {
    await travelTo(day)
    await work()
    const { owed_to_shop, shop_owes } = await read('preset=today')
    balancesByDay.set(day, { owed_to_shop, shop_owes })
  }

  let mistake = { id: '' }
  await tradeOn('2025-02-27', () => pay(ali, 'out', 10_000, { purpose: 'lending', due_date: '2025-03-02' }))
  await tradeOn('2025-03-01', async () => {
    await pay(umar, 'in', 5_000, { purpose: 'lending', due_date: '2025-03-08' })
    await pay(zain, 'out', 30_000)
    mistake = await pay(ali, 'out', 700)
  })
  await tradeOn('2025-03-02', () => pay(ali, 'in', 4_000, {}))
  await tradeOn('2025-03-03', () =>
    expectOk(owner.post(`/payments/${mistake.id}/void`, { reason: 'A mistake' })),
  )
  await tradeOn('2025-03-05', async () => {
    await buy(owner, { party_id: zain.id, devices: [await phoneLine(20_000)], paid: 0 })
    await expectOk(owner.post(`/payments/settle/${zain.id}`, {}))
    const typed = await pay(umar, 'out', 900)
    const earlier = { amount: 900, date: '2025-03-01', reason: 'Given before' }
    const moved = await expectOk<{ id: string }>(owner.put(`/payments/${typed.id}`, earlier))
    await expectOk(owner.post(`/payments/${moved.id}/void`, { reason: 'Never given' }))
  })
  for (const [day, open] of balancesByDay)
    expect([day, (await read(`as_of=${day}`)).as_of]).toEqual([day, open])

  const month = await read('preset=this_month')
  expect(month.as_of).toBeUndefined()
  expect(month).toMatchObject({
    owed_to_shop: { amount: 16_000, people: 2 },
    shop_owes: { amount: 5_000, people: 1 },
    totals: {
      lent: 30_000,
      lent_count: 1,
      previous_lent: 10_000,
      borrowed: 5_000,
      adjusted_on_bills: 20_000,
      voided: 2,
    },
    by_method: [{ method: 'cash', lent: 30_000, borrowed: 5_000 }],
    due: [
      { name: 'Ali', status: 'late', side: 'they_owe', days_late: 3, amount: 6_000 },
      { name: 'Umar', status: 'soon', side: 'we_owe', days_late: 0, amount: 5_000 },
    ],
    people: [
      { name: 'Zain', open: 10_000, khata: 10_000 },
      { name: 'Ali', lent: 0, open: 6_000 },
      { name: 'Umar', open: -5_000 },
    ],
  })
  expect(month.series.map(({ lent }) => lent)).toEqual([30_000, 0, 0, 0, 0])
  expect(month.entries).toHaveLength(2)
})

test('overdue len-den is limited to what the party owes the shop in total', async () => {
  const { owner } = await startShop()
  const { id: party_id } = await addParty(owner)
  const lend = (amount: number, due_date: string) =>
    expectOk(owner.post('/payments', { party_id, direction: 'out', amount, purpose: 'lending', due_date }))
  await travelTo('2025-03-01')
  await lend(2_000, '2025-03-02')
  await lend(5_000, '2025-03-03')
  await buy(owner, { party_id, devices: [await phoneLine(4_400)] })
  await travelTo('2025-03-05')
  const { due }: AuditLending = (await owner.get('/shop-audit/lending?preset=today')).body
  expect(due.map(({ status, amount }) => [status, amount])).toEqual([
    ['late', 2_000],
    ['late', 600],
  ])
  const { attention } = (await owner.get('/shop-audit/overview?preset=today')).body
  expect(attention.lending_late_amount).toBe(2_600)
})

test("len-den isn't late if the shop's debt to the party covers the part that is already due", async () => {
  const { owner } = await startShop()
  const { id: party_id } = await addParty(owner, 'Ali', { phone: '03001234567' })
  const lend = (amount: number, due_date: string) =>
    expectOk(owner.post('/payments', { party_id, direction: 'out', amount, purpose: 'lending', due_date }))
  await travelTo('2025-03-01')
  await lend(1_000, '2025-03-02')
  await lend(5_000, '2025-03-20')
  // The shop owes Ali 1,000 for a phone. This covers the 1,000 that are due first, so only the 5,000 for 20 March remain.
  await buy(owner, { party_id, devices: [await phoneLine(1_000)] })
  await travelTo('2025-03-05')
  expect((await owner.get('/reports/dashboard')).body.lending_late).toBe(0)
  const { due }: AuditLending = (await owner.get('/shop-audit/lending?preset=today')).body
  expect(due.map(({ status }) => status)).toEqual(['later', 'later'])
  expect((await owner.get(`/payments/lending/${party_id}`)).body.due.status).toBe('later')
  expect((await owner.get('/notifications/reminders')).body).toMatchObject([{ balance: 5_000, due: 0 }])
  const { body: letter } = await owner.post(`/payments/lending/${party_id}/remind`, {})
  expect(letter.body).toContain('Rs. 5,000 that you took')
  expect(letter.body).toContain('by 20-03-2025')
})
