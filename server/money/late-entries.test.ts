import { expect, test } from 'vitest'
import { shopDay } from '../../contract/days.ts'
import { sql } from '../core/database/database.ts'
import { startShop, testApp } from '../testing/shop.ts'
import { travelTo } from '../testing/worked-example.ts'

const daysAgo = (days: number) => new Date(Date.now() - days * 86_400_000)
const madeAt = (days: number) => ({ 'x-made-at': daysAgo(days).toISOString() })

/** A shop that is ten days old and counted its drawer three days ago. */
async function openShop() {
  // Set the clock to the daytime: until 06:00, the previous business day is still open.
  await travelTo(shopDay(new Date()))
  const shop = await startShop()
  const { database } = await testApp()
  await database.transaction(async (tx) => {
    await tx.run(sql`update shop set created_at = ${daysAgo(10)} where id = ${shop.id}`)
    await tx.run(sql`
      insert into day_close (shop_id, day, opening_paisa, in_paisa, out_paisa, counted_paisa, user_id)
      values (${shop.id}, ${shopDay(daysAgo(3))}, 0, 0, 0, 0, ${shop.owner.id})`)
  })
  const salesman = await shop.hire('salesman')
  const [category] = (await salesman.get('/expenses/categories')).body
  const spend = (headers: Record<string, string>) =>
    salesman.post('/expenses', { category_id: category.id, amount: 500 }, headers)
  return { shop, database, salesman, spend }
}

test.each([
  { made: 'on an open day', ago: 2, isToday: false },
  { made: 'on a closed day', ago: 3, isToday: true },
  { made: 'before a closed day', ago: 5, isToday: true },
  { made: 'before the shop was created', ago: 20, isToday: true, closed: false },
  { made: 'tomorrow, by the device’s clock', ago: -1, isToday: true },
])(
  'an offline payment or expense that was made $made is dated today: $isToday',
  async ({ ago, isToday, closed = true }) => {
    const { shop, database, salesman, spend } = await openShop()
    if (!closed)
      await database.transaction((tx) => tx.run(sql`delete from day_close where shop_id = ${shop.id}`))
    const party_id = (await salesman.post('/parties', { name: 'Ali', kinds: ['customer'] })).body.id
    const header = madeAt(ago)
    await spend(header)
    await salesman.post('/payments', { party_id, direction: 'out', amount: 200 }, header)

    const date = shopDay(daysAgo(isToday ? 0 : ago))
    expect((await salesman.get('/expenses')).body).toMatchObject([{ date }])
    expect((await salesman.get('/payments')).body).toMatchObject([{ date }])
    expect((await salesman.get('/expenses/day-close/preview')).body.cash_out).toBe(isToday ? 700 : 0)
    const logged = await database.snapshot((tx) =>
      tx.list(sql`
      select moment(made_offline_at) as made, at > now() - interval '1 minute' as arrived_now from activity
      where shop_id = ${shop.id} and entity in ('expense', 'payment')`),
    )
    const entry = { made: ago < 0 ? expect.any(String) : header['x-made-at'], arrived_now: true }
    expect(logged).toEqual([entry, entry])
  },
)

test.each([
  { clock: 'is two days behind', made: 2, sent: 2, dated: 0 },
  { clock: 'is a day behind, and the expense waited for another day', made: 2, sent: 1, dated: 1 },
  { clock: 'fell back to 2015 after the expense was made', made: 2, sent: 4_000, dated: 2 },
])(
  'if the device’s clock $clock, an offline expense is dated $dated days ago',
  async ({ made, sent, dated }) => {
    const { salesman, spend } = await openShop()
    await spend({ 'x-made-at': daysAgo(made).toISOString(), 'x-sent-at': daysAgo(sent).toISOString() })
    expect((await salesman.get('/expenses')).body).toMatchObject([{ date: shopDay(daysAgo(dated)) }])
  },
)

test('a cash count is for today, even if the client sends the time of a past day', async () => {
  const { shop, salesman, spend } = await openShop()
  const expense = (await spend(madeAt(2))).body
  expect((await salesman.get('/expenses/day-close/preview', madeAt(2))).body).toMatchObject({
    opening: -500,
    cash_out: 0,
  })
  expect((await salesman.get('/expenses/day-close/preview', madeAt(3))).body.closed).toBe(false)
  // The deleted expense no longer counts, so the drawer is expected to be empty.
  await shop.owner.post(`/expenses/${expense.id}/void`, { reason: 'not ours' })
  expect((await salesman.post('/expenses/day-close', { counted: 0 }, madeAt(2))).body).toEqual({
    ...{ date: shopDay(new Date()), counted: 0, difference: 0 },
  })
})
