/*
 * Checks what `/me` shows a salesman and how the header `x-shop-id` is treated. `/me` needs only a
 * sign-in, while `/shops/current` refuses a shop in which he doesn't work.
 */
import { expect, test } from 'vitest'
import { startShop } from '../testing/shop.ts'

test('a signed-in user can read his own account, but not the settings of another business', async () => {
  const shop = await startShop('Hall Road Mobiles')
  const other = await startShop()
  const salesman = await shop.hire('salesman')

  const { body } = await salesman.get('/me')
  expect(body).toMatchObject({
    user: { id: salesman.id, role: 'salesman', has_pin: true, is_superuser: false },
    shops: [
      {
        id: shop.id,
        name: 'Hall Road Mobiles',
        currency: { symbol: 'Rs.', position: 'before', decimals: 0 },
      },
    ],
    active_shop_id: shop.id,
    plan: { modules: null },
  })
  expect((await salesman.get('/me', { authorization: 'Bearer nobody' })).code).toBe('signed_out')
  const foreign = { 'x-shop-id': other.id }
  // `readMe` looks for the wanted shop among the user's own shops and falls back to the first of
  // them.
  expect((await salesman.get('/me', foreign)).body.active_shop_id).toBe(shop.id)
  expect(await salesman.get('/shops/current', foreign)).toMatchObject({ status: 403, code: 'forbidden' })
  // An empty header counts as no chosen shop, which has its own code.
  expect(await salesman.get('/shops/current', { 'x-shop-id': '' })).toMatchObject({
    status: 403,
    code: 'no_shop',
  })
})
