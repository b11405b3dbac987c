import { expect, test } from 'vitest'
import { sql } from '../core/database/database.ts'
import { newPhoneNumber, sendRequest, startShop, testApp } from '../testing/shop.ts'
import { createShop } from './businesses.ts'

const newSalesman = () => ({
  name: 'Hamza',
  phone: newPhoneNumber(),
  password: 'hall road 12',
  role: 'salesman',
})

test('a user whom the owner adds can sign in with his password or PIN, in that shop and with that role', async () => {
  const { id, owner, hire } = await startShop()
  const hamza = newSalesman()
  const { body } = await owner.post('/staff', { ...hamza, pin: '2468' })
  expect(body).toEqual({
    id: expect.any(String),
    name: 'Hamza',
    phone: hamza.phone,
    role: 'salesman',
    is_active: true,
  })

  const signIns = [
    await sendRequest('/auth/login', { phone: hamza.phone, password: hamza.password }),
    await sendRequest('/auth/pin-login', { phone: hamza.phone, pin: '2468' }),
  ]
  for (const { body } of signIns)
    expect(body.me).toMatchObject({ active_shop_id: id, user: { role: 'salesman', has_pin: true } })

  expect((await owner.post('/staff', hamza)).code).toBe('staff_phone_taken')
  expect((await (await startShop()).owner.post('/staff', hamza)).code).toBe('staff_phone_taken')
  expect((await owner.post('/staff', { ...newSalesman(), role: 'owner' })).status).toBe(422)
  expect((await (await hire('manager')).post('/staff', newSalesman())).code).toBe('forbidden')
})

test('a user who is added to a second branch keeps his password and role', async () => {
  const { id, owner } = await startShop()
  const { database } = await testApp()
  const branch = await database.transaction(async (tx) => {
    const { business_id } = await tx.one<{ business_id: string }>(
      sql`select business_id from shop where id = ${id}`,
    )
    const opened = await createShop(tx, business_id, { shop_name: 'Township', city: null, locale: 'en' })
    await tx.run(sql`insert into shop_member (shop_id, user_id) values (${opened}, ${owner.id})`)
    return opened
  })
  const hamza = newSalesman()
  await owner.post('/staff', hamza)
  const asked = { ...hamza, password: 'another one', role: 'manager' }
  const added = await owner.post('/staff', asked, { 'x-shop-id': branch })
  expect(added.body).toMatchObject({ name: 'Hamza', role: 'salesman', kept_login: true })

  const { body } = await sendRequest('/auth/login', { phone: hamza.phone, password: hamza.password })
  expect(body.me.shops.map((shop: { id: string }) => shop.id)).toEqual([id, branch])
})

test('a disabled user can’t be added again, and stays disabled when he is added to another branch', async () => {
  const { owner, openBranch } = await startShop()
  const hamza = newSalesman()
  const { body: user } = await owner.post('/staff', hamza)
  await owner.patch(`/staff/${user.id}`, { is_active: false })
  expect((await owner.post('/staff', hamza)).code).toBe('staff_disabled')
  const branch = await openBranch()
  expect((await branch.owner.post('/staff', hamza)).body).toMatchObject({
    is_active: false,
    kept_login: true,
  })
  expect((await branch.owner.post('/staff', hamza)).code).toBe('staff_disabled')
})
