import { expect, test } from 'vitest'
import { knock, newPhone, startShop, testApp } from '../testing/shop.ts'
import { changeOwnersNumber } from './login-number.ts'

test('an owner logs in with his new number alone, is out everywhere, and reads of it in his security list', async () => {
  const { database } = await testApp()
  const [from, to, password] = [newPhone(), newPhone(), 'hall road 12']
  const wanted = {
    shop_name: 'Hall Road',
    owner_name: 'Bilal',
    city: null,
    phone: from,
    password,
    locale: 'en',
  }
  const { tokens, me } = (await knock('/auth/signup', wanted, { address: from })).body
  const change = (of: string, into: string) =>
    database.transaction((tx) => changeOwnersNumber(tx, of, into)).catch(({ body }) => body.code)

  const salesman = (await (await (await startShop()).hire('salesman')).get('/me')).body.user
  expect(await change(salesman.phone, to)).toBe('no_such_owner')
  expect(await change(from, salesman.phone)).toBe('staff_phone_taken')
  expect(await change(from, to)).toMatchObject({ name: 'Bilal' })

  const asked = await knock('/me', undefined, { method: 'GET', token: tokens.access_token })
  expect(asked.code).toBe('signed_out')
  expect((await knock('/auth/login', { phone: from, password })).code).toBe('bad_credentials')
  const { access_token: token } = (await knock('/auth/login', { phone: to, password })).body.tokens
  const list = { method: 'GET', token, shop: me.active_shop_id } as const
  expect((await knock('/shop-audit/security?kind=security', undefined, list)).body.rows).toMatchObject([
    { label: `Bilal · ${from} → ${to}`, logged: { action: 'new_number' } },
  ])
})
