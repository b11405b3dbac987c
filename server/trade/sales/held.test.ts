import { expect, test } from 'vitest'
import type { HeldSale } from '../../../contract/trade/held-sales.ts'
import { enterPhone, expectOk, sell, unitLine } from '../../testing/goods.ts'
import { startShop } from '../../testing/shop.ts'

test('a held sale is visible at every till, reserves no goods, and shows a salesman no cost', async () => {
  const { owner, hire } = await startShop()
  const [salesman, stranger] = [await hire('salesman'), (await startShop()).owner]
  const phone = await enterPhone(owner)
  const cart = { lines: [{ device: phone, price: '44000' }], misc: [], discount: '500', party: null }
  const hold = () =>
    owner.post(
      '/sales/held',
      { label: ' Ali ', total: 43_500, items: 1, cart },
      { 'Idempotency-Key': phone.id },
    )
  const { id } = await expectOk<{ id: string }>(hold())
  await expectOk(hold())

  expect((await owner.get('/sales/held')).body).toEqual([
    {
      id,
      label: 'Ali',
      total: 43_500,
      items: 1,
      cart,
      created_at: expect.any(String),
      created_by_name: 'Bilal',
    },
  ])
  const { cost_price, ...withoutCost } = phone
  expect(cost_price).toBe(40_000)
  expect((await salesman.get('/sales/held')).body[0].cart.lines).toEqual([
    { device: withoutCost, price: '44000' },
  ])
  await sell(salesman, { devices: [unitLine(phone, 45_000)] })

  expect((await stranger.get('/sales/held')).body).toEqual([])
  expect((await stranger.delete(`/sales/held/${id}`)).status).toBe(404)
  expect((await salesman.delete(`/sales/held/${id}`)).status).toBe(204)
  expect((await owner.get('/sales/held')).body).toEqual([])
})

test('a resumed sale stays in the list until it is sold, and replaces its old version if it is held again', async () => {
  const { owner } = await startShop()
  const phone = await enterPhone(owner)
  const cart = { lines: [{ device: phone }] }
  const hold = (held_sale_id?: string, label?: string) =>
    expectOk<HeldSale>(owner.post('/sales/held', { held_sale_id, label, total: 45_000, items: 1, cart }))
  const listIds = async () => (await owner.get('/sales/held')).body.map(({ id }: { id: string }) => id)
  const other = await hold()
  const { id, label } = await hold((await hold(undefined, 'Red shirt')).id)
  expect(label).toBe('Red shirt')
  expect(await listIds()).toEqual([id, other.id])

  const sale = { held_sale_id: id, devices: [unitLine(phone, 45_000)], paid: 45_000 }
  expect((await owner.post('/sales', { ...sale, total: 1 })).status).toBe(409)
  expect(await listIds()).toEqual([id, other.id])
  await expectOk(owner.post('/sales', sale))
  expect(await listIds()).toEqual([other.id])
})

test.each([
  ['whose lines are not a list', { lines: 'none' }],
  ['that exceeds the size limit', { lines: [], note: 'x'.repeat(950_000) }],
])('a held sale %s is rejected', async (_, cart) => {
  const { owner } = await startShop()
  const { status } = await owner.post('/sales/held', { total: 100, items: 1, cart })
  expect(status).toBe(422)
  expect((await owner.get('/sales/held')).body).toEqual([])
})
