import { expect, test } from 'vitest'
import { addParty, buy, enterPhone, expectOk, phoneLine, sell, unitLine } from '../testing/goods.ts'
import { startShop } from '../testing/shop.ts'
import { travelTo } from '../testing/worked-example.ts'

test("a user's figures leave out deleted entries, but his activity log keeps them", async () => {
  const { owner, hire } = await startShop()
  const [salesman, idle] = [await hire('salesman'), await hire('technician')]
  await travelTo('2025-03-03', '23:50')
  await sell(salesman, { devices: [unitLine(await enterPhone(owner), 45_000)] })
  // In UTC, it is still 3 March.
  await travelTo('2025-03-04', '00:10')
  const ali = await addParty(owner)
  await expectOk(salesman.post('/attendance/check-in', {}))
  await travelTo('2025-03-04', '00:12')
  await sell(salesman, {
    party_id: ali.id,
    devices: [unitLine(await enterPhone(owner), 46_000)],
    paid: 30_000,
  })
  await travelTo('2025-03-04', '00:14')
  const mistake = await sell(salesman, { devices: [unitLine(await enterPhone(owner), 50_000)] })
  await expectOk(owner.post(`/sales/${mistake.id}/void`, { reason: 'A mistake' }))
  await travelTo('2025-03-04', '00:16')
  await expectOk(salesman.post('/payments', { party_id: ali.id, direction: 'in', amount: 1_000 }))
  await travelTo('2025-03-04', '00:20')
  await buy(salesman, { party_id: ali.id, devices: [await phoneLine(20_000)] })
  const [category] = (await owner.get('/expenses/categories')).body
  await travelTo('2025-03-04', '00:30')
  await expectOk(salesman.post('/expenses', { category_id: category.id, amount: 250 }))

  const day = 'date_from=2025-03-04&date_to=2025-03-04'
  const rows: { user_id: string }[] = (await owner.get(`/staff-activity?${day}`)).body
  expect(rows.find((row) => row.user_id === salesman.id)).toMatchObject({
    today: 'present',
    sales_count: 1,
    sales_total: 46_000,
    received: 31_000,
    purchases_count: 1,
    purchases_total: 20_000,
    expenses_total: 250,
    actions: 6,
  })
  expect(rows.find((row) => row.user_id === idle.id)).toMatchObject({
    today: null,
    sales_total: 0,
    actions: 0,
  })

  const log = `/staff-activity/${salesman.id}/log?${day}`
  const entries: { entity: string; amount: number }[] = (await owner.get(log)).body
  expect(entries.map(({ entity, amount }) => `${entity} ${amount}`)).toEqual([
    'expense 250',
    'purchase 20000',
    'payment 1000',
    'invoice 50000',
    'invoice 46000',
    'attendance null',
  ])
  expect((await (await startShop()).owner.get(log)).body).toEqual([])
})
